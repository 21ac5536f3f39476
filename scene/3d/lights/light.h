// A light of a 3D world: one of the rendering server's, shown by the node's visual instance. Everything set on the node goes there at
// once.
#pragma once

#include "scene/3d/visual_instance.h"
#include "servers/visual/visual_server.h"

class Light : public VisualInstance {
	OBJECT_CLASS(Light, VisualInstance);

public:
	enum Param : int {
		PARAM_ENERGY = VisualServer::LIGHT_PARAM_ENERGY,
		PARAM_INDIRECT_ENERGY = VisualServer::LIGHT_PARAM_INDIRECT_ENERGY,
		PARAM_SPECULAR = VisualServer::LIGHT_PARAM_SPECULAR,
		PARAM_RANGE = VisualServer::LIGHT_PARAM_RANGE,
		PARAM_ATTENUATION = VisualServer::LIGHT_PARAM_ATTENUATION,
		// Degrees, from the middle to the edge of the cone.
		PARAM_SPOT_ANGLE = VisualServer::LIGHT_PARAM_SPOT_ANGLE,
		PARAM_SPOT_ATTENUATION = VisualServer::LIGHT_PARAM_SPOT_ATTENUATION,
		PARAM_CONTACT_SHADOW_SIZE = VisualServer::LIGHT_PARAM_CONTACT_SHADOW_SIZE,
		PARAM_SHADOW_MAX_DISTANCE = VisualServer::LIGHT_PARAM_SHADOW_MAX_DISTANCE,
		PARAM_SHADOW_SPLIT_1_OFFSET = VisualServer::LIGHT_PARAM_SHADOW_SPLIT_1_OFFSET,
		PARAM_SHADOW_SPLIT_2_OFFSET = VisualServer::LIGHT_PARAM_SHADOW_SPLIT_2_OFFSET,
		PARAM_SHADOW_SPLIT_3_OFFSET = VisualServer::LIGHT_PARAM_SHADOW_SPLIT_3_OFFSET,
		PARAM_SHADOW_NORMAL_BIAS = VisualServer::LIGHT_PARAM_SHADOW_NORMAL_BIAS,
		PARAM_SHADOW_BIAS = VisualServer::LIGHT_PARAM_SHADOW_BIAS,
		PARAM_SHADOW_BIAS_SPLIT_SCALE = VisualServer::LIGHT_PARAM_SHADOW_BIAS_SPLIT_SCALE,
		PARAM_MAX = VisualServer::LIGHT_PARAM_MAX,
	};

	enum BakeMode : int {
		BAKE_DISABLED = VisualServer::LIGHT_BAKE_DISABLED,
		BAKE_INDIRECT = VisualServer::LIGHT_BAKE_INDIRECT,
		BAKE_ALL = VisualServer::LIGHT_BAKE_ALL,
	};

private:
	const VisualServer::LightType type;
	// As long as this object lives; empty only without a rendering server.
	RID light;
	Color color{ 1, 1, 1, 1 };
	Color shadow_color{ 0, 0, 0, 1 };
	float param[PARAM_MAX] = { 1, 1, 0.5, 5, 1, 45, 1, 0, 0, 0.1, 0.2, 0.5, 0, 0.15, 0.1 };
	bool shadow = false;
	bool negative = false;
	bool reverse_cull = false;
	// Help for whoever builds the scene, never seen in the game.
	bool editor_only = false;
	// The render layers that it shines on.
	uint32_t cull_mask = 0xffffffff;
	BakeMode bake_mode = BAKE_INDIRECT;

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;
	bool _is_shown() const override { return !editor_only && is_visible_in_tree(); }

	explicit Light(VisualServer::LightType p_type);

	RID _get_light() const { return light; }
	// Puts the light where it lies above a scene that somebody just begins.
	void _take_place(float p_tilt);

public:
	~Light() override;

