#!/bin/bash
# arithmetic.sh LIBRARY: checks that exported functions compute in the default floating-point environment
# (foundation/default_fp_environment.h). Lists those that may reach arithmetic or an indirect call before they have
# replaced the program's environment.
set -euo pipefail
names=$(nm "$1" 2> /dev/null || true)        # needs symbols and inlined constructors
[[ $names == *traced_call* && $names != *default_fp_environmentC* ]] || exit 77
[[ $(readelf -p .comment "$1") != *clang* ]] || exit 77        # its jump tables look like indirect calls
forgetful=$(objdump -d --no-show-raw-insn "$1" | awk -v exported="$(nm -D --defined-only "$1" | awk '{ print $3 }')" '
  { sub(/\taddr32 /, "\t") }                  # a prefix that pads some calls
  / <.*>:$/ { name = substr($2, 2, length($2) - 3) }
  /\tv?stmxcsr|\tcall .*(traced_call|CompileScope)C/ { is_usual[name] }
  /\tv?(add|sub|mul|div|sqrt|round|cvt)[a-z0-9]*[sp][sd]|\t(call|jmp) +\*[^@]*$/ { computes[name] }
  /\t(call|j[a-z]+) .*>$/ && !/@plt>$/ { calls[name] = calls[name] " " substr($NF, 2, length($NF) - 2) }

  function leads_to_arithmetic(name,   next_names, count, i) {
    if (name in seen || name in is_usual || name ~ harmless) return 0
    seen[name]
    if (name in computes) return 1
    count = split(calls[name], next_names)
    for (i = 1; i <= count; ++i) if (leads_to_arithmetic(next_names[i])) return 1
    return 0
  }
  END {
    # Functions that log, allocate, free, return a value or register something. The conversion in the last one is exact.
    harmless = "platform3log|12filter_alloc|11filter_free|_Sp_counted|Destroy|D[012]Ev|GetStateSize|GetPointer|" \
               "10QEFContext4Make|14ProgramBuilderC|RegisterOpsets|Fp168GetFloat"
    if (!("VELTMatMul" in is_usual)) print "even VELTMatMul, which has it: this shows nothing"
    count = split(exported, functions, "\n")
    for (k = 1; k <= count; ++k) {
      delete seen
      if (leads_to_arithmetic(functions[k])) print functions[k]
    }
  }' | c++filt)
diff /dev/null <(printf '%s' "$forgetful")
