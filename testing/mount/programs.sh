#!/usr/bin/env bash
# programs.sh NAME DIRECTORY: has one ordinary program work in a directory, and prints what must be
# the same wherever that directory is. SCALE multiplies the sizes.
set -euo pipefail
sources=$(realpath "$(dirname "$0")/..")
scale=${SCALE:-1}
cd "$2"
export LC_ALL=C HOME=$PWD

sums() { find "$@" -type f -print0 | sort -z | xargs -0 sha256sum | sha256sum; }

run_git() {
  export GIT_{AUTHOR,COMMITTER}_{NAME=test,EMAIL=test@example.com,DATE='1700000000 +0000'}
  git init -q -b main first
  cp -r "$sources"/{mount,rows} first
  git -C first add . && git -C first commit -qm start
  git clone -q first second
  for ((i = 0; i < 2 * scale; i++)); do
    echo "$i" >>second/mount/main.cc
    git -C second commit -qam "change $i"
  done
  git -C second mv rows moved && git -C second commit -qm move
  git -C second gc -q --prune=now
  git -C second fsck --strict --full 2>&1
  git -C second checkout -q HEAD~2
  git -C second status --short
  git -C second log --format='%H %T' main
  rm -r first
}

run_tar() {
  mkdir -p from/{empty,closed}
  cp -r "$sources/cluster" from
  ln from/cluster/data.cc from/hard && ln -s cluster/data.cc from/soft && mkfifo from/pipe
  truncate -s 3000000 from/sparse && echo end >>from/sparse
  echo text >"from/closed/$(printf '%0255d' 0)" && chmod 0444 from/closed/* && chmod 0500 from/closed
  setfattr -n user.note -v kept from/hard
  tar --xattrs --mtime=@1700000000 --sort=name -cf all.tar from
  mkdir to && tar --xattrs -C to -xf all.tar && tar -C to --compare -f all.tar
  getfattr -d to/from/hard
  find to/from \( -type d -printf '%p %M %Ts\n' \) -o -printf '%p %M %n %s %Ts %l\n' | sort
  sums to
}

run_compile() {
  for ((i = 0; i < 6 * scale; i++)); do
    echo "extern int sum; __attribute__((constructor)) static void add(void) { sum += $i; }" >"part$i.c"
  done
  echo 'int printf(const char*, ...); int sum; int main(void) { printf("%d\n", sum); }' >main.c
  printf '%s\n' *.c | TMPDIR=$PWD xargs -P 4 -n 1 cc -c
  cc -o program ./*.o && ./program
  sums .
}

run_sqlite() {
  local rows="WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < $((1500 * scale)))"
  for journal in delete wal; do
    sqlite3 "$journal.db" "PRAGMA journal_mode = $journal; CREATE TABLE t(who, i, text);
                           CREATE INDEX byText ON t(text);"
    for who in 1 2; do
      sqlite3 -cmd '.timeout 100000' "$journal.db" "
        $rows INSERT INTO t SELECT $who, i, printf('%0200d', i * 7919 % 1000) FROM n;
        BEGIN IMMEDIATE; DELETE FROM t WHERE who = $who; ROLLBACK;
        DELETE FROM t WHERE who = $who AND i % 3 = 0;" &
    done
    wait -n && wait -n
    sqlite3 "$journal.db" "VACUUM; PRAGMA integrity_check; SELECT count(*), sum(i), sum(text) FROM t;"
  done
}

# Three jobs in one file, across the ends of chunks of 1 MiB.
run_fio() {
  local common=(--rw=randwrite --verify=crc32c --verify_fatal=1 --verify_state_save=0 --numjobs=3
    --thread --size=$((1200 * scale))k --offset_increment=$((1200 * scale))k --fallocate=none
    --loops="${LOOPS:-1}")
  truncate -s $((3600 * scale))k buffered direct mapped
  fio "${common[@]}" --output=/dev/null \
    --name=buffered --filename=buffered --bsrange=1001-70001 --bs_unaligned --fsync=16 \
    --name=direct --stonewall --filename=direct --bsrange=4k-128k --direct=1 \
    --name=mapped --stonewall --filename=mapped --bsrange=4k-64k --ioengine=mmap --numjobs=1
  echo verified
}

# All at once: whatever their time, those of links go through 8,192 names one by one.
run_stress() {
  local stressors=()
  for stressor in dentry dir hdd ${LINK_STRESSORS-link symlink} rename chmod mmap; do
    stressors+=("--$stressor" 2 "--$stressor-ops" $((4 * scale)))
  done
  stress-ng --quiet --timeout "$scale" --verify --temp-path . "${stressors[@]}" \
    --hdd-bytes 1m --dentries 64 --dir-dirs 64 --mmap-file --mmap-bytes 256k
  ls -A
}

run_dbench() {
  dbench -D . -t "$scale" 2 >log 2>&1 && grep -c Throughput log || { cat log >&2; false; }
  ! grep -E 'ERROR|failed to|Failed' log >&2
}

"run_$1"
