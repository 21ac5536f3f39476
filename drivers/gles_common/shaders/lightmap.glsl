// Light that was baked into a texture.
uniform float lightmap_energy;
uniform vec4 lightmap_uv_rect;
#ifdef USE_LIGHTMAP_LAYERED
uniform sampler2DArray lightmap;
uniform int lightmap_layer;
#define LIGHTMAP_PLACE(uv) vec3(uv, float(lightmap_layer))
#else
uniform sampler2D lightmap;
#define LIGHTMAP_PLACE(uv) uv
#endif
#ifdef USE_LIGHTMAP_FILTER_BICUBIC
uniform vec2 lightmap_texture_size;
#include "drivers/gles_common/shaders/bicubic.glsl"
#endif

vec3 get_baked_light() {
	vec2 uv = uv2_interp * lightmap_uv_rect.zw + lightmap_uv_rect.xy;
#ifdef USE_LIGHTMAP_FILTER_BICUBIC
	vec4 places;
	vec2 weights;
	get_bicubic_taps(uv, lightmap_texture_size, places, weights);
	vec3 first = mix(texture2D(lightmap, LIGHTMAP_PLACE(places.yz)), texture2D(lightmap, LIGHTMAP_PLACE(places.xz)), weights.x).rgb;
	vec3 second = mix(texture2D(lightmap, LIGHTMAP_PLACE(places.yw)), texture2D(lightmap, LIGHTMAP_PLACE(places.xw)), weights.x).rgb;
	return mix(second, first, weights.y) * lightmap_energy;
#else
	return texture2D(lightmap, LIGHTMAP_PLACE(uv)).rgb * lightmap_energy;
#endif
}
