# Builds the library. Files named *_kernels.cpp in kernels/ contain numeric loops. They are compiled for SSE4.1, for AVX
# with F16C, and for AVX-512, each time in another namespace (VELT_ISA). The library chooses between them at its first
# use. All other files are compiled once.

# These flags override those that a distribution or a larger project sets for all its code:
# - -ffast-math computes wrong results, even if only the linker gets it;
# - -funsigned-char makes the library reject valid models;
# - -flto removes the symbols of the kernels that are linked into one object below;
# - -march must not choose a newer processor: kernels for those are compiled separately.
# They are a single string, because CMake removes repeated flags.
string(JOIN " " flags
  $<$<NOT:$<CONFIG:Debug,MinSizeRel,Sanitize>>:-O3>   # at -O2, GCC doesn't vectorize loops of unknown length
  -fno-fast-math -fno-unsafe-math-optimizations -fno-math-errno -fno-trapping-math
  -ffp-contract=off                                   # products and sums are rounded separately
  -march=x86-64 -mno-avx -msse4.1 -fno-lto -fsigned-char -fexceptions -frtti
  $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique>)
add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:SHELL:${flags}>")
add_link_options("SHELL:-O3 -fno-fast-math -fno-unsafe-math-optimizations")
set_directory_properties(PROPERTIES INCLUDE_DIRECTORIES "")   # a larger project may also have a foundation/view.h

