#!/usr/bin/env bash
# Holds scripts/check-layers against small trees with one include each.
set -euo pipefail
check=$(dirname "$0")/../scripts/check-layers
tree=$(mktemp -d)
trap 'rm -rf "$tree"' EXIT

expect() {
    local verdict=$1 file=$2 include=$3 got=accepted
    rm -rf "${tree:?}"/*
    mkdir -p "$tree/$(dirname "$file")"
    echo "#include $include" >"$tree/$file"
    "$check" "$tree" >/dev/null 2>&1 || got=refused
    [ "$got" = "$verdict" ] || { echo "$file including $include was $got" >&2; exit 1; }
}

expect accepted src/device/a.cpp '"memory/b.h"'
expect refused src/memory/a.cpp '"device/b.h"'
expect refused src/memory/a.cpp '"../device/b.h"'
expect accepted src/platform/travik/a.cpp '"hardware/b.h"'
expect refused src/platform/travik/a.cpp '"memory/b.h"'
expect refused src/platform/system/a.cpp '"support/b.h"'
expect refused src/render/pass/a.cpp '"render/context/b.h"'
expect refused src/bundle/a.cpp '"tests/support/b.h"'
expect refused include/nyxel/a.h '"platform/system/b.h"'
expect accepted examples/a.cpp '<nyxel/device.h>'
expect refused examples/a.cpp '"support/b.h"'
