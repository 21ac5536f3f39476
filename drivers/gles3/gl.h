// OpenGL's entry points, looked up at run time: the player starts on machines without OpenGL too.
//
// Each function has its own name in the namespace `gl`, without the prefix: gl::Clear(GL_COLOR_BUFFER_BIT).
#pragma once

// Only their types are used.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

// clang-format off
#define GL_FUNCTIONS(X) \
	/* Textures and images */ \
	X(ActiveTexture) X(BindTexture) X(CompressedTexImage2D) X(CompressedTexImage3D) X(CompressedTexSubImage2D) \
	X(CompressedTexSubImage3D) X(CopyTexImage2D) X(CopyTexSubImage2D) X(CopyTexSubImage3D) X(DeleteTextures) X(GenTextures) \
	X(GenerateMipmap) X(GetCompressedTexImage) X(GetTexImage) X(GetTexLevelParameteriv) X(GetTexParameterfv) X(GetTexParameteriv) \
	X(IsTexture) X(PixelStorei) X(TexBuffer) X(TexImage2D) X(TexImage2DMultisample) X(TexImage3D) X(TexImage3DMultisample) \
	X(TexParameterf) X(TexParameterfv) X(TexParameteri) X(TexParameteriv) X(TexSubImage2D) X(TexSubImage3D) \
	/* Samplers */ \
	X(BindSampler) X(DeleteSamplers) X(GenSamplers) X(SamplerParameterf) X(SamplerParameteri) \
	/* Framebuffers */ \
	X(BindFramebuffer) X(BindRenderbuffer) X(BlitFramebuffer) X(CheckFramebufferStatus) X(Clear) X(ClearBufferfi) X(ClearBufferfv) \
	X(ClearBufferiv) X(ClearBufferuiv) X(ClearColor) X(ClearDepth) X(ClearStencil) X(DeleteFramebuffers) X(DeleteRenderbuffers) \
	X(DrawBuffer) X(DrawBuffers) X(FramebufferRenderbuffer) X(FramebufferTexture) X(FramebufferTexture1D) X(FramebufferTexture2D) \
	X(FramebufferTexture3D) X(FramebufferTextureLayer) X(GenFramebuffers) X(GenRenderbuffers) \
	X(GetFramebufferAttachmentParameteriv) X(GetRenderbufferParameteriv) X(IsFramebuffer) X(IsRenderbuffer) X(ReadBuffer) \
	X(ReadPixels) X(RenderbufferStorage) X(RenderbufferStorageMultisample) \
	/* State */ \
	X(BlendColor) X(BlendEquation) X(BlendEquationSeparate) X(BlendFunc) X(BlendFuncSeparate) X(ColorMask) X(ColorMaski) \
	X(CullFace) X(DepthFunc) X(DepthMask) X(DepthRange) X(Disable) X(Disablei) X(Enable) X(Enablei) X(FrontFace) X(Hint) \
	X(IsEnabled) X(LineWidth) X(LogicOp) X(PointSize) X(PolygonMode) X(PolygonOffset) X(SampleCoverage) X(Scissor) X(StencilFunc) \
	X(StencilFuncSeparate) X(StencilMask) X(StencilMaskSeparate) X(StencilOp) X(StencilOpSeparate) X(Viewport) \
	/* Buffers */ \
	X(BindBuffer) X(BindBufferBase) X(BindBufferRange) X(BufferData) X(BufferSubData) X(CopyBufferSubData) X(DeleteBuffers) \
	X(FlushMappedBufferRange) X(GenBuffers) X(GetBufferParameteriv) X(GetBufferSubData) X(IsBuffer) X(MapBuffer) X(MapBufferRange) \
	X(UnmapBuffer) \
	/* Vertices and drawing */ \
	X(BindVertexArray) X(DeleteVertexArrays) X(DisableVertexAttribArray) X(DrawArrays) X(DrawArraysInstanced) X(DrawElements) \
	X(DrawElementsBaseVertex) X(DrawElementsInstanced) X(DrawElementsInstancedBaseVertex) X(DrawRangeElements) \
	X(EnableVertexAttribArray) X(GenVertexArrays) X(IsVertexArray) X(MultiDrawArrays) X(MultiDrawElements) \
	X(PrimitiveRestartIndex) X(VertexAttrib1f) X(VertexAttrib2f) X(VertexAttrib3f) X(VertexAttrib4f) X(VertexAttrib4fv) \
	X(VertexAttribDivisor) X(VertexAttribI4i) X(VertexAttribI4ui) X(VertexAttribIPointer) X(VertexAttribPointer) \
	/* Transform feedback */ \
	X(BeginTransformFeedback) X(EndTransformFeedback) X(TransformFeedbackVaryings) \
	/* Programs */ \
	X(AttachShader) X(BindAttribLocation) X(BindFragDataLocation) X(CompileShader) X(CreateProgram) X(CreateShader) \
	X(DeleteProgram) X(DeleteShader) X(DetachShader) X(GetActiveAttrib) X(GetActiveUniform) X(GetActiveUniformBlockiv) \
	X(GetActiveUniformsiv) X(GetAttribLocation) X(GetFragDataLocation) X(GetProgramInfoLog) X(GetProgramiv) X(GetShaderInfoLog) \
	X(GetShaderiv) X(GetUniformBlockIndex) X(GetUniformIndices) X(GetUniformLocation) X(GetUniformfv) X(GetUniformiv) \
	X(LinkProgram) X(ShaderSource) X(Uniform1f) X(Uniform1fv) X(Uniform1i) X(Uniform1iv) X(Uniform1ui) X(Uniform1uiv) X(Uniform2f) \
	X(Uniform2fv) X(Uniform2i) X(Uniform2iv) X(Uniform2ui) X(Uniform3f) X(Uniform3fv) X(Uniform3i) X(Uniform3iv) X(Uniform4f) \
	X(Uniform4fv) X(Uniform4i) X(Uniform4iv) X(UniformBlockBinding) X(UniformMatrix2fv) X(UniformMatrix3fv) X(UniformMatrix4fv) \
	X(UseProgram) X(ValidateProgram) \
	/* Queries */ \
	X(BeginQuery) X(DeleteQueries) X(EndQuery) X(GenQueries) X(GetQueryObjectiv) X(GetQueryObjectui64v) X(GetQueryObjectuiv) \
	X(QueryCounter) \
	/* What the context is and does */ \
	X(ClientWaitSync) X(DeleteSync) X(FenceSync) X(Finish) X(Flush) X(GetBooleanv) X(GetError) X(GetFloatv) X(GetInteger64v) \
	X(GetIntegeri_v) X(GetIntegerv) X(GetString) X(GetStringi)

