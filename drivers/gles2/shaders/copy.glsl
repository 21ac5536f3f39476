// Draws a picture over the whole target, and converts it on the way.
[conditionals]
USE_DISPLAY_TRANSFORM
USE_COPY_SECTION
USE_ASYM_PANO
USE_CUBEMAP
SEP_CBCR_TEXTURE
USE_MULTIPLIER
USE_CUSTOM_ALPHA
USE_PANORAMA
YCBCR_TO_RGB
USE_NO_ALPHA
[uniforms]
copy_section
display_transform
pano_transform
asym_proj
multiplier
custom_alpha
sky_transform
[attributes]
vertex_attrib 0
cube_in 4
uv_in 4
[samplers]
source_cube 0
source 0
CbCr 1
[vertex]
attribute vec4 vertex_attrib;
#if defined(USE_CUBEMAP) || defined(USE_PANORAMA)
attribute vec3 cube_in;
varying vec3 cube_interp;
#else
attribute vec2 uv_in;
varying vec2 uv_interp;
#endif

#ifdef USE_COPY_SECTION
uniform vec4 copy_section;
#elif defined(USE_DISPLAY_TRANSFORM)
uniform mat4 display_transform;
#endif

void main() {
	gl_Position = vertex_attrib;
#if defined(USE_CUBEMAP) || defined(USE_PANORAMA)
	cube_interp = cube_in;
#elif defined(USE_ASYM_PANO)
	uv_interp = vertex_attrib.xy;
#elif defined(USE_COPY_SECTION)
	uv_interp = copy_section.xy + uv_in * copy_section.zw;
#elif defined(USE_DISPLAY_TRANSFORM)
	uv_interp = (display_transform * vec4(uv_in, 1.0, 1.0)).xy;
#else
	uv_interp = uv_in;
#endif
#ifdef USE_COPY_SECTION
	gl_Position.xy = (copy_section.xy + (gl_Position.xy * 0.5 + 0.5) * copy_section.zw) * 2.0 - 1.0;
#endif
}

[fragment]
#if defined(USE_CUBEMAP) || defined(USE_PANORAMA)
varying vec3 cube_interp;
#else
varying vec2 uv_interp;
#endif

#ifdef USE_CUBEMAP
uniform samplerCube source_cube;
#else
uniform sampler2D source;
#endif
#ifdef SEP_CBCR_TEXTURE
uniform sampler2D CbCr;
#endif
#ifdef USE_MULTIPLIER
uniform float multiplier;
#endif
#ifdef USE_CUSTOM_ALPHA
uniform float custom_alpha;
#endif
#if defined(USE_PANORAMA) || defined(USE_ASYM_PANO)
uniform mat4 sky_transform;
#include "drivers/gles_common/shaders/panorama.glsl"
#endif
#ifdef USE_ASYM_PANO
uniform mat4 pano_transform;
uniform vec4 asym_proj;
#endif

vec4 read_source() {
#if defined(USE_PANORAMA)
	vec3 direction = normalize(cube_interp);
	direction.z = -direction.z;
	direction = mat3(sky_transform) * direction;
	direction.z = -direction.z;
	return texture2D(source, panorama_uv(direction));
#elif defined(USE_ASYM_PANO)
	// Each eye of a stereo view looks past the middle of its picture.
	vec3 direction = vec3((uv_interp.x + asym_proj.x) / asym_proj.y, (uv_interp.y + asym_proj.z) / asym_proj.w, -1.0);
	direction = mat3(sky_transform) * mat3(pano_transform) * direction;
	direction.z = -direction.z;
	return texture2D(source, panorama_uv(normalize(direction)));
#elif defined(USE_CUBEMAP)
	return textureCube(source_cube, normalize(cube_interp));
#elif defined(SEP_CBCR_TEXTURE)
	// A single channel is the alpha here.
	return vec4(texture2D(source, uv_interp).a, texture2D(CbCr, uv_interp).rg, 1.0);
#else
	return texture2D(source, uv_interp);
#endif
}

void main() {
	vec4 color = read_source();
#ifdef YCBCR_TO_RGB
	color.gb -= 0.5;
	color.rgb = mat3(vec3(1.0), vec3(0.0, -0.34413, 1.772), vec3(1.402, -0.71414, 0.0)) * color.rgb;
#endif
#ifdef USE_NO_ALPHA
	color.a = 1.0;
#endif
#ifdef USE_CUSTOM_ALPHA
	color.a = custom_alpha;
#endif
#ifdef USE_MULTIPLIER
	color.rgb *= multiplier;
#endif
	gl_FragColor = color;
}
