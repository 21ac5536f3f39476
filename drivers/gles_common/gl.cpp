/*
 * Keeps a pointer for each OpenGL function in the gl namespace and fills them in load(), which
 * must run before the first call through them. The three lists are expanded twice, into the
 * variables and into a table with their names and addresses, so both stay in step.
 */
#include "drivers/gles_common/gl.h"

#include <string>

namespace gl {

#define GL_DEFINE(m_name) decltype(&gl##m_name) m_name = nullptr;
GL_BASIC_FUNCTIONS(GL_DEFINE)
GL_MODERN_FUNCTIONS(GL_DEFINE)
GL_OPTIONAL_FUNCTIONS(GL_DEFINE)
#undef GL_DEFINE

namespace {

// The order counts, as load() compares these values: whatever is greater than the version's limit
// may be missing.
enum Need {
	ALWAYS,
	MODERN,
	NEVER,
};

struct Function {
	const char *name;
	void **address;
	Need need;
};

const Function FUNCTIONS[] = {
#define GL_BASIC(m_name) { "gl" #m_name, reinterpret_cast<void **>(&m_name), ALWAYS },
#define GL_MODERN(m_name) { "gl" #m_name, reinterpret_cast<void **>(&m_name), MODERN },
#define GL_OPTIONAL(m_name) { "gl" #m_name, reinterpret_cast<void **>(&m_name), NEVER },
	GL_BASIC_FUNCTIONS(GL_BASIC) GL_MODERN_FUNCTIONS(GL_MODERN) GL_OPTIONAL_FUNCTIONS(GL_OPTIONAL)
#undef GL_BASIC
#undef GL_MODERN
#undef GL_OPTIONAL
};

} // namespace

bool load(void *(*p_get_address)(const char *p_name), Version p_version) {
	bool is_complete = true;
	for (const Function &function : FUNCTIONS) {
		void *address = p_get_address(function.name);
		// Before they became part of OpenGL, functions bore the name of their extension's kind.
		for (const char *suffix : { "EXT", "ARB" }) {
			if (!address && p_version == Version::OPENGL_2_1) {
				address = p_get_address((std::string(function.name) + suffix).c_str());
			}
		}
		*function.address = address;
		// With OpenGL 2.1, MODERN and NEVER may be missing; with 3.3, only NEVER. The loop goes on
		// after a failure, so every pointer is set, if only to null.
		is_complete = is_complete && (address || function.need > (p_version == Version::OPENGL_3_3 ? MODERN : ALWAYS));
	}
	return is_complete;
}

} // namespace gl
