# The headers, the platform library, the driver bundle and the compiler plug-in beside it, the documents for an
# application's author, and a CMake package:
#
#   find_package(Nyxel REQUIRED)
#   target_link_libraries(app PRIVATE Nyxel::Nyxel)

include(CMakePackageConfigHelpers)
include(GNUInstallDirs)

set(lib ${CMAKE_INSTALL_LIBDIR})
set(bundle ZQVNyxelQ7T_A0.bundle)
set(plugin ZQVCompilerCore.plugin)
set_target_properties(nyxel_system nyxel_json nyxel_platform PROPERTIES INSTALL_RPATH "$ORIGIN")
set_target_properties(nyxel_driver ZQVCompilerCore PROPERTIES INSTALL_RPATH "$ORIGIN/..")

install(DIRECTORY include/nyxel DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(TARGETS nyxel_system nyxel_json nyxel_platform LIBRARY DESTINATION ${lib})
install(TARGETS nyxel_driver LIBRARY DESTINATION ${lib}/${bundle})
install(FILES "${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${bundle}/Info" DESTINATION ${lib}/${bundle})
install(DIRECTORY "${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${bundle}/Resources" DESTINATION ${lib}/${bundle})
install(TARGETS ZQVCompilerCore LIBRARY DESTINATION ${lib}/${plugin})
install(FILES "${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${plugin}/zqva_compiler_hash" DESTINATION ${lib}/${plugin})

write_basic_package_version_file(NyxelConfigVersion.cmake COMPATIBILITY SameMajorVersion)
configure_package_config_file(cmake/NyxelConfig.cmake.in NyxelConfig.cmake
    INSTALL_DESTINATION ${lib}/cmake/Nyxel PATH_VARS CMAKE_INSTALL_LIBDIR CMAKE_INSTALL_INCLUDEDIR)
install(FILES "${PROJECT_BINARY_DIR}/NyxelConfig.cmake" "${PROJECT_BINARY_DIR}/NyxelConfigVersion.cmake"
    DESTINATION ${lib}/cmake/Nyxel)

# The files lie to one another as in the repository, so that the links in the pages hold.
foreach(file
    NOTICE
    docs/function-descriptions.md
    docs/using.md
    src/hardware/shader/zqvs_program_bindings.h
    src/hardware/zqvs_reply_metadata.fbs
    src/platform/compiler_service/function_description.fbs)
    cmake_path(GET file PARENT_PATH folder)
    install(FILES ${file} DESTINATION share/doc/nyxel/${folder})
endforeach()
install(DIRECTORY examples DESTINATION share/doc/nyxel PATTERN examples/CMakeLists.txt EXCLUDE)
