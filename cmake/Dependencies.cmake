# Every dependency is a Debian package; scripts/setup installs them. NOTICE names those that end up in the libraries.

find_package(Threads REQUIRED)
# Linked in, as a process has only one library of that name, which may be the application's.
find_library(NYXEL_LIBCRYPTO libcrypto.a REQUIRED)
find_package(FlatBuffers CONFIG REQUIRED NAMES FlatBuffers Flatbuffers flatbuffers)
find_package(hwy CONFIG REQUIRED)
find_program(NYXEL_FLATC flatc REQUIRED)

# Only its headers. src/support/zqvs_vector_dispatch.cpp has what they call.
add_library(nyxel_highway INTERFACE)
target_include_directories(nyxel_highway SYSTEM INTERFACE $<TARGET_PROPERTY:hwy::hwy,INTERFACE_INCLUDE_DIRECTORIES>)
if(CMAKE_SYSTEM_PROCESSOR MATCHES "^(aarch64|arm64)$")
    # Every such processor has the vectors that Highway takes by default. Were it told to choose at run time, it would
    # also compile for vectors without a fixed size, and g++ could not inline the constructor of an array of vectors.
    target_compile_definitions(nyxel_highway INTERFACE TOOLCHAIN_MISS_SYS_AUXV_H)
endif()

if(NYXEL_BUILD_TESTS)
    find_package(GTest CONFIG REQUIRED)
    if(NYXEL_BUILD_BENCHMARKS)
        find_package(benchmark CONFIG REQUIRED)
    endif()
endif()
