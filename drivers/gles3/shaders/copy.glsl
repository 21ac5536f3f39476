// Draws a picture over the whole target, and converts it on the way.
[conditionals]
USE_DISPLAY_TRANSFORM
USE_COPY_SECTION
DRAW_XR_CAMERA
V_FLIP
USE_ASYM_PANO
USE_TEXTURE3D
USE_TEXTURE2DARRAY
YCBCR_TO_SRGB
USE_CUBEMAP
SEP_CBCR_TEXTURE
USE_LOD
USE_MULTIPLIER
USE_BCS
USE_COLOR_CORRECTION
USE_PANORAMA
LINEAR_TO_SRGB
SRGB_TO_LINEAR
DEBUG_GRADIENT
DISABLE_ALPHA
GAUSSIAN_HORIZONTAL
GAUSSIAN_VERTICAL
[uniforms]
copy_section
display_transform
pano_transform
asym_proj
mip_level
layer
multiplier
sky_transform
pixel_size
bcs
[samplers]
source_cube 0
source_3d 0
source_2d_array 0
source 0
CbCr 1
color_correction 1
[blocks]
XRDrawPostProcessData 8
[vertex]
layout(location = 0) in vec4 vertex_attrib;
#if defined(USE_CUBEMAP) || defined(USE_PANORAMA)
layout(location = 4) in vec3 cube_in;
out vec3 cube_interp;
#else
layout(location = 4) in vec2 uv_in;
#endif
out vec2 uv_interp;

#ifdef DRAW_XR_CAMERA
out vec4 clip_position_interp;
#endif

#ifdef USE_COPY_SECTION
uniform vec4 copy_section;
#elif defined(USE_DISPLAY_TRANSFORM)
uniform mat4 display_transform;
#endif

void main() {
#if defined(USE_CUBEMAP) || defined(USE_PANORAMA)
	cube_interp = cube_in;
	uv_interp = vertex_attrib.xy * 0.5 + 0.5;
#elif defined(USE_ASYM_PANO)
	uv_interp = vertex_attrib.xy;
#else
	uv_interp = uv_in;
#ifdef V_FLIP
	uv_interp.y = 1.0 - uv_interp.y;
#endif
#endif
	gl_Position = vertex_attrib;

#ifdef USE_COPY_SECTION
	uv_interp = copy_section.xy + uv_interp * copy_section.zw;
	gl_Position.xy = (copy_section.xy + (gl_Position.xy * 0.5 + 0.5) * copy_section.zw) * 2.0 - 1.0;
#elif defined(USE_DISPLAY_TRANSFORM)
	uv_interp = (display_transform * vec4(uv_interp, 1.0, 1.0)).xy;
#endif
#ifdef DRAW_XR_CAMERA
	clip_position_interp = gl_Position;
#endif
}

[fragment]
#if defined(USE_CUBEMAP) || defined(USE_PANORAMA)
in vec3 cube_interp;
#endif
in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

#if defined(USE_PANORAMA) || defined(USE_ASYM_PANO)
uniform sampler2D source;
#elif defined(USE_CUBEMAP)
uniform samplerCube source_cube;
#elif defined(USE_TEXTURE3D)
uniform sampler3D source_3d;
#elif defined(USE_TEXTURE2DARRAY)
uniform sampler2DArray source_2d_array;
#else
uniform sampler2D source;
#endif

#ifdef SEP_CBCR_TEXTURE
uniform sampler2D CbCr;
#endif
#ifdef USE_COLOR_CORRECTION
uniform sampler2D color_correction;
#endif

#if defined(USE_TEXTURE3D) || defined(USE_TEXTURE2DARRAY)
uniform float layer;
#endif
#ifdef USE_LOD
uniform float mip_level;
#endif
#ifdef USE_MULTIPLIER
uniform float multiplier;
#endif
#ifdef USE_BCS
uniform vec3 bcs;
#endif
#if defined(USE_PANORAMA) || defined(USE_ASYM_PANO)
uniform mat4 sky_transform;
#include "drivers/gles_common/shaders/panorama.glsl"
#endif
#ifdef USE_ASYM_PANO
uniform mat4 pano_transform;
uniform vec4 asym_proj;
#endif
#if defined(GAUSSIAN_HORIZONTAL) || defined(GAUSSIAN_VERTICAL)
uniform vec2 pixel_size;
#endif

