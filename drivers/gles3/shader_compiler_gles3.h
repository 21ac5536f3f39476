// The shader compiler of the OpenGL 3.3 renderer.
#pragma once

#include "drivers/gles_common/shader_compiler.h"

class ShaderCompilerGLES3 : public ShaderCompiler {
public:
	ShaderCompilerGLES3() { _load_names(); }
};
