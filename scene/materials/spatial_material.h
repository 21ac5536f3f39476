// The ready-made material of 3D surfaces: its settings choose a generated shader, and its numbers, colours and pictures are that
// shader's parameters.
//
// Parameters take effect at once. Modes, flags and features do when the tree next calls its idle callbacks; until then a new material
// has no shader. Materials may come, change and go on any thread.
#pragma once

#include "core/math/color.h"
#include "scene/materials/generated_shaders.h"
#include "scene/materials/material.h"
#include "scene/textures/texture.h"

// Each setting is kept in a field, which its getter reads, and most are passed on by one of two
// templates: `_set_param` for values the shader reads, `_set_mode` for choices that need another
// shader. A new number thus needs a `Param`, its name and a line in the constructor; a new mode
// needs a place in `_get_shader_key`. Switches and numbers are independent: `set_grow` stores and
// sends the amount even while `grow_enabled` is false.
class SpatialMaterial : public Material {
	OBJECT_CLASS(SpatialMaterial, Material);

public:
	// The value is both the index into `textures` and the offset from `PARAM_TEXTURES`, so a new
	// picture also needs its name at the same place among the texture names in `PARAM_NAMES`.
	enum TextureParam : int {
		TEXTURE_ALBEDO,
		TEXTURE_METALLIC,
		TEXTURE_ROUGHNESS,
		TEXTURE_EMISSION,
		TEXTURE_NORMAL,
		TEXTURE_RIM,
		TEXTURE_CLEARCOAT,
		TEXTURE_FLOWMAP,
		TEXTURE_AMBIENT_OCCLUSION,
		TEXTURE_DEPTH,
		TEXTURE_SUBSURFACE_SCATTERING,
		TEXTURE_TRANSMISSION,
		TEXTURE_REFRACTION,
		TEXTURE_DETAIL_MASK,
		TEXTURE_DETAIL_ALBEDO,
		TEXTURE_DETAIL_NORMAL,
		TEXTURE_MAX,
	};

	enum DetailUV : int {
		DETAIL_UV_1,
		DETAIL_UV_2,
	};

	// Bit positions in `features`, not masks: `FEATURE_RIM` is 3, and its bit is 1 << 3 = 8.
	enum Feature : int {
		FEATURE_TRANSPARENT,
		FEATURE_EMISSION,
		FEATURE_NORMAL_MAPPING,
		FEATURE_RIM,
		FEATURE_CLEARCOAT,
		FEATURE_ANISOTROPY,
		FEATURE_AMBIENT_OCCLUSION,
		FEATURE_DEPTH_MAPPING,
		FEATURE_SUBSURACE_SCATTERING,
		FEATURE_TRANSMISSION,
		FEATURE_REFRACTION,
		FEATURE_DETAIL,
		FEATURE_MAX,
	};

	// Serves both the whole surface and the detail pictures, so a new value has to make sense for
	// `blend_mode` and `detail_blend_mode`, which have separate fields in the key.
	enum BlendMode : int {
		BLEND_MODE_MIX,
		BLEND_MODE_ADD,
		BLEND_MODE_SUB,
		BLEND_MODE_MUL,
	};

	enum DepthDrawMode : int {
		DEPTH_DRAW_OPAQUE_ONLY,
		DEPTH_DRAW_ALWAYS,
		DEPTH_DRAW_DISABLED,
		DEPTH_DRAW_ALPHA_OPAQUE_PREPASS,
	};

	enum CullMode : int {
		CULL_BACK,
		CULL_FRONT,
		CULL_DISABLED,
	};

