# The installed package. It defines Nyxel::Nyxel: the interface's headers and the platform that loads the driver.

if(NOT TARGET Nyxel::Nyxel)
    get_filename_component(_nyxel_prefix "${CMAKE_CURRENT_LIST_DIR}/../../.." ABSOLUTE)
    add_library(Nyxel::Nyxel SHARED IMPORTED)
    set_target_properties(Nyxel::Nyxel PROPERTIES
        IMPORTED_LOCATION "${_nyxel_prefix}/lib/libnyxel.so"
        INTERFACE_LINK_LIBRARIES "${_nyxel_prefix}/lib/libnyxel_system.so"
        INTERFACE_INCLUDE_DIRECTORIES "${_nyxel_prefix}/include"
        INTERFACE_COMPILE_FEATURES cxx_std_20)
    unset(_nyxel_prefix)
endif()
