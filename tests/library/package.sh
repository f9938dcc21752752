#!/bin/bash
# package.sh SOURCE BUILD: an installed library serves a project that knows nothing but find_package and pkg-config.
set -euo pipefail
place=$(mktemp -d)
trap 'rm -rf "$place"' EXIT
cmake --install "$2" --prefix "$place/installed" > /dev/null
cmake -G Ninja -S "$1/examples" -B "$place/examples" -DCMAKE_PREFIX_PATH="$place/installed" > /dev/null
cmake --build "$place/examples" > /dev/null
"$place/examples/demo" "$1/examples/xor.qef"
for language in 'c -std=c11' 'c++ -std=c++20'; do
  gcc -x $language -Wall -Wextra -Wpedantic -Werror -fsyntax-only -I"$place/installed/include" - <<< '#include <velt/velt.h>'
done
find "$place/installed" -path '*/pkgconfig/velt.pc' | grep -q .
