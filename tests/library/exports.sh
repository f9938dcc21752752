#!/bin/bash
# exports.sh LIBRARY HEADERS: the library exports the functions that its headers declare, and no others.
set -euo pipefail
declared=$(cat "$2"/*.h | tr '\n' ' ' | grep -oE 'VELT_API [^;{]*' | grep -oE 'VELT[A-Za-z0-9_]+ *\(' | tr -d ' (' | sort -u)
exported=$(nm -D --defined-only "$1" | awk '{ sub(/@.*/, "", $3); print $3 }' | sort -u)
diff <(echo "$declared") <(grep '^VELT' <<< "$exported")
! grep -vE '^(VELT|_ZT[ISV]N4velt12GraphOptionsE|_ZNK?4velt[0-9]+(GraphCompile|RepackWeights|RegisterOpsets|GraphOptions))' <<< "$exported"
