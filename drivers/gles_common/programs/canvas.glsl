// Draws everything in 2D: once as it is, and once more for each light that reaches it.
[conditionals]
USE_ATTRIB_LIGHT_ANGLE
USE_ATTRIB_MODULATE
USE_ATTRIB_LARGE_VERTEX
USE_SKELETON
USE_TEXTURE_RECT
USE_INSTANCING
USE_INSTANCE_CUSTOM
MODULATE_USED
USE_NINEPATCH
USE_LIGHTING
USE_SHADOWS
USE_PARTICLES
USE_PIXEL_SNAP
USE_DISTANCE_FIELD
DEBUG_ENCODED_32
SHADOW_VEC_USED
USE_RGBA_SHADOWS
SHADOW_USE_GRADIENT
SHADOW_FILTER_NEAREST
SHADOW_FILTER_PCF3
SHADOW_FILTER_PCF5
SHADOW_FILTER_PCF7
SHADOW_FILTER_PCF9
SHADOW_FILTER_PCF13
[uniforms]
dst_rect
src_rect
color_texpixel_size
modelview_matrix
extra_matrix
final_modulate
skeleton_transform
skeleton_transform_inverse
skeleton_texture_size
screen_pixel_size
clip_inset
np_repeat_v
np_repeat_h
np_draw_center
np_margins
use_default_normal
// The rest lies in blocks where there are some.
projection_matrix
time
light_matrix
light_local_matrix
shadow_matrix
light_source_color
light_shadow_color
shadowpixel_size
shadow_gradient
light_source_height
light_outside_alpha
[attributes]
vertex 0
light_angle 2
color_attrib 3
uv_attrib 4
modulate_attrib 5
translate_attrib 6
basis_attrib 7
bone_indices 6
bone_weights 7
instance_xform0 8
instance_xform1 9
instance_xform2 10
instance_color 11
instance_custom_data 12
[samplers]
skeleton_texture -4
color_texture 0
normal_texture 1
screen_texture -3
light_texture -1
shadow_texture -2
[blocks]
CanvasItemData 0
LightData 1
UniformData 2
[vertex]
#include "drivers/gles_common/shaders/vertex_words.glsl"
#include "drivers/gles_common/shaders/older_functions.glsl"

#if defined(USE_ATTRIB_MODULATE) || defined(MODULATE_USED)
#define MODULATE_VARIES
#endif

ATTRIBUTE vec2 vertex;
#ifdef USE_ATTRIB_LIGHT_ANGLE
// The angle plus 1, negative when the vertical axis is flipped.
ATTRIBUTE float light_angle;
#endif
ATTRIBUTE vec4 color_attrib;
ATTRIBUTE vec2 uv_attrib;
#ifdef USE_ATTRIB_MODULATE
ATTRIBUTE vec4 modulate_attrib;
#endif
#ifdef USE_ATTRIB_LARGE_VERTEX
ATTRIBUTE vec2 translate_attrib;
ATTRIBUTE vec4 basis_attrib;
#elif defined(USE_SKELETON)
#if __VERSION__ >= 130
in uvec4 bone_indices;
#else
attribute vec4 bone_indices;
#endif
ATTRIBUTE vec4 bone_weights;
uniform sampler2D skeleton_texture;
uniform mat4 skeleton_transform;
uniform mat4 skeleton_transform_inverse;
uniform vec2 skeleton_texture_size;
#endif
#ifdef USE_INSTANCING
ATTRIBUTE vec4 instance_xform0;
ATTRIBUTE vec4 instance_xform1;
ATTRIBUTE vec4 instance_xform2;
ATTRIBUTE vec4 instance_color;
#ifdef USE_INSTANCE_CUSTOM
ATTRIBUTE vec4 instance_custom_data;
#endif
#endif

BEGIN_BLOCK(CanvasItemData)
	MEMBER mat4 projection_matrix;
	MEMBER float time;
END_BLOCK

uniform mat4 modelview_matrix;
uniform mat4 extra_matrix;
uniform vec2 color_texpixel_size;
uniform vec4 final_modulate;
#ifdef USE_TEXTURE_RECT
// A negative width of the target swaps the axes of the texture, a negative size of the source flips them.
uniform vec4 dst_rect;
uniform vec4 src_rect;
#endif

