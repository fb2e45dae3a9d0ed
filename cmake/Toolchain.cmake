# Language level, warnings, sanitizers, and the tools that make rebuilding quick.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
set(CMAKE_OPTIMIZE_DEPENDENCIES ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY "${PROJECT_BINARY_DIR}/bin")
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY "${PROJECT_BINARY_DIR}/lib")

# Sizes and hardware words that are computed in floating point must not depend on fused multiply-adds.
add_compile_options(-fPIC -fno-semantic-interposition -ffp-contract=off)
add_compile_options(-Wall -Wextra)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # The warning takes a joined source file for a header. The larger heap spares the compiler most of its collections.
    add_compile_options(-Wno-subobject-linkage --param=ggc-min-heapsize=600000 -pipe)
else()
    # The standard library of g++ 12 calls its own deprecated functions.
    add_compile_options(-Wno-deprecated-declarations)
    # Encoders share one overload of a method and each implement another; all are called through the interface.
    add_compile_options(-Wno-overloaded-virtual)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
    # g++ 12 reports these inside std::string, std::vector and std::optional once they are inlined.
    add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow
                        -Wno-stringop-overread)
endif()

if(NYXEL_SANITIZERS)
    add_compile_options(-fsanitize=${NYXEL_SANITIZERS} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${NYXEL_SANITIZERS})
    add_compile_definitions(NYXEL_SANITIZED)
endif()
if(NYXEL_LIBFUZZER)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

find_program(NYXEL_CCACHE ccache)
if(NYXEL_CCACHE)
    # Relative paths let checkouts share a cache; the sloppiness is what ccache needs for precompiled headers.
    set(CMAKE_CXX_COMPILER_LAUNCHER
        env "CCACHE_BASEDIR=${PROJECT_SOURCE_DIR}" CCACHE_NOHASHDIR=1 CCACHE_INODECACHE=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime "${NYXEL_CCACHE}")
    if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        add_compile_options(-fpch-preprocess)
    else()
        add_compile_options("SHELL:-Xclang -fno-pch-timestamp")
    endif()
endif()
