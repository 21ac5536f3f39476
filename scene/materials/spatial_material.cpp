/*
 * Sends a surface material's numbers and pictures to the rendering server and packs its modes into
 * the key of a generated shader. A parameter goes from its setter through `_send_param` to the
 * server, under a name kept in `Shared`. Modes, flags and the presence of two of the pictures
 * instead form a 64-bit key, from which `_make_shader_code` writes the shader's text later.
 * `setup_shader_cache` has to come before the first material, as parameters sent without `Shared`
 * are dropped. `Shared` also holds the 2D materials, which are made on demand.
 */
#include "scene/materials/spatial_material.h"

#include "scene/materials/spatial_shader.h"

#include <bit>

// The key is handed around as a plain integer, and `std::bit_cast` compiles only between types of
// equal size. A new field that makes the struct outgrow 64 bits stops the build here.
static_assert(sizeof(SpatialShaderKey) == sizeof(uint64_t));

const char *const SpatialMaterial::PARAM_NAMES[PARAM_MAX] = {
	"albedo",
	"specular",
	"metallic",
	"roughness",
	"emission",
	"emission_energy",
	"normal_scale",
	"rim",
	"rim_tint",
	"clearcoat",
	"clearcoat_gloss",
	"anisotropy_ratio",
	"depth_scale",
	"subsurface_scattering_strength",
	"transmission",
	"refraction",
	"point_size",
	"uv1_scale",
	"uv1_offset",
	"uv2_scale",
	"uv2_offset",
	"particles_anim_h_frames",
	"particles_anim_v_frames",
	"particles_anim_loop",
	"depth_min_layers",
	"depth_max_layers",
	"depth_flip",
	"uv1_blend_sharpness",
	"uv2_blend_sharpness",
	"grow",
	"proximity_fade_distance",
	"distance_fade_min",
	"distance_fade_max",
	"ao_light_affect",
	"metallic_texture_channel",
	"roughness_texture_channel",
	"ao_texture_channel",
	"refraction_texture_channel",
	"alpha_scissor_threshold",
	"texture_albedo",
	"texture_metallic",
	"texture_roughness",
	"texture_emission",
	"texture_normal",
	"texture_rim",
	"texture_clearcoat",
	"texture_flowmap",
	"texture_ambient_occlusion",
	"texture_depth",
	"texture_subsurface_scattering",
	"texture_transmission",
	"texture_refraction",
	"texture_detail_mask",
	"texture_detail_albedo",
	"texture_detail_normal",
};

// Names become `StringName` once, so that sending a parameter only has to look one up by index.
// The 128 slots are 2 to the power of 7, for seven switches, and stay empty until asked for.
struct SpatialMaterial::Shared {
	StringName param_names[PARAM_MAX];
	// By the arguments of `get_shared_2d_material`, a bit for each.
	Ref<SpatialMaterial> materials_2d[128];

	Shared() {
		for (int i = 0; i < PARAM_MAX; ++i) {
			param_names[i] = PARAM_NAMES[i];
		}
	}
};
SpatialMaterial::Shared *SpatialMaterial::shared = nullptr;

void SpatialMaterial::setup_shader_cache() {
	shared = memnew(Shared);
	GeneratedShaders<SpatialMaterial>::open();
}

void SpatialMaterial::release_shader_cache() {
	// `shared` is already null while the struct is deleted, so whatever runs as the cached
	// materials go finds no half-destroyed cache. `GeneratedShaders` closes afterwards because
	// each of those materials has a `shader_user`.
	memdelete(std::exchange(shared, nullptr));
	GeneratedShaders<SpatialMaterial>::close();
}

// The class registry makes materials, too, to look at their defaults, and may do so without servers.
void SpatialMaterial::_send_param(int p_param, const Variant &p_value) {
	if (VisualServer *server = VisualServer::get_singleton(); server && shared) {
		server->material_set_param(get_rid(), shared->param_names[p_param], p_value);
	}
}

// The shader declares no values: without these everything would be 0.
SpatialMaterial::SpatialMaterial() {
	// Each setter gets the field's own value, which changes nothing in the object but sends it.
	// This works because `_set_param` and `_set_channel` don't compare; a shortcut for equal
	// values there would keep the defaults from the server. Modes are missing here because they
	// travel in the shader key.
	set_albedo(albedo);
	set_specular(specular);
	set_roughness(roughness);
	set_metallic(metallic);
	set_emission(emission);
	set_emission_energy(emission_energy);
	set_normal_scale(normal_scale);
	set_rim(rim);
	set_rim_tint(rim_tint);
	set_clearcoat(clearcoat);
	set_clearcoat_gloss(clearcoat_gloss);
	set_anisotropy(anisotropy);
	set_depth_scale(depth_scale);
	set_subsurface_scattering_strength(subsurface_scattering_strength);
	set_transmission(transmission);
	set_refraction(refraction);
	set_line_width(line_width);
	set_point_size(point_size);
	set_uv1_offset(uv1_offset);
	set_uv1_scale(uv1_scale);
	set_uv1_triplanar_blend_sharpness(uv1_triplanar_sharpness);
	set_uv2_offset(uv2_offset);
	set_uv2_scale(uv2_scale);
	set_uv2_triplanar_blend_sharpness(uv2_triplanar_sharpness);
	set_particles_anim_h_frames(particles_anim_h_frames);
	set_particles_anim_v_frames(particles_anim_v_frames);
	set_particles_anim_loop(particles_anim_loop);
	set_alpha_scissor_threshold(alpha_scissor_threshold);
	set_proximity_fade_distance(proximity_fade_distance);
	set_distance_fade_min_distance(distance_fade_min_distance);
	set_distance_fade_max_distance(distance_fade_max_distance);
	set_ao_light_affect(ao_light_affect);
	set_metallic_texture_channel(metallic_texture_channel);
	set_roughness_texture_channel(roughness_texture_channel);
	set_ao_texture_channel(ao_texture_channel);
	set_refraction_texture_channel(refraction_texture_channel);
	set_grow(grow);
	set_depth_deep_parallax_min_layers(deep_parallax_min_layers);
	set_depth_deep_parallax_max_layers(deep_parallax_max_layers);
	_send_depth_flip();
}

