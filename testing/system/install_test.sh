#!/usr/bin/env bash
# Installs a build, and has C programs find the library in each of the ways that it offers.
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

mkdir "$prefix/project"
cat >"$prefix/project/CMakeLists.txt" <<'END'
cmake_minimum_required(VERSION 3.22)
project(Examples C)
find_package(KivoClient 1.0 REQUIRED)
foreach(name files first_steps streams tables)
  add_executable(${name} ${examples}/${name}.c)
  target_link_libraries(${name} Kivo::KivoClient)
endforeach()
END
CC=$3 LDFLAGS=${*:4} cmake -G Ninja -S "$prefix/project" -B "$prefix/project/build" \
  -DCMAKE_PREFIX_PATH="$prefix" -Dexamples="$sources/examples" >/dev/null
cmake --build "$prefix/project/build"
