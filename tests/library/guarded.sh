#!/bin/bash
# guarded.sh LIBRARY EXPORTS GUARD TARGET HARMLESS: follows the calls of all exported functions whose names match EXPORTS
# in the disassembled library. Lists those that may reach an instruction that matches TARGET without passing a function
# with an instruction that matches GUARD. Doesn't follow calls of functions whose names match HARMLESS.
set -euo pipefail
names=$(nm "$1" 2> /dev/null || true)        # needs symbols and inlined constructors
[[ $names == *traced_call* && $names != *default_fp_environmentC* ]] || exit 77
[[ $(readelf -p .comment "$1") != *clang* ]] || exit 77        # its jump tables look like indirect calls
exported=$(nm -D --defined-only "$1" | awk '{ print $3 }' | grep -E "$2")
unguarded=$(objdump -d --no-show-raw-insn "$1" |
    awk -v exported="$exported" -v guard="$3" -v target="$4" -v harmless="$5" '
  # The name in <name>. Rarely executed code of a function, such as its exception handlers, lies in <name.cold>.
  function read_name(text) {
    gsub(/^<|(\.cold)?(\+0x[0-9a-f]+)?>:?$/, "", text)
    return text
  }
  { sub(/\taddr32 /, "\t") }                  # a prefix that pads some calls
  / <.*>:$/ { name = read_name($2) }
  $0 ~ guard { has_guard[name] }
  $0 ~ target { has_target[name] }
  /\t(call|j[a-z]+) .*>$/ && !/@plt>$/ { calls[name] = calls[name] " " read_name($NF) }

  function reaches_target(name,   next_names, count, i) {
    if (name in seen || name in has_guard || name ~ harmless) return 0
    seen[name]
    if (name in has_target) return 1
    count = split(calls[name], next_names)
    for (i = 1; i <= count; ++i) if (reaches_target(next_names[i])) return 1
    return 0
  }
  END {
    if (!("VELTMatMul" in has_guard)) print "even VELTMatMul, which has a guard: this shows nothing"
    count = split(exported, functions, "\n")
    for (k = 1; k <= count; ++k) {
      delete seen
      if (reaches_target(functions[k])) print functions[k]
    }
  }' | c++filt)
diff /dev/null <(printf '%s' "$unguarded")
