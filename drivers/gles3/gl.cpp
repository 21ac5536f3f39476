/*
 * Defines the pointers of the namespace `gl`, null at first, and fills them from one table in
 * `load`, which must run before anything is called through them.
 */
#include "drivers/gles3/gl.h"

namespace gl {

#define GL_DEFINE(m_name) decltype(&gl##m_name) m_name = nullptr;
GL_FUNCTIONS(GL_DEFINE)
GL_OPTIONAL_FUNCTIONS(GL_DEFINE)
#undef GL_DEFINE

namespace {

struct Function {
	const char *name;
	void **address;
	bool is_optional;
};

const Function FUNCTIONS[] = {
#define GL_REQUIRED(m_name) { "gl" #m_name, reinterpret_cast<void **>(&m_name), false },
#define GL_OPTIONAL(m_name) { "gl" #m_name, reinterpret_cast<void **>(&m_name), true },
	GL_FUNCTIONS(GL_REQUIRED) GL_OPTIONAL_FUNCTIONS(GL_OPTIONAL)
#undef GL_REQUIRED
#undef GL_OPTIONAL
};

} // namespace

bool load(void *(*p_get_address)(const char *p_name)) {
	bool is_complete = true;
	for (const Function &function : FUNCTIONS) {
		*function.address = p_get_address(function.name);
		// A missing function cuts short only this test; the loop still looks up the others.
		is_complete = is_complete && (*function.address || function.is_optional);
	}
	return is_complete;
}

} // namespace gl
