# How other projects get the library: as quorl::quorl, by add_subdirectory or, once it is installed,
# by find_package(quorl).
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

add_library(quorl::quorl ALIAS quorl)
target_include_directories(quorl PUBLIC $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/src>
                                        $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}/quorl>)

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/quorl)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/quorl-config-version.cmake
                                 COMPATIBILITY SameMajorVersion)
install(TARGETS quorl EXPORT quorl-targets COMPONENT library)
install(EXPORT quorl-targets NAMESPACE quorl:: DESTINATION ${package_folder} COMPONENT library)
install(FILES cmake/quorl-config.cmake ${PROJECT_BINARY_DIR}/quorl-config-version.cmake
        DESTINATION ${package_folder} COMPONENT library)
install(DIRECTORY src/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/quorl COMPONENT library
        FILES_MATCHING PATTERN "*.h" PATTERN apps EXCLUDE PATTERN modules EXCLUDE)
