# One program for each tests/fuzz/NAME.cpp: libFuzzer around what reads foreign bytes, under the address and
# undefined-behaviour sanitizers.
file(GLOB libfuzzer_folders /usr/lib/llvm-*/lib)
find_library(LIBFUZZER libFuzzer.a PATHS ${libfuzzer_folders} REQUIRED)
find_package(GTest REQUIRED)

# Static, so that it may leave out what no parser needs.
set(sources ${KAVEL_SOURCES})
list(FILTER sources EXCLUDE REGEX
  "/src/(app|ui|preview|conversion|platform/(ui|desktop|gl)|Lib/YouTube|Lib/AV/(AVWindow|video|player))/")
add_library(kavel-fuzzed STATIC ${sources})
target_include_directories(kavel-fuzzed PUBLIC src tests)
target_compile_options(kavel-fuzzed PRIVATE -fsanitize-coverage=trace-pc,trace-cmp)
get_target_property(libraries kavel LINK_LIBRARIES)
target_link_libraries(kavel-fuzzed PUBLIC ${libraries})

add_library(fuzz-coverage OBJECT tests/fuzz/support/Coverage.cpp)
target_compile_options(fuzz-coverage PRIVATE -O2 -fno-sanitize=all)

file(GLOB targets CONFIGURE_DEPENDS tests/fuzz/*.cpp)
foreach(source ${targets})
  get_filename_component(name ${source} NAME_WE)
  add_executable(fuzz-${name} ${source})
  target_link_libraries(fuzz-${name} PRIVATE fuzz-coverage kavel-fuzzed GTest::gtest ${LIBFUZZER})
  target_link_options(fuzz-${name} PRIVATE -Wl,--wrap=__sanitizer_cov_trace_pc)
endforeach()
