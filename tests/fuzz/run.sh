#!/bin/sh
# run.sh BUILD TARGET MINUTES SEEDS...: runs a fuzz target for a while, past all that it finds. What it learned and
# found is in BUILD/fuzz/TARGET; the words of the dictionary are those that the readers know.
build=$1 target=$2 minutes=$3
shift 3
here=$(cd "$(dirname "$0")" && pwd)
work=$build/fuzz/$target
mkdir -p "$work/corpus" "$work/found"
case $target in
  3dm) module=rhino ;; catpart) module=catia ;; sat | sab) module=acis ;; xml) module=described ;; dae | kmz) module=collada ;; glb) module=gltf ;;
  igs) module=iges ;; stp) module=step ;; stpx) module=stepxml ;; wrl) module=vrml ;; ipt) module=inventor ;;
  asm | neu) module=creo ;;
  par) module=solid_edge ;; plt) module=hpgl ;; prt) module=nx ;; sldprt) module=solidworks ;; unv) module=ideas ;;
  x_b | x_t) module=parasolid ;; *) module=$target ;;
esac
grep -rohE '"[A-Za-z_][A-Za-z0-9_]{2,}"' "$here/../../src/kernel/formats/$module" | sort -u > "$work/words"
[ -s "$work/words" ] && words=-dict=$work/words
ASAN_OPTIONS=quarantine_size_mb=16:allocator_may_return_null=1:detect_leaks=0 \
UBSAN_OPTIONS=halt_on_error=1:print_stacktrace=1 \
  exec nice -n 19 "$build/bin/${target}_fuzzer" -fork=1 -ignore_crashes=1 -ignore_timeouts=1 -ignore_ooms=1 \
  -timeout=20 -rss_limit_mb=2048 -max_len=100000 -max_total_time=$((minutes * 60)) $words \
  -artifact_prefix="$work/found/" "$work/corpus" "$@"
