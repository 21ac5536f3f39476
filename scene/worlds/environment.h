// What fills the background of a 3D view, the light that comes from everywhere, fog, and what is done to the finished picture.
// Cameras, worlds and nodes share one; it hands every change to its twin in the rendering server at once.
#pragma once

#include "core/object/resource.h"
#include "scene/textures/texture.h"
#include "scene/worlds/sky.h"

// Nearly all setters go through `_change`, which stores the value and sends its group. A new field
// therefore needs a default, a setter that names the right `_send_*` method, and a place in that
// method's server call. The setters neither clamp nor compare: a value out of the ordinary goes to
// the server as it is, and an equal one is sent again.
class Environment : public Resource {
	OBJECT_CLASS(Environment, Resource);

public:
	// All enums here are numbered as in the rendering server.
	enum BGMode : int {
		BG_CLEAR_COLOR,
		BG_COLOR,
		BG_SKY,
		BG_COLOR_SKY,
		BG_CANVAS,
		BG_KEEP,
		BG_CAMERA_FEED,
		// Not a mode but the number of modes, 7. `_send_background` compares it with the server's
		// count when compiling.
		BG_MAX,
	};

	enum ToneMapper : int {
		TONE_MAPPER_LINEAR,
		TONE_MAPPER_REINHARDT,
		TONE_MAPPER_FILMIC,
		// The assertion in `_send_tonemap` checks this entry's number. If another is added behind
		// it, in both enums, the assertion should move to the new last one.
		TONE_MAPPER_ACES,
	};

	enum GlowBlendMode : int {
		GLOW_BLEND_MODE_ADDITIVE,
		GLOW_BLEND_MODE_SCREEN,
		GLOW_BLEND_MODE_SOFTLIGHT,
		GLOW_BLEND_MODE_REPLACE,
	};

	// Shared by the far and the near blur, which each keep a quality of their own.
	enum DOFBlurQuality : int {
		DOF_BLUR_QUALITY_LOW,
		DOF_BLUR_QUALITY_MEDIUM,
		DOF_BLUR_QUALITY_HIGH,
	};

	// The numbers match the names: disabled is 0, 1x1 is 1, and so on to 3x3, which is 3. A new
	// entry in between would shift those after it.
	enum SSAOBlur : int {
		SSAO_BLUR_DISABLED,
		SSAO_BLUR_1x1,
		SSAO_BLUR_2x2,
		SSAO_BLUR_3x3,
	};

