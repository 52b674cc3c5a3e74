# What the distribution brings. OpenSSL and rdma-core are loaded at run time, never linked:
# only their headers are needed.
include(FindPkgConfig)
find_package(Protobuf REQUIRED)
find_package(ZLIB REQUIRED)
find_package(CURL REQUIRED)
pkg_check_modules(LZ4 REQUIRED IMPORTED_TARGET liblz4)
pkg_check_modules(TINYXML2 REQUIRED IMPORTED_TARGET tinyxml2)
pkg_check_modules(URIPARSER REQUIRED IMPORTED_TARGET liburiparser)
if(KIVO_TESTS)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
  include(GoogleTest)
endif()
