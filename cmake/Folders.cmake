# One library for each folder of layers.txt. A folder's CMakeLists.txt is usually one call:
#
#   nyxel_folder(<name> [SHARED] [ALWAYS_OPTIMIZE] [EXCLUDE <regex>] [LINK <library>...])
#
# It makes the target nyxel_<name> from every .cpp below the folder, on top of all lower folders. A FlatBuffers
# schema src/x/y.fbs becomes the header "x/y_generated.h". EXCLUDE leaves out files that form a target of their own.
# ALWAYS_OPTIMIZE is for vector code: unoptimised, it is too slow to test, and Highway can call the wrong one.

set(NYXEL_GENERATED_DIR "${PROJECT_BINARY_DIR}/generated")
set(NYXEL_STANDARD_HEADERS
    <algorithm> <array> <atomic> <bit> <cmath> <cstdint> <cstring> <functional> <map> <memory> <mutex> <optional>
    <set> <span> <string> <string_view> <unordered_map> <utility> <variant> <vector>
    <chrono> <condition_variable> <deque> <thread> <flatbuffers/flatbuffers.h>)

add_library(nyxel_headers INTERFACE)
target_include_directories(nyxel_headers INTERFACE
    "${PROJECT_SOURCE_DIR}/include" "${PROJECT_SOURCE_DIR}/src" "${NYXEL_GENERATED_DIR}")
target_link_libraries(nyxel_headers INTERFACE Threads::Threads)
set_property(GLOBAL PROPERTY NYXEL_TOP_LAYER nyxel_headers)

# Has the target all_verify_interface_header_sets compile each header below the given folders by itself, without the
# precompiled one. Those in `-inl.h` are left out: they are parts of what is compiled for each of Highway's targets.
function(nyxel_verify_headers target)
    if(NOT NYXEL_VERIFY_HEADERS)
        return()
    endif()
    list(TRANSFORM ARGN APPEND "/*.h" OUTPUT_VARIABLE patterns)
    file(GLOB_RECURSE headers CONFIGURE_DEPENDS ${patterns})
    list(FILTER headers EXCLUDE REGEX "-inl\\.h$")
    target_sources(${target} INTERFACE FILE_SET HEADERS BASE_DIRS ${ARGN} FILES ${headers})
    set_target_properties(${target} PROPERTIES VERIFY_INTERFACE_HEADER_SETS ON)
endfunction()
nyxel_verify_headers(nyxel_headers "${PROJECT_SOURCE_DIR}/include" "${PROJECT_SOURCE_DIR}/src")

# Makes a target whose only product is a precompiled header that other targets reuse.
function(nyxel_precompiled_header target)
    file(CONFIGURE OUTPUT "${PROJECT_BINARY_DIR}/${target}.cpp" CONTENT "")
    add_library(${target} OBJECT "${PROJECT_BINARY_DIR}/${target}.cpp")
    target_precompile_headers(${target} PRIVATE ${ARGN})
endfunction()
nyxel_precompiled_header(nyxel_pch ${NYXEL_STANDARD_HEADERS})

# Compiles the target's sources as one translation unit for each directory. Most of a file's compile time goes into
# headers that its neighbours share, so this builds about three times as fast. The price: a file-local name must be
# unique in its directory. Files that Highway includes again, or that define C symbols, stay by themselves.
# (CMake's own unity build names its files by absolute path, which defeats a shared ccache.)
#
# Nobody builds the target <target>_sources. It has compile_commands.json name each source, for editors and clang-tidy.
function(nyxel_join_by_directory target)
    get_target_property(sources ${target} SOURCES)
    set(units "")
    set(joined "")
    set(groups "")
    foreach(source IN LISTS sources)
        cmake_path(ABSOLUTE_PATH source)
        file(STRINGS "${source}" stands_alone REGEX "HWY_TARGET_INCLUDE|extern \"C\"" LIMIT_COUNT 1)
        if(stands_alone)
            list(APPEND units "${source}")
            continue()
        endif()
        list(APPEND joined "${source}")
        file(RELATIVE_PATH name "${PROJECT_SOURCE_DIR}" "${source}")
        cmake_path(GET name PARENT_PATH directory)
        string(MAKE_C_IDENTIFIER "${directory}" group)
        list(APPEND groups ${group})
        file(RELATIVE_PATH path "${PROJECT_BINARY_DIR}/joined" "${source}")
        string(APPEND ${group}_text "#include \"${path}\"\n")
    endforeach()
    list(REMOVE_DUPLICATES groups)
    foreach(group IN LISTS groups)
        file(CONFIGURE OUTPUT "${PROJECT_BINARY_DIR}/joined/${group}.cpp" CONTENT "${${group}_text}")
        list(APPEND units "${PROJECT_BINARY_DIR}/joined/${group}.cpp")
    endforeach()
    set_target_properties(${target} PROPERTIES SOURCES "${units}")

    add_library(${target}_sources OBJECT EXCLUDE_FROM_ALL ${joined})
    foreach(property IN ITEMS COMPILE_DEFINITIONS COMPILE_OPTIONS INCLUDE_DIRECTORIES)
        set_target_properties(${target}_sources PROPERTIES ${property} "$<TARGET_PROPERTY:${target},${property}>")
    endforeach()
    get_target_property(precompiled ${target} PRECOMPILE_HEADERS_REUSE_FROM)
    if(precompiled)
        target_precompile_headers(${target}_sources REUSE_FROM ${precompiled})
    endif()
