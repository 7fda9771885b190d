# What the codec back-ends load and start at run time; it lies among the encoder component's resources.
set(KAVEL_CODEC_RESOURCES "${KAVEL_RESOURCES}/Ostrev Kavel.component/Contents/Resources")

add_library(kavel-mpeg-support MODULE src/Lib/AV/codecs/programs/MPEG4Lib.cpp)
target_link_libraries(kavel-mpeg-support PRIVATE kavel)
set_target_properties(kavel-mpeg-support PROPERTIES PREFIX "" OUTPUT_NAME "Gorim MPEG Support"
  LIBRARY_OUTPUT_DIRECTORY "${KAVEL_CODEC_RESOURCES}/Gorim MPEG Support.component/Contents/Linux")

add_custom_target(kavel-codecs DEPENDS kavel-mpeg-support)
