# What the distribution brings. OpenSSL and rdma-core are loaded at run time, never linked:
# only their headers are needed.
include(FindPkgConfig)
find_package(Protobuf REQUIRED)
find_package(ZLIB REQUIRED)
find_package(CURL REQUIRED)
pkg_check_modules(LZ4 REQUIRED IMPORTED_TARGET liblz4)
pkg_check_modules(TINYXML2 REQUIRED IMPORTED_TARGET tinyxml2)
pkg_check_modules(URIPARSER REQUIRED IMPORTED_TARGET liburiparser)
if(KIVO_BENCH)
  find_package(benchmark REQUIRED)
endif()
if(KIVO_TESTS)
  find_package(GTest REQUIRED)
  # It finds out by itself that there are threads, and a definition that only tests had would keep
  # them from sharing a precompiled header with the library.
  set_property(TARGET GTest::gtest PROPERTY INTERFACE_COMPILE_OPTIONS "")
  set_property(TARGET GTest::gtest_main PROPERTY INTERFACE_COMPILE_OPTIONS "")
  include(GoogleTest)
endif()
