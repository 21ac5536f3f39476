// OpenGL's entry points, looked up at run time: the player starts on machines without OpenGL too.
//
// Each function has its own name in the namespace `gl`, without the prefix: gl::Clear(GL_COLOR_BUFFER_BIT).
#pragma once

// Only the types of functions are used.
#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>
#include <GL/glext.h>

// clang-format off
// Those of OpenGL 2.1 and of framebuffers, which every renderer needs.
#define GL_BASIC_FUNCTIONS(X) \
	/* Textures and images */ \
	X(ActiveTexture) X(BindTexture) X(CompressedTexImage2D) X(CompressedTexImage3D) X(CompressedTexSubImage2D) \
	X(CompressedTexSubImage3D) X(CopyTexImage2D) X(CopyTexSubImage2D) X(CopyTexSubImage3D) X(DeleteTextures) X(GenTextures) \
	X(GenerateMipmap) X(GetCompressedTexImage) X(GetTexImage) X(GetTexLevelParameteriv) X(GetTexParameterfv) X(GetTexParameteriv) \
	X(IsTexture) X(PixelStorei) X(TexImage2D) X(TexImage3D) X(TexParameterf) X(TexParameterfv) X(TexParameteri) X(TexParameteriv) \
	X(TexSubImage2D) X(TexSubImage3D) \
	/* Framebuffers */ \
	X(BindFramebuffer) X(BindRenderbuffer) X(CheckFramebufferStatus) X(Clear) X(ClearColor) X(ClearDepth) X(ClearStencil) \
	X(DeleteFramebuffers) X(DeleteRenderbuffers) X(DrawBuffer) X(DrawBuffers) X(FramebufferRenderbuffer) X(FramebufferTexture1D) \
	X(FramebufferTexture2D) X(FramebufferTexture3D) X(GenFramebuffers) X(GenRenderbuffers) X(GetFramebufferAttachmentParameteriv) \
	X(GetRenderbufferParameteriv) X(IsFramebuffer) X(IsRenderbuffer) X(ReadBuffer) X(ReadPixels) X(RenderbufferStorage) \
	/* State */ \
	X(BlendColor) X(BlendEquation) X(BlendEquationSeparate) X(BlendFunc) X(BlendFuncSeparate) X(ColorMask) X(CullFace) X(DepthFunc) \
	X(DepthMask) X(DepthRange) X(Disable) X(Enable) X(FrontFace) X(Hint) X(IsEnabled) X(LineWidth) X(LogicOp) X(PointSize) \
	X(PolygonMode) X(PolygonOffset) X(SampleCoverage) X(Scissor) X(StencilFunc) X(StencilFuncSeparate) X(StencilMask) \
	X(StencilMaskSeparate) X(StencilOp) X(StencilOpSeparate) X(Viewport) \
	/* Buffers */ \
	X(BindBuffer) X(BufferData) X(BufferSubData) X(DeleteBuffers) X(GenBuffers) X(GetBufferParameteriv) X(GetBufferSubData) \
	X(IsBuffer) X(MapBuffer) X(UnmapBuffer) \
	/* Vertices and drawing */ \
	X(DisableVertexAttribArray) X(DrawArrays) X(DrawElements) X(DrawRangeElements) X(EnableVertexAttribArray) X(MultiDrawArrays) \
	X(MultiDrawElements) X(VertexAttrib1f) X(VertexAttrib2f) X(VertexAttrib3f) X(VertexAttrib4f) X(VertexAttrib4fv) \
	X(VertexAttribPointer) \
	/* Programs */ \
	X(AttachShader) X(BindAttribLocation) X(CompileShader) X(CreateProgram) X(CreateShader) X(DeleteProgram) X(DeleteShader) \
	X(DetachShader) X(GetActiveAttrib) X(GetActiveUniform) X(GetAttribLocation) X(GetProgramInfoLog) X(GetProgramiv) \
	X(GetShaderInfoLog) X(GetShaderiv) X(GetUniformLocation) X(GetUniformfv) X(GetUniformiv) X(LinkProgram) X(ShaderSource) \
	X(Uniform1f) X(Uniform1fv) X(Uniform1i) X(Uniform1iv) X(Uniform2f) X(Uniform2fv) X(Uniform2i) X(Uniform2iv) X(Uniform3f) \
	X(Uniform3fv) X(Uniform3i) X(Uniform3iv) X(Uniform4f) X(Uniform4fv) X(Uniform4i) X(Uniform4iv) X(UniformMatrix2fv) \
	X(UniformMatrix3fv) X(UniformMatrix4fv) X(UseProgram) X(ValidateProgram) \
	/* Queries */ \
	X(BeginQuery) X(DeleteQueries) X(EndQuery) X(GenQueries) X(GetQueryObjectiv) X(GetQueryObjectuiv) \
	/* What the context is and does */ \
	X(Finish) X(Flush) X(GetBooleanv) X(GetError) X(GetFloatv) X(GetIntegerv) X(GetString)