	// Bit positions in `flags`. The 22 of them fit into its 32 bits, but the field in
	// `SpatialShaderKey` needs room for a new one as well.
	enum Flags : int {
		FLAG_UNSHADED,
		FLAG_USE_VERTEX_LIGHTING,
		FLAG_DISABLE_DEPTH_TEST,
		// Scripts have no name for this one and the next, which does nothing.
		FLAG_DISABLE_STENCIL_TEST,
		// Takes up position 4, so that `FLAG_ALBEDO_FROM_VERTEX_COLOR` is 5; without it the later
		// flags would all move down by one.
		FLAG_RESERVED_4,
		FLAG_ALBEDO_FROM_VERTEX_COLOR,
		FLAG_SRGB_VERTEX_COLOR,
		FLAG_USE_POINT_SIZE,
		FLAG_FIXED_SIZE,
		FLAG_BILLBOARD_KEEP_SCALE,
		FLAG_UV1_USE_TRIPLANAR,
		FLAG_UV2_USE_TRIPLANAR,
		FLAG_TRIPLANAR_USE_WORLD,
		FLAG_AO_ON_UV2,
		FLAG_EMISSION_ON_UV2,
		FLAG_USE_ALPHA_SCISSOR,
		FLAG_ALBEDO_TEXTURE_FORCE_SRGB,
		FLAG_DONT_RECEIVE_SHADOWS,
		FLAG_ENSURE_CORRECT_NORMALS,
		FLAG_DISABLE_AMBIENT_LIGHT,
		FLAG_USE_SHADOW_TO_OPACITY,
		FLAG_BILLBOARD_KEEP_VERTICAL,
		FLAG_MAX,
	};

	enum DiffuseMode : int {
		DIFFUSE_BURLEY,
		DIFFUSE_LAMBERT,
		DIFFUSE_LAMBERT_WRAP,
		DIFFUSE_OREN_NAYAR,
		DIFFUSE_TOON,
	};

	enum SpecularMode : int {
		SPECULAR_SCHLICK_GGX,
		SPECULAR_BLINN,
		SPECULAR_PHONG,
		SPECULAR_TOON,
		SPECULAR_DISABLED,
	};

	enum BillboardMode : int {
		BILLBOARD_DISABLED,
		BILLBOARD_ENABLED,
		BILLBOARD_FIXED_Y,
		BILLBOARD_PARTICLES,
	};

	// The order is that of the rows in `_set_channel`, where both the table and its bound have to
	// grow with this list.
	enum TextureChannel : int {
		TEXTURE_CHANNEL_RED,
		TEXTURE_CHANNEL_GREEN,
		TEXTURE_CHANNEL_BLUE,
		TEXTURE_CHANNEL_ALPHA,
		TEXTURE_CHANNEL_GRAYSCALE,
	};

	enum EmissionOperator : int {
		EMISSION_OP_ADD,
		EMISSION_OP_MULTIPLY,
	};

	enum DistanceFadeMode : int {
		DISTANCE_FADE_DISABLED,
		DISTANCE_FADE_PIXEL_ALPHA,
		DISTANCE_FADE_PIXEL_DITHER,
		DISTANCE_FADE_OBJECT_DITHER,
	};

private:
	// Gives the template access to the private `_get_shader_key` and `_make_shader_code`, which
	// the class itself doesn't call.
	friend class GeneratedShaders<SpatialMaterial>;

	// The shader's uniforms, named in spatial_material.cpp. Those of the pictures follow, in the order of `TextureParam`.
	enum Param {
		PARAM_ALBEDO,
		PARAM_SPECULAR,
		PARAM_METALLIC,
		PARAM_ROUGHNESS,
		PARAM_EMISSION,
		PARAM_EMISSION_ENERGY,
		PARAM_NORMAL_SCALE,
		PARAM_RIM,
		PARAM_RIM_TINT,
		PARAM_CLEARCOAT,
		PARAM_CLEARCOAT_GLOSS,
		PARAM_ANISOTROPY,
		PARAM_DEPTH_SCALE,
		PARAM_SUBSURFACE_SCATTERING_STRENGTH,
		PARAM_TRANSMISSION,
		PARAM_REFRACTION,
		PARAM_POINT_SIZE,
		PARAM_UV1_SCALE,
		PARAM_UV1_OFFSET,
		PARAM_UV2_SCALE,
		PARAM_UV2_OFFSET,
		PARAM_PARTICLES_ANIM_H_FRAMES,
		PARAM_PARTICLES_ANIM_V_FRAMES,
		PARAM_PARTICLES_ANIM_LOOP,
		PARAM_DEPTH_MIN_LAYERS,
		PARAM_DEPTH_MAX_LAYERS,
		PARAM_DEPTH_FLIP,
		PARAM_UV1_BLEND_SHARPNESS,
		PARAM_UV2_BLEND_SHARPNESS,
		PARAM_GROW,
		PARAM_PROXIMITY_FADE_DISTANCE,
		PARAM_DISTANCE_FADE_MIN,
		PARAM_DISTANCE_FADE_MAX,
		PARAM_AO_LIGHT_AFFECT,
		PARAM_METALLIC_TEXTURE_CHANNEL,
		PARAM_ROUGHNESS_TEXTURE_CHANNEL,
		PARAM_AO_TEXTURE_CHANNEL,
		PARAM_REFRACTION_TEXTURE_CHANNEL,
		PARAM_ALPHA_SCISSOR_THRESHOLD,
		// `set_texture` adds a `TextureParam` to this: it is 39 and `TEXTURE_NORMAL` is 4, so that
		// picture is parameter 43. New numbers belong above this line, as the 16 values from here
		// on are taken by pictures, which makes `PARAM_MAX` 55.
		PARAM_TEXTURES,
		PARAM_MAX = PARAM_TEXTURES + TEXTURE_MAX,
	};
	// Linked to `Param` by position alone. The compiler rejects too many names but not too few:
	// with one left out, the names after the gap would each belong to the wrong parameter and the
	// last entry would be null.
	static const char *const PARAM_NAMES[PARAM_MAX];

