# GLSL files become C++: drivers/gles3/shaders/copy.glsl is the class CopyShaderGLES3 in "drivers/gles3/shaders/copy.glsl.h". Programs that
# all renderers have lie in drivers/gles_common/programs/.

function(quenra_shaders target)
	set(generated "${CMAKE_BINARY_DIR}/generated")
	file(GLOB programs CONFIGURE_DEPENDS RELATIVE "${CMAKE_SOURCE_DIR}" "${CMAKE_CURRENT_SOURCE_DIR}/gles[0-9]/shaders/*.glsl"
		"${CMAKE_CURRENT_SOURCE_DIR}/gles_common/programs/*.glsl")
	file(GLOB pieces CONFIGURE_DEPENDS "${CMAKE_CURRENT_SOURCE_DIR}/gles_common/shaders/*.glsl")
	set(script "${CMAKE_SOURCE_DIR}/cmake/make_shader_program.cmake")
	foreach(program ${programs})
		set(output "${generated}/${program}")
		add_custom_command(
			OUTPUT "${output}.h" "${output}.cpp"
			COMMAND "${CMAKE_COMMAND}" "-DPROGRAM=${program}" "-DOUTPUT=${output}" -P "${script}"
			DEPENDS "${CMAKE_SOURCE_DIR}/${program}" "${script}" ${pieces}
			WORKING_DIRECTORY "${CMAKE_SOURCE_DIR}"
			COMMENT "Embedding ${program}"
			VERBATIM)
		target_sources(${target} PRIVATE "${output}.h" "${output}.cpp")
	endforeach()
	target_include_directories(${target} PUBLIC "${generated}")
endfunction()
