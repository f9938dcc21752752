# Installs what other projects need for find_package(velt) and pkg-config.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(TARGETS velt EXPORT velt INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY include/velt DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY docs examples DESTINATION ${CMAKE_INSTALL_DATAROOTDIR}/doc/velt)   # the headers refer to docs/

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/velt)
write_basic_package_version_file(velt-config-version.cmake COMPATIBILITY SameMajorVersion)
install(EXPORT velt NAMESPACE velt:: DESTINATION ${package_dir} FILE velt-config.cmake)
install(FILES ${PROJECT_BINARY_DIR}/velt-config-version.cmake DESTINATION ${package_dir})

# The paths in velt.pc are relative, so that the installed files can be moved. CMAKE_INSTALL_LIBDIR and
# CMAKE_INSTALL_INCLUDEDIR may be absolute. In /usr, the paths must be absolute: only then does pkg-config leave out
# -L/usr/lib, with which the linker would prefer the system's libraries to newer ones in other folders.
file(RELATIVE_PATH to_prefix ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
set(prefix "\${pcfiledir}/${to_prefix}")
if(CMAKE_INSTALL_PREFIX STREQUAL "/usr")
  set(prefix /usr)
endif()
file(RELATIVE_PATH libdir ${CMAKE_INSTALL_PREFIX} ${CMAKE_INSTALL_FULL_LIBDIR})
file(RELATIVE_PATH includedir ${CMAKE_INSTALL_PREFIX} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/velt.pc.in velt.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/velt.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
