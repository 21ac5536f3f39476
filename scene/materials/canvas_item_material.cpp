/*
 * Builds a canvas shader from a blend mode, a light mode and a switch for particles animated from
 * a sprite sheet. The three are packed into a key, and _make_shader_code works from that key
 * alone, so equal keys give equal code. Their setters queue shader_user, since they change the
 * code; frame counts and looping are uniforms and go straight to the visual server.
 */
#include "scene/materials/canvas_item_material.h"

#include "core/object/class_db.h"

// Shrinks the quad and its UV to one frame, then picks the frame by INSTANCE_CUSTOM.z as a share
// of the total. With 4 by 2 frames and z at 0.7, floor(5.6) is frame 5, which is column 1 of row
// 1, so UV moves by (0.25, 0.5). At z = 1 the number is 8, which is held at 7 without looping and
// wraps to 0 with it. Both counts have to be at least 1, as the code divides by them.
static constexpr const char *ANIMATION_CODE = R"(uniform int particles_anim_h_frames;
uniform int particles_anim_v_frames;
uniform bool particles_anim_loop;
void vertex() {
	float h_frames = float(particles_anim_h_frames);
	float v_frames = float(particles_anim_v_frames);
	VERTEX.xy /= vec2(h_frames, v_frames);
	float particle_total_frames = float(particles_anim_h_frames * particles_anim_v_frames);
	float particle_frame = floor(INSTANCE_CUSTOM.z * float(particle_total_frames));
	if (!particles_anim_loop) {
		particle_frame = clamp(particle_frame, 0.0, particle_total_frames - 1.0);
	} else {
		particle_frame = mod(particle_frame, particle_total_frames);
	}	UV /= vec2(h_frames, v_frames);
	UV += vec2(mod(particle_frame, h_frames) / h_frames, floor(particle_frame / h_frames) / v_frames);
}
)";

CanvasItemMaterial::CanvasItemMaterial() {
	// The uniforms have no default in the shader code, so the starting values go through the
	// setters, which send them as well as store them.
	set_particles_anim_h_frames(1);
	set_particles_anim_v_frames(1);
	set_particles_anim_loop(false);
}

uint64_t CanvasItemMaterial::_get_shader_key() const {
	// Bits 0 to 3 hold the blend mode, 4 to 7 the light mode and bit 8 the animation: add,
	// unshaded and animated is 1 + 16 + 256 = 273. _make_shader_code takes the key apart by the
	// same layout, so the two must change together.
	return (blend_mode & 15) | (light_mode & 15) << 4 | uint32_t(particles_animation) << 8;
}

String CanvasItemMaterial::_make_shader_code(uint64_t p_key) {
	static constexpr const char *blend_words[] = { "blend_mix", "blend_add", "blend_sub", "blend_mul", "blend_premul_alpha",
		"blend_disabled" };
	// Unshaded and light-only bring their own comma, since they are appended right after the blend
	// word: key 273 gives render_mode blend_add,unshaded.
	static constexpr const char *light_words[] = { "", ",unshaded", ",light_only" };
	const uint64_t blend = p_key & 15;
	const uint64_t light = p_key >> 4 & 15;
	String code = "shader_type canvas_item;\nrender_mode ";
	if (blend <= BLEND_MODE_DISABLED) {
		code += blend_words[blend];
	}
	if (light <= LIGHT_MODE_LIGHT_ONLY) {
		code += light_words[light];
	}
	code += ";\n";
	return p_key >> 8 ? code + ANIMATION_CODE : code;
}

void CanvasItemMaterial::set_blend_mode(BlendMode p_blend_mode) {
	blend_mode = p_blend_mode;
	shader_user.queue();
}

void CanvasItemMaterial::set_light_mode(LightMode p_light_mode) {
	light_mode = p_light_mode;
	shader_user.queue();
}

void CanvasItemMaterial::set_particles_animation(bool p_particles_anim) {
	particles_animation = p_particles_anim;
	shader_user.queue();
}

void CanvasItemMaterial::_send_frame_param(const char *p_name, const Variant &p_value) {
	if (VisualServer *server = VisualServer::get_singleton()) {
		// The name has to match a uniform in ANIMATION_CODE. Without a server the value stays in
		// the field alone.
		server->material_set_param(get_rid(), p_name, p_value);
	}
}

