# kivo_folder(NAME [DIRS dir...] [LINK lib...] [TEST_LINK lib...] [TESTS_BY_DIR])
#
# Makes the static library NAME of the folder's sources, and the test program NAME_test of its
# tests: every *_test.cc is a test, every other *.cc belongs to the library. DIRS adds
# sub-folders; with TESTS_BY_DIR each has a test program of its own, such as inode_test or
# java_table_test. New files are found by themselves.
#
# With KIVO_BATCHES a sub-folder's sources are compiled six at a time, which takes less than half of
# the time when all have to be. Names must then be unique within a sub-folder, also those that only
# one file sees.
function(kivo_folder NAME)
  cmake_parse_arguments(ARG "TESTS_BY_DIR" "" "DIRS;LINK;TEST_LINK" ${ARGN})
  set(sources)
  set(programs)
  foreach(dir . ${ARG_DIRS})
    file(GLOB found CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${dir}/*.cc)
    set(tests ${found})
    list(FILTER found EXCLUDE REGEX "_test\\.cc$")
    list(FILTER tests INCLUDE REGEX "_test\\.cc$")
    list(APPEND sources ${found})
    set(count 0)
    foreach(source ${found})
      math(EXPR batch "${count} / 6")
      math(EXPR count "${count} + 1")
      string(MAKE_C_IDENTIFIER "${dir}_${batch}" group)
      set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group})
    endforeach()
    set(program ${NAME}_test)
    if(ARG_TESTS_BY_DIR AND NOT dir STREQUAL ".")
      string(REPLACE "../" "" program ${dir}_test)
      string(REPLACE "/" "_" program ${program})
    endif()
    if(tests)
      list(APPEND programs ${program})
      list(APPEND tests_of_${program} ${tests})
    endif()
  endforeach()

  if(sources)
    add_library(${NAME} STATIC ${sources})
    target_link_libraries(${NAME} PUBLIC kivo_flags ${ARG_LINK})
    kivo_precompile(${NAME})
    if(KIVO_BATCHES)
      set_target_properties(${NAME} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
      # g++ takes a batch's sources for headers, whose types must not use what one file keeps to itself.
      target_compile_options(${NAME} PRIVATE $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-subobject-linkage>)
    endif()
  else()
    add_library(${NAME} INTERFACE)
    target_link_libraries(${NAME} INTERFACE kivo_flags ${ARG_LINK})
  endif()

  if(KIVO_TESTS)
    list(REMOVE_DUPLICATES programs)
    foreach(program ${programs})
      kivo_test(${program} SOURCES ${tests_of_${program}} LINK ${NAME} ${ARG_TEST_LINK})
    endforeach()
  endif()
endfunction()

# kivo_test(NAME SOURCES file... LINK lib... [COST seconds] [TIMEOUT seconds]): a GoogleTest program.
# Each test runs in a process of its own, since much of the library lives once per process, for 120
# seconds at most. `ctest -L NAME` runs this program's. What takes longest begins first, so that
# nothing runs alone at the end.
function(kivo_test NAME)
  cmake_parse_arguments(ARG "" "COST;TIMEOUT" "SOURCES;LINK" ${ARGN})
  if(NOT ARG_TIMEOUT)
    set(ARG_TIMEOUT 120)
  endif()
  add_executable(${NAME} ${ARG_SOURCES})
  target_link_libraries(${NAME} PRIVATE kivo_flags kivo_clock ${ARG_LINK} GTest::gtest_main)
  kivo_precompile(${NAME})
  # At a fixed address a program has nothing to relocate, which was half of what a short test took.
  target_link_options(${NAME} PRIVATE -no-pie)
  gtest_discover_tests(${NAME} DISCOVERY_MODE PRE_TEST
                       PROPERTIES TIMEOUT ${ARG_TIMEOUT} LABELS ${NAME} COST 0${ARG_COST})
endfunction()
