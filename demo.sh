#!/usr/bin/env bash
# Installs what is missing, builds, and shows what the library does.
set -euo pipefail
cd "$(dirname "$0")"
scripts/install-packages.sh
cmake -S . -B build -G Ninja > /dev/null
ninja -C build --quiet demo
build/bin/demo "$@"
