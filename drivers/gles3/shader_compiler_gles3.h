// The shader compiler of the OpenGL 3.3 renderer: what its programs call the built-ins of each kind of shader, and what they define
// for render modes. Reads two project settings when it is made.
#pragma once

#include "drivers/gles_common/shader_compiler.h"

class ShaderCompilerGLES3 : public ShaderCompiler {
public:
	ShaderCompilerGLES3();
};