	enum SSAOQuality : int {
		SSAO_QUALITY_LOW,
		SSAO_QUALITY_MEDIUM,
		SSAO_QUALITY_HIGH,
	};

private:
	// As long as this object lives; empty only without a rendering server.
	RID environment_rid;
	// The mode asks for a sky from the start, though `background_sky` is empty until `set_sky`
	// gives one.
	BGMode background_mode = BG_SKY;
	// The server is given just the RID; this reference keeps the sky itself alive meanwhile.
	Ref<Sky> background_sky;
	float background_sky_custom_fov = 0;
	// Kept as a basis, with no angles stored beside it, so the angle getters work them out anew
	// from it.
	Basis background_sky_orientation;
	Color background_color{ 0, 0, 0, 1 };
	float background_energy = 1;
	int background_canvas_max_layer = 0;
	// The colour, energy and sky contribution form one group, so a change to one sends all three.
	Color ambient_light_color{ 0.525f, 0.525f, 0.525f, 1 };
	float ambient_light_energy = 1;
	float ambient_light_sky_contribution = 0.2f;
	int background_camera_feed_id = 1;
	ToneMapper tonemap_mode = TONE_MAPPER_ACES;
	float tonemap_exposure = 0.8f;
	float tonemap_white = 1;
	bool auto_exposure_enabled = false;
	// Nothing here keeps the maximum above the minimum; whoever sets them must see to that.
	float auto_exposure_max_luma = 8;
	float auto_exposure_min_luma = 0.05f;
	float auto_exposure_speed = 0.5f;
	float auto_exposure_scale = 0.4f;
	// On from the start, so the saturation of 1.4 is in force for a new environment before any
	// setter is called.
	bool adjustment_enabled = true;
	float adjustment_contrast = 1;
	float adjustment_saturation = 1.4f;
	float adjustment_brightness = 1;
	// May be empty, and then the server gets an empty RID in its place.
	Ref<Texture> adjustment_color_correction;
	// The constructor doesn't send the reflection group, so the server goes by its own starting
	// values until one of the setters below runs.
	bool ss_reflections_enabled = false;
	int ss_reflections_max_steps = 64;
	float ss_reflections_fade_in = 0.15f;
	float ss_reflections_fade_out = 2;
	float ss_reflections_depth_tolerance = 0.2f;
	bool ss_reflections_roughness = true;
	// Sent by the constructor although it is off, so the server already has the radii, colour and
	// quality when it is switched on.
	bool ssao_enabled = false;
	float ssao_radius = 1;
	float ssao_intensity = 1;
	float ssao_radius2 = 0;
	float ssao_intensity2 = 1;
	float ssao_bias = 0.01f;
	float ssao_light_affect = 0;
	float ssao_ao_channel_affect = 0;
	Color ssao_color{ 0, 0, 0, 1 };
	SSAOBlur ssao_blur = SSAO_BLUR_3x3;
	float ssao_edge_sharpness = 4;
	SSAOQuality ssao_quality = SSAO_QUALITY_MEDIUM;
	bool glow_enabled = true;
	// One bit per level, bit n for level n. Here 4 + 16 = 20 turns on levels 2 and 4 and leaves
	// the others off.
	int glow_levels = 1 << 2 | 1 << 4;
	float glow_intensity = 1;
	float glow_strength = 1;
	float glow_bloom = 0.2f;
	GlowBlendMode glow_blend_mode = GLOW_BLEND_MODE_SOFTLIGHT;
	float glow_hdr_threshold = 1;
	float glow_hdr_scale = 2;
	float glow_hdr_luminance_cap = 12;
	bool glow_bicubic_upscale = false;
	// Neither blur group is sent by the constructor. A change to these defaults alone would show
	// in the getters, but not in the server until a setter of that group is called.
	bool dof_blur_far_enabled = false;
	float dof_blur_far_distance = 10;
	float dof_blur_far_transition = 5;
	float dof_blur_far_amount = 0.1f;
	DOFBlurQuality dof_blur_far_quality = DOF_BLUR_QUALITY_MEDIUM;
	bool dof_blur_near_enabled = false;
	float dof_blur_near_distance = 2;
	float dof_blur_near_transition = 1;
	float dof_blur_near_amount = 0.1f;
	DOFBlurQuality dof_blur_near_quality = DOF_BLUR_QUALITY_MEDIUM;
	// This flag goes to the server with the colours, while the depth and height parts have flags
	// of their own in other groups.
	bool fog_enabled = false;
	Color fog_color{ 0.5f, 0.6f, 0.7f, 1 };
	Color fog_sun_color{ 1.0f, 0.9f, 0.7f, 1 };
	float fog_sun_amount = 0;
	// On already while `fog_enabled` is off; the constructor sends both as they stand.
	bool fog_depth_enabled = true;
	float fog_depth_begin = 10;
	float fog_depth_end = 100;
	float fog_depth_curve = 1;
	// Named apart from the depth fields, but sent with them by `_send_fog_depth`.
	bool fog_transmit_enabled = false;
	float fog_transmit_curve = 1;
	bool fog_height_enabled = false;
	// The minimum starts above the maximum. No setter orders or swaps the two, so either way round
	// reaches the server as set.
	float fog_height_min = 10;
	float fog_height_max = 0;
	float fog_height_curve = 1;

