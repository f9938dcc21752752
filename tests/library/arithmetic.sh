#!/bin/bash
# arithmetic.sh LIBRARY: checks that exported functions compute in the default floating-point environment
# (foundation/default_fp_environment.h). Lists those that may reach arithmetic or an indirect call before they have
# replaced the program's environment.
any_function=.
guard='\tv?stmxcsr|\tcall .*(traced_call|CompileScope)C'
arithmetic='\tv?(add|sub|mul|div|sqrt|round|cvt)[a-z0-9]*[sp][sd]|\t(call|jmp) +[*][^@]*$'
# Functions that log, allocate, free, return a value or register something. The conversion in the last one is exact.
harmless='platform3log|18describe_exception|12filter_alloc|11filter_free|_Sp_counted|Destroy|D[012]Ev|GetStateSize|'
harmless+='GetPointer|10QEFContext4Make|14ProgramBuilderC|RegisterOpsets|Fp168GetFloat'
exec "$(dirname "$0")/guarded.sh" "$1" "$any_function" "$guard" "$arithmetic" "$harmless"
