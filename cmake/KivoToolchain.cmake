# Compiler settings that every target shares: warnings, sanitizers, ccache, a fast linker.

find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
  # The precompiled header is only cacheable when ccache may overlook its time stamps.
  set(CCACHE_COMMAND ${CMAKE_COMMAND} -E env CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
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
target_compile_options(kivo_flags INTERFACE -Wall -Wextra)
if(KIVO_SANITIZE)
  # The checks confuse the compiler's own search for uninitialized values.
  target_compile_options(kivo_flags INTERFACE
    -fsanitize=${KIVO_SANITIZE} -fno-sanitize-recover=all -Wno-maybe-uninitialized)
  add_link_options(-fsanitize=${KIVO_SANITIZE})
endif()
target_include_directories(kivo_flags INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR})
target_link_libraries(kivo_flags INTERFACE Threads::Threads)

# One precompiled header of the standard library serves every target.
file(WRITE ${CMAKE_BINARY_DIR}/pch/pch.cc.in "// Carries the precompiled header.\n")
configure_file(${CMAKE_BINARY_DIR}/pch/pch.cc.in ${CMAKE_BINARY_DIR}/pch/pch.cc COPYONLY)
add_library(kivo_pch STATIC ${CMAKE_BINARY_DIR}/pch/pch.cc)
target_link_libraries(kivo_pch PRIVATE kivo_flags)
target_precompile_headers(kivo_pch PRIVATE
  <algorithm> <array> <atomic> <chrono> <condition_variable> <cstdint> <cstring> <deque>
  <functional> <list> <map> <memory> <mutex> <optional> <random> <set> <shared_mutex> <span>
  <string> <string_view> <thread> <tuple> <unordered_map> <unordered_set> <utility> <vector>)