	// The server takes the values of a group in one call.
	void _send_background();
	void _send_sky();
	void _send_sky_custom_fov();
	// Reached in two ways: through `_change` when a basis is set, and directly from
	// `set_sky_rotation`, which writes the field itself.
	void _send_sky_orientation();
	void _send_bg_color();
	void _send_bg_energy();
	void _send_canvas_max_layer();
	void _send_camera_feed_id();
	void _send_ambient_light();
	void _send_tonemap();
	void _send_adjustment();
	void _send_ssr();
	void _send_ssao();
	void _send_glow();
	void _send_dof_blur_far();
	void _send_dof_blur_near();
	void _send_fog();
	void _send_fog_depth();
	void _send_fog_height();
	// Stores first, because the group method reads the fields and not the argument; the other way
	// round the server would get the old value. `T` is deduced from the field and the value alike,
	// so a setter's parameter must have the very type of its field: an int for a float field
	// wouldn't compile. It needs a rendering server, since the group methods use it without a
	// test.
	template <typename T>
	void _change(T &r_field, const T &p_value, void (Environment::*p_send_group)()) {
		r_field = p_value;
		(this->*p_send_group)();
	}

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	Environment();
	~Environment() override;

	// Whoever keeps this RID must also keep the environment alive, because the destructor frees
	// it.
	RID get_rid() const override { return environment_rid; }

	// Sends the mode alone. The sky, colour and energy have calls of their own, so they may be set
	// before or after it.
	void set_background(BGMode p_mode) { _change(background_mode, p_mode, &Environment::_send_background); }
	BGMode get_background() const { return background_mode; }
	// Null is allowed and removes the sky from the server's environment.
	void set_sky(const Ref<Sky> &p_sky) { _change(background_sky, p_sky, &Environment::_send_sky); }
	Ref<Sky> get_sky() const { return background_sky; }
	void set_sky_custom_fov(float p_scale) { _change(background_sky_custom_fov, p_scale, &Environment::_send_sky_custom_fov); }
	float get_sky_custom_fov() const { return background_sky_custom_fov; }
	// The basis is taken as it comes, without being made orthonormal.
	void set_sky_orientation(const Basis &p_orientation) {
		_change(background_sky_orientation, p_orientation, &Environment::_send_sky_orientation);
	}
	Basis get_sky_orientation() const { return background_sky_orientation; }
	// Replaces the whole orientation, including one given earlier as a basis.
	void set_sky_rotation(const Vector3 &p_euler_radians);
	// The angles may differ from those set and still mean the same turn: 270 degrees about Y come
	// back as -90.
	Vector3 get_sky_rotation() const { return background_sky_orientation.get_euler_yxz(); }
	void set_sky_rotation_degrees(const Vector3 &p_euler_degrees);
	Vector3 get_sky_rotation_degrees() const;
	void set_bg_color(const Color &p_color) { _change(background_color, p_color, &Environment::_send_bg_color); }
	Color get_bg_color() const { return background_color; }
	// Colour and energy are separate groups here, unlike those of the ambient light, so this
	// doesn't send the colour again.
	void set_bg_energy(float p_energy) { _change(background_energy, p_energy, &Environment::_send_bg_energy); }
	float get_bg_energy() const { return background_energy; }
	void set_canvas_max_layer(int p_layer) { _change(background_canvas_max_layer, p_layer, &Environment::_send_canvas_max_layer); }
	int get_canvas_max_layer() const { return background_canvas_max_layer; }
	void set_camera_feed_id(int p_camera_feed_id) {
		_change(background_camera_feed_id, p_camera_feed_id, &Environment::_send_camera_feed_id);
	}
	int get_camera_feed_id() const { return background_camera_feed_id; }

	void set_ambient_light_color(const Color &p_color) { _change(ambient_light_color, p_color, &Environment::_send_ambient_light); }
	Color get_ambient_light_color() const { return ambient_light_color; }
	void set_ambient_light_energy(float p_energy) { _change(ambient_light_energy, p_energy, &Environment::_send_ambient_light); }
	float get_ambient_light_energy() const { return ambient_light_energy; }
	// The parameter is called an energy, but it goes into the contribution field and leaves
	// `ambient_light_energy` alone.
	void set_ambient_light_sky_contribution(float p_energy) {
		_change(ambient_light_sky_contribution, p_energy, &Environment::_send_ambient_light);
	}
	float get_ambient_light_sky_contribution() const { return ambient_light_sky_contribution; }

