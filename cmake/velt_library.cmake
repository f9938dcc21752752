# The library: everything once, kernels twice.
#
# Files named *_kernels.cpp hold numeric loops. They are compiled for SSE4.1 and again for AVX with F16C, each
# time in a namespace of its own (VELT_ISA), and the library chooses between the two when it is first used.

add_library(velt_flags INTERFACE)
target_include_directories(velt_flags INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
# -O3: at -O2 this compiler vectorises no loop of unknown length. Products and sums are rounded apart.
target_compile_options(velt_flags INTERFACE
  $<$<CONFIG:Release>:-O3> -msse4.1 -ffp-contract=off -fno-math-errno -fno-trapping-math
  $<$<COMPILE_LANGUAGE:CXX>:-fno-gnu-unique> -Wall -Wextra -Wno-restrict $<$<BOOL:${VELT_WERROR}>:-Werror>)
find_package(Threads REQUIRED)
target_link_libraries(velt_flags INTERFACE Threads::Threads)
if(VELT_SANITIZE)
  target_compile_options(velt_flags INTERFACE
    -O1 -g1 -fsanitize=${VELT_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(velt_flags INTERFACE -fsanitize=${VELT_SANITIZE})
endif()

file(GLOB_RECURSE core_sources CONFIGURE_DEPENDS
  platform/*.cpp foundation/*.cpp kernels/*.cpp graph/*.cpp ops/*.cpp filters/*.cpp)
set(kernel_sources ${core_sources})
list(FILTER kernel_sources INCLUDE REGEX "_kernels\\.cpp$")
list(FILTER core_sources EXCLUDE REGEX "_kernels\\.cpp$")

add_library(velt_core OBJECT ${core_sources})
target_link_libraries(velt_core PUBLIC velt_flags)

add_library(velt_kernels_sse OBJECT ${kernel_sources})
target_link_libraries(velt_kernels_sse PUBLIC velt_flags)
target_compile_definitions(velt_kernels_sse PRIVATE VELT_ISA=sse)

add_library(velt_kernels_avx OBJECT ${kernel_sources})
target_link_libraries(velt_kernels_avx PUBLIC velt_flags)
target_compile_definitions(velt_kernels_avx PRIVATE VELT_ISA=avx)
target_compile_options(velt_kernels_avx PRIVATE -mavx -mf16c)

# Kernels keep whole blocks of registers on the stack; watching those takes minutes to compile.
if(VELT_SANITIZE MATCHES address)
  target_compile_options(velt_kernels_sse PRIVATE "SHELL:--param asan-stack=0")
  target_compile_options(velt_kernels_avx PRIVATE "SHELL:--param asan-stack=0")
endif()

# No AVX object is linked as it is: the linker could take its copy of an inline function from a shared header
# for everybody, and older processors would crash in it. So these objects are joined first, and everything
# but their own namespace becomes local.
set(avx_object ${PROJECT_BINARY_DIR}/velt_kernels_avx.o)
add_custom_command(OUTPUT ${avx_object}
  COMMAND ${CMAKE_LINKER} -r --force-group-allocation -o ${avx_object}.joined $<TARGET_OBJECTS:velt_kernels_avx>
  COMMAND ${CMAKE_OBJCOPY} --wildcard --keep-global-symbol=*3avx* ${avx_object}.joined ${avx_object}
  COMMAND ${CMAKE_COMMAND} -E rm ${avx_object}.joined
  DEPENDS velt_kernels_avx $<TARGET_OBJECTS:velt_kernels_avx>
  COMMAND_EXPAND_LISTS VERBATIM)
set_source_files_properties(${avx_object} PROPERTIES EXTERNAL_OBJECT TRUE GENERATED TRUE)

add_library(velt SHARED)
add_library(velt::velt ALIAS velt)
target_sources(velt PRIVATE $<TARGET_OBJECTS:velt_core> $<TARGET_OBJECTS:velt_kernels_sse> ${avx_object})
target_link_libraries(velt PRIVATE velt_flags)
target_include_directories(velt INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>)
# The pool's threads outlive any dlclose, so the library is never unloaded.
target_link_options(velt PRIVATE -Wl,-z,nodelete -Wl,-z,defs -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
set_target_properties(velt PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR}
  LINK_DEPENDS ${PROJECT_SOURCE_DIR}/cmake/exports.map)

# The same code for tests of inner parts, which the shared library hides.
add_library(velt_parts STATIC $<TARGET_OBJECTS:velt_core> $<TARGET_OBJECTS:velt_kernels_sse> ${avx_object})
target_link_libraries(velt_parts PUBLIC velt_flags)
