# Flags, compiler cache and linker that every target shares.

# Results must be the same on every run and machine, so no contraction of multiply and add, and no -ffast-math anywhere.
# Reports name files relative to the source root.
add_compile_options(
	-ffp-contract=off
	-fno-strict-aliasing
	$<$<COMPILE_LANGUAGE:CXX>:-fno-rtti>
	-Wall
	-Wextra
	-Wno-unused-parameter
	-Wno-missing-field-initializers
	"-fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=")

if(CMAKE_SIZEOF_VOID_P EQUAL 4)
	# Files of more than 2 GB, folders on large disks, and dates after 2038.
	add_compile_definitions(_FILE_OFFSET_BITS=64 _TIME_BITS=64)
endif()

if(QUENRA_SANITIZERS)
	add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
	add_compile_options(-fsanitize-undefined-strip-path-components=2)
	add_link_options(-fsanitize=address,undefined)
	# The sanitizers' tables have millions of addresses, which each start would have to put right in a program that may lie anywhere.
	add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:-no-pie>)
	add_library(quenra_sanitizer_options OBJECT "${CMAKE_SOURCE_DIR}/cmake/sanitizer_options.cpp")
	link_libraries($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:quenra_sanitizer_options>)
endif()

# cmake/compile-cached makes paths relative, so that checkouts share what one of them has compiled.
find_program(QUENRA_CCACHE ccache)
if(QUENRA_CCACHE)
	file(RELATIVE_PATH root "${CMAKE_BINARY_DIR}" "${CMAKE_SOURCE_DIR}")
	set(CMAKE_CXX_COMPILER_LAUNCHER "${CMAKE_SOURCE_DIR}/cmake/compile-cached" "${root}" "${QUENRA_CCACHE}")
endif()

find_program(QUENRA_MOLD mold)
find_program(QUENRA_LLD ld.lld)
if(QUENRA_MOLD)
	add_link_options(-fuse-ld=mold)
elseif(QUENRA_LLD)
	add_link_options(-fuse-ld=lld)
endif()