#ifdef USE_LIGHTING
#include "drivers/gles_common/shaders/canvas_light.glsl"
VARYING vec2 light_uv_interp;
VARYING vec2 light_pos_interp;
// The same, turned as the light's texture is.
VARYING vec2 light_vec_interp;
VARYING vec4 local_rotation_interp;
const bool at_light_pass = true;
#else
const bool at_light_pass = false;
#endif

VARYING vec2 uv_interp;
VARYING vec4 color_interp;
#ifdef MODULATE_VARIES
VARYING vec4 modulate_interp;
#endif
#ifdef USE_NINEPATCH
VARYING vec2 pixel_interp;
#endif

#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif

VERTEX_SHADER_GLOBALS

// What the material's code sees. It has a function of its own, which it may leave early.
vec4 outvec = vec4(0.0);
vec2 uv = vec2(0.0);
vec4 color = vec4(0.0);
vec4 final_modulate_alias = vec4(0.0);
vec4 instance_custom = vec4(0.0);
float point_size = 1.0;
mat4 full_extra_matrix = mat4(1.0);

void run_material() {
	mat4 extra_matrix = full_extra_matrix;
VERTEX_SHADER_CODE
}

void main() {
	color = color_attrib;
	full_extra_matrix = extra_matrix;
#ifdef USE_INSTANCING
	full_extra_matrix *= transpose(mat4(instance_xform0, instance_xform1, instance_xform2, vec4(0.0, 0.0, 0.0, 1.0)));
	color *= instance_color;
#ifdef USE_INSTANCE_CUSTOM
	instance_custom = instance_custom_data;
#endif
#endif
#ifdef USE_ATTRIB_MODULATE
	final_modulate_alias = modulate_attrib;
#else
	final_modulate_alias = final_modulate;
#endif

#ifdef USE_TEXTURE_RECT
	uv = src_rect.xy + abs(src_rect.zw) * (dst_rect.z < 0.0 ? vertex.yx : vertex);
	outvec = vec4(dst_rect.xy + abs(dst_rect.zw) * mix(vertex, 1.0 - vertex, vec2(lessThan(src_rect.zw, vec2(0.0)))), 0.0, 1.0);
#else
	uv = uv_attrib;
	outvec = vec4(vertex, 0.0, 1.0);
#endif
#ifdef USE_PARTICLES
	// Particles are as large as their texture.
	outvec.xy /= color_texpixel_size;
#endif

	run_material();
	gl_PointSize = point_size;
#ifdef USE_NINEPATCH
	pixel_interp = abs(dst_rect.zw) * vertex;
#endif

#ifdef USE_ATTRIB_LARGE_VERTEX
	mat2 basis = mat2(basis_attrib);
	outvec.xy = basis * outvec.xy + translate_attrib;
#else
	mat2 basis = mat2(modelview_matrix * full_extra_matrix);
#ifndef SKIP_TRANSFORM_USED
	outvec = modelview_matrix * (full_extra_matrix * outvec);
#endif
#endif

#ifdef USE_PIXEL_SNAP
	outvec.xy = floor(outvec.xy + 0.5);
	// Else the texture would flicker where its pixels end just there.
	uv += 1e-5;
#endif

#if defined(USE_SKELETON) && !defined(USE_ATTRIB_LARGE_VERTEX)
	if (bone_weights != vec4(0.0)) {
		mat2x4 rows = mat2x4(0.0);
		for (int i = 0; i < 4; i++) {
			// Rows of 256 bones, two for each.
			float bone = float(bone_indices[i]);
			vec2 texel = vec2(mod(bone, 256.0), floor(bone / 256.0) * 2.0) + 0.5;
			rows += mat2x4(texture2DLod(skeleton_texture, texel / skeleton_texture_size, 0.0),
							texture2DLod(skeleton_texture, (texel + vec2(0.0, 1.0)) / skeleton_texture_size, 0.0)) *
					bone_weights[i];
		}
		mat4 bone_matrix = transpose(mat4(rows[0], rows[1], vec4(0.0, 0.0, 1.0, 0.0), vec4(0.0, 0.0, 0.0, 1.0)));
		outvec = skeleton_transform * bone_matrix * skeleton_transform_inverse * outvec;
	}
#endif

	gl_Position = projection_matrix * outvec;
	// Particles and instances may have a depth, by which they aren't to be clipped.
	gl_Position.z = 0.0;
	uv_interp = uv;
	color_interp = color;
#ifdef MODULATE_VARIES
	modulate_interp = final_modulate_alias;
#endif

#ifdef USE_LIGHTING
	light_uv_interp = (light_matrix * outvec).xy;
	light_pos_interp = (light_local_matrix * outvec).xy;
	// The axes of the matrix that leads back.
	float side = sign(light_matrix[0][0] * light_matrix[1][1] - light_matrix[1][0] * light_matrix[0][1]);
	vec2 light_x_axis = normalize(vec2(light_matrix[1][1], -light_matrix[0][1])) * side;
	vec2 light_y_axis = normalize(vec2(-light_matrix[1][0], light_matrix[0][0])) * side;
	light_vec_interp = mat2(light_x_axis, light_y_axis) * light_pos_interp;

	// Where the axes of a normal map lie in the picture.
	vec2 x_axis = vec2(1.0, 0.0);
	vec2 y_axis = vec2(0.0, 1.0);
#ifdef USE_ATTRIB_LIGHT_ANGLE
	float angle = abs(light_angle) - 1.0;
	x_axis = vec2(cos(angle), sin(angle));
	y_axis = vec2(-x_axis.y, x_axis.x) * sign(light_angle);
#elif defined(USE_TEXTURE_RECT)
	x_axis *= sign(src_rect.z);
	y_axis *= sign(src_rect.w);
#endif
	local_rotation_interp = vec4(normalize(basis * x_axis), normalize(basis * y_axis));
#endif
}

