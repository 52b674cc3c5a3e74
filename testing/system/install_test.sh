#!/usr/bin/env bash
# Installs a build, and has programs find the library in each of the ways that it offers.
#
#   install_test.sh BUILD SOURCES COMPILER [FLAG...]
set -euo pipefail
build=$1 sources=$2 compile=("${@:3}")
prefix=$(mktemp -d)
trap 'rm -r "$prefix"' EXIT
cmake --install "$build" --prefix "$prefix" >/dev/null

PKG_CONFIG_PATH=$(dirname "$(find "$prefix" -name KivoClient.pc)")
export PKG_CONFIG_PATH
for example in "$sources"/examples/*.c; do
  "${compile[@]}" "$example" -o "$prefix/$(basename "$example" .c)" $(pkg-config --cflags --libs KivoClient)
done
libdir=$(pkg-config --variable=libdir KivoClient)
[[ $(LD_LIBRARY_PATH=$libdir ldd "$prefix/files") == *"=> $libdir/libKivoClient.so"* ]]

# The README's own lines make an installation that works; only the address is the stand-in's.
sed -n '/^    export KIVO_HOME=/,/^$/s/^    //p' "$sources/README.md" >"$prefix/lines"
HOME=$prefix LD_LIBRARY_PATH=$libdir "$build/testing/cluster" --table /people --stream /s:1 -- bash -ec '
  read -r name _ address <"$KIVO_HOME/conf/kivo-clusters.conf"
  unset KIVO_HOME
  source <(sed "s/my.cluster/$name/; s/10.0.0.1:7222.*7222/$address/" ~/lines)
  ~/first_steps'

# Its lines of C are those of the example.
sed -n '/^```c$/,/^```$/{/^```/!s/^/  /p}' "$sources/README.md" |
  { ! grep -vxFf "$sources/examples/first_steps.c"; }

# A C++ program makes the messages that it uses. To save time, it links the build's.
mkdir "$prefix/project"
protoc -I "$prefix/share/kivo" --cpp_out="$prefix/project" \
  fs/proto/{cli,common,diva,divabase,fileserver,orphan,security}.proto
cat >"$prefix/project/CMakeLists.txt" <<'END'
cmake_minimum_required(VERSION 3.22)
project(Examples C CXX)
find_package(KivoClient 1.0 REQUIRED)
find_package(Protobuf REQUIRED)
add_executable(host_program ${examples}/../testing/system/host_program.cc)
target_compile_features(host_program PRIVATE cxx_std_20)
target_include_directories(host_program PRIVATE .)
target_link_libraries(host_program Kivo::KivoClient ${messages} protobuf::libprotobuf-lite)
foreach(name files first_steps streams tables)
  add_executable(${name} ${examples}/${name}.c)
  target_link_libraries(${name} Kivo::KivoClient)
endforeach()
END
CC=$3 LDFLAGS=${*:4} cmake -G Ninja -S "$prefix/project" -B "$prefix/project/build" \
  -DCMAKE_PREFIX_PATH="$prefix" -Dexamples="$sources/examples" \
  -Dmessages="$build/fs/proto/generated/libkivo_pb.a" >/dev/null
cmake --build "$prefix/project/build"
"$build/testing/cluster" --tier -- "$prefix/project/build/host_program" 10
