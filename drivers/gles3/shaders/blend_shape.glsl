// Adds one blend shape to the running sum of a mesh's vertices, which it writes back.
[conditionals]
USE_2D_VERTEX
ENABLE_TANGENT
ENABLE_COLOR
ENABLE_UV
ENABLE_UV2
ENABLE_SKELETON
ENABLE_BLEND
ENABLE_NORMAL
[uniforms]
blend_amount
[feedback]
vertex_out
normal_out ENABLE_NORMAL
tangent_out ENABLE_TANGENT
color_out ENABLE_COLOR
uv_out ENABLE_UV
uv2_out ENABLE_UV2
bone_out ENABLE_SKELETON
weight_out ENABLE_SKELETON
[vertex]
#ifdef USE_2D_VERTEX
#define VERTEX_TYPE vec2
#else
#define VERTEX_TYPE vec3
#endif

layout(location = 0) in VERTEX_TYPE vertex_attrib;
out VERTEX_TYPE vertex_out;
#ifdef ENABLE_NORMAL
layout(location = 1) in vec3 normal_attrib;
out vec3 normal_out;
#endif
#ifdef ENABLE_TANGENT
layout(location = 2) in vec4 tangent_attrib;
out vec4 tangent_out;
#endif
#ifdef ENABLE_COLOR
layout(location = 3) in vec4 color_attrib;
out vec4 color_out;
#endif
#ifdef ENABLE_UV
layout(location = 4) in vec2 uv_attrib;
out vec2 uv_out;
#endif
#ifdef ENABLE_UV2
layout(location = 5) in vec2 uv2_attrib;
out vec2 uv2_out;
#endif
#ifdef ENABLE_SKELETON
layout(location = 6) in ivec4 bone_attrib;
layout(location = 7) in vec4 weight_attrib;
flat out ivec4 bone_out;
out vec4 weight_out;
#endif

// The sum so far.
#ifdef ENABLE_BLEND
layout(location = 8) in VERTEX_TYPE vertex_sum;
#ifdef ENABLE_NORMAL
layout(location = 9) in vec3 normal_sum;
#endif
#ifdef ENABLE_TANGENT
layout(location = 10) in vec4 tangent_sum;
#endif
#ifdef ENABLE_COLOR
layout(location = 11) in vec4 color_sum;
#endif
#ifdef ENABLE_UV
layout(location = 12) in vec2 uv_sum;
#endif
#ifdef ENABLE_UV2
layout(location = 13) in vec2 uv2_sum;
#endif
#ifdef ENABLE_SKELETON
layout(location = 14) in ivec4 bone_sum;
layout(location = 15) in vec4 weight_sum;
#endif
#endif

uniform float blend_amount;

void main() {
#ifdef ENABLE_BLEND
#define BLENDED(m_name) (m_name##_sum + m_name##_attrib * blend_amount)
#define COPIED(m_name) m_name##_sum
#else
#define BLENDED(m_name) (m_name##_attrib * blend_amount)
#define COPIED(m_name) m_name##_attrib
#endif
	vertex_out = BLENDED(vertex);
#ifdef ENABLE_NORMAL
	normal_out = BLENDED(normal);
#endif
#ifdef ENABLE_TANGENT
	tangent_out = vec4(BLENDED(tangent).xyz, COPIED(tangent).w);
#endif
#ifdef ENABLE_COLOR
	color_out = BLENDED(color);
#endif
#ifdef ENABLE_UV
	uv_out = BLENDED(uv);
#endif
#ifdef ENABLE_UV2
	uv2_out = BLENDED(uv2);
#endif
#ifdef ENABLE_SKELETON
	bone_out = COPIED(bone);
	weight_out = BLENDED(weight);
#endif
	gl_Position = vec4(0.0);
}

[fragment]
void main() {
}
