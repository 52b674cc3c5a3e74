# Compiler settings that every target shares: warnings, sanitizers, ccache, a fast linker.

find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
  # What uses a precompiled header is only cacheable when ccache may overlook macros. It may not
  # overlook time stamps: it would keep the objects of headers that changed while they compiled.
  # The header names this working tree's files, so other trees can't use it, nor what is compiled with it.
  set(CCACHE_COMMAND env CCACHE_DEPEND=1 CCACHE_SLOPPINESS=pch_defines,time_macros
      CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE_PROGRAM})
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE_COMMAND})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE_COMMAND})
endif()

find_program(MOLD_PROGRAM mold)
find_program(LLD_PROGRAM ld.lld)
if(MOLD_PROGRAM)
  add_link_options(-fuse-ld=mold)
elseif(LLD_PROGRAM)
  add_link_options(-fuse-ld=lld)
endif()

add_compile_options(-fPIC -fno-omit-frame-pointer)

find_package(Threads REQUIRED)

# Settings for our own code. Generated code does without them: so all builds of one tree compile it
# alike, and ccache keeps it from being compiled more than once.
add_library(kivo_flags INTERFACE)
target_compile_options(kivo_flags INTERFACE -Wall -Wextra $<$<BOOL:${KIVO_WERROR}>:-Werror>)
# Coroutine frames come from an operator new with more arguments than their operator delete.
target_compile_options(kivo_flags INTERFACE
  $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-mismatched-new-delete>)
if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
  # ccache can serve what uses a precompiled header if that has no time stamps, and if the command
  # does not name its source, which CMake would do by a path of this working tree.
  set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)
  target_compile_options(kivo_flags INTERFACE "SHELL:-Xclang -fno-pch-timestamp")
  # The stable algorithms of libstdc++ 12 use what it calls deprecated itself.
  target_compile_options(kivo_flags INTERFACE -Wno-deprecated-declarations)
endif()
if(KIVO_SANITIZE)
  # The checks confuse the compiler's own search for uninitialized values.
  target_compile_options(kivo_flags INTERFACE
    -fsanitize=${KIVO_SANITIZE} -fno-sanitize-recover=all
    $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)
  target_compile_definitions(kivo_flags INTERFACE _GLIBCXX_ASSERTIONS)
  set(KIVO_SANITIZE_LINK -fsanitize=${KIVO_SANITIZE})
  if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)  # a C program brings the checks for the library's C++, too
    list(APPEND KIVO_SANITIZE_LINK -fsanitize-link-c++-runtime -lstdc++)
  endif()
  add_link_options(${KIVO_SANITIZE_LINK})
endif()
target_include_directories(kivo_flags INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR})
target_link_libraries(kivo_flags INTERFACE Threads::Threads)

# kivo_pch(NAME header...): makes a precompiled header, which the targets from here on use.
function(kivo_pch NAME)
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/pch/${NAME}.cc CONTENT "// Carries the precompiled header.\n")
  add_library(${NAME} STATIC ${CMAKE_BINARY_DIR}/pch/${NAME}.cc)
  target_link_libraries(${NAME} PRIVATE kivo_flags)
  target_precompile_headers(${NAME} PRIVATE
    <algorithm> <array> <atomic> <charconv> <chrono> <condition_variable> <coroutine> <cstdint>
    <cstring> <deque> <functional> <list> <map> <memory> <mutex> <optional> <random> <set>
    <shared_mutex> <span> <string> <string_view> <thread> <tuple> <unordered_map> <unordered_set>
    <utility> <vector> ${ARGN})
  set_property(GLOBAL PROPERTY KIVO_PCH ${NAME})
endfunction()

function(kivo_precompile TARGET)
  get_property(pch GLOBAL PROPERTY KIVO_PCH)
  target_precompile_headers(${TARGET} REUSE_FROM ${pch})
endfunction()

kivo_pch(kivo_pch_standard)
