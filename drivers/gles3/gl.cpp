#include "drivers/gles3/gl.h"

namespace gl {

#define GL_DEFINE(m_type, m_name) m_type m_name = nullptr;
GL_FUNCTIONS(GL_DEFINE)
#undef GL_DEFINE

bool load(void *(*p_get_address)(const char *p_name)) {
	bool is_complete = true;
#define GL_LOOK_UP(m_type, m_name)                                                                                                            \
	m_name = reinterpret_cast<m_type>(p_get_address("gl" #m_name));                                                                        \
	is_complete = is_complete && m_name;
	GL_FUNCTIONS(GL_LOOK_UP)
#undef GL_LOOK_UP
	return is_complete;
}

} // namespace gl