add_library(velt_flags INTERFACE)
target_include_directories(velt_flags INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
if(NOT VELT_WERROR OR VELT_SANITIZE)   # sanitizers cause false warnings
  target_compile_options(velt_flags INTERFACE -w)
elseif(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  target_compile_options(velt_flags INTERFACE -Wall -Wextra -Wno-restrict ${werror})
else()
  # Clang doesn't know `#pragma GCC ivdep` and some warnings that are turned off for GCC. It also warns of a deprecated
  # function in the standard library of GCC 12, which std::stable_sort calls.
  target_compile_options(velt_flags INTERFACE -Wall -Wextra -Wno-unknown-pragmas -Wno-unknown-warning-option
    -Wno-deprecated-declarations ${werror})
endif()
find_package(Threads REQUIRED)
find_path(VELT_SDT_FOLDER sys/sdt.h REQUIRED)   # static probes, in the package systemtap-sdt-dev or systemtap-sdt-devel
target_link_libraries(velt_flags INTERFACE Threads::Threads)
if(VELT_SANITIZE)
  # Checks for null pointers and object sizes take an eighth of the compile time. The address sanitizer finds nearly all
  # of these errors, too.
  target_compile_options(velt_flags INTERFACE
    -O1 -g1 -fsanitize=${VELT_SANITIZE} -fno-sanitize=null,object-size -fno-sanitize-recover=all
    -fno-omit-frame-pointer)
  target_link_options(velt_flags INTERFACE -fsanitize=${VELT_SANITIZE})
endif()

file(GLOB_RECURSE core_sources CONFIGURE_DEPENDS
  platform/*.cpp foundation/*.cpp qef/*.cpp kernels/*.cpp graph/*.cpp ops/*.cpp frontend/*.cpp filters/*.cpp)
set(kernel_sources ${core_sources})
list(FILTER kernel_sources INCLUDE REGEX "/kernels/.*_kernels\\.cpp$")
list(REMOVE_ITEM core_sources ${kernel_sources})

# Transposing a block of fp16 elements is a loop of 200 bytes, which takes up to 1.2 times as long at some addresses.
set_source_files_properties(${PROJECT_SOURCE_DIR}/kernels/conversion/transpose_kernels.cpp
                            PROPERTIES COMPILE_OPTIONS -falign-loops=32)

# velt_kernels(ISA FLAGS...) compiles the kernels for an instruction set. These targets come first, because they take
# longest.
function(velt_kernels isa)
  set(target velt_kernels_${isa})
  add_library(${target} OBJECT ${kernel_sources})
  target_link_libraries(${target} PUBLIC velt_flags)
  target_compile_definitions(${target} PRIVATE VELT_ISA=${isa})
  target_compile_options(${target} PRIVATE ${ARGN})
  if(VELT_SANITIZE)
    target_compile_options(${target} PRIVATE "SHELL:-include ${PROJECT_SOURCE_DIR}/cmake/watched_accesses.h")
  endif()
  # Kernels keep arrays of vectors on the stack. Instrumenting these takes the compiler minutes.
  if(VELT_SANITIZE MATCHES address)
    target_compile_options(${target} PRIVATE "SHELL:--param asan-stack=0")
  endif()
endfunction()
# Without AVX, GCC 12 moves some 64-bit halves through MMX registers and doesn't reset these. The caller's long doubles
# would become NaN.
velt_kernels(sse -mno-mmx)
velt_kernels(avx -mavx -mno-avx2 -mf16c)
# GCC's header for AVX-512 uses uninitialized variables on purpose. Kernels get these warnings in the other two builds.
velt_kernels(avx512 -mavx512f -mavx512bw -mavx512dq -mavx512vl -mf16c -Wno-uninitialized -Wno-maybe-uninitialized)

# group_sources(OUT SOURCE...) writes files that include up to eight sources of a folder each, and returns their names
# (a unity build). Most of the build time is spent on headers, and sources of a folder include the same ones. Private
# names must be unique in a folder, since these sources share their anonymous namespaces.
function(group_sources out)
  set(files)
  foreach(source IN LISTS ARGN)
    file(RELATIVE_PATH source ${PROJECT_SOURCE_DIR} ${source})
    cmake_path(GET source PARENT_PATH folder)
    string(REPLACE / _ folder ${folder})
    list(APPEND sources_of_${folder} ${source})
    list(LENGTH sources_of_${folder} count)
    math(EXPR part "(${count} + 7) / 8")
    set(file ${PROJECT_BINARY_DIR}/unity/${folder}_${part}.cpp)
    string(APPEND includes_of_${file} "#include \"${source}\"\n")
    list(APPEND files ${file})
  endforeach()
  list(REMOVE_DUPLICATES files)
  foreach(file IN LISTS files)
    file(CONFIGURE OUTPUT ${file} CONTENT "${includes_of_${file}}")
  endforeach()
  set(${out} ${files} PARENT_SCOPE)
endfunction()

# These sources aren't grouped: encodings of sparse weights use the same private names, and tests replace the library's
# trace marks.
set(single_sources ${core_sources})
list(FILTER single_sources INCLUDE REGEX "/sparse_weights/encodings/|/platform/marks\\.cpp$")
list(REMOVE_ITEM core_sources ${single_sources})
group_sources(core_sources ${core_sources})
add_library(velt_core OBJECT ${core_sources} ${single_sources})
target_link_libraries(velt_core PUBLIC velt_flags)
# -Wsubobject-linkage takes grouped sources for headers. Without -mtune, GCC clears plans of some hundred bytes with
# `rep stos`, which takes 14 ns to start: a quarter of the time of small operations. -ftree-slp-vectorize would copy
# adjacent members of structs with one vector instruction. If they were just stored one by one, this load waits for all
# of these stores, and small operations take up to 1.2 times as long.
target_compile_options(velt_core PRIVATE -Wno-subobject-linkage -mtune=skylake -fno-tree-slp-vectorize)
# Data movement keeps it, because its loops copy adjacent elements. Without it, gathers take up to 1.9 times as long.
set(copying_sources ${core_sources})
list(FILTER copying_sources INCLUDE REGEX "data_movement")
set_source_files_properties(${copying_sources} PROPERTIES COMPILE_OPTIONS -ftree-slp-vectorize)

# Objects for newer processors can't be linked directly: the linker could choose their copy of an inline function for
# all callers, which would crash on older processors. So these objects are linked into one, in which all symbols outside
# of the instruction set's namespace become local.
set(avx_objects)
foreach(isa avx avx512)
  set(object ${PROJECT_BINARY_DIR}/velt_kernels_${isa}.o)
  string(LENGTH ${isa} length)   # mangled names contain the length of each name
  add_custom_command(OUTPUT ${object}
    COMMAND ld.bfd -r --force-group-allocation -o ${object}.linked $<TARGET_OBJECTS:velt_kernels_${isa}>
    COMMAND ${CMAKE_OBJCOPY} --wildcard --keep-global-symbol=*${length}${isa}* ${object}.linked ${object}
    COMMAND ${CMAKE_COMMAND} -E rm ${object}.linked
    DEPENDS velt_kernels_${isa} $<TARGET_OBJECTS:velt_kernels_${isa}>
    COMMAND_EXPAND_LISTS VERBATIM)
  set_source_files_properties(${object} PROPERTIES EXTERNAL_OBJECT TRUE GENERATED TRUE)
  list(APPEND avx_objects ${object})
endforeach()

add_library(velt SHARED)
add_library(velt::velt ALIAS velt)
target_sources(velt PRIVATE $<TARGET_OBJECTS:velt_core> $<TARGET_OBJECTS:velt_kernels_sse> ${avx_objects})
target_link_libraries(velt PRIVATE velt_flags)
target_include_directories(velt INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>)
# - nodelete: the threads of the pool would crash if dlclose unloaded the library.
# - -Bsymbolic-functions: if a program and its plugins have their own copies of the library, each copy calls its own
#   functions.
# - defs: undefined symbols are errors, except with Clang, whose sanitizers are linked into programs only.
target_link_options(velt PRIVATE -Wl,-z,nodelete $<$<CXX_COMPILER_ID:GNU>:-Wl,-z,defs> -Wl,-Bsymbolic-functions
  -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
set_target_properties(velt PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR}
  LINK_DEPENDS ${PROJECT_SOURCE_DIR}/cmake/exports.map)

# The same objects for tests of internal functions, which the shared library doesn't export. With sanitizers, they are a
# shared library: they take 400 MB, too much for each test program.
set(internals_type STATIC)
if(VELT_SANITIZE)
  set(internals_type SHARED)
endif()
add_library(velt_parts ${internals_type} EXCLUDE_FROM_ALL
  $<TARGET_OBJECTS:velt_core> $<TARGET_OBJECTS:velt_kernels_sse> ${avx_objects})
target_link_libraries(velt_parts PUBLIC velt_flags)
add_dependencies(velt_parts velt)   # otherwise `make` runs the linker commands above twice, at the same time
