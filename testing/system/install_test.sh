#!/usr/bin/env bash
# Installs a build, and has C programs find the library in each of the ways that it offers.
#
#   install_test.sh BUILD PROGRAM.c
set -euo pipefail
build=$1 program=$2
prefix=$(mktemp -d)
trap 'rm -r "$prefix"' EXIT
cmake --install "$build" --prefix "$prefix" >/dev/null

PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name KivoClient.pc)")
export PKG_CONFIG_PATH
cc "$program" -o "$prefix/program" $(pkg-config --cflags --libs KivoClient)
libdir=$(pkg-config --variable=libdir KivoClient)
[[ $(LD_LIBRARY_PATH=$libdir ldd "$prefix/program") == *"=> $libdir/libKivoClient.so"* ]]

mkdir "$prefix/project"
cat >"$prefix/project/CMakeLists.txt" <<'END'
cmake_minimum_required(VERSION 3.22)
project(Program NONE)
find_package(KivoClient 1.0 REQUIRED)
get_target_property(headers Kivo::KivoClient INTERFACE_INCLUDE_DIRECTORIES)
if(NOT EXISTS ${headers}/hdfs.h)
  message(FATAL_ERROR "no hdfs.h in ${headers}")
endif()
END
cmake -G Ninja -S "$prefix/project" -B "$prefix/project/build" -DCMAKE_PREFIX_PATH="$prefix" >/dev/null
