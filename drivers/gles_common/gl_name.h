// The name of an OpenGL object, which is deleted with whatever holds it. It is 0 until `make` is first called: records can be created
// on threads that may not call OpenGL.
#pragma once

#include "drivers/gles_common/gl.h"

#include <utility>

template <auto &Generate, auto &Delete>
class GLName {
	GLuint id = 0;

public:
	GLName() = default;
	GLName(GLName &&p_other) noexcept : id(std::exchange(p_other.id, 0)) {}
	GLName &operator=(GLName &&p_other) noexcept {
		release();
		id = std::exchange(p_other.id, 0);
		return *this;
	}
	~GLName() { release(); }

	operator GLuint() const { return id; }
	GLuint make() {
		if (id == 0) {
			Generate(1, &id);
		}
		return id;
	}
	void release() {
		if (id != 0) {
			Delete(1, &id);
			id = 0;
		}
	}
};

using TextureName = GLName<gl::GenTextures, gl::DeleteTextures>;
using BufferName = GLName<gl::GenBuffers, gl::DeleteBuffers>;
using VertexArrayName = GLName<gl::GenVertexArrays, gl::DeleteVertexArrays>;
using SamplerName = GLName<gl::GenSamplers, gl::DeleteSamplers>;
using FramebufferName = GLName<gl::GenFramebuffers, gl::DeleteFramebuffers>;
using RenderbufferName = GLName<gl::GenRenderbuffers, gl::DeleteRenderbuffers>;
