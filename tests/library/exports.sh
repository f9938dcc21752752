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
! grep -vE "$programs"'|^(VELT|_ZT[ISV]N4velt12GraphOptionsE|_ZNK?4velt[0-9]+(GraphCompile|RepackWeights|GraphOptions))' <<< "$exported"
