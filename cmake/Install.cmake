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
install(FILES packaging/com.ostrev.Kavel.metainfo.xml DESTINATION ${CMAKE_INSTALL_DATADIR}/metainfo)

# Desktops without an SVG reader, and software centres, want pixels.
set(icon ${CMAKE_SOURCE_DIR}/resources/Resources/Skin/icon.fscaled.svg)
set(icons ${CMAKE_INSTALL_DATADIR}/icons/hicolor)
install(FILES ${icon} DESTINATION ${icons}/scalable/apps RENAME com.ostrev.Kavel.svg)
if(TARGET make-icon)
  foreach(size 48 64 128 256)
    set(pixels ${CMAKE_BINARY_DIR}/icons/${size}.png)
    add_custom_command(OUTPUT ${pixels} DEPENDS make-icon ${icon}
      COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_BINARY_DIR}/icons
      COMMAND make-icon ${icon} ${size} ${pixels}
      VERBATIM)
    list(APPEND KAVEL_ICONS ${pixels})
    install(FILES ${pixels} DESTINATION ${icons}/${size}x${size}/apps RENAME com.ostrev.Kavel.png)
  endforeach()
  add_custom_target(kavel-icons ALL DEPENDS ${KAVEL_ICONS})
  add_dependencies(application kavel-icons)
endif()

# Whoever makes a package has its installation tell the desktop.
configure_file(packaging/setup.in ${CMAKE_BINARY_DIR}/setup @ONLY)
install(PROGRAMS ${CMAKE_BINARY_DIR}/setup DESTINATION lib/Kavel)
install(CODE [[
  if("$ENV{DESTDIR}" STREQUAL "")
    execute_process(COMMAND ${CMAKE_INSTALL_PREFIX}/lib/Kavel/setup add)
  endif()]])