	// The tonemap group holds eight values, those of auto exposure among them, so this sends the
	// exposure limits and speed as well.
	void set_tonemapper(ToneMapper p_mode) { _change(tonemap_mode, p_mode, &Environment::_send_tonemap); }
	ToneMapper get_tonemapper() const { return tonemap_mode; }
	void set_tonemap_exposure(float p_exposure) { _change(tonemap_exposure, p_exposure, &Environment::_send_tonemap); }
	float get_tonemap_exposure() const { return tonemap_exposure; }
	void set_tonemap_white(float p_white) { _change(tonemap_white, p_white, &Environment::_send_tonemap); }
	float get_tonemap_white() const { return tonemap_white; }
	void set_tonemap_auto_exposure(bool p_auto_exposure) { _change(auto_exposure_enabled, p_auto_exposure, &Environment::_send_tonemap); }
	bool get_tonemap_auto_exposure() const { return auto_exposure_enabled; }
	// Changing both limits takes two calls, and in between the server has the new maximum with the
	// old minimum. Going from 0.05 and 8 to 10 and 20, set the maximum first to keep them in
	// order.
	void set_tonemap_auto_exposure_max(float p_exposure_max) {
		_change(auto_exposure_max_luma, p_exposure_max, &Environment::_send_tonemap);
	}
	float get_tonemap_auto_exposure_max() const { return auto_exposure_max_luma; }
	void set_tonemap_auto_exposure_min(float p_exposure_min) {
		_change(auto_exposure_min_luma, p_exposure_min, &Environment::_send_tonemap);
	}
	float get_tonemap_auto_exposure_min() const { return auto_exposure_min_luma; }
	void set_tonemap_auto_exposure_speed(float p_exposure_speed) {
		_change(auto_exposure_speed, p_exposure_speed, &Environment::_send_tonemap);
	}
	float get_tonemap_auto_exposure_speed() const { return auto_exposure_speed; }
	// What is called grey in this pair of methods is `auto_exposure_scale` in the field and in the
	// server call.
	void set_tonemap_auto_exposure_grey(float p_exposure_grey) {
		_change(auto_exposure_scale, p_exposure_grey, &Environment::_send_tonemap);
	}
	float get_tonemap_auto_exposure_grey() const { return auto_exposure_scale; }

	// Turning it off leaves the other values stored and still sends them, so turning it on again
	// brings them back.
	void set_adjustment_enable(bool p_enabled) { _change(adjustment_enabled, p_enabled, &Environment::_send_adjustment); }
	bool is_adjustment_enabled() const { return adjustment_enabled; }
	void set_adjustment_brightness(float p_brightness) { _change(adjustment_brightness, p_brightness, &Environment::_send_adjustment); }
	float get_adjustment_brightness() const { return adjustment_brightness; }
	void set_adjustment_contrast(float p_contrast) { _change(adjustment_contrast, p_contrast, &Environment::_send_adjustment); }
	float get_adjustment_contrast() const { return adjustment_contrast; }
	void set_adjustment_saturation(float p_saturation) { _change(adjustment_saturation, p_saturation, &Environment::_send_adjustment); }
	float get_adjustment_saturation() const { return adjustment_saturation; }
	// A null texture takes the correction away, as an empty RID is then sent.
	void set_adjustment_color_correction(const Ref<Texture> &p_color_correction) {
		_change(adjustment_color_correction, p_color_correction, &Environment::_send_adjustment);
	}
	Ref<Texture> get_adjustment_color_correction() const { return adjustment_color_correction; }

