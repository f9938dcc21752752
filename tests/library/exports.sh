#!/bin/bash
# exports.sh LIBRARY HEADERS: the library exports the functions that its headers declare, and no others.
set -euo pipefail
declarations() { cat "$@" | tr '\n' ' ' | grep -oE 'VELT_API [^;{]*'; }
declared=$(declarations "$2"/*.h | grep -oE 'VELT[A-Za-z0-9_]+ *\(' | tr -d ' (' | sort -u)
exported=$(nm -D --defined-only "$1" | awk '{ sub(/@.*/, "", $3); print $3 }' | sort -u)
diff <(echo "$declared") <(grep '^VELT' <<< "$exported")

# The names of the functions that make and read programs.
declared=$(declarations "$2"/qef/*.h | sed -E 's/ *\(.*//; s/.*[ &*]//' | sort -u)
programs='^_ZNK?(3QEF|4velt14RegisterOpsets)'
diff <(echo "$declared") <(grep -E "$programs" <<< "$exported" | c++filt | sed -E 's/(\[abi:[a-z0-9]+\])?\(.*//; s/.*:://' | sort -u)

# The other functions in C++, and nothing else but a class.
declared=$(declarations "$2"/velt.hpp | grep '(' | sed -E 's/ *\(.*//; s/.*[ &*]//' | sort -u)
others=$(grep -vE "^VELT|$programs|^_Z(T[ISV])?NK?4velt12GraphOptions" <<< "$exported")
diff <(echo "$declared") <(c++filt <<< "$others" | sed -E 's/\(.*//; s/^velt:://' | sort -u)

# Each copy of the library calls its own functions, also where a program and its plugins bring several.
found_by_name=$(readelf -rW "$1" | grep -E 'R_X86_64_(JUMP_SLO|GLOB_DA)T? .* (VELT|_ZNK?(3QEF|4velt))' || true)
diff /dev/null <(printf '%s' "$found_by_name")

# Objects in functions would be locked in a child that is forked while they are made, and end before other threads do:
# `lazy_static` makes them. Those of a thread would wait for whoever loads a library: `per_thread` keeps them. The C
# library's languages have a lock that stays locked in such a child, too: `decimal` needs none.
kept=$(nm -D --undefined-only "$1" | grep -E '__cxa_(guard_acquire|atexit|thread_atexit)|(set|new|dup|free)locale' || true)
diff /dev/null <(printf '%s' "$kept")
