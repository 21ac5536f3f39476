// Brings a vertex of a surface into the view, by way of its material's code. The program has the uniforms projection_matrix,
// camera_inverse_matrix and world_transform, and knows where bones are.
ATTRIBUTE vec4 vertex_attrib;
ATTRIBUTE vec3 normal_attrib;
#ifdef USE_TANGENTS
// The last number is the sign of the binormal.
ATTRIBUTE vec4 tangent_attrib;
#endif
#ifdef ENABLE_COLOR_INTERP
ATTRIBUTE vec4 color_attrib;
#endif
#ifdef ENABLE_UV_INTERP
ATTRIBUTE vec2 uv_attrib;
#endif
#if defined(ENABLE_UV2_INTERP) || defined(USE_LIGHTMAP)
ATTRIBUTE vec2 uv2_attrib;
#endif
// Where the instance is; with USE_INSTANCING, where it is within the one that all of them belong to. The same program draws one instance,
// for which these are constants, and all those that differ in nothing else.
ATTRIBUTE vec4 instance_xform_row_0;
ATTRIBUTE vec4 instance_xform_row_1;
ATTRIBUTE vec4 instance_xform_row_2;
#ifdef USE_INSTANCING
ATTRIBUTE vec4 instance_color;
#ifdef ENABLE_INSTANCE_CUSTOM
ATTRIBUTE vec4 instance_custom_data;
#endif
#endif
#ifdef USE_SKELETON
mat4 get_bone_matrix();
#endif

// Equal surfaces must come out equally far in all passes, whatever else is made of them.
invariant gl_Position;

#ifdef USE_MATERIAL
layout(std140) uniform UniformData {
MATERIAL_UNIFORMS
};
#endif

VERTEX_SHADER_GLOBALS

// What the material's code sees. It has a function of its own, which it may leave early.
vec4 vertex = vec4(0.0);
vec3 normal = vec3(0.0);
vec3 tangent = vec3(0.0);
vec3 binormal = vec3(0.0);
vec4 instance_custom = vec4(0.0);
vec4 position = vec4(0.0);
mat4 world_matrix = mat4(1.0);
mat4 modelview = mat4(1.0);
mat4 final_projection_matrix = mat4(1.0);
float roughness = 1.0;
float point_size = 1.0;

// The material's code may change these two.
#define world_transform world_matrix
#define projection_matrix final_projection_matrix
void run_material() {
VERTEX_SHADER_CODE
}
#undef world_transform
#undef projection_matrix

// Meshes may have no tangents.
vec3 normalize_or_zero(vec3 vector) {
	return vector / max(length(vector), 1e-18);
}

void transform_vertex(mat4 matrix) {
	vertex = matrix * vertex;
	mat3 basis = mat3(matrix);
	// Turns normals as the inverse does, which what is pressed flat hasn't got.
	mat3 cofactors = mat3(cross(basis[1], basis[2]), cross(basis[2], basis[0]), cross(basis[0], basis[1]));
#ifdef ENSURE_CORRECT_NORMALS
	normal = normalize_or_zero(cofactors * normal * (dot(basis[0], cofactors[0]) < 0.0 ? -1.0 : 1.0));
#else
	vec3 turned_normal = basis * normal;
	normal = normalize_or_zero(turned_normal == vec3(0.0) ? cofactors * normal : turned_normal);
#endif
#ifdef USE_TANGENTS
	tangent = normalize_or_zero(basis * tangent);
	binormal = normalize_or_zero(basis * binormal);
#endif
}

