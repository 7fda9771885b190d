# The application folder: programs, the shared library and the resources, as they get installed.
set(KAVEL_APP ${CMAKE_BINARY_DIR}/Kavel)
set(KAVEL_PROGRAMS ${KAVEL_APP}/Contents/Linux)
set(KAVEL_RESOURCES ${KAVEL_APP}/Contents/Resources)

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(Qt6 REQUIRED COMPONENTS Core Gui Widgets DBus)
set(OpenGL_GL_PREFERENCE GLVND)
find_package(OpenGL REQUIRED)
pkg_check_modules(FFMPEG REQUIRED IMPORTED_TARGET libavformat libavcodec libswscale libswresample libavutil)
pkg_check_modules(FFMPEG_FILTERS REQUIRED libavfilter)  # loaded at run time
pkg_check_modules(SYSTEM REQUIRED IMPORTED_TARGET
  icu-i18n icu-uc expat uchardet zlib libcurl libsecret-1 gio-2.0 libudev alsa sm ice)

# The folder gets installed as it is built. So what lies there finds the library by the way from its own place, and
# never looks into the folder that it was built in.
function(kavel_installed target way_to_programs)
  set_target_properties(${target} PROPERTIES BUILD_WITH_INSTALL_RPATH ON INSTALL_RPATH "\$ORIGIN${way_to_programs}")
endfunction()

