#!/usr/bin/env bash
# Installs a build, and has C programs find the library in each of the ways that it offers.
#
#   install_test.sh BUILD SOURCES COMPILER [FLAG...]
set -euo pipefail
build=$1 sources=$2 compile=("${@:3}")
program=$sources/examples/files.c
prefix=$(mktemp -d)
trap 'rm -r "$prefix"' EXIT
cmake --install "$build" --prefix "$prefix" >/dev/null

PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name KivoClient.pc)")
export PKG_CONFIG_PATH
"${compile[@]}" "$program" -o "$prefix/program" $(pkg-config --cflags --libs KivoClient)
"${compile[@]}" "$sources/examples/tables.c" -o "$prefix/tables" $(pkg-config --cflags --libs KivoClient)
"${compile[@]}" "$sources/examples/streams.c" -o "$prefix/streams" $(pkg-config --cflags --libs KivoClient)
libdir=$(pkg-config --variable=libdir KivoClient)
[[ $(LD_LIBRARY_PATH=$libdir ldd "$prefix/program") == *"=> $libdir/libKivoClient.so"* ]]

# The README's own lines make an installation that connects; only the address is the stand-in's.
sed -n '/^    export KIVO_HOME=/,/^$/s/^    //p' "$sources/README.md" >"$prefix/lines"
"${compile[@]}" -x c - -o "$prefix/connect" $(pkg-config --cflags --libs KivoClient) <<'END'
#include <hdfs.h>
int main(void) {
  hdfsFS fs = hdfsConnect("default", 0);
  return !fs || hdfsExists(fs, "/") != 0 || hdfsDisconnect(fs) != 0;
}
END
HOME=$prefix LD_LIBRARY_PATH=$libdir "$build/testing/cluster" -- bash -ec '
  read -r name _ address <"$KIVO_HOME/conf/kivo-clusters.conf"
  unset KIVO_HOME
  source <(sed "s/my.cluster/$name/; s/10.0.0.1:7222.*7222/$address/" ~/lines)
  ~/connect'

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
