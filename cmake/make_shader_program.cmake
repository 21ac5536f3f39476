# Makes OUTPUT.h and OUTPUT.cpp of the GLSL file PROGRAM, such as drivers/gles3/shaders/copy.glsl. Runs in the source root.
#
# The file lists what the renderer addresses, a name on each line, and then brings the two texts:
#
#	[conditionals]    USE_LOD                      what a variant may define
#	[uniforms]        mip_level
#	[attributes]      vertex 0                     locations that the text doesn't fix itself
#	[samplers]        source 0                     texture units; -1 is the last one
#	[blocks]          UniformData 0                binding points
#	[feedback]        normal_out ENABLE_NORMAL     what vertices write back, and the conditional that it takes
#	[vertex]
#	[fragment]
#
# Texts may `#include "drivers/gles_common/shaders/NAME.glsl"`.

cmake_minimum_required(VERSION 3.25)

if(PROGRAM MATCHES "^drivers/(gles[0-9])/shaders/([a-z0-9_]+)\\.glsl$")
	set(base_header "drivers/${CMAKE_MATCH_1}/shader_${CMAKE_MATCH_1}.h")
	string(TOUPPER ${CMAKE_MATCH_1} suffix)
elseif(PROGRAM MATCHES "^drivers/gles_common/(programs)/([a-z0-9_]+)\\.glsl$")
	set(base_header "drivers/gles_common/shader_gles.h")
	set(suffix GLES)
else()
	message(FATAL_ERROR "No place for a program: ${PROGRAM}")
endif()
string(REPLACE "_" ";" words ${CMAKE_MATCH_2})
set(class "")
foreach(word ${words})
	string(SUBSTRING ${word} 0 1 initial)
	string(TOUPPER ${initial} initial)
	string(SUBSTRING ${word} 1 -1 rest)
	string(APPEND class "${initial}${rest}")
endforeach()

file(READ ${PROGRAM} text)
while(text MATCHES "\n(#include \"([^\"\n]+)\")")
	set(directive "${CMAKE_MATCH_1}")
	file(READ "${CMAKE_MATCH_2}" piece)
	string(REPLACE "${directive}" "${piece}" text "${text}")
endwhile()

string(FIND "${text}" "\n[vertex]\n" vertex_start)
string(FIND "${text}" "\n[fragment]\n" fragment_start)
if(vertex_start LESS 0 OR fragment_start LESS vertex_start)
	message(FATAL_ERROR "${PROGRAM} needs [vertex] and [fragment], in this order")
endif()
string(SUBSTRING "${text}" 0 ${vertex_start} interface)
math(EXPR vertex_length "${fragment_start} - ${vertex_start} - 9")
math(EXPR vertex_start "${vertex_start} + 9")
math(EXPR fragment_start "${fragment_start} + 11")
string(SUBSTRING "${text}" ${vertex_start} ${vertex_length} vertex)
string(SUBSTRING "${text}" ${fragment_start} -1 fragment)

set(sections conditionals uniforms attributes samplers blocks feedback)
foreach(section ${sections})
	set(${section}_table "")
endforeach()
set(conditional_names "")
set(conditional_enum "")
set(uniform_enum "")
set(section "")
string(REGEX REPLACE "\\[([a-z]+)\\]" "section \\1" interface "${interface}")
string(REGEX REPLACE "//[^\n]*" "" interface "${interface}")
string(REPLACE "\n" ";" lines "${interface}")
foreach(line ${lines})
	string(STRIP "${line}" line)
	if(line MATCHES "^section (conditionals|uniforms|attributes|samplers|blocks|feedback)$")
		set(section ${CMAKE_MATCH_1})
	elseif(section MATCHES "^(conditionals|uniforms)$" AND line MATCHES "^[A-Za-z0-9_]+$")
		string(APPEND ${section}_table "\n\t\"${line}\",")
		string(TOUPPER ${line} enumerator)
		if(section STREQUAL "conditionals")
			list(APPEND conditional_names ${line})
			string(APPEND conditional_enum "\n\t\t${enumerator},")
		else()
			string(APPEND uniform_enum "\n\t\t${enumerator},")
		endif()
	elseif(section MATCHES "^(attributes|samplers|blocks)$" AND line MATCHES "^([A-Za-z0-9_]+) (-?[0-9]+)$")
		string(APPEND ${section}_table "\n\t{ \"${CMAKE_MATCH_1}\", ${CMAKE_MATCH_2} },")
	elseif(section STREQUAL "feedback" AND line MATCHES "^([A-Za-z0-9_]+) ?([A-Z0-9_]*)$")
		set(name ${CMAKE_MATCH_1})
		set(conditional -1)
		if(CMAKE_MATCH_2)
			list(FIND conditional_names ${CMAKE_MATCH_2} conditional)
			if(conditional LESS 0)
				message(FATAL_ERROR "${PROGRAM}: ${name} takes an unknown conditional")
			endif()
		endif()
		string(APPEND feedback_table "\n\t{ \"${name}\", ${conditional} },")
	elseif(NOT line STREQUAL "")
		message(FATAL_ERROR "${PROGRAM}: what is \"${line}\"?")
	endif()
endforeach()
list(LENGTH conditional_names conditional_count)
if(conditional_count GREATER 32)
	message(FATAL_ERROR "${PROGRAM}: ${conditional_count} conditionals, and room for 32")
endif()

# Changes of the texts alone leave the header as it is, and so all who include it.
function(write_if_changed path content)
	if(EXISTS "${path}")
		file(READ "${path}" old)
		if(old STREQUAL content)
			return()
		endif()
	endif()
	file(WRITE "${path}" "${content}")
endfunction()

write_if_changed("${OUTPUT}.h" "// Made of ${PROGRAM}.
#pragma once

#include \"${base_header}\"

struct ${class}Program${suffix} {
	static const ShaderProgram PROGRAM;

	enum Conditional : int {${conditional_enum}
	};
	enum Uniform : int {${uniform_enum}
	};
};

using ${class}Shader${suffix} = Program${suffix}<${class}Program${suffix}>;
")

set(tables "")
set(members "")
foreach(section ${sections})
	if("${${section}_table}" STREQUAL "")
		string(APPEND members "\n\t{},")
	else()
		string(TOUPPER ${section} name)
		if(section MATCHES "^(conditionals|uniforms)$")
			set(type "const char *const")
		else()
			set(type "ShaderProgram::Binding")
		endif()
		string(APPEND tables "static constexpr ${type} ${name}[] = {${${section}_table}\n};\n")
		string(APPEND members "\n\t${name},")
	endif()
endforeach()
write_if_changed("${OUTPUT}.cpp" "// Made of ${PROGRAM}.
#include \"${PROGRAM}.h\"

${tables}
constexpr ShaderProgram ${class}Program${suffix}::PROGRAM = {
	\"${class}Shader${suffix}\",${members}
	R\"glsl(${vertex})glsl\",
	R\"glsl(${fragment})glsl\",
};
")