	// The first call of any setter in this group also brings its defaults to the server. Here that
	// means 64 steps, fades of 0.15 and 2, a tolerance of 0.2 and roughness on.
	void set_ssr_enabled(bool p_enabled) { _change(ss_reflections_enabled, p_enabled, &Environment::_send_ssr); }
	bool is_ssr_enabled() const { return ss_reflections_enabled; }
	// Not limited here, so zero or a negative number would be passed on too.
	void set_ssr_max_steps(int p_max_steps) { _change(ss_reflections_max_steps, p_max_steps, &Environment::_send_ssr); }
	int get_ssr_max_steps() const { return ss_reflections_max_steps; }
	void set_ssr_fade_in(float p_fade_in) { _change(ss_reflections_fade_in, p_fade_in, &Environment::_send_ssr); }
	float get_ssr_fade_in() const { return ss_reflections_fade_in; }
	void set_ssr_fade_out(float p_fade_out) { _change(ss_reflections_fade_out, p_fade_out, &Environment::_send_ssr); }
	float get_ssr_fade_out() const { return ss_reflections_fade_out; }
	void set_ssr_depth_tolerance(float p_depth_tolerance) {
		_change(ss_reflections_depth_tolerance, p_depth_tolerance, &Environment::_send_ssr);
	}
	float get_ssr_depth_tolerance() const { return ss_reflections_depth_tolerance; }
	void set_ssr_rough(bool p_rough) { _change(ss_reflections_roughness, p_rough, &Environment::_send_ssr); }
	bool is_ssr_rough() const { return ss_reflections_roughness; }

	// All twelve values of the group go out on any change. Setting up several of them one by one
	// sends the group that many times.
	void set_ssao_enabled(bool p_enabled) { _change(ssao_enabled, p_enabled, &Environment::_send_ssao); }
	bool is_ssao_enabled() const { return ssao_enabled; }
	void set_ssao_radius(float p_radius) { _change(ssao_radius, p_radius, &Environment::_send_ssao); }
	float get_ssao_radius() const { return ssao_radius; }
	void set_ssao_intensity(float p_intensity) { _change(ssao_intensity, p_intensity, &Environment::_send_ssao); }
	float get_ssao_intensity() const { return ssao_intensity; }
	// The second radius and intensity are independent of the first pair; changing one pair leaves
	// the other as it was.
	void set_ssao_radius2(float p_radius) { _change(ssao_radius2, p_radius, &Environment::_send_ssao); }
	float get_ssao_radius2() const { return ssao_radius2; }
	void set_ssao_intensity2(float p_intensity) { _change(ssao_intensity2, p_intensity, &Environment::_send_ssao); }
	float get_ssao_intensity2() const { return ssao_intensity2; }
	void set_ssao_bias(float p_bias) { _change(ssao_bias, p_bias, &Environment::_send_ssao); }
	float get_ssao_bias() const { return ssao_bias; }
	// Stored as `ssao_light_affect`; the method's name is longer than the field's.
	void set_ssao_direct_light_affect(float p_amount) { _change(ssao_light_affect, p_amount, &Environment::_send_ssao); }
	float get_ssao_direct_light_affect() const { return ssao_light_affect; }
	void set_ssao_ao_channel_affect(float p_amount) { _change(ssao_ao_channel_affect, p_amount, &Environment::_send_ssao); }
	float get_ssao_ao_channel_affect() const { return ssao_ao_channel_affect; }
	void set_ssao_color(const Color &p_color) { _change(ssao_color, p_color, &Environment::_send_ssao); }
	Color get_ssao_color() const { return ssao_color; }
	// The server gets the mode by its number, which is why the order of `SSAOBlur` must not change
	// on one side only.
	void set_ssao_blur(SSAOBlur p_mode) { _change(ssao_blur, p_mode, &Environment::_send_ssao); }
	SSAOBlur get_ssao_blur() const { return ssao_blur; }
	void set_ssao_edge_sharpness(float p_edge_sharpness) { _change(ssao_edge_sharpness, p_edge_sharpness, &Environment::_send_ssao); }
	float get_ssao_edge_sharpness() const { return ssao_edge_sharpness; }
	void set_ssao_quality(SSAOQuality p_quality) { _change(ssao_quality, p_quality, &Environment::_send_ssao); }
	SSAOQuality get_ssao_quality() const { return ssao_quality; }

