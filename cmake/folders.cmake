# One library a folder. Its sources are found by a glob that reconfigures, so a new file touches no shared list.

function(quenra_sources out)
	file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE "${CMAKE_CURRENT_SOURCE_DIR}" "${CMAKE_CURRENT_SOURCE_DIR}/*.cpp")
	set(${out} ${sources} PARENT_SCOPE)
endfunction()

function(quenra_library name)
	quenra_sources(sources)
	add_library(${name} STATIC ${sources})
	target_include_directories(${name} PUBLIC "${CMAKE_SOURCE_DIR}")
endfunction()
