#!/bin/bash
# package.sh SOURCE BUILD: an installed library serves projects that know nothing but find_package or pkg-config.
set -euo pipefail
place=$(mktemp -d)
trap 'rm -rf "$place"' EXIT
cmake --install "$2" --prefix "$place/installed" > /dev/null
cmake -G Ninja -S "$1/examples" -B "$place/examples" -DCMAKE_PREFIX_PATH="$place/installed" > /dev/null
cmake --build "$place/examples" > /dev/null
"$place/examples/demo" "$1/examples/xor.qef"
"$place/examples/stream" "$1/examples/smooth.qef"
"$place/examples/stored" "$1/examples/xor.qef" "$place/xor.velt"   # compiles
"$place/examples/stored" "" "$place/xor.velt"                        # maps what is there
"$place/examples/train"
"$place/examples/images"
"$place/examples/classify"

cat > "$place/user.c" <<< '#include <velt/velt.h>
int main(void) { return VELTGraphGetPackageVersion() == NULL; }'
(printf '#include <velt/%s>\n' velt.hpp qef/builder.h qef/text.h; tail -1 "$place/user.c") > "$place/user.cpp"
export PKG_CONFIG_PATH=$(dirname "$(find "$place/installed" -name velt.pc)")
flags=$(pkg-config --cflags --libs velt)
for compile in "gcc -std=c11 $place/user.c" "g++ -std=c++20 $place/user.cpp"; do
  $compile -Wall -Wextra -Wpedantic -Wconversion -Wshadow -Werror $flags -o "$place/user"
  LD_LIBRARY_PATH=$(pkg-config --variable=libdir velt) "$place/user"
done