	void set_glow_enabled(bool p_enabled) { _change(glow_enabled, p_enabled, &Environment::_send_glow); }
	bool is_glow_enabled() const { return glow_enabled; }
	// From 0, the sharpest, to 6.
	void set_glow_level(int p_level, bool p_enabled);
	// Gives false for a level out of range, after reporting an error, so false alone doesn't prove
	// that the level exists.
	bool is_glow_level_enabled(int p_level) const;
	// One intensity serves all levels; a level by itself can only be on or off.
	void set_glow_intensity(float p_intensity) { _change(glow_intensity, p_intensity, &Environment::_send_glow); }
	float get_glow_intensity() const { return glow_intensity; }
	void set_glow_strength(float p_strength) { _change(glow_strength, p_strength, &Environment::_send_glow); }
	float get_glow_strength() const { return glow_strength; }
	void set_glow_bloom(float p_amount) { _change(glow_bloom, p_amount, &Environment::_send_glow); }
	float get_glow_bloom() const { return glow_bloom; }
	void set_glow_blend_mode(GlowBlendMode p_mode) { _change(glow_blend_mode, p_mode, &Environment::_send_glow); }
	GlowBlendMode get_glow_blend_mode() const { return glow_blend_mode; }
	// The name in the interface says bleed, while the field is plain `glow_hdr_threshold`. The
	// scale below is named in the same way.
	void set_glow_hdr_bleed_threshold(float p_threshold) { _change(glow_hdr_threshold, p_threshold, &Environment::_send_glow); }
	float get_glow_hdr_bleed_threshold() const { return glow_hdr_threshold; }
	void set_glow_hdr_bleed_scale(float p_scale) { _change(glow_hdr_scale, p_scale, &Environment::_send_glow); }
	float get_glow_hdr_bleed_scale() const { return glow_hdr_scale; }
	void set_glow_hdr_luminance_cap(float p_amount) { _change(glow_hdr_luminance_cap, p_amount, &Environment::_send_glow); }
	float get_glow_hdr_luminance_cap() const { return glow_hdr_luminance_cap; }
	// Part of the glow group like the rest, so it also sends the level bits again.
	void set_glow_bicubic_upscale(bool p_enabled) { _change(glow_bicubic_upscale, p_enabled, &Environment::_send_glow); }
	bool is_glow_bicubic_upscale_enabled() const { return glow_bicubic_upscale; }

	// The first call sends the distance of 10, transition of 5, amount of 0.1 and medium quality
	// along with the flag.
	void set_dof_blur_far_enabled(bool p_enabled) { _change(dof_blur_far_enabled, p_enabled, &Environment::_send_dof_blur_far); }
	bool is_dof_blur_far_enabled() const { return dof_blur_far_enabled; }
	// The parameter says intensity, but the value is stored as the distance. The same name is used
	// for the transition and the amount below, so go by the field passed to `_change`.
	void set_dof_blur_far_distance(float p_intensity) { _change(dof_blur_far_distance, p_intensity, &Environment::_send_dof_blur_far); }
	float get_dof_blur_far_distance() const { return dof_blur_far_distance; }
	void set_dof_blur_far_transition(float p_intensity) { _change(dof_blur_far_transition, p_intensity, &Environment::_send_dof_blur_far); }
	float get_dof_blur_far_transition() const { return dof_blur_far_transition; }
	void set_dof_blur_far_amount(float p_intensity) { _change(dof_blur_far_amount, p_intensity, &Environment::_send_dof_blur_far); }
	float get_dof_blur_far_amount() const { return dof_blur_far_amount; }
	// Takes an enum entry despite the parameter's name.
	void set_dof_blur_far_quality(DOFBlurQuality p_intensity) {
		_change(dof_blur_far_quality, p_intensity, &Environment::_send_dof_blur_far);
	}
	DOFBlurQuality get_dof_blur_far_quality() const { return dof_blur_far_quality; }

