// The ready-made material of canvas items: a few settings choose one of some dozen generated shaders, which all materials with the
// same settings share.
//
// A new setting takes effect when the tree next calls its idle callbacks; until then a new material has no shader. Materials may come,
// change and go on any thread.
#pragma once

#include "scene/materials/generated_shaders.h"
#include "scene/materials/material.h"

class CanvasItemMaterial : public Material {
	OBJECT_CLASS(CanvasItemMaterial, Material);

public:
	enum BlendMode : int {
		BLEND_MODE_MIX,
		BLEND_MODE_ADD,
		BLEND_MODE_SUB,
		BLEND_MODE_MUL,
		BLEND_MODE_PREMULT_ALPHA,
		// Scripts have no name for it.
		BLEND_MODE_DISABLED,
	};

	enum LightMode : int {
		LIGHT_MODE_NORMAL,
		LIGHT_MODE_UNSHADED,
		LIGHT_MODE_LIGHT_ONLY,
	};

private:
	friend class GeneratedShaders<CanvasItemMaterial>;

	BlendMode blend_mode = BLEND_MODE_MIX;
	LightMode light_mode = LIGHT_MODE_NORMAL;
	bool particles_animation = false;
	int particles_anim_h_frames = 1;
	int particles_anim_v_frames = 1;
	bool particles_anim_loop = false;
	GeneratedShaders<CanvasItemMaterial>::User shader_user{ this };

	// Four bits for each mode, and one for the animation.
	uint64_t _get_shader_key() const;
	static String _make_shader_code(uint64_t p_key);
	void _send_frame_param(const char *p_name, const Variant &p_value);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	CanvasItemMaterial();

	VisualServer::ShaderMode get_shading_mode() const override { return VisualServer::SHADER_CANVAS_ITEM; }

	void set_blend_mode(BlendMode p_blend_mode);
	BlendMode get_blend_mode() const { return blend_mode; }
	void set_light_mode(LightMode p_light_mode);
	LightMode get_light_mode() const { return light_mode; }
	// Shows one frame after the other of a sheet on particles.
	void set_particles_animation(bool p_particles_anim);
	bool get_particles_animation() const { return particles_animation; }
	void set_particles_anim_h_frames(int p_frames);
	int get_particles_anim_h_frames() const { return particles_anim_h_frames; }
	void set_particles_anim_v_frames(int p_frames);
	int get_particles_anim_v_frames() const { return particles_anim_v_frames; }
	void set_particles_anim_loop(bool p_loop);
	bool get_particles_anim_loop() const { return particles_anim_loop; }

	// Before the first material is made, and after the last is gone.
	static void setup_shader_cache() { GeneratedShaders<CanvasItemMaterial>::open(); }
	static void release_shader_cache() { GeneratedShaders<CanvasItemMaterial>::close(); }
	static void flush_pending() { GeneratedShaders<CanvasItemMaterial>::flush(); }
};