# Everything but the encoder component is one library.
file(GLOB_RECURSE KAVEL_SOURCES CONFIGURE_DEPENDS
  src/platform/*.cpp src/core/*.cpp src/Lib/*.cpp src/media/*.cpp src/movies/*.cpp
  src/import/*.cpp src/conversion/*.cpp src/ui/*.cpp src/preview/*.cpp src/app/*.cpp)
list(FILTER KAVEL_SOURCES EXCLUDE REGEX "/src/(app|Lib/AV/codecs)/programs/")
add_library(kavel SHARED ${KAVEL_SOURCES})
target_include_directories(kavel PUBLIC src)
target_link_libraries(kavel PUBLIC Threads::Threads
  PRIVATE Qt6::Core Qt6::Gui Qt6::Widgets Qt6::DBus OpenGL::GL
  PkgConfig::FFMPEG PkgConfig::SYSTEM ${CMAKE_DL_LIBS})
set_target_properties(kavel PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${KAVEL_PROGRAMS})

# Most of the time that a file takes goes into headers which its neighbours include as well: a folder's sources compile
# as one. Those that the codecs' helpers pick from (see Codecs.cmake) stay single, and so does everything in the
# address sanitizer's build, which shows includes that a source owes to its neighbours.
set(KAVEL_HELPER_FOLDERS "/src/(platform/(base|codecs|process)|core|media|Lib/AV/(runtime|mpegvideo|codecs))/")
foreach(source ${KAVEL_SOURCES})
  if(NOT source MATCHES "${KAVEL_HELPER_FOLDERS}")
    cmake_path(GET source PARENT_PATH folder)
    cmake_path(RELATIVE_PATH folder BASE_DIRECTORY ${CMAKE_SOURCE_DIR}/src)
    string(REPLACE "/" "-" folder ${folder})
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${folder})
  endif()
endforeach()
if(NOT KAVEL_SANITIZE STREQUAL "address")
  set_target_properties(kavel PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  # Its rule holds for headers, for which it takes these sources.
  target_compile_options(kavel PRIVATE -Wno-subobject-linkage)
endif()
target_compile_definitions(kavel PRIVATE QT_NO_KEYWORDS)  # GLib's headers use them as names

# Plain loops over pictures become vector code.
if(NOT KAVEL_SANITIZE)
  set(KAVEL_PICTURE_OPTIONS -O3)
endif()
set_source_files_properties(src/media/PictureConversion.cpp src/platform/gl/GLRenderer.cpp
  PROPERTIES COMPILE_OPTIONS "${KAVEL_PICTURE_OPTIONS}")
# The decoders' sums are specified to the bit: no fused operations there.
file(GLOB_RECURSE KAVEL_EXACT_SOURCES CONFIGURE_DEPENDS src/Lib/AV/mpegvideo/*.cpp src/Lib/AV/mpegaudio/*.cpp)
set_source_files_properties(${KAVEL_EXACT_SOURCES} PROPERTIES
  COMPILE_OPTIONS "${KAVEL_PICTURE_OPTIONS};-ffp-contract=off")

# resources/ lies in the application folder as it lies in the tree: Info.plist above, the rest below Resources.
add_custom_target(kavel-resources ALL
  COMMAND ${CMAKE_COMMAND} -E make_directory ${KAVEL_RESOURCES}
  COMMAND ${CMAKE_COMMAND} -E copy_directory ${CMAKE_SOURCE_DIR}/resources ${KAVEL_APP}/Contents
  VERBATIM)
add_dependencies(kavel kavel-resources)

# The encoder is a bundle of its own, loaded at run time. Its tests reach its parts through the object library.
file(GLOB_RECURSE KAVEL_ENCODER_SOURCES CONFIGURE_DEPENDS src/encoder/*.cpp)
add_library(kavel-encoder-parts OBJECT ${KAVEL_ENCODER_SOURCES})
target_link_libraries(kavel-encoder-parts PUBLIC kavel PkgConfig::FFMPEG)
add_library(kavel-encoder MODULE $<TARGET_OBJECTS:kavel-encoder-parts>)
target_link_libraries(kavel-encoder PRIVATE kavel PkgConfig::FFMPEG)
set_target_properties(kavel-encoder PROPERTIES PREFIX "" OUTPUT_NAME "Ostrev Kavel"
  LIBRARY_OUTPUT_DIRECTORY "${KAVEL_RESOURCES}/Ostrev Kavel.component/Contents/Linux")
kavel_installed(kavel-encoder /../../../../Linux)

include(cmake/Codecs.cmake)

# Sanitizer builds hold what is tested there, and no programs.
if(KAVEL_SANITIZE)
  # The library calls its own copies of inline functions, not those of the tests, which are checked less.
  target_link_options(kavel PRIVATE -Wl,-Bsymbolic-functions)
  set_target_properties(kavel-encoder kavel-encoder-parts PROPERTIES EXCLUDE_FROM_ALL ON)
  return()
endif()

# What a person needs, without tests and tools.
add_custom_target(application DEPENDS kavel kavel-encoder kavel-codecs)

# Programs are thin: one source file each in src/app/programs.
file(GLOB KAVEL_PROGRAM_SOURCES CONFIGURE_DEPENDS src/app/programs/*.cpp)
foreach(source ${KAVEL_PROGRAM_SOURCES})
  get_filename_component(command ${source} NAME_WE)
  string(REGEX REPLACE "^kavel$" "kavel-window" name ${command})  # the library has that name
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE kavel)
  set_target_properties(${name} PROPERTIES OUTPUT_NAME ${command} RUNTIME_OUTPUT_DIRECTORY ${KAVEL_PROGRAMS})
  kavel_installed(${name} "")
  add_dependencies(${name} kavel-codecs)
  add_dependencies(application ${name})
endforeach()

# The manual, as a PDF file in each language's folder.
foreach(language en de)
  set(manual ${KAVEL_RESOURCES}/${language}.lproj/Kavel.pdf)
  add_custom_command(OUTPUT ${manual} DEPENDS make-manual docs/manual.${language}.md docs/screenshot.png
    COMMAND ${CMAKE_COMMAND} -E make_directory ${KAVEL_RESOURCES}/${language}.lproj
    COMMAND make-manual ${CMAKE_SOURCE_DIR}/docs/manual.${language}.md ${manual}
    VERBATIM)
  list(APPEND KAVEL_MANUALS ${manual})
endforeach()
add_custom_target(kavel-manuals ALL DEPENDS ${KAVEL_MANUALS})
add_dependencies(application kavel-manuals)

# Small programs for developers.
file(GLOB KAVEL_TOOL_SOURCES CONFIGURE_DEPENDS tools/*.cpp)
foreach(source ${KAVEL_TOOL_SOURCES})
  get_filename_component(name ${source} NAME_WE)
  add_executable(${name} ${source})
  target_link_libraries(${name} PRIVATE kavel)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tools)
endforeach()
target_link_libraries(make-manual PRIVATE Qt6::Gui)
target_link_libraries(make-icon PRIVATE Qt6::Gui)