	// The near blur is a group of its own, so nothing set here touches or resends the far one.
	void set_dof_blur_near_enabled(bool p_enabled) { _change(dof_blur_near_enabled, p_enabled, &Environment::_send_dof_blur_near); }
	bool is_dof_blur_near_enabled() const { return dof_blur_near_enabled; }
	void set_dof_blur_near_distance(float p_intensity) { _change(dof_blur_near_distance, p_intensity, &Environment::_send_dof_blur_near); }
	float get_dof_blur_near_distance() const { return dof_blur_near_distance; }
	void set_dof_blur_near_transition(float p_intensity) {
		_change(dof_blur_near_transition, p_intensity, &Environment::_send_dof_blur_near);
	}
	float get_dof_blur_near_transition() const { return dof_blur_near_transition; }
	void set_dof_blur_near_amount(float p_intensity) { _change(dof_blur_near_amount, p_intensity, &Environment::_send_dof_blur_near); }
	float get_dof_blur_near_amount() const { return dof_blur_near_amount; }
	void set_dof_blur_near_quality(DOFBlurQuality p_level) { _change(dof_blur_near_quality, p_level, &Environment::_send_dof_blur_near); }
	DOFBlurQuality get_dof_blur_near_quality() const { return dof_blur_near_quality; }

	// Switches only the flag sent with the colours; `fog_depth_enabled` and `fog_height_enabled`
	// keep their values.
	void set_fog_enabled(bool p_enabled) { _change(fog_enabled, p_enabled, &Environment::_send_fog); }
	bool is_fog_enabled() const { return fog_enabled; }
	void set_fog_color(const Color &p_color) { _change(fog_color, p_color, &Environment::_send_fog); }
	Color get_fog_color() const { return fog_color; }
	void set_fog_sun_color(const Color &p_color) { _change(fog_sun_color, p_color, &Environment::_send_fog); }
	Color get_fog_sun_color() const { return fog_sun_color; }
	// Starts at 0 and is sent together with both colours.
	void set_fog_sun_amount(float p_amount) { _change(fog_sun_amount, p_amount, &Environment::_send_fog); }
	float get_fog_sun_amount() const { return fog_sun_amount; }

	void set_fog_depth_enabled(bool p_enabled) { _change(fog_depth_enabled, p_enabled, &Environment::_send_fog_depth); }
	bool is_fog_depth_enabled() const { return fog_depth_enabled; }
	// Begin and end aren't compared, so a begin beyond the end is stored and sent too.
	void set_fog_depth_begin(float p_distance) { _change(fog_depth_begin, p_distance, &Environment::_send_fog_depth); }
	float get_fog_depth_begin() const { return fog_depth_begin; }
	void set_fog_depth_end(float p_distance) { _change(fog_depth_end, p_distance, &Environment::_send_fog_depth); }
	float get_fog_depth_end() const { return fog_depth_end; }
	void set_fog_depth_curve(float p_curve) { _change(fog_depth_curve, p_curve, &Environment::_send_fog_depth); }
	float get_fog_depth_curve() const { return fog_depth_curve; }
	// Must name the depth group: `_send_fog` doesn't carry this value, and the server would keep
	// the old one.
	void set_fog_transmit_enabled(bool p_enabled) { _change(fog_transmit_enabled, p_enabled, &Environment::_send_fog_depth); }
	bool is_fog_transmit_enabled() const { return fog_transmit_enabled; }
	void set_fog_transmit_curve(float p_curve) { _change(fog_transmit_curve, p_curve, &Environment::_send_fog_depth); }
	float get_fog_transmit_curve() const { return fog_transmit_curve; }

	// The constructor leaves this group out, so the first call here also brings the heights 10 and
	// 0 and the curve of 1 to the server.
	void set_fog_height_enabled(bool p_enabled) { _change(fog_height_enabled, p_enabled, &Environment::_send_fog_height); }
	bool is_fog_height_enabled() const { return fog_height_enabled; }
	void set_fog_height_min(float p_height) { _change(fog_height_min, p_height, &Environment::_send_fog_height); }
	float get_fog_height_min() const { return fog_height_min; }
	void set_fog_height_max(float p_height) { _change(fog_height_max, p_height, &Environment::_send_fog_height); }
	float get_fog_height_max() const { return fog_height_max; }
	// Separate from the depth and transmit curves; each of the three is set on its own.
	void set_fog_height_curve(float p_curve) { _change(fog_height_curve, p_curve, &Environment::_send_fog_height); }
	float get_fog_height_curve() const { return fog_height_curve; }
};