	// What there is while the scene's classes are: the names, and the materials of `get_shared_2d_material`.
	struct Shared;
	// Null before `setup_shader_cache` and after `release_shader_cache`. Meanwhile `_send_param`
	// sends nothing and `get_shared_2d_material` returns an empty RID.
	static Shared *shared;

	// The initial values of the parameters below are also what the server gets for a new material,
	// because the constructor runs them through the setters. Changing a default here is enough to
	// change both.
	Color albedo{ 1, 1, 1, 1 };
	float specular = 0.5f;
	float metallic = 0;
	float roughness = 1;
	Color emission{ 0, 0, 0, 1 };
	float emission_energy = 1;
	float normal_scale = 1;
	float rim = 1;
	float rim_tint = 0.5f;
	float clearcoat = 1;
	float clearcoat_gloss = 0.5f;
	float anisotropy = 0;
	float depth_scale = 0.05f;
	float subsurface_scattering_strength = 0;
	Color transmission{ 0, 0, 0, 1 };
	float refraction = 0.05f;
	// Not a uniform: it has no entry in `Param` and reaches the server by a call of its own.
	float line_width = 1;
	float point_size = 1;
	float alpha_scissor_threshold = 0.98f;
	bool grow_enabled = false;
	float ao_light_affect = 0;
	float grow = 0;
	int particles_anim_h_frames = 1;
	int particles_anim_v_frames = 1;
	bool particles_anim_loop = false;
	Vector3 uv1_scale{ 1, 1, 1 };
	Vector3 uv1_offset;
	float uv1_triplanar_sharpness = 1;
	Vector3 uv2_scale{ 1, 1, 1 };
	Vector3 uv2_offset;
	float uv2_triplanar_sharpness = 1;
	DetailUV detail_uv = DETAIL_UV_1;
	bool deep_parallax = false;
	int deep_parallax_min_layers = 8;
	int deep_parallax_max_layers = 32;
	bool depth_parallax_flip_tangent = false;
	bool depth_parallax_flip_binormal = false;
	bool proximity_fade_enabled = false;
	float proximity_fade_distance = 1;
	DistanceFadeMode distance_fade = DISTANCE_FADE_DISABLED;
	float distance_fade_max_distance = 10;
	float distance_fade_min_distance = 0;
	BlendMode blend_mode = BLEND_MODE_MIX;
	BlendMode detail_blend_mode = BLEND_MODE_MIX;
	DepthDrawMode depth_draw_mode = DEPTH_DRAW_OPAQUE_ONLY;
	// This and the three numbers below are not sent by the constructor, and their setters skip a
	// value equal to the field. The defaults here therefore have to agree with what the server
	// starts from: on a new material, `hvk_set_polygon_mode(2)` sends nothing.
	bool no_stencil_test = true;
	int stencil_op = 0;
	int stencil_func = 0;
	int polygon_mode = 2;
	CullMode cull_mode = CULL_BACK;
	// A bit for each.
	uint32_t flags = 0;
	uint32_t features = 0;
	SpecularMode specular_mode = SPECULAR_SCHLICK_GGX;
	DiffuseMode diffuse_mode = DIFFUSE_BURLEY;
	BillboardMode billboard_mode = BILLBOARD_DISABLED;
	EmissionOperator emission_op = EMISSION_OP_ADD;
	TextureChannel metallic_texture_channel = TEXTURE_CHANNEL_RED;
	TextureChannel roughness_texture_channel = TEXTURE_CHANNEL_RED;
	TextureChannel ao_texture_channel = TEXTURE_CHANNEL_RED;
	TextureChannel refraction_texture_channel = TEXTURE_CHANNEL_RED;
	// The references keep the pictures alive for as long as the material uses them; the server is
	// only given their RIDs.
	Ref<Texture> textures[TEXTURE_MAX];
	// Stays the last member on purpose of order: members are initialised from top to bottom and
	// destroyed in reverse, so the settings are ready when this gets `this`, and still there when
	// it goes.
	GeneratedShaders<SpatialMaterial>::User shader_user{ this };

