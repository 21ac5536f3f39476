// The ready-made material of canvas items: a few settings choose one of some dozen generated shaders, which all materials with the
// same settings share.
//
// A new setting takes effect when the tree next calls its idle callbacks; until then a new material has no shader. Materials may come,
// change and go on any thread.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/self_list.h"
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
	// Those settings that the text of a shader depends on: four bits for each mode, and one for the animation.
	using MaterialKey = uint32_t;
	// Of a material that has no shader yet.
	static constexpr MaterialKey UNASSIGNED = 1 << 9;

	struct ShaderData {
		RID shader;
		int user_count = 0;
	};

	// Guards the cache, the list and the keys.
	static Mutex material_cache_mutex;
	static Map<MaterialKey, ShaderData> shader_cache;
	// The last to come is first. Null outside the life of the scene's classes.
	static SelfList<CanvasItemMaterial>::List *pending_materials;

	MaterialKey current_key = UNASSIGNED;
	SelfList<CanvasItemMaterial> pending_element{ this };
	BlendMode blend_mode = BLEND_MODE_MIX;
	LightMode light_mode = LIGHT_MODE_NORMAL;
	bool particles_animation = false;
	int particles_anim_h_frames = 1;
	int particles_anim_v_frames = 1;
	bool particles_anim_loop = false;

	MaterialKey _get_key() const;
	String _make_shader_code() const;
	void _queue_shader_refresh();
	void _refresh_shader();
	void _leave_shader();
	void _send_frame_param(const char *p_name, const Variant &p_value);

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	CanvasItemMaterial();
	~CanvasItemMaterial() override;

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
	static void setup_shader_cache();
	static void teardown_shader_cache();
	static void flush_pending_materials();
};
