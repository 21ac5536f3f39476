// A visual instance that draws geometry, with what all of these can be told: how they cast shadows, a material over those of the
// surfaces, and what bakes of light do with them.
#pragma once

#include "scene/3d/visual_instance.h"
#include "scene/materials/material.h"

class GeometryInstance : public VisualInstance {
	OBJECT_CLASS(GeometryInstance, VisualInstance);

public:
	enum Flags : int {
		FLAG_USE_BAKED_LIGHT = VisualServer::INSTANCE_FLAG_USE_BAKED_LIGHT,
		FLAG_DRAW_NEXT_FRAME_IF_VISIBLE = VisualServer::INSTANCE_FLAG_DRAW_NEXT_FRAME_IF_VISIBLE,
		FLAG_MAX = VisualServer::INSTANCE_FLAG_MAX,
	};

	enum LightmapScale : int {
		LIGHTMAP_SCALE_1X,
		LIGHTMAP_SCALE_2X,
		LIGHTMAP_SCALE_4X,
		LIGHTMAP_SCALE_8X,
		LIGHTMAP_SCALE_MAX,
	};

	enum ShadowCastingSetting : int {
		SHADOW_CASTING_SETTING_OFF = VisualServer::SHADOW_CASTING_SETTING_OFF,
		SHADOW_CASTING_SETTING_ON = VisualServer::SHADOW_CASTING_SETTING_ON,
		SHADOW_CASTING_SETTING_DOUBLE_SIDED = VisualServer::SHADOW_CASTING_SETTING_DOUBLE_SIDED,
		SHADOW_CASTING_SETTING_SHADOWS_ONLY = VisualServer::SHADOW_CASTING_SETTING_SHADOWS_ONLY,
	};

private:
	bool flags[FLAG_MAX] = {};
	bool generate_lightmap = true;
	LightmapScale lightmap_scale = LIGHTMAP_SCALE_1X;
	ShadowCastingSetting shadow_casting_setting = SHADOW_CASTING_SETTING_ON;
	Ref<Material> material_override;
	float lod_min_distance = 0;
	float lod_max_distance = 0;
	float lod_min_hysteresis = 0;
	float lod_max_hysteresis = 0;
	float extra_cull_margin = 0;

	void _send_draw_range();

protected:
	static void _bind_methods();

public:
	virtual void set_material_override(const Ref<Material> &p_material);
	Ref<Material> get_material_override() const { return material_override; }
	void set_flag(Flags p_flag, bool p_value);
	bool get_flag(Flags p_flag) const;
	void set_cast_shadows_setting(ShadowCastingSetting p_shadow_casting_setting);
	ShadowCastingSetting get_cast_shadows_setting() const { return shadow_casting_setting; }

	// For whoever bakes light.
	void set_generate_lightmap(bool p_enabled) { generate_lightmap = p_enabled; }
	bool get_generate_lightmap() { return generate_lightmap; }
	void set_lightmap_scale(LightmapScale p_scale);
	LightmapScale get_lightmap_scale() const { return lightmap_scale; }

	// The distances between which it is drawn.
	void set_lod_min_distance(float p_distance);
	float get_lod_min_distance() const { return lod_min_distance; }
	void set_lod_max_distance(float p_distance);
	float get_lod_max_distance() const { return lod_max_distance; }
	void set_lod_min_hysteresis(float p_hysteresis);
	float get_lod_min_hysteresis() const { return lod_min_hysteresis; }
	void set_lod_max_hysteresis(float p_hysteresis);
	float get_lod_max_hysteresis() const { return lod_max_hysteresis; }

	// Around the box by which the renderer decides what is in sight; or another box for that, unless it is all zero.
	void set_extra_cull_margin(float p_margin);
	float get_extra_cull_margin() const { return extra_cull_margin; }
	void set_custom_aabb(const AABB &p_aabb);
	AABB get_aabb() const override = 0;
};
