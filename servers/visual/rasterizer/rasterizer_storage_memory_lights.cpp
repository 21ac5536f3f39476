/*
 * Keeps the settings of lights and works out their bounds from them. A light gets its type when it
 * is created, and the setters then fill in its fields and its parameter array. Those that pass
 * light->change() mark the light as changed, while the others just store their value. The bounds
 * are not stored but computed from type, range and spot angle at each request, so they need no
 * refresh. The older GI switch is only a front for the bake mode and holds no state of its own.
 */
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

RID RasterizerStorageMemory::light_create(VisualServer::LightType p_type) {
	Light *light = memnew(Light);
	light->type = p_type;
	return light_owner.make_rid(light);
}

// The last argument is what runs besides the store. Colour, shadow colour, projector, negative and
// the shadow depth range mode leave it empty; a new setter has to choose between the two kinds.
STORAGE_SETTER(light_set_color, const Color &, light, color, )
STORAGE_SETTER(light_set_shadow, bool, light, shadow, light->change())
STORAGE_SETTER(light_set_shadow_color, const Color &, light, shadow_color, )
STORAGE_SETTER(light_set_projector, const RID &, light, projector, )
STORAGE_SETTER(light_set_negative, bool, light, negative, )
STORAGE_SETTER(light_set_cull_mask, uint32_t, light, cull_mask, light->change())
STORAGE_SETTER(light_set_reverse_cull_face_mode, bool, light, reverse_cull_face, light->change())
STORAGE_SETTER(light_set_bake_mode, VisualServer::LightBakeMode, light, bake_mode, light->change())
STORAGE_SETTER(light_omni_set_shadow_mode, VisualServer::LightOmniShadowMode, light, omni_shadow_mode, light->change())
STORAGE_SETTER(light_omni_set_shadow_detail, VisualServer::LightOmniShadowDetail, light, omni_shadow_detail, light->change())
STORAGE_SETTER(light_directional_set_shadow_mode, VisualServer::LightDirectionalShadowMode, light, directional_shadow_mode, light->change())
STORAGE_SETTER(light_directional_set_blend_splits, bool, light, directional_blend_splits, light->change())
STORAGE_SETTER(light_directional_set_shadow_depth_range_mode, VisualServer::LightDirectionalShadowDepthRangeMode, light,
		directional_shadow_depth_range_mode, )

STORAGE_GETTER(VisualServer::LightType, light_get_type, const, light, type, VisualServer::LIGHT_DIRECTIONAL)
STORAGE_GETTER(Color, light_get_color, , light, color, Color())
STORAGE_GETTER(bool, light_has_shadow, const, light, shadow, false)
STORAGE_GETTER(VisualServer::LightBakeMode, light_get_bake_mode, , light, bake_mode, VisualServer::LIGHT_BAKE_DISABLED)
STORAGE_GETTER(
		VisualServer::LightOmniShadowMode, light_omni_get_shadow_mode, , light, omni_shadow_mode, VisualServer::LIGHT_OMNI_SHADOW_CUBE)
STORAGE_GETTER(VisualServer::LightDirectionalShadowMode, light_directional_get_shadow_mode, , light, directional_shadow_mode,
		VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL)
STORAGE_GETTER(VisualServer::LightDirectionalShadowDepthRangeMode, light_directional_get_shadow_depth_range_mode, const, light,
		directional_shadow_depth_range_mode, VisualServer::LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_STABLE)
STORAGE_GETTER(bool, light_directional_get_blend_splits, const, light, directional_blend_splits, false)
STORAGE_GETTER(uint64_t, light_get_version, const, light, version, 0)

void RasterizerStorageMemory::light_set_param(const RID &p_light, VisualServer::LightParam p_param, float p_value) {
	Light *light = light_owner.getornull(p_light);
	FAIL_IF(!light);
	// The parameter indexes the array directly, so this check has to come before the write.
	FAIL_INDEX(p_param, VisualServer::LIGHT_PARAM_MAX);
	light->param[p_param] = p_value;
	// This relies on the order of the enum: every parameter from the maximum distance to the bias
	// counts as a shadow one. A shadow parameter added outside that span would not be noticed
	// here.
	const bool is_shadow_param =
			p_param >= VisualServer::LIGHT_PARAM_SHADOW_MAX_DISTANCE && p_param <= VisualServer::LIGHT_PARAM_SHADOW_BIAS;
	// Range and spot angle also decide the box from light_get_aabb. Any other parameter is stored
	// without a call to change().
	if (is_shadow_param || p_param == VisualServer::LIGHT_PARAM_RANGE || p_param == VisualServer::LIGHT_PARAM_SPOT_ANGLE) {
		light->change();
	}
}

float RasterizerStorageMemory::light_get_param(const RID &p_light, VisualServer::LightParam p_param) {
	const Light *light = light_owner.getornull(p_light);
	FAIL_IF_V(!light, 0);
	FAIL_INDEX_V(p_param, VisualServer::LIGHT_PARAM_MAX, 0);
	return light->param[p_param];
}

void RasterizerStorageMemory::light_set_use_gi(const RID &p_light, bool p_enabled) {
	// The initializer of a local static runs once, so the warning is printed at the first call and
	// not at later ones.
	static const bool is_told = [] {
		PRINT_WARNING("'VisualServer.light_set_use_gi' is deprecated and will be removed in a future version. Use "
					  "'VisualServer.light_set_bake_mode' instead.");
		return true;
	}();
	(void)is_told;
	// Enabling replaces whatever bake mode was set before with the indirect one, while
	// light_get_use_gi answers true for each mode but the disabled one.
	light_set_bake_mode(p_light, p_enabled ? VisualServer::LIGHT_BAKE_INDIRECT : VisualServer::LIGHT_BAKE_DISABLED);
}

bool RasterizerStorageMemory::light_get_use_gi(const RID &p_light) {
	return light_get_bake_mode(p_light) != VisualServer::LIGHT_BAKE_DISABLED;
}

// The box is in the light's own space, with the light at the origin and a spot shining along
// negative Z.
AABB RasterizerStorageMemory::light_get_aabb(const RID &p_light) const {
	const Light *light = light_owner.getornull(p_light);
	FAIL_IF_V(!light, AABB());
	const float range = light->param[VisualServer::LIGHT_PARAM_RANGE];
	switch (light->type) {
		// A directional light has no place or reach, so it gives an empty box.
		case VisualServer::LIGHT_DIRECTIONAL: return AABB();
		// The second argument is a size, not a corner: a range of 5 gives a box from -5 to 5 on
		// each axis, 10 wide.
		case VisualServer::LIGHT_OMNI: return AABB(Vector3(-range, -range, -range), Vector3(range, range, range) * 2);
		case VisualServer::LIGHT_SPOT: {
			const float angle = light->param[VisualServer::LIGHT_PARAM_SPOT_ANGLE];
			// Beyond 90 degrees the tangent turns negative and would give a box of negative width,
			// so the box of an omni light is used.
			if (angle > 90) {
				return AABB(Vector3(-range, -range, -range), Vector3(range, range, range) * 2);
			}
			// The angle is measured from the axis to the edge of the cone. With 45 degrees and a
			// range of 10 the width is 10, so the box starts at (-10, -10, -10), has the size (20,
			// 20, 10) and ends at the light.
			const float width = std::tan(Math::deg2rad(angle)) * range;
			return AABB(Vector3(-width, -width, -range), Vector3(width * 2, width * 2, range));
		}
	}
	FAIL_NOW_V(AABB());
}