void place_vertex() {
	vertex = vertex_attrib;
	normal = normal_attrib;
#ifdef USE_TANGENTS
	tangent = tangent_attrib.xyz;
	binormal = normalize_or_zero(cross(normal, tangent) * tangent_attrib.w);
#endif
#ifdef ENABLE_COLOR_INTERP
	color_interp = color_attrib;
#endif
#ifdef ENABLE_UV_INTERP
	uv_interp = uv_attrib;
#endif
#if defined(ENABLE_UV2_INTERP) || defined(USE_LIGHTMAP)
	uv2_interp = uv2_attrib;
#endif

	world_matrix = transpose(mat4(instance_xform_row_0, instance_xform_row_1, instance_xform_row_2, vec4(0.0, 0.0, 0.0, 1.0)));
	final_projection_matrix = projection_matrix;
#ifdef USE_INSTANCING
	world_matrix = world_transform * world_matrix;
#ifdef ENABLE_COLOR_INTERP
	color_interp *= instance_color;
#endif
#ifdef ENABLE_INSTANCE_CUSTOM
	instance_custom = instance_custom_data;
#endif
#endif
#ifdef USE_SKELETON
	world_matrix *= get_bone_matrix();
#endif
#if defined(VERTEX_WORLD_COORDS_USED) && !defined(SKIP_TRANSFORM_USED)
	transform_vertex(world_matrix);
#endif

	modelview = camera_inverse_matrix * world_matrix;
	run_material();
	gl_PointSize = point_size;
#ifdef DO_SIDE_CHECK
	// Some pictures are drawn upside down.
	winding_interp = dot(cross(modelview[0].xyz, modelview[1].xyz), modelview[2].xyz) * final_projection_matrix[1][1] < 0.0 ? -1.0 : 1.0;
#endif
#ifndef SKIP_TRANSFORM_USED
#ifdef VERTEX_WORLD_COORDS_USED
	transform_vertex(camera_inverse_matrix);
#else
	transform_vertex(modelview);
#endif
#endif

	vertex_interp = vertex.xyz;
	normal_interp = normal;
#ifdef USE_TANGENTS
	tangent_interp = tangent;
	binormal_interp = binormal;
#endif
}

#ifdef RENDER_DEPTH
// A bit further from the light, so that surfaces throw no shadow on themselves.
#ifdef RENDER_DEPTH_DUAL_PARABOLOID
// Half of what lies around it.
void push_back(float bias, float range, float side) {
	vertex_interp.z *= side;
	dp_clip = vertex_interp.z;
	vec3 place = vertex_interp + normalize(vertex_interp) * bias;
	float distance = length(place);
	place /= distance;
	vertex_interp = vec3(place.xy / (1.0 - place.z), distance / range * 2.0 - 1.0);
}
#else
void push_back(float bias, float normal_bias) {
	float slope = 1.0 - abs(normal_interp.z);
	float distance = bias + slope * normal_bias;
	vertex_interp.z -= distance;
	if (final_projection_matrix[3][3] == 0.0) {
		// Moved along the axis, a floor that a spot light shines along would only slide within itself.
		vertex_interp -= normal_interp * (slope * distance * 0.2);
	}
}
#endif
#endif

vec4 project_vertex() {
#ifdef OVERRIDE_POSITION
	return position;
#else
	return final_projection_matrix * vec4(vertex_interp, 1.0);
#endif
}

#if defined(USE_VERTEX_LIGHTING) && !defined(RENDER_DEPTH)
#include "drivers/gles_common/shaders/oren_nayar.glsl"

// The albedo comes later.
void add_light(vec3 light, vec3 color, float specular_amount, inout vec3 diffuse, inout vec3 specular) {
	vec3 view = -normalize(vertex.xyz);
	float n_dot_l = dot(normal, light);
	float lit = max(n_dot_l, 0.0);
#if defined(DIFFUSE_LAMBERT_WRAP)
	diffuse += color * max(0.0, (n_dot_l + roughness) / ((1.0 + roughness) * (1.0 + roughness)));
#elif defined(DIFFUSE_OREN_NAYAR)
	diffuse += color * get_oren_nayar(dot(light, view), n_dot_l, dot(normal, view), roughness, vec3(1.0));
#else
	diffuse += color * lit / M_PI;
#endif
#ifndef SPECULAR_DISABLED
	if (roughness > 0.0) {
		float shininess = exp2(15.0 * (1.0 - roughness) + 1.0) * 0.25;
		float blinn = pow(max(dot(normal, normalize(view + light)), 0.0), shininess) * lit * (shininess + 8.0) / (8.0 * M_PI);
		specular += color * blinn * specular_amount / M_PI;
	}
#endif
}
#endif
