# kivo_folder(NAME [DIRS dir...] [LINK lib...] [TEST_LINK lib...])
#
# Makes the static library NAME of the folder's sources, and one test program NAME_test of its
# tests: every *_test.cc is a test, every other *.cc belongs to the library. DIRS adds
# sub-folders. New files are found by themselves.
function(kivo_folder NAME)
  cmake_parse_arguments(ARG "" "" "DIRS;LINK;TEST_LINK" ${ARGN})
  set(sources)
  set(tests)
  foreach(dir . ${ARG_DIRS})
    file(GLOB found CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${dir}/*.cc)
    list(APPEND sources ${found})
  endforeach()
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.cc$")
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")

  if(sources)
    add_library(${NAME} STATIC ${sources})
    target_link_libraries(${NAME} PUBLIC kivo_flags ${ARG_LINK})
    target_precompile_headers(${NAME} REUSE_FROM kivo_pch)
  else()
    add_library(${NAME} INTERFACE)
    target_link_libraries(${NAME} INTERFACE kivo_flags ${ARG_LINK})
  endif()

  if(KIVO_TESTS AND tests)
    kivo_test(${NAME}_test SOURCES ${tests} LINK ${NAME} ${ARG_TEST_LINK})
  endif()
endfunction()

# kivo_test(NAME SOURCES file... LINK lib...): a GoogleTest program. Each test runs in a process
# of its own, since much of the library lives once per process. `ctest -L NAME` runs this program's.
function(kivo_test NAME)
  cmake_parse_arguments(ARG "" "" "SOURCES;LINK" ${ARGN})
  add_executable(${NAME} ${ARG_SOURCES})
  target_link_libraries(${NAME} PRIVATE kivo_flags ${ARG_LINK} GTest::gtest_main)
  target_precompile_headers(${NAME} REUSE_FROM kivo_pch)
  gtest_discover_tests(${NAME} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120 LABELS ${NAME})
endfunction()