	// Packs the current modes into an integer, which `_make_shader_code` unpacks again. Materials
	// with the same modes can thus share a shader, however different their numbers and pictures
	// are.
	uint64_t _get_shader_key() const;
	static String _make_shader_code(uint64_t p_key);

	// Without a server or `shared` the value is dropped, not kept for later. The field still has
	// it, but it is sent only when a setter runs again.
	void _send_param(int p_param, const Variant &p_value);
	// Both flips share one uniform, x for the tangent and y for the binormal, so changing either
	// sends the pair. Flipping only the tangent gives (-1, 1).
	void _send_depth_flip();
	// Sends even when nothing changed, which the constructor relies on. There `p_value` may refer
	// to `r_field` itself, and the assignment is then harmless. The field and the value must have
	// the same type, as `T` is deduced from both.
	template <typename T>
	void _set_param(int p_param, T &r_field, const T &p_value) {
		r_field = p_value;
		_send_param(p_param, p_value);
	}
	// Separate from `_set_param` because the field keeps the channel while the shader gets a mask
	// of weights: green is stored as 1 and sent as (0, 1, 0, 0).
	void _set_channel(int p_param, TextureChannel &r_field, TextureChannel p_channel);
	// An equal value queues nothing, so setting the same mode again costs only a comparison. A
	// changed one is stored first and the shader follows later, so several modes can be set in a
	// row before the key is read.
	template <typename T>
	void _set_mode(T &r_field, T p_value) {
		if (r_field != p_value) {
			r_field = p_value;
			shader_user.queue();
		}
	}

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;
	// `ShaderMaterial` has to look at its shader's mode for this; here the shader is of the
	// spatial kind in any case.
	bool _allows_next_pass() const override { return true; }

public:
	SpatialMaterial();

	// A constant, so the answer is right even while a new material still waits for its shader.
	VisualServer::ShaderMode get_shading_mode() const override { return VisualServer::SHADER_SPATIAL; }

