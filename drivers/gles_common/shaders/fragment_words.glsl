// As vertex_words.glsl.
#if __VERSION__ >= 130
#define VARYING in
#define BEGIN_BLOCK(name) layout(std140) uniform name {
#define MEMBER
#define END_BLOCK };
layout(location = 0) out vec4 frag_color;
#else
#define VARYING varying
#define BEGIN_BLOCK(name)
#define MEMBER uniform
#define END_BLOCK
#define frag_color gl_FragColor
#ifndef GL_ARB_shader_texture_lod
#define texture2DLod texture2D
#define textureCubeLod textureCube
#endif
#endif