// Covers the same fields that are written through `_set_mode`; a mode left out here would queue an
// update without changing the key. Numbers such as `roughness` stay out, or each value would ask
// for a shader of its own.
uint64_t SpatialMaterial::_get_shader_key() const {
	SpatialShaderKey key;
	key.features = features;
	key.detail_uv = detail_uv;
	key.blend_mode = blend_mode;
	key.depth_draw_mode = depth_draw_mode;
	key.cull_mode = cull_mode;
	key.flags = flags;
	key.detail_blend_mode = detail_blend_mode;
	key.diffuse_mode = diffuse_mode;
	key.specular_mode = specular_mode;
	key.deep_parallax = deep_parallax;
	key.billboard_mode = billboard_mode;
	key.grow = grow_enabled;
	key.proximity_fade = proximity_fade_enabled;
	key.distance_fade = distance_fade;
	key.emission_op = emission_op;
	// Only the presence of a picture counts: swapping one metallic picture for another keeps the
	// key, removing it changes the key.
	key.texture_metallic = textures[TEXTURE_METALLIC].is_valid();
	key.texture_roughness = textures[TEXTURE_ROUGHNESS].is_valid();
	return std::bit_cast<uint64_t>(key);
}

// From the key alone, so that a material with a wrong mode doesn't spoil the shader of others.
String SpatialMaterial::_make_shader_code(uint64_t p_key) {
	return make_spatial_shader_code(std::bit_cast<SpatialShaderKey>(p_key), VisualServer::get_singleton()->is_low_feature_renderer());
}

void SpatialMaterial::set_line_width(float p_line_width) {
	line_width = p_line_width;
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->material_set_line_width(get_rid(), p_line_width);
	}
}

void SpatialMaterial::_send_depth_flip() {
	_send_param(PARAM_DEPTH_FLIP, Vector2(depth_parallax_flip_tangent ? -1 : 1, depth_parallax_flip_binormal ? -1 : 1));
}

void SpatialMaterial::set_depth_deep_parallax_flip_tangent(bool p_flip) {
	depth_parallax_flip_tangent = p_flip;
	_send_depth_flip();
}

void SpatialMaterial::set_depth_deep_parallax_flip_binormal(bool p_flip) {
	depth_parallax_flip_binormal = p_flip;
	_send_depth_flip();
}

void SpatialMaterial::_set_channel(int p_param, TextureChannel &r_field, TextureChannel p_channel) {
	// Rows follow `TextureChannel`, with `Plane` as a holder of four weights for red, green, blue
	// and alpha. Grayscale takes a third of each colour and no alpha: (0.6, 0.3, 0.9, 1) weighed
	// so gives 0.6.
	static const Plane masks[] = {
		Plane(1, 0, 0, 0),
		Plane(0, 1, 0, 0),
		Plane(0, 0, 1, 0),
		Plane(0, 0, 0, 1),
		Plane(0.3333333f, 0.3333333f, 0.3333333f, 0),
	};
	// Comes before the field is written, so a bad channel changes neither the field nor the
	// server. The 5 is the number of rows in `masks`.
	FAIL_INDEX(p_channel, 5);
	r_field = p_channel;
	_send_param(p_param, masks[p_channel]);
}

void SpatialMaterial::set_metallic_texture_channel(TextureChannel p_channel) {
	_set_channel(PARAM_METALLIC_TEXTURE_CHANNEL, metallic_texture_channel, p_channel);
}

void SpatialMaterial::set_roughness_texture_channel(TextureChannel p_channel) {
	_set_channel(PARAM_ROUGHNESS_TEXTURE_CHANNEL, roughness_texture_channel, p_channel);
}

void SpatialMaterial::set_ao_texture_channel(TextureChannel p_channel) {
	_set_channel(PARAM_AO_TEXTURE_CHANNEL, ao_texture_channel, p_channel);
}

void SpatialMaterial::set_refraction_texture_channel(TextureChannel p_channel) {
	_set_channel(PARAM_REFRACTION_TEXTURE_CHANNEL, refraction_texture_channel, p_channel);
}