	// Like the other setters built on `_set_param`, takes the value as it is, without clamping it
	// to a range.
	void set_albedo(const Color &p_albedo) { _set_param(PARAM_ALBEDO, albedo, p_albedo); }
	Color get_albedo() const { return albedo; }
	void set_specular(float p_specular) { _set_param(PARAM_SPECULAR, specular, p_specular); }
	float get_specular() const { return specular; }
	void set_metallic(float p_metallic) { _set_param(PARAM_METALLIC, metallic, p_metallic); }
	float get_metallic() const { return metallic; }
	void set_roughness(float p_roughness) { _set_param(PARAM_ROUGHNESS, roughness, p_roughness); }
	float get_roughness() const { return roughness; }
	void set_emission(const Color &p_emission) { _set_param(PARAM_EMISSION, emission, p_emission); }
	Color get_emission() const { return emission; }
	void set_emission_energy(float p_emission_energy) { _set_param(PARAM_EMISSION_ENERGY, emission_energy, p_emission_energy); }
	float get_emission_energy() const { return emission_energy; }
	void set_normal_scale(float p_normal_scale) { _set_param(PARAM_NORMAL_SCALE, normal_scale, p_normal_scale); }
	float get_normal_scale() const { return normal_scale; }
	void set_rim(float p_rim) { _set_param(PARAM_RIM, rim, p_rim); }
	float get_rim() const { return rim; }
	void set_rim_tint(float p_rim_tint) { _set_param(PARAM_RIM_TINT, rim_tint, p_rim_tint); }
	float get_rim_tint() const { return rim_tint; }
	void set_clearcoat(float p_clearcoat) { _set_param(PARAM_CLEARCOAT, clearcoat, p_clearcoat); }
	float get_clearcoat() const { return clearcoat; }
	void set_clearcoat_gloss(float p_clearcoat_gloss) { _set_param(PARAM_CLEARCOAT_GLOSS, clearcoat_gloss, p_clearcoat_gloss); }
	float get_clearcoat_gloss() const { return clearcoat_gloss; }
	void set_anisotropy(float p_anisotropy) { _set_param(PARAM_ANISOTROPY, anisotropy, p_anisotropy); }
	float get_anisotropy() const { return anisotropy; }
	void set_depth_scale(float p_depth_scale) { _set_param(PARAM_DEPTH_SCALE, depth_scale, p_depth_scale); }
	float get_depth_scale() const { return depth_scale; }
	void set_subsurface_scattering_strength(float p_strength) {
		_set_param(PARAM_SUBSURFACE_SCATTERING_STRENGTH, subsurface_scattering_strength, p_strength);
	}
	float get_subsurface_scattering_strength() const { return subsurface_scattering_strength; }
	void set_transmission(const Color &p_transmission) { _set_param(PARAM_TRANSMISSION, transmission, p_transmission); }
	Color get_transmission() const { return transmission; }
	void set_refraction(float p_refraction) { _set_param(PARAM_REFRACTION, refraction, p_refraction); }
	float get_refraction() const { return refraction; }
	// The constructor calls this too, so it has to cope with there being no server.
	void set_line_width(float p_line_width);
	float get_line_width() const { return line_width; }
	void set_point_size(float p_point_size) { _set_param(PARAM_POINT_SIZE, point_size, p_point_size); }
	float get_point_size() const { return point_size; }
	void set_alpha_scissor_threshold(float p_threshold) { _set_param(PARAM_ALPHA_SCISSOR_THRESHOLD, alpha_scissor_threshold, p_threshold); }
	float get_alpha_scissor_threshold() const { return alpha_scissor_threshold; }
	void set_ao_light_affect(float p_amount) { _set_param(PARAM_AO_LIGHT_AFFECT, ao_light_affect, p_amount); }
	float get_ao_light_affect() const { return ao_light_affect; }

	void set_uv1_scale(const Vector3 &p_scale) { _set_param(PARAM_UV1_SCALE, uv1_scale, p_scale); }
	Vector3 get_uv1_scale() const { return uv1_scale; }
	void set_uv1_offset(const Vector3 &p_offset) { _set_param(PARAM_UV1_OFFSET, uv1_offset, p_offset); }
	Vector3 get_uv1_offset() const { return uv1_offset; }
	// Only the sharpness; `FLAG_UV1_USE_TRIPLANAR` is what switches the mapping, and it changes
	// the shader.
	void set_uv1_triplanar_blend_sharpness(float p_sharpness) {
		_set_param(PARAM_UV1_BLEND_SHARPNESS, uv1_triplanar_sharpness, p_sharpness);
	}
	float get_uv1_triplanar_blend_sharpness() const { return uv1_triplanar_sharpness; }
	void set_uv2_scale(const Vector3 &p_scale) { _set_param(PARAM_UV2_SCALE, uv2_scale, p_scale); }
	Vector3 get_uv2_scale() const { return uv2_scale; }
	void set_uv2_offset(const Vector3 &p_offset) { _set_param(PARAM_UV2_OFFSET, uv2_offset, p_offset); }
	Vector3 get_uv2_offset() const { return uv2_offset; }
	void set_uv2_triplanar_blend_sharpness(float p_sharpness) {
		_set_param(PARAM_UV2_BLEND_SHARPNESS, uv2_triplanar_sharpness, p_sharpness);
	}
	float get_uv2_triplanar_blend_sharpness() const { return uv2_triplanar_sharpness; }

