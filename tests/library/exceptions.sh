#!/bin/bash
# exceptions.sh LIBRARY: checks that no exception leaves a C function (foundation/report_exception.h). Lists those that
# may reach code that throws, or an indirect call, without a handler.
c_function='^VELT'
handler='\tcall .*(report|describe)_exception'
throwing='\t(call|jmp) +[*][^@]*$|<__cxa_(throw|rethrow|bad_)|<_Zn[wa]m(St11align_val_t)?@|'      # throw, and new
throwing+='<_ZSt[0-9]+(__throw|rethrow)|<_ZNK?St(10filesystem|13random_device|6thread)'           # the standard library
harmless='platform3log|11filter_free|_Sp_counted|OptionsDestroy|D[012]Ev'                         # these log or free
exec "$(dirname "$0")/guarded.sh" "$1" "$c_function" "$handler" "$throwing" "$harmless"
