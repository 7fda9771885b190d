# The codec tests run in an application folder of their own, in which stand-ins take the place of the vendors'
# libraries. The real folder never holds them.
add_library(kavel-standins MODULE tests/standins/DecoderLibraries.cpp tests/standins/EncoderLibrary.cpp)
target_include_directories(kavel-standins PRIVATE src)
target_link_options(kavel-standins PRIVATE -Wl,--as-needed -Wl,--exclude-libs,ALL)
target_link_libraries(kavel-standins PRIVATE kavel-helper-parts Qt6::Core PkgConfig::FFMPEG PkgConfig::SYSTEM)
set(folder ${CMAKE_BINARY_DIR}/tests/WithStandIns/Contents)
set(component "${folder}/Resources/Ostrev Kavel.component/Contents")

set(copies "")
foreach(copy
    "${component}/Frameworks/CoreAVC.framework/Contents/Linux/CoreAVC.so"
    "${component}/Frameworks/mc_dec_avc.framework/Contents/Linux/mc_dec_avc.so"
    "${component}/Frameworks/mc_dec_mp2v.framework/Contents/Linux/mc_dec_mp2v.so"
    "${component}/Frameworks/libvsshdecsdk.dylib"
    "${folder}/Frameworks/mc_enc_avc.framework/Contents/Linux/mc_enc_avc.so")
  get_filename_component(place "${copy}" DIRECTORY)
  list(APPEND copies
    COMMAND ${CMAKE_COMMAND} -E make_directory "${place}"
    COMMAND ${CMAKE_COMMAND} -E copy $<TARGET_FILE:kavel-standins> "${copy}")
endforeach()

add_custom_target(kavel-with-standins ${copies}
  COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}/Linux
  COMMAND ${CMAKE_COMMAND} -E copy $<TARGET_FILE:kavel> ${folder}/Linux
  COMMAND ${CMAKE_COMMAND} -E copy_directory "${KAVEL_CODEC_RESOURCES}" "${component}/Resources"
  VERBATIM)
add_dependencies(kavel-with-standins kavel-codecs kavel-standins)
add_dependencies(test-Lib-AV-codecs kavel-with-standins)
set_target_properties(test-Lib-AV-codecs PROPERTIES BUILD_RPATH ${folder}/Linux)