// Null where the context doesn't have them.
#define GL_OPTIONAL_FUNCTIONS(X) X(DebugMessageCallbackARB) X(DebugMessageControlARB)
// clang-format on

namespace gl {

// `decltype(&gl##m_name)` takes the type from the prototype in the system headers, so arguments,
// result and calling convention match exactly: for Clear this gives `extern decltype(&glClear)
// Clear;`. The operand of `decltype` is not evaluated, so naming the prototype here does not
// require the function when linking. A name without a prototype does not compile, which is why
// GL_GLEXT_PROTOTYPES has to be defined before glext.h is included. `extern` only declares; the
// one definition of each pointer is in gl.cpp.
#define GL_DECLARE(m_name) extern decltype(&gl##m_name) m_name;
// The same two lists produce these declarations, the definitions in gl.cpp and the table that
// `load` walks, so one entry such as `X(Clear)` adds a function everywhere and the three cannot
// drift apart. The list that a name is in decides what its absence means: from this one it makes
// `load` return false, from the optional one it leaves a null pointer after a load that succeeded,
// so callers test those before use. There is one set of pointers for the whole process, and
// another `load` overwrites it.
GL_FUNCTIONS(GL_DECLARE)
GL_OPTIONAL_FUNCTIONS(GL_DECLARE)
#undef GL_DECLARE

// With the context current that the functions are for. False when one is missing.
bool load(void *(*p_get_address)(const char *p_name));

} // namespace gl