	void set_editor_only(bool p_editor_only);
	bool is_editor_only() const { return editor_only; }
	void set_param(Param p_param, float p_value);
	float get_param(Param p_param) const;
	void set_color(const Color &p_color);
	Color get_color() const { return color; }
	// Takes light away.
	void set_negative(bool p_enabled);
	bool is_negative() const { return negative; }
	void set_cull_mask(uint32_t p_cull_mask);
	uint32_t get_cull_mask() const { return cull_mask; }
	void set_shadow(bool p_enabled);
	bool has_shadow() const { return shadow; }
	void set_shadow_color(const Color &p_shadow_color);
	Color get_shadow_color() const { return shadow_color; }
	void set_shadow_reverse_cull_face(bool p_enable);
	bool get_shadow_reverse_cull_face() const { return reverse_cull; }
	void set_bake_mode(BakeMode p_bake_mode);
	BakeMode get_bake_mode() const { return bake_mode; }

	AABB get_aabb() const override;
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
};

// The sun: shines on everything from one direction, along its -Z axis.
class DirectionalLight : public Light {
	OBJECT_CLASS(DirectionalLight, Light);

public:
	enum ShadowMode : int {
		SHADOW_ORTHOGONAL = VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL,
		SHADOW_PARALLEL_2_SPLITS = VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_2_SPLITS,
		SHADOW_PARALLEL_4_SPLITS = VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS,
	};

	enum ShadowDepthRange : int {
		SHADOW_DEPTH_RANGE_STABLE = VisualServer::LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_STABLE,
		SHADOW_DEPTH_RANGE_OPTIMIZED = VisualServer::LIGHT_DIRECTIONAL_SHADOW_DEPTH_RANGE_OPTIMIZED,
	};

private:
	bool blend_splits = false;
	ShadowMode shadow_mode = SHADOW_PARALLEL_4_SPLITS;
	ShadowDepthRange shadow_depth_range = SHADOW_DEPTH_RANGE_STABLE;

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	DirectionalLight();

	void set_shadow_mode(ShadowMode p_mode);
	ShadowMode get_shadow_mode() const { return shadow_mode; }
	void set_shadow_depth_range(ShadowDepthRange p_mode);
	ShadowDepthRange get_shadow_depth_range() const { return shadow_depth_range; }
	void set_blend_splits(bool p_enabled);
	bool is_blend_splits_enabled() const { return blend_splits; }
};

// A lamp: shines to all sides.
class OmniLight : public Light {
	OBJECT_CLASS(OmniLight, Light);

public:
	enum ShadowMode : int {
		SHADOW_DUAL_PARABOLOID = VisualServer::LIGHT_OMNI_SHADOW_DUAL_PARABOLOID,
		SHADOW_CUBE = VisualServer::LIGHT_OMNI_SHADOW_CUBE,
	};

	enum ShadowDetail : int {
		SHADOW_DETAIL_VERTICAL = VisualServer::LIGHT_OMNI_SHADOW_DETAIL_VERTICAL,
		SHADOW_DETAIL_HORIZONTAL = VisualServer::LIGHT_OMNI_SHADOW_DETAIL_HORIZONTAL,
	};

private:
	ShadowMode shadow_mode = SHADOW_CUBE;
	ShadowDetail shadow_detail = SHADOW_DETAIL_HORIZONTAL;

protected:
	static void _bind_methods();

public:
	OmniLight();

	void set_shadow_mode(ShadowMode p_mode);
	ShadowMode get_shadow_mode() const { return shadow_mode; }
	void set_shadow_detail(ShadowDetail p_detail);
	ShadowDetail get_shadow_detail() const { return shadow_detail; }
};

// A torch: shines in a cone along its -Z axis.
class SpotLight : public Light {
	OBJECT_CLASS(SpotLight, Light);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	SpotLight() : Light(VisualServer::LIGHT_SPOT) {}

	String get_configuration_warning() const override;
};
