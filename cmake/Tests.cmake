# One test program for each folder of tests/, with the same name as the folder in src/.
find_package(GTest QUIET)
pkg_check_modules(DVBPSI QUIET IMPORTED_TARGET libdvbpsi)  # writes the sections that ours reads
pkg_check_modules(ZVBI QUIET IMPORTED_TARGET zvbi-0.2)  # draws the lines that our slicer reads
if(NOT (TARGET GTest::gmock AND DVBPSI_FOUND AND ZVBI_FOUND))
  return()  # whoever only wants the program needs no tests, and may have some of their packages
endif()
enable_testing()
include(GoogleTest)

# The user of tests/support/User.h, who works windows inside the test's process.
find_package(Qt6 REQUIRED COMPONENTS Test)
add_library(kavel-test-user STATIC EXCLUDE_FROM_ALL tests/support/User.cpp tests/support/Shell.cpp)
target_include_directories(kavel-test-user PRIVATE tests)
target_link_libraries(kavel-test-user PRIVATE kavel GTest::gtest Qt6::Widgets Qt6::Test)

# The desktop of tests/support/TestDesktop.h, for tests that drive a program from outside.
add_library(kavel-test-desktop STATIC EXCLUDE_FROM_ALL tests/support/TestDesktop.cpp)
target_include_directories(kavel-test-desktop PRIVATE src tests)
target_compile_definitions(kavel-test-desktop PRIVATE KAVEL_TEST_SUPPORT="${CMAKE_SOURCE_DIR}/tests/support")
target_link_libraries(kavel-test-desktop PRIVATE GTest::gtest)

# GCC's flow warnings misfire on library code that comes precompiled.
set(test_options -Wno-error=array-bounds -Wno-error=restrict -Wno-error=stringop-overflow)
if(KAVEL_SANITIZE STREQUAL "address")
  # What the tests themselves compute needs no such check, and it makes them slow to compile.
  list(APPEND test_options -fno-sanitize=undefined)
endif()

# What every test includes, compiled once.
add_executable(kavel-test-headers EXCLUDE_FROM_ALL tests/support/Headers.cpp)
target_link_libraries(kavel-test-headers PRIVATE kavel GTest::gmock GTest::gtest_main PkgConfig::SYSTEM)
target_compile_options(kavel-test-headers PRIVATE ${test_options})
target_precompile_headers(kavel-test-headers PRIVATE
  <gmock/gmock.h> <gtest/gtest.h> <algorithm> <functional> <map> <random> <thread>)

# ./test holds ffmpeg, ffprobe and the test programs ready, as linking their libraries takes most of a start.
if(NOT KAVEL_SANITIZE)
  set(held_folder ${CMAKE_BINARY_DIR}/tests/held)
  add_library(held-program MODULE tests/support/HeldProgram.cpp)
  add_executable(start-held tests/support/StartHeld.cpp)
  target_link_options(start-held PRIVATE -static)
  set_target_properties(held-program start-held PROPERTIES PREFIX ""
    LIBRARY_OUTPUT_DIRECTORY ${held_folder} RUNTIME_OUTPUT_DIRECTORY ${held_folder})
  target_include_directories(held-program PRIVATE tests)
  target_include_directories(start-held PRIVATE tests)
  file(MAKE_DIRECTORY ${held_folder})
  foreach(tool ffmpeg ffprobe)
    file(CREATE_LINK start-held ${held_folder}/${tool} SYMBOLIC)
  endforeach()
endif()

