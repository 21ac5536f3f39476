// How much of what lies around a surface hides it from the light of the surroundings: 1 where nothing does.
[conditionals]
SSAO_QUALITY_HIGH
SSAO_QUALITY_LOW
[uniforms]
projection
screen_size
intensity_div_r6
radius
bias
samples
[samplers]
gPosition 3
gNormal 4
texNoise 5
[vertex]
layout(location = 0) in vec2 vertex_attrib;
layout(location = 4) in vec2 uv_in;

out vec2 uv_interp;

void main() {
	uv_interp = uv_in;
	// Behind everything: the test for what lies in front of it leaves out the background.
	gl_Position = vec4(vertex_attrib, 1.0, 1.0);
}

[fragment]
#if defined(SSAO_QUALITY_HIGH)
#define NUM_SAMPLES 128
#elif defined(SSAO_QUALITY_LOW)
#define NUM_SAMPLES 32
#else
#define NUM_SAMPLES 64
#endif

in vec2 uv_interp;

layout(location = 0) out float visibility;

// Of the view, as the scene was drawn.
uniform sampler2D gPosition;
uniform sampler2D gNormal;
uniform sampler2D texNoise;
uniform mat4 projection;
uniform vec2 screen_size;
uniform float intensity_div_r6;
uniform float radius;
uniform float bias;
// In a half sphere around +z.
uniform vec3 samples[NUM_SAMPLES];

void main() {
	vec3 position = textureLod(gPosition, uv_interp, 0.0).xyz;
	vec3 normal = textureLod(gNormal, uv_interp, 0.0).xyz;
	if (normal == vec3(0.0)) {
		discard;
	}
	normal = normalize(normal);
	vec3 noise = normalize(textureLod(texNoise, uv_interp * screen_size / 4.0, 0.0).xyz);
	vec3 tangent = normalize(noise - normal * dot(noise, normal));
	mat3 frame = mat3(tangent, cross(normal, tangent), normal);

	// A texel of a slanted surface reaches so far.
	float tolerance = bias + 0.5 * fwidth(position.z);

	float occluded = 0.0;
	for (int i = 0; i < NUM_SAMPLES; i++) {
		vec3 point = position + frame * samples[i] * radius;
		vec4 clip_point = projection * vec4(point, 1.0);
		vec2 place = clip_point.xy / clip_point.w * 0.5 + 0.5;
		if (any(lessThan(place, vec2(0.0))) || any(greaterThanEqual(place, vec2(1.0)))) {
			continue;
		}
		float z = texelFetch(gPosition, ivec2(place * screen_size), 0).z;
		if (z != 0.0 && z >= point.z + tolerance && abs(position.z - z) <= radius) {
			occluded += 1.0;
		}
	}
	visibility = 1.0 - clamp(intensity_div_r6 * occluded / float(NUM_SAMPLES), 0.0, 1.0);
}
