#!/bin/bash
# exports.sh LIBRARY HEADERS: checks that the library exports exactly the functions that its headers declare.
set -euo pipefail
declarations() { cat "$@" | tr '\n' ' ' | grep -oE 'VELT_API [^;{]*'; }
declared=$(declarations "$2"/*.h | grep -oE 'VELT[A-Za-z0-9_]+ *\(' | tr -d ' (' | sort -u)
exported=$(nm -D --defined-only "$1" | awk '{ sub(/@.*/, "", $3); print $3 }' | sort -u)
diff <(echo "$declared") <(grep '^VELT' <<< "$exported")

# The functions that build and read programs.
declared=$(declarations "$2"/qef/*.h | sed -E 's/ *\(.*//; s/.*[ &*]//' | sort -u)
programs='^_ZNK?(3QEF|4velt14RegisterOpsets)'
diff <(echo "$declared") <(grep -E "$programs" <<< "$exported" | c++filt | sed -E 's/(\[abi:[a-z0-9]+\])?\(.*//; s/.*:://' | sort -u)

# The other C++ functions. Except for the members of one class, nothing else may be exported.
declared=$(declarations "$2"/velt.hpp | grep '(' | sed -E 's/ *\(.*//; s/.*[ &*]//' | sort -u)
others=$(grep -vE "^VELT|$programs|^_Z(T[ISV])?NK?4velt12GraphOptions" <<< "$exported")
diff <(echo "$declared") <(c++filt <<< "$others" | sed -E 's/\(.*//; s/^velt:://' | sort -u)

# The library must call its own functions directly, not by name: a program and its plugins may load several copies.
found_by_name=$(readelf -rW "$1" | grep -E 'R_X86_64_(JUMP_SLO|GLOB_DA)T? .* (VELT|_ZNK?(3QEF|4velt))' || true)
diff /dev/null <(printf '%s' "$found_by_name")

# Some features of the language and of the C library aren't safe here:
# - A static object in a function stays locked in a child that is forked while another thread creates it, and is
#   destroyed while other threads still run. `lazy_static` avoids both.
# - The destructor of a thread_local object is registered under the loader's lock. `per_thread` needs no such lock.
# - Functions for locales have a lock that may stay locked in a forked child, too. `decimal` needs no locale.
kept=$(nm -D --undefined-only "$1" | grep -E '__cxa_(guard_acquire|atexit|thread_atexit)|(set|new|dup|free)locale' || true)
diff /dev/null <(printf '%s' "$kept")
