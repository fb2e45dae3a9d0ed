# Every dependency is a Debian package; scripts/setup installs them.

find_package(Threads REQUIRED)
find_package(OpenSSL REQUIRED COMPONENTS Crypto)
find_package(FlatBuffers CONFIG REQUIRED NAMES FlatBuffers Flatbuffers flatbuffers)
find_package(hwy CONFIG REQUIRED)
find_program(NYXEL_FLATC flatc REQUIRED)

if(NYXEL_BUILD_TESTS)
    find_package(GTest CONFIG REQUIRED)
    if(NYXEL_BUILD_BENCHMARKS)
        find_package(benchmark CONFIG REQUIRED)
    endif()
endif()
