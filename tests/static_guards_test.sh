#!/usr/bin/env bash
# usage: static_guards_test.sh NM LIBRARY...
# Fails on a static that a function initialises when it first runs. If another thread forks meanwhile, the child waits
# for that initialisation for ever. sys::onlyOne is for these.
set -euo pipefail
nm=$1
shift
symbols=$("$nm" --demangle "$@")
! grep "guard variable" <<<"$symbols"
