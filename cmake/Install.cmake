# The application folder goes below lib/; the commands are links into it, for code finds its resources from there.
include(GNUInstallDirs)
install(DIRECTORY ${KAVEL_APP} DESTINATION lib USE_SOURCE_PERMISSIONS)
file(RELATIVE_PATH programs_from_bin /prefix/${CMAKE_INSTALL_BINDIR} /prefix/lib/Kavel/Contents/Linux)
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/commands)
foreach(command kavel kavel-convert)
  file(CREATE_LINK ${programs_from_bin}/${command} ${CMAKE_BINARY_DIR}/commands/${command} SYMBOLIC)
endforeach()
install(DIRECTORY ${CMAKE_BINARY_DIR}/commands/ TYPE BIN)
install(FILES packaging/com.ostrev.Kavel.desktop DESTINATION ${CMAKE_INSTALL_DATADIR}/applications)
install(FILES resources/Resources/Skin/icon.fscaled.svg
  DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/scalable/apps RENAME com.ostrev.Kavel.svg)
