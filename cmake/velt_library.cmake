# The library: everything once, kernels for each instruction set.
#
# Files named *_kernels.cpp in kernels/ hold numeric loops. They are compiled for SSE4.1, for AVX with F16C and for
# AVX-512, each time in a namespace of its own (VELT_ISA), and the library chooses between them when it is first used.

# These flags come after those that a distribution or a larger project sets for everything. With -ffast-math numbers are
# wrong, also where only the linker knows it, and with -funsigned-char models are refused. -flto loses the names of
# kernels that are joined below. Newer processors have kernels of their own, whatever -march says. All are one group, as
# CMake leaves out a flag that has already been given.
string(JOIN " " flags
  $<$<NOT:$<CONFIG:Debug,MinSizeRel,Sanitize>>:-O3>   # at -O2 GCC vectorises no loop of unknown length
  -fno-fast-math -fno-unsafe-math-optimizations -fno-math-errno -fno-trapping-math
  -ffp-contract=off                                   # products and sums are rounded apart
  -march=x86-64 -mno-avx -msse4.1 -fno-lto -fsigned-char -fexceptions -frtti
  $<$<CXX_COMPILER_ID:GNU>:-fno-gnu-unique>)
add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:SHELL:${flags}>")
add_link_options("SHELL:-O3 -fno-fast-math -fno-unsafe-math-optimizations")
set_directory_properties(PROPERTIES INCLUDE_DIRECTORIES "")   # a larger project may have a foundation/view.h, too