void SpatialMaterial::set_flag(Flags p_flag, bool p_enabled) {
	FAIL_INDEX(p_flag, FLAG_MAX);
	_set_mode(flags, p_enabled ? flags | 1u << p_flag : flags & ~(1u << p_flag));
}

bool SpatialMaterial::get_flag(Flags p_flag) const {
	FAIL_INDEX_V(p_flag, FLAG_MAX, false);
	return flags >> p_flag & 1;
}

void SpatialMaterial::set_feature(Feature p_feature, bool p_enabled) {
	FAIL_INDEX(p_feature, FEATURE_MAX);
	_set_mode(features, p_enabled ? features | 1u << p_feature : features & ~(1u << p_feature));
}

bool SpatialMaterial::get_feature(Feature p_feature) const {
	FAIL_INDEX_V(p_feature, FEATURE_MAX, false);
	return features >> p_feature & 1;
}

void SpatialMaterial::set_texture(TextureParam p_param, const Ref<Texture> &p_texture) {
	FAIL_INDEX(p_param, TEXTURE_MAX);
	textures[p_param] = p_texture;
	_send_param(PARAM_TEXTURES + int(p_param), p_texture.is_valid() ? p_texture->get_rid() : RID());
	// Queued for the sake of the metallic and roughness pictures, whose presence is in the key;
	// for the other slots the key stays the same.
	shader_user.queue();
}

Ref<Texture> SpatialMaterial::get_texture(TextureParam p_param) const {
	FAIL_INDEX_V(p_param, TEXTURE_MAX, Ref<Texture>());
	return textures[p_param];
}

void SpatialMaterial::hvk_set_no_stencil_test(bool p_no_stencil_test) {
	if (no_stencil_test != p_no_stencil_test) {
		no_stencil_test = p_no_stencil_test;
		VisualServer::get_singleton()->hvk_material_set_no_stencil_test(get_rid(), no_stencil_test);
	}
}

void SpatialMaterial::hvk_set_stencil_func(int p_func) {
	if (stencil_func != p_func) {
		stencil_func = p_func;
		VisualServer::get_singleton()->hvk_material_set_stencil_func(get_rid(), stencil_func);
	}
}

void SpatialMaterial::hvk_set_stencil_op(int p_op) {
	if (stencil_op != p_op) {
		stencil_op = p_op;
		VisualServer::get_singleton()->hvk_material_set_stencil_op(get_rid(), stencil_op);
	}
}

void SpatialMaterial::hvk_set_polygon_mode(int p_mode) {
	if (polygon_mode != p_mode) {
		polygon_mode = p_mode;
		VisualServer::get_singleton()->hvk_material_set_polygon_mode(get_rid(), polygon_mode);
	}
}

void SpatialMaterial::hvk_set_is_additional_material(bool p_is_additional_material) {
	VisualServer::get_singleton()->hvk_material_set_is_additional_material(get_rid(), p_is_additional_material);
}

RID SpatialMaterial::get_shared_2d_material(bool p_shaded, bool p_transparent, bool p_double_sided, bool p_cut_alpha, bool p_opaque_prepass,
		bool p_billboard, bool p_billboard_y) {
	FAIL_IF_V(!shared, RID());
	// A reference to the slot, so that `instance` below fills the cache itself. The bits don't
	// follow the order of the arguments: shaded, transparent and double-sided together give 1 | 2
	// | 16 = 19.
	Ref<SpatialMaterial> &material = shared->materials_2d[int(p_shaded) | int(p_transparent) << 1 | int(p_cut_alpha) << 2 |
			int(p_opaque_prepass) << 3 | int(p_double_sided) << 4 | int(p_billboard) << 5 | int(p_billboard_y) << 6];
	if (material.is_null()) {
		material.instance();
		material->set_flag(FLAG_UNSHADED, !p_shaded);
		material->set_feature(FEATURE_TRANSPARENT, p_transparent);
		material->set_cull_mode(p_double_sided ? CULL_DISABLED : CULL_BACK);
		material->set_depth_draw_mode(p_opaque_prepass ? DEPTH_DRAW_ALPHA_OPAQUE_PREPASS : DEPTH_DRAW_OPAQUE_ONLY);
		material->set_flag(FLAG_SRGB_VERTEX_COLOR, true);
		material->set_flag(FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
		material->set_flag(FLAG_USE_ALPHA_SCISSOR, p_cut_alpha);
		// Fixed Y wins when both are asked for. That combination has a slot of its own, but the
		// same settings as `p_billboard_y` alone.
		if (p_billboard || p_billboard_y) {
			material->set_flag(FLAG_BILLBOARD_KEEP_SCALE, true);
			material->set_billboard_mode(p_billboard_y ? BILLBOARD_FIXED_Y : BILLBOARD_ENABLED);
		}
		// The setters above only queue the shader; without this the new material would have none
		// until the next idle callbacks.
		flush_pending();
	}
	// The cache keeps its reference to the material, so the caller owns nothing and may use the
	// RID until `release_shader_cache`.
	return material->get_rid();
}