	void set_blend_mode(BlendMode p_mode) { _set_mode(blend_mode, p_mode); }
	BlendMode get_blend_mode() const { return blend_mode; }
	void set_depth_draw_mode(DepthDrawMode p_mode) { _set_mode(depth_draw_mode, p_mode); }
	DepthDrawMode get_depth_draw_mode() const { return depth_draw_mode; }
	void set_cull_mode(CullMode p_mode) { _set_mode(cull_mode, p_mode); }
	CullMode get_cull_mode() const { return cull_mode; }
	void set_diffuse_mode(DiffuseMode p_mode) { _set_mode(diffuse_mode, p_mode); }
	DiffuseMode get_diffuse_mode() const { return diffuse_mode; }
	void set_specular_mode(SpecularMode p_mode) { _set_mode(specular_mode, p_mode); }
	SpecularMode get_specular_mode() const { return specular_mode; }
	void set_emission_operator(EmissionOperator p_operator) { _set_mode(emission_op, p_operator); }
	EmissionOperator get_emission_operator() const { return emission_op; }
	// Works out the whole new mask and gives it to `_set_mode`, so a flag already in the wanted
	// state queues nothing. With `flags` at 5, clearing `FLAG_DISABLE_DEPTH_TEST`, which is bit 2,
	// leaves 5 & ~4 = 1.
	void set_flag(Flags p_flag, bool p_enabled);
	bool get_flag(Flags p_flag) const;
	void set_feature(Feature p_feature, bool p_enabled);
	// Shifts the feature's bit down to the lowest place and masks the rest: with `features` at 6,
	// `FEATURE_EMISSION` gives 6 >> 1 & 1 = 1. An index out of range gives false.
	bool get_feature(Feature p_feature) const;

	// Turns on no feature: a normal picture also needs `set_feature(FEATURE_NORMAL_MAPPING,
	// true)`. An empty reference clears the slot and sends an empty RID in place of the earlier
	// picture.
	void set_texture(TextureParam p_param, const Ref<Texture> &p_texture);
	Ref<Texture> get_texture(TextureParam p_param) const;
	// Which channel of a picture counts.
	void set_metallic_texture_channel(TextureChannel p_channel);
	TextureChannel get_metallic_texture_channel() const { return metallic_texture_channel; }
	void set_roughness_texture_channel(TextureChannel p_channel);
	TextureChannel get_roughness_texture_channel() const { return roughness_texture_channel; }
	void set_ao_texture_channel(TextureChannel p_channel);
	TextureChannel get_ao_texture_channel() const { return ao_texture_channel; }
	void set_refraction_texture_channel(TextureChannel p_channel);
	TextureChannel get_refraction_texture_channel() const { return refraction_texture_channel; }

	// Pictures laid over the others where a mask says so.
	void set_detail_uv(DetailUV p_detail_uv) { _set_mode(detail_uv, p_detail_uv); }
	DetailUV get_detail_uv() const { return detail_uv; }
	void set_detail_blend_mode(BlendMode p_mode) { _set_mode(detail_blend_mode, p_mode); }
	BlendMode get_detail_blend_mode() const { return detail_blend_mode; }

	// Turned to the camera. Particles show one frame after the other of a sheet.
	void set_billboard_mode(BillboardMode p_mode) { _set_mode(billboard_mode, p_mode); }
	BillboardMode get_billboard_mode() const { return billboard_mode; }
	void set_particles_anim_h_frames(int p_frames) { _set_param(PARAM_PARTICLES_ANIM_H_FRAMES, particles_anim_h_frames, p_frames); }
	int get_particles_anim_h_frames() const { return particles_anim_h_frames; }
	void set_particles_anim_v_frames(int p_frames) { _set_param(PARAM_PARTICLES_ANIM_V_FRAMES, particles_anim_v_frames, p_frames); }
	int get_particles_anim_v_frames() const { return particles_anim_v_frames; }
	void set_particles_anim_loop(bool p_loop) { _set_param(PARAM_PARTICLES_ANIM_LOOP, particles_anim_loop, p_loop); }
	bool get_particles_anim_loop() const { return particles_anim_loop; }

