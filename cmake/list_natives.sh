#!/usr/bin/env bash
# list_natives.sh JDK JAR TABLE: writes a line {"symbol", isStatic, "descriptor"} for each native
# method of the jar's classes. An unchanged table is not touched: nothing is compiled anew for it.
set -euo pipefail
jdk=$1 jar=$2 table=$3

mapfile -t classes < <(find "${jar%.jar}" -name '*.class')
"$jdk/bin/javap" -J-XX:TieredStopAtLevel=1 -J-XX:+UseSerialGC -p -s "${classes[@]}" | awk '
  function mangled(name) {
    gsub(/_/, "_1", name); gsub(/\$/, "_00024", name); gsub(/\./, "_", name)
    return name
  }
  /^[^ ].*\{$/ { for (i = 1; i < NF; i++) if ($i == "class") class = $(i + 1); sub(/<.*/, "", class) }
  / native / {
    isStatic = / static / ? "true" : "false"
    sub(/\(.*/, ""); method = $NF
    getline
    printf "{\"Java_%s_%s\", %s, \"%s\"},\n", mangled(class), mangled(method), isStatic, $2
  }' | LC_ALL=C sort >"$table.new"
if cmp -s "$table.new" "$table"; then rm "$table.new"; else mv "$table.new" "$table"; fi
