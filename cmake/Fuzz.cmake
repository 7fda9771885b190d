# One program for each tests/fuzz/NAME.cpp: libFuzzer around what reads foreign bytes, under the address and
# undefined-behaviour sanitizers.
file(GLOB libfuzzer_folders /usr/lib/llvm-*/lib)
find_library(LIBFUZZER libFuzzer.a PATHS ${libfuzzer_folders} REQUIRED)
find_package(GTest REQUIRED)

# Static, so that they may leave out what no parser needs. The second is for targets that include the upper half
# of the AV library.
set(upper_half "Lib/AV/(core|codecs|audio|captions)/")
set(lower ${KAVEL_SOURCES})
set(upper ${KAVEL_SOURCES})
list(FILTER lower INCLUDE REGEX
  "/src/(platform/(base|codecs|devices|graphics)|core|Lib/AV/(runtime|ts|mpegvideo|mpegaudio)|media|movies|import)/")
list(FILTER upper INCLUDE REGEX "/src/(${upper_half}|platform/(process|sound)/)")
add_library(kavel-fuzzed STATIC ${lower} src/preview/index/GorimMPEGParserBase.cpp)
add_library(kavel-fuzzed-av STATIC ${upper} src/Lib/AV/codecs/programs/MPEG4Lib.cpp)
target_include_directories(kavel-fuzzed PUBLIC src tests)
get_target_property(libraries kavel LINK_LIBRARIES)
target_link_libraries(kavel-fuzzed PUBLIC ${libraries})
target_link_libraries(kavel-fuzzed-av PUBLIC kavel-fuzzed)
foreach(library kavel-fuzzed kavel-fuzzed-av)
  target_compile_options(${library} PRIVATE -fsanitize-coverage=trace-pc,trace-cmp)
endforeach()

add_library(fuzz-support OBJECT tests/fuzz/support/Coverage.cpp tests/fuzz/support/LargeBlocks.cpp)
target_compile_options(fuzz-support PRIVATE -O2 -fno-sanitize=all)

file(GLOB targets CONFIGURE_DEPENDS tests/fuzz/*.cpp)
foreach(source ${targets})
  get_filename_component(name ${source} NAME_WE)
  add_executable(fuzz-${name} ${source})
  file(STRINGS ${source} upper_includes REGEX "^#include \"${upper_half}")
  if(upper_includes)
    target_link_libraries(fuzz-${name} PRIVATE kavel-fuzzed-av)
  endif()
  target_link_libraries(fuzz-${name} PRIVATE fuzz-support kavel-fuzzed GTest::gtest ${LIBFUZZER})
  target_link_options(fuzz-${name} PRIVATE -Wl,--wrap=__sanitizer_cov_trace_pc)
endforeach()