# kavel_tests(FOLDER LABEL…): "bytes" marks code that reads foreign bytes (address sanitizer),
# "threads" code that several threads share (thread sanitizer). Where few tests need a sanitizer, a filter
# names them: threads=Export.*
function(kavel_tests folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS tests/${folder}/*.cpp)
  set(filter "")
  if(KAVEL_SANITIZE)
    set(address_label bytes)
    set(thread_label threads)
    set(label ${ARGN})
    list(FILTER label INCLUDE REGEX "^${${KAVEL_SANITIZE}_label}")
    if(NOT label)
      return()
    elseif(label MATCHES "=(.*)")
      set(filter TEST_FILTER ${CMAKE_MATCH_1})
    endif()
  endif()
  if(NOT sources)
    return()
  endif()
  string(REPLACE "/" "-" name "test-${folder}")
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE tests)
  target_link_libraries(${name} PRIVATE kavel GTest::gmock GTest::gtest_main PkgConfig::SYSTEM)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  target_compile_options(${name} PRIVATE ${test_options})
  target_precompile_headers(${name} REUSE_FROM kavel-test-headers)
  # As in src/, the headers take most of the time.
  if(NOT KAVEL_SANITIZE STREQUAL "address")
    set_target_properties(${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 4)
    target_compile_options(${name} PRIVATE -Wno-subobject-linkage)
  endif()
  if(TARGET start-held)
    set_target_properties(${name} PROPERTIES CROSSCOMPILING_EMULATOR ${held_folder}/start-held)
    add_dependencies(${name} start-held held-program)
  endif()
  set(environment "")
  if(KAVEL_SANITIZE STREQUAL "thread")
    set(environment ENVIRONMENT
      "TSAN_OPTIONS=halt_on_error=1 suppressions=${CMAKE_SOURCE_DIR}/tests/thread-sanitizer.supp")
  elseif(KAVEL_SANITIZE STREQUAL "address")
    set(environment ENVIRONMENT "ASAN_OPTIONS=detect_leaks=0:allocator_may_return_null=0")
  endif()
  # Those that wait for windows or convert take longest, and begin first: ctest knows no times before its second run.
  if(folder MATCHES "^(app|encoder)$")
    list(APPEND environment COST 100)
  endif()
  # These convert the films of all their rows at once. A process for each row would take twice the time, one for all
  # would leave processors idle.
  if(folder STREQUAL "conversion" AND NOT KAVEL_SANITIZE)
    set(filter TEST_FILTER "-DamagedSource.*:UnusualSource.*")
    foreach(part RANGE 15)
      foreach(suite DamagedSource UnusualSource)
        add_test(NAME ${suite}.${part} COMMAND ${name} --gtest_filter=${suite}.*)
        set_tests_properties(${suite}.${part} PROPERTIES TIMEOUT 1800 COST 50
          ENVIRONMENT "GTEST_TOTAL_SHARDS=16;GTEST_SHARD_INDEX=${part}")
      endforeach()
    endforeach()
  endif()
  # One word for all labels: properties given here lose what stands behind a semicolon.
  string(JOIN "+" labels ${ARGN} tests)
  string(REGEX REPLACE "=[^+]*" "" labels ${labels})
  gtest_discover_tests(${name} ${filter} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 300
    PROPERTIES LABELS ${labels} TIMEOUT 1800 ${environment})
  if(folder MATCHES "^(ui|preview|app)|AVWindow")
    target_link_libraries(${name} PRIVATE kavel-test-user kavel-test-desktop)
  endif()
  if(folder MATCHES "conversion|encoder")
    # Loaded and started at run time.
    foreach(part kavel-encoder kavel-convert)
      if(TARGET ${part})
        add_dependencies(${name} ${part})
      endif()
    endforeach()
  endif()
  if(folder MATCHES "Lib/AV/(AVWindow|codecs|video|audio|captions|player)|conversion|encoder|preview|app")
    add_dependencies(${name} kavel-codecs)
  endif()
endfunction()

kavel_tests(platform bytes threads=PulledAudioOutput.*)
kavel_tests(core bytes threads)
kavel_tests(Lib/AV/runtime threads)
kavel_tests(Lib/AV/ts bytes)
if(TARGET test-Lib-AV-ts)
  target_link_libraries(test-Lib-AV-ts PRIVATE PkgConfig::DVBPSI)
endif()
kavel_tests(Lib/AV/mpegvideo bytes threads=-*Headers.*:MDConverter.*:MDInverseDCT.*)
kavel_tests(Lib/AV/mpegaudio bytes)
kavel_tests(Lib/AV/core bytes=Parsers.*:*Stream.*:SeekIndex.*:DVBH.*:AVWeaveBase.* threads=Threads.*:FrameQueue.*:Clock.*:Synchronizer.*)

kavel_tests(Lib/AV/codecs bytes=-H264Encoder.* threads=Helper.*:LXWaitingCenter.*)
if(TARGET test-Lib-AV-codecs)
  include(cmake/StandIns.cmake)
endif()

kavel_tests(Lib/AV/AVWindow bytes threads=Playback.*)
if(TARGET test-Lib-AV-AVWindow)
  target_link_libraries(test-Lib-AV-AVWindow PRIVATE OpenGL::GL)
  target_link_options(test-Lib-AV-AVWindow PRIVATE -Wl,--export-dynamic-symbol=wl_proxy_destroy)
endif()
kavel_tests(Lib/AV/video bytes=*Damaged*:*Changes*:AVImageBuffer* threads=*Seek*/M2*:*Seek*/H2FF:*Reverse*/M2DX:*Drops*:*Changes*:*Fifty*:*Steps*:AVImageBuffer*)

kavel_tests(Lib/AV/audio bytes=*Decod*:MPEGAudio* threads=AnalogOutput.*:DigitalOutput.*-*WhatIsHeard)

kavel_tests(Lib/AV/captions bytes threads=Captions.*:VBI.TheQueue*:VBI.TheDisplay*)
if(TARGET test-Lib-AV-captions)
  target_link_libraries(test-Lib-AV-captions PRIVATE PkgConfig::ZVBI)
endif()

kavel_tests(Lib/AV/player bytes=Endurance.*:*.Damaged* threads=Endurance.*:Hosts.*)

