#!/usr/bin/env bash
# Each header of the table and stream interfaces compiles alone, and they declare just what the library exports.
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
