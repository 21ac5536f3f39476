// Light that was worked out beforehand: puts the pictures of its data on the nodes that these were baked for, as long as it is in the
// tree and shown. When nodes are renamed or moved, it corrects the paths in the data, or in a copy of its own when others may load the
// data, too.
//
// Whoever has a `Lightmapper` can make the data with `bake`.
//
// Sources: baked_lightmap.cpp, baked_lightmap_paths.cpp, baked_lightmap_binding.cpp, baked_lightmap_bake.cpp (the bake),
// baked_lightmap_inputs.cpp (what it looks at).
#pragma once

#include "scene/3d/lights/baked_lightmap_data.h"
#include "scene/3d/lights/lightmapper.h"
#include "scene/3d/visual_instance.h"
#include "scene/materials/material.h"
#include "scene/meshes/mesh.h"
#include "scene/worlds/sky.h"

class Environment;
class Light;

class BakedLightmap : public VisualInstance {
	OBJECT_CLASS(BakedLightmap, VisualInstance);

public:
	enum BakeQuality : int {
		BAKE_QUALITY_LOW,
		BAKE_QUALITY_MEDIUM,
		BAKE_QUALITY_HIGH,
		BAKE_QUALITY_ULTRA,
	};

	enum BakeError : int {
		BAKE_ERROR_OK,
		BAKE_ERROR_NO_SAVE_PATH,
		BAKE_ERROR_NO_MESHES,
		BAKE_ERROR_CANT_CREATE_IMAGE,
		BAKE_ERROR_LIGHTMAP_SIZE,
		BAKE_ERROR_INVALID_MESH,
		BAKE_ERROR_USER_ABORTED,
		BAKE_ERROR_NO_LIGHTMAPPER,
	};

	enum EnvironmentMode : int {
		ENVIRONMENT_MODE_DISABLED,
		ENVIRONMENT_MODE_SCENE,
		ENVIRONMENT_MODE_CUSTOM_SKY,
		ENVIRONMENT_MODE_CUSTOM_COLOR,
	};

	// For a host that shows how far a bake is, and may end it. The second one goes to the lightmapper.
	static Lightmapper::BakeStepFunc bake_step_hook;
	static Lightmapper::BakeStepFunc bake_substep_hook;

private:
	struct MeshesFound {
		// To this node's space.
		Transform xform;
		NodePath node_path;
		// Of the node's meshes, or -1 for the node itself.
		int subindex = -1;
		Ref<Mesh> mesh;
		int lightmap_scale = 1;
		// One for each surface; they may be null.
		Vector<Ref<Material>> materials;
		bool cast_shadows = true;
		bool generate_lightmap = true;
	};

	struct LightsFound {
		Transform xform;
		ObjectID light = 0;
	};

	struct BakeStepRelay;

	Vector3 extents{ 10, 10, 10 };
	BakeQuality quality = BAKE_QUALITY_MEDIUM;
	int bounces = 3;
	bool use_denoiser = true;
	bool use_hdr = true;
	bool use_color = true;
	float bias = 0.005f;
	float default_texels_per_unit = 16;
	bool atlas_generate = true;
	int atlas_max_size = 4096;
	EnvironmentMode environment_mode = ENVIRONMENT_MODE_DISABLED;
	Ref<Sky> environment_custom_sky;
	Vector3 environment_custom_sky_rotation_degrees;
	Color environment_custom_color{ 0.2f, 0.7f, 1.0f };
	float environment_custom_energy = 1;
	Color environment_min_light{ 0, 0, 0 };
	bool capture_enabled = true;
	float capture_cell_size = 0.5f;
	BakeQuality capture_quality = BAKE_QUALITY_MEDIUM;
	float capture_propagation = 1;
	String image_path;
	Ref<BakedLightmapData> light_data;

	bool _assign_lightmap(int p_user, Node *p_node);
	void _assign_lightmaps();
	void _clear_lightmaps();
	NodePath _get_own_path() const;
	void _set_user_path(int p_user, const NodePath &p_path);
	int _follow_user(const VisualInstance *p_node, const NodePath &p_own_path);
	void _follow_users_below(const Node *p_node, const NodePath &p_own_path);
	void _rebase_users();
	void _light_users(const Ref<BakedLightmapData> &p_previous_data, int p_moved_user = -1);

	// What a bake looks at.
	void _gather_meshes_and_lights(Node *p_node, Vector<MeshesFound> &r_meshes, Vector<LightsFound> &r_lights);
	void _add_mesh_found(
			Spatial *p_node, const Ref<Mesh> &p_mesh, const Transform &p_xform, int p_subindex, Vector<MeshesFound> &r_meshes) const;
	Vector2 _compute_lightmap_size(const MeshesFound &p_found) const;
	static void _collect_material_textures(const MeshesFound &p_found, Lightmapper::MeshData &r_data,
			Vector<Ref<Texture>> &r_albedo_textures, Vector<Ref<Texture>> &r_emission_textures);
	static Ref<Image> _get_environment_panorama(const Ref<Environment> &p_environment, const Vector2i &p_size);
	static Ref<Image> _get_sky_panorama(const Ref<Sky> &p_sky, const Vector2i &p_size);

