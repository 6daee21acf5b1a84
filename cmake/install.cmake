# What a host needs: headers, the library, and a package for find_package(KVNLIBS).
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(TARGETS KVNLIBS EXPORT KVNLIBSTargets LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/kvnlibs ${CMAKE_BINARY_DIR}/include/kvnlibs DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES resources/web/model.html DESTINATION ${CMAKE_INSTALL_DATADIR}/kvnlibs)  # the page that shows a model
install(EXPORT KVNLIBSTargets FILE KVNLIBSConfig.cmake NAMESPACE KVNLIBS::
  DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/KVNLIBS)
write_basic_package_version_file(KVNLIBSConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/KVNLIBSConfigVersion.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/KVNLIBS)