#ifdef DRAW_XR_CAMERA
in vec4 clip_position_interp;

layout(std140) uniform XRDrawPostProcessData {
	vec2 left_up_pos;
	vec2 right_up_pos;
	vec2 left_down_pos;
	vec2 right_down_pos;
};
#include "drivers/gles_common/shaders/quadrilateral.glsl"
#endif

#include "drivers/gles_common/shaders/srgb.glsl"

vec4 read_source() {
#if defined(USE_PANORAMA)
	vec3 direction = normalize(cube_interp);
	direction.z = -direction.z;
	direction = mat3(sky_transform) * direction;
	direction.z = -direction.z;
	return textureLod(source, panorama_uv(direction), 0.0);
#elif defined(USE_ASYM_PANO)
	// Each eye of a stereo view looks past the middle of its picture.
	vec3 direction = vec3((uv_interp.x + asym_proj.x) / asym_proj.y, (uv_interp.y + asym_proj.z) / asym_proj.w, -1.0);
	direction = mat3(sky_transform) * mat3(pano_transform) * direction;
	direction.z = -direction.z;
	return textureLod(source, panorama_uv(normalize(direction)), 0.0);
#elif defined(USE_CUBEMAP)
	return texture(source_cube, normalize(cube_interp));
#elif defined(USE_TEXTURE3D)
	return textureLod(source_3d, vec3(uv_interp, layer), 0.0);
#elif defined(USE_TEXTURE2DARRAY)
	return textureLod(source_2d_array, vec3(uv_interp, layer), 0.0);
#elif defined(SEP_CBCR_TEXTURE)
	return vec4(textureLod(source, uv_interp, 0.0).r, textureLod(CbCr, uv_interp, 0.0).rg, 1.0);
#elif defined(USE_LOD)
	return textureLod(source, uv_interp, mip_level);
#else
	return textureLod(source, uv_interp, 0.0);
#endif
}

void main() {
#ifdef DRAW_XR_CAMERA
	vec2 clip_position = clip_position_interp.xy / clip_position_interp.w;
	if (!is_in_quadrilateral(clip_position, left_up_pos, right_up_pos, right_down_pos, left_down_pos)) {
		discard;
	}
#endif
	vec4 color = read_source();

#if defined(GAUSSIAN_HORIZONTAL) || defined(GAUSSIAN_VERTICAL)
	vec4 center = color;
#endif
#ifdef LINEAR_TO_SRGB
	color.rgb = linear_to_srgb(color.rgb);
#elif defined(YCBCR_TO_SRGB)
	color.gb -= 0.5;
	color.rgb = mat3(vec3(1.0), vec3(0.0, -0.18732, 1.8556), vec3(1.57481, -0.46813, 0.0)) * color.rgb;
#endif
#ifdef SRGB_TO_LINEAR
	color.rgb = srgb_to_linear(color.rgb);
#endif
#ifdef DEBUG_GRADIENT
	color.rgb = vec3(uv_interp, 0.0);
#endif
#ifdef DISABLE_ALPHA
	color.a = 1.0;
#endif

#if defined(GAUSSIAN_HORIZONTAL) || defined(GAUSSIAN_VERTICAL)
#ifdef GAUSSIAN_HORIZONTAL
	vec2 tap = vec2(pixel_size.x, 0.0);
#else
	vec2 tap = vec2(0.0, pixel_size.y);
#endif
	color = center * 0.38774;
	color += (texture(source, uv_interp + tap) + texture(source, uv_interp - tap)) * 0.24477;
	color += (texture(source, uv_interp + 2.0 * tap) + texture(source, uv_interp - 2.0 * tap)) * 0.06136;
#endif

#ifdef USE_BCS
	color.rgb = mix(vec3(0.0), color.rgb, bcs.x);
	color.rgb = mix(vec3(0.5), color.rgb, bcs.y);
	color.rgb = mix(vec3(dot(vec3(0.33333), color.rgb)), color.rgb, bcs.z);
#endif
#ifdef USE_COLOR_CORRECTION
	color.r = texture(color_correction, vec2(color.r, 0.0)).r;
	color.g = texture(color_correction, vec2(color.g, 0.0)).g;
	color.b = texture(color_correction, vec2(color.b, 0.0)).b;
#endif
#ifdef USE_MULTIPLIER
	color.rgb *= multiplier;
#endif
	frag_color = color;
}