[fragment]
#include "drivers/gles_common/shaders/fragment_words.glsl"
#include "drivers/gles_common/shaders/older_functions.glsl"

VARYING vec2 uv_interp;
VARYING vec4 color_interp;
#if defined(USE_ATTRIB_MODULATE) || defined(MODULATE_USED)
#define MODULATE_VARIES
VARYING vec4 modulate_interp;
#else
uniform vec4 final_modulate;
#endif

BEGIN_BLOCK(CanvasItemData)
	MEMBER mat4 projection_matrix;
	MEMBER float time;
END_BLOCK

uniform sampler2D color_texture;
uniform sampler2D normal_texture;
uniform vec2 color_texpixel_size;
uniform bool use_default_normal;
#ifdef SCREEN_TEXTURE_USED
uniform sampler2D screen_texture;
#endif
#ifdef SCREEN_UV_USED
uniform vec2 screen_pixel_size;
#endif
#ifdef USE_TEXTURE_RECT
uniform vec4 dst_rect;
uniform vec4 src_rect;
// How many pixels of the texture lie between the border of the source and what is shown. Less than 0: beyond the border, too.
uniform float clip_inset;
#endif

#ifdef USE_NINEPATCH
VARYING vec2 pixel_interp;
uniform int np_repeat_v;
uniform int np_repeat_h;
uniform bool np_draw_center;
// Left, top, right, bottom.
uniform vec4 np_margins;
#endif

#ifdef USE_LIGHTING
#include "drivers/gles_common/shaders/canvas_light.glsl"
VARYING vec2 light_uv_interp;
VARYING vec2 light_pos_interp;
VARYING vec2 light_vec_interp;
VARYING vec4 local_rotation_interp;
uniform sampler2D light_texture;
#ifdef USE_SHADOWS
uniform sampler2D shadow_texture;
#endif
const bool at_light_pass = true;
#else
const bool at_light_pass = false;
#endif

#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif

FRAGMENT_SHADER_GLOBALS

// What the material's code sees. It has functions of its own, which it may leave early.
vec2 uv = vec2(0.0);
vec4 color = vec4(0.0);
vec4 final_modulate_alias = vec4(0.0);
vec3 normal = vec3(0.0, 0.0, 1.0);
vec3 normal_map = vec3(0.5, 0.5, 1.0);
float normal_depth = 1.0;
#ifdef SCREEN_UV_USED
vec2 screen_uv = vec2(0.0);
#endif

