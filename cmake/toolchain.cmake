# Flags, compiler cache and linker that every target shares.

# Results must be the same on every run and machine, so no contraction of multiply and add, and no -ffast-math anywhere.
# Reports name files relative to the source root.
add_compile_options(
	-ffp-contract=off
	-fno-strict-aliasing
	-fno-rtti
	-Wall
	-Wextra
	-Wno-unused-parameter
	-Wno-missing-field-initializers
	"-fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=")

if(QUENRA_SANITIZERS)
	add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
	add_link_options(-fsanitize=address,undefined)
endif()

if(QUENRA_FUZZ)
	# Lets the fuzzer see which code an input reaches.
	add_compile_options(-fsanitize=fuzzer-no-link)
	add_link_options(-fsanitize=fuzzer-no-link)
endif()

find_program(QUENRA_CCACHE ccache)
if(QUENRA_CCACHE)
	set(CMAKE_CXX_COMPILER_LAUNCHER "${CMAKE_SOURCE_DIR}/cmake/compile-cached" "${QUENRA_CCACHE}")
	set(CMAKE_C_COMPILER_LAUNCHER "${QUENRA_CCACHE}")
	add_compile_options(
		$<$<COMPILE_LANG_AND_ID:CXX,GNU>:-fpch-preprocess> "$<$<COMPILE_LANG_AND_ID:CXX,Clang>:SHELL:-Xclang -fno-pch-timestamp>")
endif()

find_program(QUENRA_MOLD mold)
find_program(QUENRA_LLD ld.lld)
if(QUENRA_MOLD)
	add_link_options(-fuse-ld=mold)
elseif(QUENRA_LLD)
	add_link_options(-fuse-ld=lld)
endif()