// What OpenGL 3.3 adds to them. An older context has some as extensions: the others are null there.
#define GL_MODERN_FUNCTIONS(X) \
	/* Textures and samplers */ \
	X(BindSampler) X(DeleteSamplers) X(GenSamplers) X(SamplerParameterf) X(SamplerParameteri) X(TexBuffer) X(TexImage2DMultisample) \
	X(TexImage3DMultisample) \
	/* Framebuffers */ \
	X(BlitFramebuffer) X(ClearBufferfi) X(ClearBufferfv) X(ClearBufferiv) X(ClearBufferuiv) X(ColorMaski) X(Disablei) X(Enablei) \
	X(FramebufferTexture) X(FramebufferTextureLayer) X(RenderbufferStorageMultisample) \
	/* Buffers */ \
	X(BindBufferBase) X(BindBufferRange) X(CopyBufferSubData) X(FlushMappedBufferRange) X(MapBufferRange) \
	/* Vertices and drawing */ \
	X(BeginTransformFeedback) X(BindVertexArray) X(DeleteVertexArrays) X(DrawArraysInstanced) X(DrawElementsBaseVertex) \
	X(DrawElementsInstanced) X(DrawElementsInstancedBaseVertex) X(EndTransformFeedback) X(GenVertexArrays) X(IsVertexArray) \
	X(PrimitiveRestartIndex) X(TransformFeedbackVaryings) X(VertexAttribDivisor) X(VertexAttribI4i) X(VertexAttribI4ui) \
	X(VertexAttribIPointer) \
	/* Programs */ \
	X(BindFragDataLocation) X(GetActiveUniformBlockiv) X(GetActiveUniformsiv) X(GetFragDataLocation) X(GetUniformBlockIndex) \
	X(GetUniformIndices) X(Uniform1ui) X(Uniform1uiv) X(Uniform2ui) X(UniformBlockBinding) \
	/* Queries */ \
	X(ClientWaitSync) X(DeleteSync) X(FenceSync) X(GetInteger64v) X(GetIntegeri_v) X(GetQueryObjectui64v) X(GetStringi) X(QueryCounter)

// Null where the context doesn't have them.
#define GL_OPTIONAL_FUNCTIONS(X) X(DebugMessageCallbackARB) X(DebugMessageControlARB)
// clang-format on

namespace gl {

#define GL_DECLARE(m_name) extern decltype(&gl##m_name) m_name;
GL_BASIC_FUNCTIONS(GL_DECLARE)
GL_MODERN_FUNCTIONS(GL_DECLARE)
GL_OPTIONAL_FUNCTIONS(GL_DECLARE)
#undef GL_DECLARE

enum class Version {
	OPENGL_2_1,
	OPENGL_3_3,
};

// With the context current that the functions are for. False when one of those is missing that the version has.
bool load(void *(*p_get_address)(const char *p_name), Version p_version = Version::OPENGL_3_3);

// For old drivers without vertex arrays, right after `load`: from then on they are there.
void emulate_vertex_arrays();

} // namespace gl
