// Vertex arrays for drivers of OpenGL 2.1 that have none: what belongs to one is remembered here and set when it is bound.
#include "drivers/gles_common/gl.h"

#include <vector>

namespace gl {

namespace {

// The defaults are OpenGL's own for an attribute that was never set: disabled, four floats, no
// buffer.
struct Attribute {
	bool is_enabled = false;
	GLuint buffer = 0;
	GLint size = 4;
	GLenum type = GL_FLOAT;
	GLboolean is_normalized = GL_FALSE;
	GLsizei stride = 0;
	const void *offset = nullptr;
	GLuint divisor = 0;
};

struct Array {
	Attribute attributes[16];
	// The bound index buffer is part of a vertex array, but the bound GL_ARRAY_BUFFER is not:
	// `array_buffer` holds that one for all arrays.
	GLuint indices = 0;
	bool is_used = false;
};

// By name. The first one is what is there without any.
std::vector<Array> arrays;
GLuint current = 0;
GLuint array_buffer = 0;

decltype(BindBuffer) real_bind_buffer = nullptr;
decltype(VertexAttribPointer) real_pointer = nullptr;
decltype(EnableVertexAttribArray) real_enable = nullptr;
decltype(DisableVertexAttribArray) real_disable = nullptr;
decltype(VertexAttribDivisor) real_divisor = nullptr;

// Hands out the lowest free name from 1 on, since 0 is the array that needs no name. With 1 to 3
// in use and 2 erased, the next is 2.
void APIENTRY generate(GLsizei p_count, GLuint *r_names) {
	for (GLsizei i = 0; i < p_count; ++i) {
		size_t name = 1;
		while (name < arrays.size() && arrays[name].is_used) {
			++name;
		}
		if (name == arrays.size()) {
			arrays.emplace_back();
		}
		arrays[name].is_used = true;
		r_names[i] = GLuint(name);
	}
}

// Replays the remembered attributes into the driver's single set. Those of the array bound before
// need no saving, as the functions below record each change at once.
void APIENTRY bind(GLuint p_name) {
	if (p_name == current) {
		return;
	}
	current = p_name;
	for (GLuint i = 0; i < std::size(arrays[current].attributes); ++i) {
		const Attribute &attribute = arrays[current].attributes[i];
		if (!attribute.is_enabled) {
			real_disable(i);
			continue;
		}
		// The pointer call takes its buffer from GL_ARRAY_BUFFER, so the attribute's own is bound
		// first.
		real_bind_buffer(GL_ARRAY_BUFFER, attribute.buffer);
		real_pointer(i, attribute.size, attribute.type, attribute.is_normalized, attribute.stride, attribute.offset);
		real_enable(i);
		if (real_divisor) {
			real_divisor(i, attribute.divisor);
		}
	}
	// Binding an array must not change GL_ARRAY_BUFFER for the caller, so the loop's last binding
	// is undone.
	real_bind_buffer(GL_ARRAY_BUFFER, array_buffer);
	real_bind_buffer(GL_ELEMENT_ARRAY_BUFFER, arrays[current].indices);
}

// An array in use gives way to 0 first. The empty record has `is_used` false, so `generate` can
// give its name out again.
void APIENTRY erase(GLsizei p_count, const GLuint *p_names) {
	for (GLsizei i = 0; i < p_count; ++i) {
		if (p_names[i] == current) {
			bind(0);
		}
		arrays[p_names[i]] = Array();
	}
}

void APIENTRY bind_buffer(GLenum p_target, GLuint p_buffer) {
	real_bind_buffer(p_target, p_buffer);
	if (p_target == GL_ARRAY_BUFFER) {
		array_buffer = p_buffer;
	} else if (p_target == GL_ELEMENT_ARRAY_BUFFER) {
		arrays[current].indices = p_buffer;
	}
}

void APIENTRY set_pointer(GLuint p_index, GLint p_size, GLenum p_type, GLboolean p_is_normalized, GLsizei p_stride, const void *p_offset) {
	real_pointer(p_index, p_size, p_type, p_is_normalized, p_stride, p_offset);
	Attribute &attribute = arrays[current].attributes[p_index];
	attribute.buffer = array_buffer;
	attribute.size = p_size;
	attribute.type = p_type;
	attribute.is_normalized = p_is_normalized;
	attribute.stride = p_stride;
	attribute.offset = p_offset;
}

void APIENTRY enable(GLuint p_index) {
	real_enable(p_index);
	arrays[current].attributes[p_index].is_enabled = true;
}

void APIENTRY disable(GLuint p_index) {
	real_disable(p_index);
	arrays[current].attributes[p_index].is_enabled = false;
}

void APIENTRY set_divisor(GLuint p_index, GLuint p_divisor) {
	real_divisor(p_index, p_divisor);
	arrays[current].attributes[p_index].divisor = p_divisor;
}

} // namespace

// Keeps the driver's functions before putting its own in their place. A second run without a new
// `load` would take these for the driver's, and they would call themselves without end.
void emulate_vertex_arrays() {
	arrays.assign(1, Array());
	current = array_buffer = 0;
	real_bind_buffer = BindBuffer;
	real_pointer = VertexAttribPointer;
	real_enable = EnableVertexAttribArray;
	real_disable = DisableVertexAttribArray;
	real_divisor = VertexAttribDivisor;
	GenVertexArrays = generate;
	BindVertexArray = bind;
	DeleteVertexArrays = erase;
	BindBuffer = bind_buffer;
	VertexAttribPointer = set_pointer;
	EnableVertexAttribArray = enable;
	DisableVertexAttribArray = disable;
	// The divisor is not part of OpenGL 2.1. Where it is null it stays so, and `bind` leaves it
	// out.
	if (real_divisor) {
		VertexAttribDivisor = set_divisor;
	}
}

} // namespace gl