	// The steps of a bake.
	void _add_mesh(const Ref<Lightmapper> &p_lightmapper, const MeshesFound &p_found);
	static void _add_light(const Ref<Lightmapper> &p_lightmapper, const LightsFound &p_found);
	void _get_environment(Ref<Image> &r_panorama, Basis &r_transform) const;
	void _bake_capture(const Vector<MeshesFound> &p_meshes, const Vector<LightsFound> &p_lights, BakedLightmapData &r_capture) const;
	void _save_pictures(const Ref<Lightmapper> &p_lightmapper, const Vector<MeshesFound> &p_meshes, bool p_generate_atlas,
			const String &p_path, BakedLightmapData &r_data) const;
	Ref<Resource> _save_picture(const String &p_path, const Vector<Ref<Image>> &p_images, bool p_generate_atlas) const;
	Ref<Resource> _import_picture(const String &p_path, const Vector<Ref<Image>> &p_images, bool p_generate_atlas) const;
	void _save_lightmap_image(const String &p_path, const Ref<Image> &p_image, bool p_srgb) const;
	BakeError _replace_data(const Ref<BakedLightmapData> &p_baked, const String &p_path);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	BakedLightmap() { set_disable_scale(true); }
	~BakedLightmap() override;

	void set_light_data(const Ref<BakedLightmapData> &p_data);
	Ref<BakedLightmapData> get_light_data() const { return light_data; }

	// From the middle of the box that is baked to its sides.
	void set_extents(const Vector3 &p_extents) { extents = p_extents; }
	Vector3 get_extents() const { return extents; }
	void set_bake_quality(BakeQuality p_quality) { quality = p_quality; }
	BakeQuality get_bake_quality() const { return quality; }
	void set_bounces(int p_bounces);
	int get_bounces() const { return bounces; }
	void set_use_denoiser(bool p_enable) { use_denoiser = p_enable; }
	bool is_using_denoiser() const { return use_denoiser; }
	void set_use_hdr(bool p_enable) { use_hdr = p_enable; }
	bool is_using_hdr() const { return use_hdr; }
	void set_use_color(bool p_enable) { use_color = p_enable; }
	bool is_using_color() const { return use_color; }
	void set_bias(float p_bias);
	float get_bias() const { return bias; }
	// For meshes that don't say how large their lightmaps are.
	void set_default_texels_per_unit(float p_texels);
	float get_default_texels_per_unit() const { return default_texels_per_unit; }
	void set_generate_atlas(bool p_enabled) { atlas_generate = p_enabled; }
	bool is_generate_atlas_enabled() const { return atlas_generate; }
	void set_max_atlas_size(int p_size);
	int get_max_atlas_size() const { return atlas_max_size; }

	void set_environment_mode(EnvironmentMode p_mode) { environment_mode = p_mode; }
	EnvironmentMode get_environment_mode() const { return environment_mode; }
	void set_environment_custom_sky(const Ref<Sky> &p_sky) { environment_custom_sky = p_sky; }
	Ref<Sky> get_environment_custom_sky() const { return environment_custom_sky; }
	void set_environment_custom_sky_rotation_degrees(const Vector3 &p_rotation) { environment_custom_sky_rotation_degrees = p_rotation; }
	Vector3 get_environment_custom_sky_rotation_degrees() const { return environment_custom_sky_rotation_degrees; }
	void set_environment_custom_color(const Color &p_color) { environment_custom_color = p_color; }
	Color get_environment_custom_color() const { return environment_custom_color; }
	void set_environment_custom_energy(float p_energy) { environment_custom_energy = p_energy; }
	float get_environment_custom_energy() const { return environment_custom_energy; }
	void set_environment_min_light(const Color &p_min_light) { environment_min_light = p_min_light; }
	Color get_environment_min_light() const { return environment_min_light; }

	// For what moves. The cells have this size at least.
	void set_capture_enabled(bool p_enabled) { capture_enabled = p_enabled; }
	bool get_capture_enabled() const { return capture_enabled; }
	void set_capture_cell_size(float p_cell_size);
	float get_capture_cell_size() const { return capture_cell_size; }
	void set_capture_quality(BakeQuality p_quality) { capture_quality = p_quality; }
	BakeQuality get_capture_quality() const { return capture_quality; }
	void set_capture_propagation(float p_propagation) { capture_propagation = p_propagation; }
	float get_capture_propagation() const { return capture_propagation; }

	void set_image_path(const String &p_path) { image_path = p_path; }
	String get_image_path() const { return image_path; }

	// What is below the node, or below the parent. The data goes to the path, or to where it is already; the pictures beside it. Until
	// everything is worked out nothing is touched, and when the data can't be saved it stays as it was.
	BakeError bake(Node *p_from_node = nullptr, String p_data_save_path = "");

	AABB get_aabb() const override { return AABB(-extents, extents * 2); }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }

	// Called by the tree's signals.
	void _hvk_any_node_added(Node *p_node);
	void _hvk_any_node_renamed(Node *p_node);
};
