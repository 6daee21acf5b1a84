#!/usr/bin/env bash
# Writes src/frame/unbuilt.inc anew: every interface function that no folder's table names.
set -euo pipefail
cd "$(dirname "$0")/.."
built=$(grep -ohE 'KVN_INTERFACE[A-Z_]*\(\w+' src/*/interface*.cpp src/*/*/interface*.cpp 2>/dev/null | sed 's/.*(//' | sort -u || true)
{
  echo "// The interface functions that answer KVN_NOT_IMPLEMENTED. scripts/list-unbuilt.sh writes this list."
  tail -n +2 data/interface-functions.tsv | cut -f1 | sort | comm -23 - <(echo "$built") | sed 's/.*/KVN_UNBUILT(&)/'
} > src/frame/unbuilt.inc
echo "$(($(wc -l < src/frame/unbuilt.inc) - 1)) interface functions are not built yet"