kavel_tests(Lib/YouTube)
kavel_tests(media bytes)
kavel_tests(movies bytes threads=MoviePlayer.*:FrameReader.*-*.Damaged*)
kavel_tests(import bytes)
kavel_tests(conversion bytes=MP4MetadataAtom.* threads=ConversionRunTest.*)

kavel_tests(ui bytes=-Desktop*)
if(TARGET test-ui)
  add_executable(kavel-showcase tests/support/Showcase.cpp)
  target_link_libraries(kavel-showcase PRIVATE kavel)
  set_target_properties(kavel-showcase PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  set_source_files_properties(tests/ui/core/DesktopTest.cpp PROPERTIES
    COMPILE_DEFINITIONS KAVEL_SHOWCASE="${CMAKE_BINARY_DIR}/tests/kavel-showcase")
  add_executable(kavel-gallery tests/support/Gallery.cpp)
  target_include_directories(kavel-gallery PRIVATE tests)
  target_link_libraries(kavel-gallery PRIVATE kavel)
  set_target_properties(kavel-gallery PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  set_source_files_properties(tests/ui/table/GalleryTest.cpp bench/TableBench.cpp PROPERTIES
    COMPILE_DEFINITIONS KAVEL_GALLERY="${CMAKE_BINARY_DIR}/tests/kavel-gallery")
  add_dependencies(test-ui kavel-showcase kavel-gallery)
endif()

kavel_tests(preview bytes=AccessPointIndex.*:TimeLineTest.*)

kavel_tests(app bytes=-Person.*:Gnome.*:KDE.* threads=MainWindow.*)
if(TARGET test-app)
  add_dependencies(test-app kavel-encoder)
  target_compile_definitions(test-app PRIVATE KAVEL_SOURCES="${CMAKE_SOURCE_DIR}/src")
  if(NOT KAVEL_SANITIZE)
    add_dependencies(test-app application)
    add_test(NAME layouts-in-german COMMAND test-app --gtest_filter=Layouts.*)
    set_tests_properties(layouts-in-german PROPERTIES ENVIRONMENT "LANGUAGE=de;LC_ALL=de_DE.UTF-8")
  endif()
endif()

kavel_tests(encoder threads=Export.*:*Subtitle*-*Estimate)
if(TARGET test-encoder)
  target_link_libraries(test-encoder PRIVATE kavel-encoder-parts)
endif()

add_test(NAME layers COMMAND python3 ${CMAKE_SOURCE_DIR}/tests/layers ${CMAKE_SOURCE_DIR}/src)
add_test(NAME texts COMMAND python3 ${CMAKE_SOURCE_DIR}/tests/texts ${CMAKE_SOURCE_DIR})
add_test(NAME installed COMMAND python3 ${CMAKE_SOURCE_DIR}/tests/installed ${CMAKE_BINARY_DIR})

# Makes and reads the films of ./test --damage, --healthy and --television, which convert them.
add_executable(numbered-film EXCLUDE_FROM_ALL tests/films/NumberedFilm.cpp)
set_target_properties(numbered-film PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
if(TARGET kavel-convert)
  add_dependencies(numbered-film kavel-convert kavel-play kavel-encoder kavel-codecs)
endif()

# The fuzz targets run rarely; compiled here, they keep up with the code.
if(NOT KAVEL_SANITIZE)
  file(GLOB fuzz_sources CONFIGURE_DEPENDS tests/fuzz/*.cpp)
  add_library(fuzz-sources OBJECT ${fuzz_sources})
  target_include_directories(fuzz-sources PRIVATE tests)
  target_compile_options(fuzz-sources PRIVATE -O0)
  target_link_libraries(fuzz-sources PRIVATE kavel GTest::gtest)
endif()

# Benchmarks measure a ratio to a known tool in the same run.
file(GLOB_RECURSE bench_sources CONFIGURE_DEPENDS bench/*.cpp)
if(bench_sources AND NOT KAVEL_SANITIZE)
  add_executable(kavel-bench EXCLUDE_FROM_ALL ${bench_sources})
  add_dependencies(kavel-bench kavel-gallery)
  target_include_directories(kavel-bench PRIVATE bench tests)
  add_dependencies(kavel-bench kavel-convert kavel-encoder)
  target_link_libraries(kavel-bench PRIVATE kavel kavel-test-desktop GTest::gtest PkgConfig::FFMPEG)
  add_dependencies(kavel-bench kavel-codecs)
endif()

# They watch the bare player.
foreach(watcher test-preview kavel-bench)
  if(TARGET ${watcher})
    target_compile_definitions(${watcher} PRIVATE KAVEL_PLAY="${CMAKE_BINARY_DIR}/tools/kavel-play")
    if(TARGET kavel-play)
      add_dependencies(${watcher} kavel-play application)
    endif()
  endif()
endforeach()
