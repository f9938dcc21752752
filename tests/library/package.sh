#!/bin/bash
# package.sh SOURCE BUILD: checks that other projects can use the library, installed or as a subdirectory.
set -euo pipefail
place=$(mktemp -d)
trap 'rm -rf "$place"' EXIT
cmake --install "$2" --prefix "$place/installed" > /dev/null
cmake -G Ninja -S "$place/installed/share/doc/velt/examples" -B "$place/examples" \
  -DCMAKE_PREFIX_PATH="$place/installed" > /dev/null
cmake --build "$place/examples" > /dev/null
"$place/examples/demo" "$1/examples/xor.qef"
"$place/examples/stream" "$1/examples/smooth.qef"
"$place/examples/stored" "$1/examples/xor.qef" "$place/xor.velt"   # compiles
"$place/examples/stored" "" "$place/xor.velt"                        # maps the stored graph
"$place/examples/train"
"$place/examples/images"
"$place/examples/classify"

cat > "$place/user.c" <<< '#include <velt/velt.h>
int main(void) { return VELTGraphGetPackageVersion() == NULL; }'
cat > "$place/user.cpp" <<< '#include <velt/velt.hpp>
#include <velt/qef/builder.h>
#include <velt/qef/text.h>
int main() {
  const auto options = QEF::ParserOptions::Make();
  const auto program = QEF::Text::ParseProgram(QEF::QEFContext::Make(), *options,
                                               "qef 1 function f() opset tza18 { const y = 1 return y }");
  return !program || program->GetFunctions().size() != 1;
}'
export PKG_CONFIG_PATH=$(dirname "$(find "$place/installed" -name velt.pc)")
flags=$(pkg-config --cflags --libs velt)
# _GLIBCXX_DEBUG changes the layout of containers in a program, but not in the library.
for compile in "gcc -std=c11 $place/user.c" "g++ -std=c++20 $place/user.cpp" \
               "g++ -std=c++20 -D_GLIBCXX_DEBUG $place/user.cpp"; do
  $compile -Wall -Wextra -Wpedantic -Wconversion -Wshadow -Werror $flags -o "$place/user"
  LD_LIBRARY_PATH=$(pkg-config --variable=libdir velt) "$place/user"
done

# Compiler flags of a parent project must not change the library's object files.
printf '%s\n' 'cmake_minimum_required(VERSION 3.25)' 'project(larger)' 'add_compile_options(-Wpedantic -Werror)' \
  "add_subdirectory(\"$1\" velt)" > "$place/CMakeLists.txt"
object=velt/CMakeFiles/velt_kernels_sse.dir/kernels/attention/panel_kernels.cpp.o
for flags in "" "-Ofast -march=native -flto"; do
  cmake -G Ninja -S "$place" -B "$place/larger" -DCMAKE_CXX_FLAGS="$flags" -DCMAKE_INSTALL_PREFIX=/usr > /dev/null
  cmake --build "$place/larger" --target "$object"
  mv "$place/larger/$object" "$place/object${flags:+_with_flags}"
done
cmp "$place/object" "$place/object_with_flags"

# In /usr, pkg-config must not print paths: the linker would search them before those of other libraries.
PKG_CONFIG_PATH="$place/larger/velt" pkg-config --cflags --libs velt | grep '^-lvelt'