void CanvasItemMaterial::set_particles_anim_h_frames(int p_frames) {
	particles_anim_h_frames = p_frames;
	_send_frame_param("particles_anim_h_frames", p_frames);
}

void CanvasItemMaterial::set_particles_anim_v_frames(int p_frames) {
	particles_anim_v_frames = p_frames;
	_send_frame_param("particles_anim_v_frames", p_frames);
}

void CanvasItemMaterial::set_particles_anim_loop(bool p_loop) {
	particles_anim_loop = p_loop;
	_send_frame_param("particles_anim_loop", p_loop);
}

void CanvasItemMaterial::validate_property_info(PropertyInfo &r_property) const {
	// The trailing underscore leaves out particles_animation itself, so the switch stays visible
	// while the settings that depend on it are saved but not shown in the editor.
	if (!particles_animation && r_property.name.begins_with("particles_anim_")) {
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
}

void CanvasItemMaterial::_bind_methods() {
	ClassDB::bind_method({ "set_blend_mode", "blend_mode" }, &CanvasItemMaterial::set_blend_mode);
	ClassDB::bind_method({ "get_blend_mode" }, &CanvasItemMaterial::get_blend_mode);
	ClassDB::bind_method({ "set_light_mode", "light_mode" }, &CanvasItemMaterial::set_light_mode);
	ClassDB::bind_method({ "get_light_mode" }, &CanvasItemMaterial::get_light_mode);
	ClassDB::bind_method({ "set_particles_animation", "particles_anim" }, &CanvasItemMaterial::set_particles_animation);
	ClassDB::bind_method({ "get_particles_animation" }, &CanvasItemMaterial::get_particles_animation);
	ClassDB::bind_method({ "set_particles_anim_h_frames", "frames" }, &CanvasItemMaterial::set_particles_anim_h_frames);
	ClassDB::bind_method({ "get_particles_anim_h_frames" }, &CanvasItemMaterial::get_particles_anim_h_frames);
	ClassDB::bind_method({ "set_particles_anim_v_frames", "frames" }, &CanvasItemMaterial::set_particles_anim_v_frames);
	ClassDB::bind_method({ "get_particles_anim_v_frames" }, &CanvasItemMaterial::get_particles_anim_v_frames);
	ClassDB::bind_method({ "set_particles_anim_loop", "loop" }, &CanvasItemMaterial::set_particles_anim_loop);
	ClassDB::bind_method({ "get_particles_anim_loop" }, &CanvasItemMaterial::get_particles_anim_loop);

	// The hint's order has to follow the enum's values, as the editor takes a name's position for
	// its value.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "blend_mode", PROPERTY_HINT_ENUM, "Mix,Add,Sub,Mul,Premult Alpha"), "set_blend_mode",
			"get_blend_mode");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "light_mode", PROPERTY_HINT_ENUM, "Normal,Unshaded,Light Only"), "set_light_mode", "get_light_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "particles_animation"), "set_particles_animation", "get_particles_animation");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "particles_anim_h_frames", PROPERTY_HINT_RANGE, "1,128,1"), "set_particles_anim_h_frames",
			"get_particles_anim_h_frames");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "particles_anim_v_frames", PROPERTY_HINT_RANGE, "1,128,1"), "set_particles_anim_v_frames",
			"get_particles_anim_v_frames");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "particles_anim_loop"), "set_particles_anim_loop", "get_particles_anim_loop");

	BIND_ENUM_CONSTANT(BLEND_MODE_MIX);
	BIND_ENUM_CONSTANT(BLEND_MODE_ADD);
	BIND_ENUM_CONSTANT(BLEND_MODE_SUB);
	BIND_ENUM_CONSTANT(BLEND_MODE_MUL);
	BIND_ENUM_CONSTANT(BLEND_MODE_PREMULT_ALPHA);
	BIND_ENUM_CONSTANT(LIGHT_MODE_NORMAL);
	BIND_ENUM_CONSTANT(LIGHT_MODE_UNSHADED);
	BIND_ENUM_CONSTANT(LIGHT_MODE_LIGHT_ONLY);
}