	// Depth from a picture, by a search through layers when it is deep.
	void set_depth_deep_parallax(bool p_enable) { _set_mode(deep_parallax, p_enable); }
	bool is_depth_deep_parallax_enabled() const { return deep_parallax; }
	// Doesn't look at the maximum, nor the maximum's setter at this, so the two can be set in
	// either order.
	void set_depth_deep_parallax_min_layers(int p_layer) { _set_param(PARAM_DEPTH_MIN_LAYERS, deep_parallax_min_layers, p_layer); }
	int get_depth_deep_parallax_min_layers() const { return deep_parallax_min_layers; }
	void set_depth_deep_parallax_max_layers(int p_layer) { _set_param(PARAM_DEPTH_MAX_LAYERS, deep_parallax_max_layers, p_layer); }
	int get_depth_deep_parallax_max_layers() const { return deep_parallax_max_layers; }
	void set_depth_deep_parallax_flip_tangent(bool p_flip);
	bool get_depth_deep_parallax_flip_tangent() const { return depth_parallax_flip_tangent; }
	void set_depth_deep_parallax_flip_binormal(bool p_flip);
	bool get_depth_deep_parallax_flip_binormal() const { return depth_parallax_flip_binormal; }

	// Along the normals.
	void set_grow_enabled(bool p_enable) { _set_mode(grow_enabled, p_enable); }
	bool is_grow_enabled() const { return grow_enabled; }
	void set_grow(float p_grow) { _set_param(PARAM_GROW, grow, p_grow); }
	float get_grow() const { return grow; }

	// Whether a surface fades where it comes near what is drawn behind it.
	void set_proximity_fade(bool p_enable) { _set_mode(proximity_fade_enabled, p_enable); }
	bool is_proximity_fade_enabled() const { return proximity_fade_enabled; }
	void set_proximity_fade_distance(float p_distance) { _set_param(PARAM_PROXIMITY_FADE_DISTANCE, proximity_fade_distance, p_distance); }
	float get_proximity_fade_distance() const { return proximity_fade_distance; }
	// From nothing at the minimum to all of it at the maximum.
	void set_distance_fade(DistanceFadeMode p_mode) { _set_mode(distance_fade, p_mode); }
	DistanceFadeMode get_distance_fade() const { return distance_fade; }
	// Takes effect on the parameter alone; whether and how distance matters is up to
	// `set_distance_fade`, which chooses the shader.
	void set_distance_fade_max_distance(float p_distance) { _set_param(PARAM_DISTANCE_FADE_MAX, distance_fade_max_distance, p_distance); }
	float get_distance_fade_max_distance() const { return distance_fade_max_distance; }
	void set_distance_fade_min_distance(float p_distance) { _set_param(PARAM_DISTANCE_FADE_MIN, distance_fade_min_distance, p_distance); }
	float get_distance_fade_min_distance() const { return distance_fade_min_distance; }

	// For the outlines that nodes draw; scripts don't see them.
	void hvk_set_no_stencil_test(bool p_no_stencil_test);
	// The number goes to the server as it is, without a check or a meaning given to it here.
	void hvk_set_stencil_func(int p_func);
	void hvk_set_stencil_op(int p_op);
	void hvk_set_polygon_mode(int p_mode);
	// No field remembers this, so each call reaches the server and there is nothing to read back.
	void hvk_set_is_additional_material(bool p_is_additional_material);

	// Before the first material is made, and after the last is gone.
	static void setup_shader_cache();
	// Drops the cached 2D materials, so RIDs got from `get_shared_2d_material` are not to be used
	// after it.
	static void release_shader_cache();
	// For callers that can't wait for the idle callbacks, as when `get_shared_2d_material` has
	// just set the modes of a new material and hands it out at once.
	static void flush_pending() { GeneratedShaders<SpatialMaterial>::flush(); }

	// The material of pictures and texts in space. Each combination is made once and has its shader when this returns.
	static RID get_shared_2d_material(bool p_shaded, bool p_transparent, bool p_double_sided, bool p_cut_alpha, bool p_opaque_prepass,
			bool p_billboard, bool p_billboard_y);
};