#ifdef USE_LIGHTING
vec4 light = vec4(0.0);
vec2 light_uv = vec2(0.0);
vec2 light_vec = vec2(0.0);
float light_height = 0.0;
vec4 light_color = vec4(0.0);
vec4 shadow_color = vec4(0.0);
vec2 shadow_vec = vec2(0.0);

#ifdef USE_LIGHT_SHADER_CODE
void run_light_code() {
LIGHT_SHADER_CODE
}
#endif
#endif

void run_material() {
FRAGMENT_SHADER_CODE
}

#ifdef USE_NINEPATCH
// Where a pixel of the rectangle lies in the texture, along one axis. All but the result is in pixels.
float map_ninepatch_axis(float pixel, float size, float texel, float margin_begin, float margin_end, int repeat, inout int sides) {
	float texture_size = 1.0 / texel;
	float screen_begin = margin_begin;
	float screen_end = margin_end;
	float scale = 1.0;
#ifdef USE_NINEPATCH_SCALING
	// Margins shrink with rectangles that are smaller than the texture.
	scale = max(1.0, max(1.0 / (color_texpixel_size.x * abs(dst_rect.z)), 1.0 / (color_texpixel_size.y * abs(dst_rect.w))));
	screen_begin /= scale;
	screen_end /= scale;
#endif
	if (pixel < screen_begin) {
		return pixel * scale * texel;
	}
	if (pixel >= size - screen_end) {
		return (texture_size - (size - pixel) * scale) * texel;
	}
	if (!np_draw_center) {
		sides--;
	}
	float screen_center = size - screen_begin - screen_end;
	float center = texture_size - margin_begin - margin_end;
	float offset = pixel - screen_begin;
	if (repeat == 0) {
		return (margin_begin + offset / screen_center * center) * texel;
	}
	if (repeat == 1) {
		return (margin_begin + mod(offset, center)) * texel;
	}
	float count = max(1.0, floor(screen_center / max(center, 0.0000001) + 0.5));
	return (margin_begin + mod(offset / screen_center * count, 1.0) * center) * texel;
}
#endif

#ifdef USE_SHADOWS
// How much light comes through at a place of the shadow buffer.
float read_shadow(float place, float row, float depth) {
#ifdef USE_RGBA_SHADOWS
	float distance = dot(texture2D(shadow_texture, vec2(place, row)),
			vec4(1.0 / (255.0 * 255.0 * 255.0), 1.0 / (255.0 * 255.0), 1.0 / 255.0, 1.0));
#else
	float distance = texture2D(shadow_texture, vec2(place, row)).r;
#endif
#ifdef SHADOW_USE_GRADIENT
	return 1.0 - smoothstep(distance, distance + shadow_gradient, depth);
#else
	return step(depth, distance);
#endif
}

float get_shadow_attenuation() {
	// The buffer has a strip for each quarter turn, as seen along +y.
	float angle = -atan(shadow_vec.x, shadow_vec.y);
	const float QUARTER = 3.14159265358979 / 4.0;
	vec2 point;
	float row;
	if (abs(angle) < QUARTER) {
		point = shadow_vec;
		row = 0.125;
	} else if (abs(angle) > QUARTER * 3.0) {
		point = -shadow_vec;
		row = 0.625;
	} else if (angle > 0.0) {
		point = vec2(shadow_vec.y, -shadow_vec.x);
		row = 0.375;
	} else {
		point = vec2(-shadow_vec.y, shadow_vec.x);
		row = 0.875;
	}
	vec4 place = shadow_matrix * vec4(point, 0.0, 1.0);
	place.xyz = place.xyz / place.w * 0.5 + 0.5;

#if defined(SHADOW_FILTER_PCF3)
	const int SIDE = 1;
#elif defined(SHADOW_FILTER_PCF5)
	const int SIDE = 2;
#elif defined(SHADOW_FILTER_PCF7)
	const int SIDE = 3;
#elif defined(SHADOW_FILTER_PCF9)
	const int SIDE = 4;
#elif defined(SHADOW_FILTER_PCF13)
	const int SIDE = 6;
#else
	const int SIDE = 0;
#endif
	float sum = 0.0;
	for (int i = -SIDE; i <= SIDE; i++) {
		sum += read_shadow(place.x + float(i) * shadowpixel_size, row, place.z);
	}
	return sum / float(SIDE * 2 + 1);
}
#endif

