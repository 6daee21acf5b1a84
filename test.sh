#!/usr/bin/env bash
# Installs what is missing, builds, and runs all tests.
#   ./test.sh              the release build
#   ./test.sh --sanitize   the same tests under the address and undefined-behaviour sanitizers
set -euo pipefail
cd "$(dirname "$0")"
scripts/install-packages.sh
build=build options=()
if [ "${1:-}" = --sanitize ]; then build=build-sanitize options=(-DKVN_SANITIZE=ON); fi
export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1  # a second checkout compiles from this one's cache
cmake -S . -B $build -G Ninja "${options[@]}" > /dev/null
ninja -C $build --quiet
ctest --test-dir $build --output-on-failure -j "$(nproc)"
