// Follows what surfaces mirror across the picture, and keeps what it meets. The alpha tells how sure that is.
[conditionals]
USE_ORTHOGONAL_PROJECTION
REFLECT_ROUGHNESS
[uniforms]
camera_z_near
camera_z_far
viewport_size
filter_mipmap_levels
inverse_projection
projection
num_steps
depth_tolerance
distance_fade
curve_fade_in
[samplers]
source_diffuse 0
source_normal_roughness 1
source_depth 2
[vertex]
layout(location = 0) in vec2 vertex_attrib;
layout(location = 4) in vec2 uv_in;

out vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	gl_Position = vec4(vertex_attrib, 0.0, 1.0);
}

[fragment]
#ifdef USE_ORTHOGONAL_PROJECTION
const bool IS_ORTHOGONAL = true;
#else
const bool IS_ORTHOGONAL = false;
#endif

in vec2 uv_interp;

layout(location = 0) out vec4 frag_color;

uniform sampler2D source_diffuse;
uniform sampler2D source_normal_roughness;
uniform sampler2D source_depth;
uniform float camera_z_near;
uniform float camera_z_far;
// Of the target, which is smaller than the sources.
uniform vec2 viewport_size;
uniform float filter_mipmap_levels;
uniform mat4 inverse_projection;
uniform mat4 projection;
uniform int num_steps;
uniform float depth_tolerance;
uniform float distance_fade;
uniform float curve_fade_in;

#include "drivers/gles_common/shaders/linear_depth.glsl"

float get_depth(vec2 uv) {
	return get_linear_depth(textureLod(source_depth, uv, 0.0).r, camera_z_near, camera_z_far, IS_ORTHOGONAL);
}

vec2 get_uv(vec4 clip_place) {
	return clip_place.xy / clip_place.w * 0.5 + 0.5;
}

// The light within a cone from a surface to what it mirrors: the further and the rougher, the smaller the picture to read it from.
vec3 trace_cone(vec2 from, vec2 to, float roughness) {
#ifdef REFLECT_ROUGHNESS
	if (roughness > 0.001) {
		// Where most of what a surface of that roughness mirrors comes from.
		float power = 2.0 / max(roughness * roughness, 0.000001) - 2.0;
		float angle = acos(pow(0.244, 1.0 / (power + 1.0)));
		float radius = tan(min(angle, 1.5)) * length((to - from) * viewport_size);
		float level = clamp(log2(max(radius, 1.0)), 0.0, filter_mipmap_levels - 1.0);
		return textureLod(source_diffuse, to, level).rgb;
	}
#endif
	return textureLod(source_diffuse, to, 0.0).rgb;
}

void main() {
	frag_color = vec4(0.0);
	vec4 normal_roughness = textureLod(source_normal_roughness, uv_interp, 0.0);
	float window_depth = textureLod(source_depth, uv_interp, 0.0).r;
	if (window_depth >= 1.0 || normal_roughness.xyz == vec3(0.0)) {
		return;
	}
	vec3 normal = normalize(normal_roughness.xyz * 2.0 - 1.0);
	vec4 seen = inverse_projection * vec4(vec3(uv_interp, window_depth) * 2.0 - 1.0, 1.0);
	vec3 vertex = seen.xyz / seen.w;
	vec3 view = IS_ORTHOGONAL ? vec3(0.0, 0.0, -1.0) : normalize(vertex);
	vec3 ray = normalize(reflect(view, normal));
	if (dot(ray, normal) < 0.001) {
		return;
	}

	// As long as the view is deep, but not past the camera.
	float ray_length = camera_z_far;
	if (vertex.z + ray.z * ray_length > -camera_z_near) {
		ray_length = (-camera_z_near - vertex.z) / ray.z;
	}
	vec4 begin = projection * vec4(vertex, 1.0);
	vec4 end = projection * vec4(vertex + ray * ray_length, 1.0);
	vec2 uv_begin = get_uv(begin);
	vec2 way = get_uv(end) - uv_begin;
	float pixel_count = max(abs(way.x) * viewport_size.x, abs(way.y) * viewport_size.y);
	if (pixel_count < 1.0) {
		return;
	}
	// Steps of a pixel. What is linear on the screen is one over w, and what is divided by it.
	vec2 uv_step = way / pixel_count;
	float w_begin = 1.0 / begin.w;
	float w_step = (1.0 / end.w - w_begin) / pixel_count;
	float z_begin = vertex.z * w_begin;
	float z_step = ((vertex.z + ray.z * ray_length) / end.w - z_begin) / pixel_count;

	float last_z = vertex.z;
	vec2 uv = uv_begin;
	bool is_found = false;
	float steps = 0.0;
	for (int i = 1; i <= num_steps && float(i) <= pixel_count; i++) {
		steps = float(i);
		uv = uv_begin + uv_step * steps;
		if (any(lessThan(uv, vec2(0.0))) || any(greaterThan(uv, vec2(1.0)))) {
			break;
		}
		float z = (z_begin + z_step * steps) / (w_begin + w_step * steps);
		float surface_z = -get_depth(uv);
		// Between this step and the last one it went behind something, which isn't thinner than the tolerance.
		if (surface_z > -camera_z_far * 0.999 && z < surface_z && max(z, last_z) > surface_z - depth_tolerance) {
			is_found = true;
			break;
		}
		last_z = z;
	}
	if (!is_found) {
		return;
	}

	float travelled = steps / float(num_steps);
	float alpha = curve_fade_in == 0.0 ? 1.0 : pow(clamp(travelled, 0.0, 1.0), curve_fade_in);
	alpha *= pow(1.0 - clamp(travelled, 0.0, 1.0), distance_fade);
	float margin = (viewport_size.x + viewport_size.y) * 0.5 * 0.05;
	vec2 to_border = min(uv, 1.0 - uv) * viewport_size;
	alpha *= clamp(min(to_border.x, to_border.y) / margin, 0.0, 1.0);
	frag_color = vec4(trace_cone(uv_interp, uv, normal_roughness.a), alpha);
}