void main() {
	uv = uv_interp;
	color = color_interp;
#ifdef MODULATE_VARIES
	final_modulate_alias = modulate_interp;
#else
	final_modulate_alias = final_modulate;
#endif

#ifdef USE_TEXTURE_RECT
#ifdef USE_NINEPATCH
	// The middle is where both axes are between their margins.
	int sides = 2;
	uv = vec2(map_ninepatch_axis(pixel_interp.x, abs(dst_rect.z), color_texpixel_size.x, np_margins.x, np_margins.z, np_repeat_h, sides),
			map_ninepatch_axis(pixel_interp.y, abs(dst_rect.w), color_texpixel_size.y, np_margins.y, np_margins.w, np_repeat_v, sides));
	if (sides == 0) {
		color.a = 0.0;
	}
	uv = uv * src_rect.zw + src_rect.xy;
#endif
	if (clip_inset >= 0.0) {
		vec2 border = min(color_texpixel_size * clip_inset, abs(src_rect.zw) * 0.5);
		uv = clamp(uv, src_rect.xy + border, src_rect.xy + abs(src_rect.zw) - border);
	}
#endif

#ifndef COLOR_USED
#ifdef USE_DISTANCE_FIELD
	color.a *= smoothstep(0.5 - 1.0 / 32.0, 0.5 + 1.0 / 32.0, texture2DLod(color_texture, uv, 0.0).a);
#else
	color *= texture2D(color_texture, uv);
#endif
#endif

#if defined(USE_LIGHTING) || defined(NORMAL_USED)
	bool has_normal = use_default_normal;
	if (use_default_normal) {
		normal.xy = texture2DLod(normal_texture, uv, 0.0).xy * 2.0 - 1.0;
		normal.z = sqrt(max(0.0, 1.0 - dot(normal.xy, normal.xy)));
	}
#endif
#ifdef SCREEN_UV_USED
	screen_uv = gl_FragCoord.xy * screen_pixel_size;
#endif

	run_material();

#ifdef DEBUG_ENCODED_32
	color = vec4(vec3(dot(color, vec4(1.0 / (256.0 * 256.0 * 256.0), 1.0 / (256.0 * 256.0), 1.0 / 256.0, 1.0))), 1.0);
#endif
#ifndef MODULATE_USED
	color *= final_modulate_alias;
#endif

#ifdef USE_LIGHTING
#if defined(NORMAL_USED) || defined(NORMALMAP_USED)
	has_normal = true;
#endif
#ifdef NORMALMAP_USED
	normal = mix(vec3(0.0, 0.0, 1.0), normal_map * vec3(2.0, -2.0, 1.0) - vec3(1.0, -1.0, 0.0), normal_depth);
#endif
	if (has_normal) {
		normal.xy = mat2(local_rotation_interp) * normal.xy;
	}
	light_uv = light_uv_interp;
	light = texture2D(light_texture, light_uv);
	if (any(lessThan(light_uv, vec2(0.0))) || any(greaterThanEqual(light_uv, vec2(1.0)))) {
		color.a *= light_outside_alpha;
	} else {
		light_vec = light_vec_interp;
		light_height = light_source_height;
		light_color = light_source_color;
		shadow_color = light_shadow_color;
		shadow_vec = light_vec;
#ifdef USE_LIGHT_SHADER_CODE
		run_light_code();
#endif
		light *= light_color;
		if (has_normal) {
			light *= max(dot(-normalize(vec3(light_vec, -light_height)), normal), 0.0);
		}
		color *= light;

#ifdef USE_SHADOWS
#ifdef SHADOW_VEC_USED
		mat2 light_basis = mat2(light_matrix);
		shadow_vec = mat2(normalize(light_basis[0]), normalize(light_basis[1])) * shadow_vec;
#else
		shadow_vec = light_pos_interp;
#endif
		color = mix(shadow_color, color, get_shadow_attenuation());
#endif
	}
#endif
	frag_color = color;
}
