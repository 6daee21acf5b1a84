#!/usr/bin/env bash
# Installs what is missing, builds, and shows what the library does.
#   ./demo.sh            with a model that ships with the project
#   ./demo.sh part.stp   with yours
set -euo pipefail
model=${1:+$(realpath "$1")}
cd "$(dirname "$0")"
scripts/install-packages.sh
export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1  # a second checkout compiles from this one's cache
cmake -S . -B build -G Ninja > /dev/null
ninja -C build --quiet demo
build/bin/demo ${model:+"$model"}
