#!/usr/bin/env bash
# Each header of the table and stream interfaces compiles alone, and they declare just what the library exports.
# What the headers for files and daemons declare is exported, too.
#
#   table_headers_test.sh HEADERS LIBRARY COMPILER
set -euo pipefail
headers=$1 library=$2 compiler=$3
for header in pelq.h pelq_repl.h hb.h gni.h streams.h; do
  for language in "c -std=c99" "c++ -std=c++11"; do
    echo "#include <$header>" |
      "$compiler" -x $language -Wall -Wextra -pedantic -Werror -fsyntax-only -I"$headers" -
  done
done
diff <("$compiler" -E -P -include "$headers/gni.h" -include "$headers/streams.h" "$headers/hb.h" |
  grep -oE '\b(pelq|hb|streams)_\w+\(' | tr -d '(' | sort) \
  <(nm -D --defined-only "$library" | grep -oE ' (pelq|hb|streams)_\w+' | tr -d ' ' | sort)
missing=$(comm -23 <("$compiler" -E -P -include "$headers/hdfs.h" "$headers/kivo_daemon.h" |
  grep -oE '\b((hdfs|hadoop|fuse)[A-Z]\w*|\w+_ll\w*)\(' | tr -d '(' | sort -u) \
  <(nm -DC --defined-only "$library" | cut -d' ' -f3 | grep -oE '^\w+' | sort -u))
[[ -z $missing ]] || { echo "declared, but not exported:" $missing; exit 1; }
