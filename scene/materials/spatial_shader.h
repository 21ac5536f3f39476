// The shaders of `SpatialMaterial`, written from its settings. Numbers, colours and pictures are no part of them: they arrive as
// uniforms, so that materials that differ in nothing else share a shader.
#pragma once

#include "core/text/ustring.h"

// Everything that the code depends on. Modes are numbered as in `SpatialMaterial`; a wrong one loses the bits that have no place.
struct SpatialShaderKey {
	// A bit for each `SpatialMaterial::Feature`.
	uint64_t features : 12 = 0;
	uint64_t detail_uv : 1 = 0;
	uint64_t blend_mode : 2 = 0;
	uint64_t depth_draw_mode : 2 = 0;
	uint64_t cull_mode : 2 = 0;
	// A bit for each of `SpatialMaterial::Flags`.
	uint64_t flags : 22 = 0;
	uint64_t detail_blend_mode : 2 = 0;
	uint64_t diffuse_mode : 3 = 0;
	uint64_t specular_mode : 3 = 0;
	uint64_t unused : 1 = 0;
	uint64_t deep_parallax : 1 = 0;
	uint64_t billboard_mode : 2 = 0;
	uint64_t grow : 1 = 0;
	uint64_t proximity_fade : 1 = 0;
	uint64_t distance_fade : 2 = 0;
	uint64_t emission_op : 1 = 0;
	// Whether there is a picture for it.
	uint64_t texture_metallic : 1 = 0;
	uint64_t texture_roughness : 1 = 0;
	uint64_t padding : 4 = 0;
};

// `p_is_low_feature` leaves out what small renderers can't do.
String make_spatial_shader_code(const SpatialShaderKey &p_key, bool p_is_low_feature);