add_library(velt_flags INTERFACE)
target_include_directories(velt_flags INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
if(VELT_WERROR AND CMAKE_CXX_COMPILER_ID STREQUAL GNU AND NOT VELT_SANITIZE)
  target_compile_options(velt_flags INTERFACE -Wall -Wextra -Wno-restrict -Werror)
else()   # the code follows the warnings of GCC, which the sanitizers' checks mislead
  target_compile_options(velt_flags INTERFACE -w)
endif()
find_package(Threads REQUIRED)
find_path(VELT_SDT_FOLDER sys/sdt.h REQUIRED)   # static probes: systemtap-sdt-dev or systemtap-sdt-devel
target_link_libraries(velt_flags INTERFACE Threads::Threads)
if(VELT_SANITIZE)
  target_compile_options(velt_flags INTERFACE
    -O1 -g1 -fsanitize=${VELT_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(velt_flags INTERFACE -fsanitize=${VELT_SANITIZE})
endif()

file(GLOB_RECURSE core_sources CONFIGURE_DEPENDS
  platform/*.cpp foundation/*.cpp qef/*.cpp kernels/*.cpp graph/*.cpp ops/*.cpp frontend/*.cpp filters/*.cpp)
set(kernel_sources ${core_sources})
list(FILTER kernel_sources INCLUDE REGEX "/kernels/.*_kernels\\.cpp$")
list(REMOVE_ITEM core_sources ${kernel_sources})

# velt_kernels(ISA FLAGS...): the kernels for one instruction set. They take longest, so that they begin first.
function(velt_kernels isa)
  set(target velt_kernels_${isa})
  add_library(${target} OBJECT ${kernel_sources})
  target_link_libraries(${target} PUBLIC velt_flags)
  target_compile_definitions(${target} PRIVATE VELT_ISA=${isa})
  target_compile_options(${target} PRIVATE ${ARGN})
  if(VELT_SANITIZE)
    target_compile_options(${target} PRIVATE "SHELL:-include ${PROJECT_SOURCE_DIR}/cmake/watched_accesses.h")
  endif()
  # Kernels keep whole blocks of registers on the stack; watching those takes minutes to compile.
  if(VELT_SANITIZE MATCHES address)
    target_compile_options(${target} PRIVATE "SHELL:--param asan-stack=0")
  endif()
endfunction()
# Without AVX, GCC 12 moves some halves through MMX registers and leaves them so: the caller's long doubles become NaN.
velt_kernels(sse -mno-mmx)
velt_kernels(avx -mavx -mno-avx2 -mf16c)
# The compiler's own header for AVX-512 reads variables before they have a value; the other builds keep the warnings.
velt_kernels(avx512 -mavx512f -mavx512bw -mavx512dq -mavx512vl -mf16c -Wno-uninitialized -Wno-maybe-uninitialized)

# join_neighbours(OUT SOURCE...): files that include up to eight sources of one folder each. Most of a build's time goes
# into reading headers, and neighbours read the same ones. What is private to a source has a name of its own there, since
# neighbours share a namespace.
function(join_neighbours out)
  if(VELT_SANITIZE)   # these builds prove that each source includes what it uses
    set(${out} ${ARGN} PARENT_SCOPE)
    return()
  endif()
  set(files)
  foreach(source IN LISTS ARGN)
    file(RELATIVE_PATH source ${PROJECT_SOURCE_DIR} ${source})
    cmake_path(GET source PARENT_PATH folder)
    string(REPLACE / _ folder ${folder})
    list(APPEND sources_of_${folder} ${source})
    list(LENGTH sources_of_${folder} count)
    math(EXPR part "(${count} + 7) / 8")
    set(file ${PROJECT_BINARY_DIR}/neighbours/${folder}_${part}.cpp)
    string(APPEND includes_of_${file} "#include \"${source}\"\n")
    list(APPEND files ${file})
  endforeach()
  list(REMOVE_DUPLICATES files)
  foreach(file IN LISTS files)
    file(CONFIGURE OUTPUT ${file} CONTENT "${includes_of_${file}}")
  endforeach()
  set(${out} ${files} PARENT_SCOPE)
endfunction()

# Each encoding has an encoder and a reader, and tests put trace marks of their own in the place of the library's.
set(alone ${core_sources})
list(FILTER alone INCLUDE REGEX "/sparse_weights/encodings/|/platform/marks\\.cpp$")
list(REMOVE_ITEM core_sources ${alone})
join_neighbours(core_sources ${core_sources})
add_library(velt_core OBJECT ${core_sources} ${alone})
target_link_libraries(velt_core PUBLIC velt_flags)
# Joined sources are no headers, whatever the warning says. Left to itself, this compiler clears a plan of some hundred
# bytes by an instruction that takes 14 ns to begin: a quarter of what small operations cost.
target_compile_options(velt_core PRIVATE -Wno-subobject-linkage -mtune=skylake)

# No object for newer processors is linked as it is: the linker could take its copy of an inline function from a
# shared header for everybody, and older processors would crash in it. So these objects are joined first, and
# everything but their own namespace becomes local.
set(wide_objects)
foreach(isa avx avx512)
  set(object ${PROJECT_BINARY_DIR}/velt_kernels_${isa}.o)
  string(LENGTH ${isa} length)   # names of a namespace are preceded by their length
  add_custom_command(OUTPUT ${object}
    COMMAND ld.bfd -r --force-group-allocation -o ${object}.joined $<TARGET_OBJECTS:velt_kernels_${isa}>
    COMMAND ${CMAKE_OBJCOPY} --wildcard --keep-global-symbol=*${length}${isa}* ${object}.joined ${object}
    COMMAND ${CMAKE_COMMAND} -E rm ${object}.joined
    DEPENDS velt_kernels_${isa} $<TARGET_OBJECTS:velt_kernels_${isa}>
    COMMAND_EXPAND_LISTS VERBATIM)
  set_source_files_properties(${object} PROPERTIES EXTERNAL_OBJECT TRUE GENERATED TRUE)
  list(APPEND wide_objects ${object})
endforeach()

add_library(velt SHARED)
add_library(velt::velt ALIAS velt)
target_sources(velt PRIVATE $<TARGET_OBJECTS:velt_core> $<TARGET_OBJECTS:velt_kernels_sse> ${wide_objects})
target_link_libraries(velt PRIVATE velt_flags)
target_include_directories(velt INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>)
# The pool's threads outlive any dlclose, so the library is never unloaded. Where a program and its plugins bring a copy
# each, every copy calls its own functions. Clang leaves the functions of its sanitizers to the program.
target_link_options(velt PRIVATE -Wl,-z,nodelete $<$<CXX_COMPILER_ID:GNU>:-Wl,-z,defs> -Wl,-Bsymbolic-functions
  -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
set_target_properties(velt PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR}
  LINK_DEPENDS ${PROJECT_SOURCE_DIR}/cmake/exports.map)

# The same code for tests of inner parts, which the shared library hides. A watched copy takes 400 MB, too much to have
# one in each test program.
set(kind_of_parts STATIC)
if(VELT_SANITIZE)
  set(kind_of_parts SHARED)
endif()
add_library(velt_parts ${kind_of_parts} EXCLUDE_FROM_ALL
  $<TARGET_OBJECTS:velt_core> $<TARGET_OBJECTS:velt_kernels_sse> ${wide_objects})
target_link_libraries(velt_parts PUBLIC velt_flags)
add_dependencies(velt_parts velt)   # otherwise make joins the objects for each of them, at the same time
