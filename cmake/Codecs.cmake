# What the codec back-ends load and start at run time; it lies among the encoder component's resources.
set(KAVEL_CODEC_RESOURCES "${KAVEL_RESOURCES}/Ostrev Kavel.component/Contents/Resources")

add_library(kavel-mpeg-support MODULE src/Lib/AV/codecs/programs/MPEG4Lib.cpp)
target_link_libraries(kavel-mpeg-support PRIVATE kavel)
set_target_properties(kavel-mpeg-support PROPERTIES PREFIX "" OUTPUT_NAME "Gorim MPEG Support"
  LIBRARY_OUTPUT_DIRECTORY "${KAVEL_CODEC_RESOURCES}/Gorim MPEG Support.component/Contents/Linux")
kavel_installed(kavel-mpeg-support /../../../../../../../Linux)

add_custom_target(kavel-codecs DEPENDS kavel-mpeg-support)

# A helper has to answer within moments of its start, so it takes the few objects that it needs instead of
# loading the library with Qt and FFmpeg behind it.
add_library(kavel-helper-parts STATIC "$<FILTER:$<TARGET_OBJECTS:kavel>,INCLUDE,${KAVEL_HELPER_FOLDERS}>")
set_target_properties(kavel-helper-parts PROPERTIES LINKER_LANGUAGE CXX)
add_dependencies(kavel-helper-parts kavel)

function(kavel_helper target source name)
  add_executable(${target} src/Lib/AV/codecs/programs/${source})
  target_include_directories(${target} PRIVATE src)
  target_link_options(${target} PRIVATE -Wl,--as-needed)
  # The standard library comes first: mold would else take objects for what Qt needs of it, and all behind them.
  target_link_libraries(${target} PRIVATE stdc++
    kavel-helper-parts Threads::Threads Qt6::Core PkgConfig::SYSTEM ${CMAKE_DL_LIBS})
  set_target_properties(${target} PROPERTIES OUTPUT_NAME "${name}" RUNTIME_OUTPUT_DIRECTORY "${KAVEL_CODEC_RESOURCES}")
  add_dependencies(kavel-codecs ${target})
endfunction()
kavel_helper(kavel-mpeg2-helper MPEG2Helper.cpp "Ostrev MPEG-2 Decoder")
kavel_helper(kavel-h264-helper H264Helper.cpp "Ostrev H.264 Decoder")