endfunction()

function(nyxel_compile_schemas target)
    file(GLOB_RECURSE schemas CONFIGURE_DEPENDS *.fbs)
    file(GLOB_RECURSE includable_schemas "${PROJECT_SOURCE_DIR}/src/*.fbs")
    foreach(schema IN LISTS schemas)
        file(RELATIVE_PATH name "${PROJECT_SOURCE_DIR}/src" "${schema}")
        string(REGEX REPLACE "\\.fbs$" "_generated.h" header "${NYXEL_GENERATED_DIR}/${name}")
        cmake_path(GET header PARENT_PATH directory)
        add_custom_command(OUTPUT "${header}" DEPENDS ${includable_schemas} VERBATIM
            COMMAND "${NYXEL_FLATC}" --cpp --cpp-std c++17 --scoped-enums --gen-name-strings --keep-prefix --no-warnings ${NYXEL_FLATC_FLAGS}
                    -I "${PROJECT_SOURCE_DIR}/src" -o "${directory}" "${schema}")
        list(APPEND headers "${header}")
    endforeach()
    if(schemas)
        add_custom_target(${target}_schemas DEPENDS ${headers})
        add_dependencies(${target} ${target}_schemas)
        add_dependencies(nyxel_headers ${target}_schemas)
        add_dependencies(nyxel_pch ${target}_schemas)  # So clang-tidy needs no other target.
    endif()
endfunction()

function(nyxel_folder name)
    cmake_parse_arguments(PARSE_ARGV 1 ARG "SHARED;ALWAYS_OPTIMIZE" "EXCLUDE" "LINK")
    set(target nyxel_${name})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE "${CMAKE_CURRENT_SOURCE_DIR}" *.cpp)
    if(ARG_EXCLUDE)
        list(FILTER sources EXCLUDE REGEX "${ARG_EXCLUDE}")
    endif()

    if(ARG_SHARED)
        add_library(${target} SHARED ${sources})
        target_link_options(${target} PRIVATE
            "LINKER:--version-script=${PROJECT_SOURCE_DIR}/src/platform/exports.map")
    else()
        add_library(${target} STATIC ${sources})
        set_target_properties(${target} PROPERTIES CXX_VISIBILITY_PRESET hidden)
    endif()
    get_property(lower GLOBAL PROPERTY NYXEL_TOP_LAYER)
    target_link_libraries(${target} PUBLIC nyxel_headers ${lower} PRIVATE ${ARG_LINK})
    set_property(GLOBAL PROPERTY NYXEL_TOP_LAYER ${target})

    # Numbers go from 64 to 32 bits through `narrow` or `saturate`.
    target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:Clang>:-Wshorten-64-to-32>)
    if(ARG_ALWAYS_OPTIMIZE)
        target_compile_options(${target} PRIVATE $<$<CONFIG:Debug>:-O1>)
    else()
        target_precompile_headers(${target} REUSE_FROM nyxel_pch)
    endif()
    nyxel_join_by_directory(${target})
    nyxel_compile_schemas(${target})
endfunction()

# Adds the folders in order, and leaves the highest library's name in NYXEL_ALL_LAYERS.
function(nyxel_add_layers)
    file(STRINGS "${PROJECT_SOURCE_DIR}/cmake/layers.txt" layers REGEX "^src/")
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS "${PROJECT_SOURCE_DIR}/src/CMakeLists.txt")
    foreach(layer IN LISTS layers)
        if("${PROJECT_SOURCE_DIR}/${layer}/CMakeLists.txt" IN_LIST lists)
            add_subdirectory(${layer})
        endif()
    endforeach()
    get_property(top GLOBAL PROPERTY NYXEL_TOP_LAYER)
    set(NYXEL_ALL_LAYERS ${top} PARENT_SCOPE)
endfunction()
