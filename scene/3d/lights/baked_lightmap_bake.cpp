/*
 * Bakes the light of a part of the scene into lightmap pictures and, when capture is on, into an
 * octree for what moves. bake() settles the save path, gathers meshes and lights, gives them to a
 * Lightmapper and collects the outcome in a fresh BakedLightmapData: first the capture, then the
 * pictures and who uses them. _replace_data() moves that into the data the nodes share and saves
 * it, or puts the old content back. Hooks and scripts run in between and may end the bake or free
 * the node. Meshes keep their order throughout, since pictures are matched to them by index.
 */
#include "core/engine/os.h"
#include "core/files/dir_access.h"
#include "core/files/file_access.h"
#include "core/formats/config_file.h"
#include "core/object/object_guard.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "scene/3d/lights/baked_lightmap.h"
#include "scene/3d/lights/light.h"
#include "scene/3d/lights/voxel_light_baker.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/world.h"

// Both hooks are static, so one pair serves every BakedLightmap. Without a step hook tell_step()
// returns false and the bake goes on.
Lightmapper::BakeStepFunc BakedLightmap::bake_step_hook = nullptr;
Lightmapper::BakeStepFunc BakedLightmap::bake_substep_hook = nullptr;

// Returns whether the host wants the bake to end.
static bool tell_step(float p_progress, bool p_refresh = true) {
	return BakedLightmap::bake_step_hook && BakedLightmap::bake_step_hook(p_progress, "", nullptr, p_refresh);
}

// The lightmapper's work is a part of the whole.
struct BakedLightmap::BakeStepRelay {
	Lightmapper::BakeStepFunc hook = nullptr;
	void *userdata = nullptr;
	float from = 0;
	float to = 0;

	// Maps the lightmapper's progress from 0 to 1 onto the span between from and to. With the 0.1
	// and 0.9 that bake() sets, 0.25 is told as 0.1 + 0.8 * 0.25 = 0.3. The hook's answer goes
	// back to the lightmapper, and a missing hook answers false.
	static bool _relay_bake_step(float p_progress, const String &p_text, void *p_userdata, bool p_refresh) {
		const BakeStepRelay *relay = static_cast<const BakeStepRelay *>(p_userdata);
		return relay->hook && relay->hook(relay->from + (relay->to - relay->from) * p_progress, p_text, relay->userdata, p_refresh);
	}
};

// Three corners for each triangle.
static void add_faces(const Array &p_arrays, const Transform &p_xform, Lightmapper::MeshData &r_data) {
	const PoolVector<Vector3> vertices = p_arrays[Mesh::ARRAY_VERTEX];
	const PoolVector<Vector2> uv2 = p_arrays[Mesh::ARRAY_TEX_UV2];
	const PoolVector<Vector2> uvs = p_arrays[Mesh::ARRAY_TEX_UV];
	const PoolVector<Vector3> normals = p_arrays[Mesh::ARRAY_NORMAL];
	const PoolVector<int> indices = p_arrays[Mesh::ARRAY_INDEX];
	const auto vertex = vertices.read();
	const auto uv2_read = uv2.read();
	const auto uv = uvs.read();
	const auto normal = normals.read();
	const auto index = indices.read();
	// Normals need the inverse transposed basis to stay perpendicular under uneven scaling. Scaled
	// by 2 along x, a normal along (1, 1, 0) has to point along (0.5, 1, 0) and not along (2, 1,
	// 0).
	const Basis normal_xform = p_xform.basis.inverse().transposed();
	// Without indices the vertices are taken in order, three by three. The division drops an
	// unfinished triangle: 7 indices give 2 faces, and the loop reads 6 corners.
	const int face_count = (indices.size() > 0 ? indices.size() : vertices.size()) / 3;
	r_data.surface_face_counts.push_back(face_count);
	for (int i = 0; i < face_count * 3; ++i) {
		// What is missing in a damaged mesh is 0.
		const int corner = indices.size() > 0 ? index[i] : i;
		// An array may be absent or shorter than an index demands, and a plain read would then
		// leave its buffer. With 4 vertices the indices 4 and -1 both fail this test. Pushing a
		// zero instead of skipping the corner keeps points, uv2 and normals equally long.
		const auto is_in = [corner](const auto &p_array) { return corner >= 0 && corner < p_array.size(); };
		r_data.points.push_back(p_xform.xform(is_in(vertices) ? vertex[corner] : Vector3()));
		r_data.uv2.push_back(is_in(uv2) ? uv2_read[corner] : Vector2());
		r_data.normals.push_back(is_in(normals) ? normal_xform.xform(normal[corner]).normalized() : Vector3());
		if (uvs.size() > 0) {
			r_data.uv.push_back(is_in(uvs) ? uv[corner] : Vector2());
		}
	}
}

BakedLightmap::BakeError BakedLightmap::bake(Node *p_from_node, String p_data_save_path) {
	// An explicit path wins, then the file of the present data, then image_path. Data that is
	// built into a scene has no file of its own to write to, hence the test for a resource file.
	if (p_data_save_path.empty() && light_data.is_valid() && light_data->get_path().is_resource_file()) {
		p_data_save_path = light_data->get_path();
	}
	if (p_data_save_path.empty()) {
		if (image_path.empty()) {
			return BAKE_ERROR_NO_SAVE_PATH;
		}
		PRINT_WARNING("Using the deprecated property \"image_path\" as a save path, consider providing a better save path via the "
					  "\"data_save_path\" parameter");
		p_data_save_path = image_path.plus_file("BakedLightmap.lmbake");
	}
	// The folder is opened just to learn whether it exists. The caller owns what open() returns,
	// so it has to be deleted again.
	if (DirAccess *folder = DirAccess::open(p_data_save_path.get_base_dir())) {
		memdelete(folder);
	} else {
		FAIL_NOW_V(BAKE_ERROR_NO_SAVE_PATH, "Invalid save path '" + p_data_save_path + "'.");
	}
	if (tell_step(0)) {
		return BAKE_ERROR_USER_ABORTED;
	}
	const Ref<Lightmapper> lightmapper = Lightmapper::create();
	FAIL_IF_V(lightmapper.is_null(), BAKE_ERROR_NO_LIGHTMAPPER);

	// The scripts that are asked for meshes, and the hooks, may do anything.
	const ObjectGuard guard(this);
	Vector<MeshesFound> meshes;
	Vector<LightsFound> lights;
	// With no node given the search starts at the parent. If there is no parent either, nothing is
	// gathered and the bake ends with BAKE_ERROR_NO_MESHES.
	if (Node *root = p_from_node ? p_from_node : get_parent()) {
		_gather_meshes_and_lights(root, meshes, lights);
	}
	if (!guard || meshes.empty()) {
		return BAKE_ERROR_NO_MESHES;
	}

	for (int i = 0; i < meshes.size(); ++i) {
		// Adding the meshes takes up the first 0.05 of the progress: with 4 meshes the steps are
		// 0, 0.0125, 0.025 and 0.0375. The guard comes second because the hook itself may free the
		// node.
		if (tell_step(0.05f * i / meshes.size(), false) || !guard) {
			return BAKE_ERROR_USER_ABORTED;
		}
		_add_mesh(lightmapper, meshes[i]);
	}
	for (const LightsFound &found : lights) {
		_add_light(lightmapper, found);
	}

	Ref<Image> panorama;
	Basis panorama_xform;
	if (environment_mode != ENVIRONMENT_MODE_DISABLED) {
		tell_step(0.1f);
		_get_environment(panorama, panorama_xform);
	}
	// With GLES2 the atlas setting is ignored, and _save_pictures() then writes a picture of its
	// own for each mesh that wants one.
	const bool generate_atlas = atlas_generate && OS::get_singleton()->get_current_video_driver() != OS::VIDEO_DRIVER_GLES2;
	// The relay lives on the stack, which is enough as long as its address is used during this one
	// bake() call. The substep hook is passed on as it is, without rescaling.
	BakeStepRelay relay{ bake_step_hook, nullptr, 0.1f, 0.9f };
	const int result = lightmapper->bake(quality, use_denoiser, bounces, bias, generate_atlas, atlas_max_size, panorama, panorama_xform,
			BakeStepRelay::_relay_bake_step, &relay, bake_substep_hook);
	// A result that has no case here is reported as BAKE_ERROR_NO_LIGHTMAPPER.
	switch (result) {
		case Lightmapper::RESULT_SUCCESS: break;
		case Lightmapper::RESULT_LIGHTMAP_TOO_SMALL: return BAKE_ERROR_LIGHTMAP_SIZE;
		case Lightmapper::RESULT_NO_MESHES: return BAKE_ERROR_NO_MESHES;
		case Lightmapper::RESULT_CANCELLED: return BAKE_ERROR_USER_ABORTED;
		default: return BAKE_ERROR_NO_LIGHTMAPPER;
	}

	// The old data, and the pictures that it shows, stay until nothing can be cancelled any more.
	const Ref<BakedLightmapData> baked(memnew(BakedLightmapData));
	// The guard is asked twice: first before capture_enabled is read, then again because the hook
	// may have freed the node in the meantime.
	if (!guard || (capture_enabled && tell_step(0.85f)) || !guard) {
		return BAKE_ERROR_USER_ABORTED;
	}
	if (capture_enabled) {
		_bake_capture(meshes, lights, *baked);
	} else if (light_data.is_valid()) {
		baked->_take_over(*light_data);
		baked->clear_data();
	}
	// The last place where the hook can end the bake. From here on files are written.
	if (tell_step(0.9f) || tell_step(1) || !guard) {
		return BAKE_ERROR_USER_ABORTED;
	}
	// The pictures come first, because the data refers to them by the time _replace_data() saves
	// it.
	_save_pictures(lightmapper, meshes, generate_atlas, p_data_save_path, *baked);
	return _replace_data(baked, p_data_save_path);
}

void BakedLightmap::_add_mesh(const Ref<Lightmapper> &p_lightmapper, const MeshesFound &p_found) {
	// A mesh without a size hint gets a computed size. The scale is applied further down, in
	// add_mesh().
	Vector2i size(p_found.mesh->get_lightmap_size_hint());
	if (size == Vector2i()) {
		size = Vector2i(_compute_lightmap_size(p_found));
	}
	Lightmapper::MeshData data;
	Dictionary userdata;
	userdata["path"] = p_found.node_path;
	// The key is left out for a mesh that is not one of several in its node; _save_pictures() then
	// reads -1 for it.
	if (p_found.subindex >= 0) {
		userdata["subindex"] = p_found.subindex;
	}
	userdata["cast_shadows"] = p_found.cast_shadows;
	userdata["generate_lightmap"] = p_found.generate_lightmap;
	userdata["node_name"] = p_found.node_path.get_name(p_found.node_path.get_name_count() - 1);
	data.userdata = userdata;
	for (int surface = 0; surface < p_found.mesh->get_surface_count(); ++surface) {
		if (p_found.mesh->surface_get_primitive_type(surface) != Mesh::PRIMITIVE_TRIANGLES) {
			continue;
		}
		const Array arrays = p_found.mesh->surface_get_arrays(surface);
		const PoolVector<Vector2> uv2 = arrays[Mesh::ARRAY_TEX_UV2];
		const PoolVector<Vector3> normals = arrays[Mesh::ARRAY_NORMAL];
		// Without a second UV set a corner has no place in the lightmap, and without normals it
		// has no side to be lit from. Such a surface is left out, while the others of the mesh
		// still go in.
		CONTINUE_IF(uv2.size() == 0);
		CONTINUE_IF(normals.size() == 0);
		add_faces(arrays, p_found.xform, data);
	}
	Vector<Ref<Texture>> albedo_textures, emission_textures;
	_collect_material_textures(p_found, data, albedo_textures, emission_textures);
	for (const Ref<Texture> &texture : albedo_textures) {
		p_lightmapper->add_albedo_texture(texture);
	}
	for (const Ref<Texture> &texture : emission_textures) {
		p_lightmapper->add_emission_texture(texture);
	}
	// This is reached even if no surface was accepted, so that the i-th mesh added is the i-th
	// mesh found, as _save_pictures() expects. A hint of 128 x 64 with a scale of 2 asks for 256 x
	// 128.
	p_lightmapper->add_mesh(data, size * p_found.lightmap_scale);
}

void BakedLightmap::_add_light(const Ref<Lightmapper> &p_lightmapper, const LightsFound &p_found) {
	// Lights are kept by ID and looked up late, since a script or hook may have freed one after it
	// was gathered. Such a light is passed over.
	const Light *light = Object::cast_to<Light>(ObjectDB::get_instance(p_found.light));
	if (!light) {
		return;
	}
	const bool is_direct = light->get_bake_mode() == Light::BAKE_ALL;
	const Vector3 position = p_found.xform.origin;
	// A light shines along its negative z axis: with an unrotated basis the direction is (0, 0,
	// -1).
	const Vector3 direction = -p_found.xform.basis.get_axis(2).normalized();
	const Color color = light->get_color();
	const auto get = [light](Light::Param p_param) { return light->get_param(p_param); };
	const float energy = get(Light::PARAM_ENERGY), indirect_energy = get(Light::PARAM_INDIRECT_ENERGY);
	const float range = get(Light::PARAM_RANGE), attenuation = get(Light::PARAM_ATTENUATION);
	if (Object::cast_to<DirectionalLight>(light)) {
		p_lightmapper->add_directional_light(is_direct, direction, color, energy, indirect_energy);
	} else if (Object::cast_to<OmniLight>(light)) {
		p_lightmapper->add_omni_light(is_direct, position, color, energy, indirect_energy, range, attenuation);
	} else if (Object::cast_to<SpotLight>(light)) {
		p_lightmapper->add_spot_light(is_direct, position, direction, color, energy, indirect_energy, range, attenuation,
				get(Light::PARAM_SPOT_ANGLE), get(Light::PARAM_SPOT_ATTENUATION));
	}
}

// Leaves r_panorama null if there is no world, no environment or no custom sky, and bake() hands
// that null on to the lightmapper.
void BakedLightmap::_get_environment(Ref<Image> &r_panorama, Basis &r_transform) const {
	if (environment_mode == ENVIRONMENT_MODE_SCENE) {
		const Ref<World> world = get_world();
		if (world.is_null()) {
			return;
		}
		const Ref<Environment> environment =
				world->get_environment().is_valid() ? world->get_environment() : world->get_fallback_environment();
		if (environment.is_valid()) {
			r_panorama = _get_environment_panorama(environment, Vector2i(128, 64));
			// Undoes the rotation of this node, so that the sky is turned as seen from the node's
			// own space.
			r_transform = get_global_transform().affine_inverse().basis * environment->get_sky_orientation();
		}
	} else if (environment_mode == ENVIRONMENT_MODE_CUSTOM_SKY && environment_custom_sky.is_valid()) {
		r_panorama = _get_sky_panorama(environment_custom_sky, Vector2i(128, 64));
		r_transform.set_euler_yxz(environment_custom_sky_rotation_degrees * float(Math_PI) / 180);
	} else if (environment_mode == ENVIRONMENT_MODE_CUSTOM_COLOR) {
		const Color &color = environment_custom_color;
		const float energy = environment_custom_energy;
		r_panorama = Ref<Image>(memnew(Image));
		// A float format, because the energy can lift a channel above 1: 0.5 with an energy of 4
		// is stored as 2.
		r_panorama->create(128, 64, false, Image::FORMAT_RGBF);
		r_panorama->fill(Color(color.r * energy, color.g * energy, color.b * energy, color.a));
	}
}

// Light for what moves through the box, in cells of the wanted size. A power of two of them makes up the longest side.
void BakedLightmap::_bake_capture(
		const Vector<MeshesFound> &p_meshes, const Vector<LightsFound> &p_lights, BakedLightmapData &r_capture) const {
	const AABB box(-extents, extents * 2);
	AABB cube(-extents.abs(), extents.abs() * 2);
	const int longest = cube.get_longest_axis_index();
	constexpr int max_level_count = 22;
	int level_count = 2;
	// For a longest side of 20 and cells of 0.5, 40 cells are wanted: 32 are too few, so the loop
	// ends with 64 and a level_count of 8. The limit of 1e9 keeps the quotient within int when
	// cells are tiny, and the level limit keeps the shift in range.
	while (level_count < max_level_count && (1 << (level_count - 2)) < int(MIN(cube.size[longest] / capture_cell_size, 1e9f))) {
		++level_count;
	}
	// In that example the side becomes 64 * 0.5 = 32. The position stays, so the cube grows at its
	// far end alone.
	cube.size[longest] = (1 << (level_count - 2)) * capture_cell_size;

	VoxelLightBaker baker;
	// The baker is fed in a fixed order: meshes after start_bake(), lights after
	// start_light_bake(), and the octree is taken after finish_bake().
	baker.start_bake(level_count + 1, cube);
	for (const MeshesFound &found : p_meshes) {
		baker.add_mesh(found.xform, found.mesh, found.materials, Ref<Material>());
	}
	baker.start_light_bake(capture_propagation);
	for (const LightsFound &found : p_lights) {
		const Light *light = Object::cast_to<Light>(ObjectDB::get_instance(found.light));
		if (!light) {
			continue;
		}
		const bool is_direct = light->get_bake_mode() == Light::BAKE_ALL;
		const Vector3 position = found.xform.origin;
		const Vector3 axis = found.xform.basis.get_axis(2);
		const Color color = light->get_color();
		const auto get = [light](Light::Param p_param) { return light->get_param(p_param); };
		const float energy = get(Light::PARAM_ENERGY), indirect_energy = get(Light::PARAM_INDIRECT_ENERGY);
		const float range = get(Light::PARAM_RANGE), attenuation = get(Light::PARAM_ATTENUATION);
		if (Object::cast_to<DirectionalLight>(light)) {
			baker.add_directional_light(-axis, color, energy, indirect_energy, is_direct);
		} else if (Object::cast_to<OmniLight>(light)) {
			baker.add_omni_light(position, color, energy, indirect_energy, range, attenuation, is_direct);
		} else if (Object::cast_to<SpotLight>(light)) {
			baker.add_spot_light(position, axis, color, energy, indirect_energy, range, attenuation, get(Light::PARAM_SPOT_ANGLE),
					get(Light::PARAM_SPOT_ATTENUATION), is_direct);
		}
	}
	baker.finish_bake();

	r_capture.set_cell_subdiv(level_count);
	r_capture.set_bounds(box);
	r_capture.set_octree(baker.create_capture_data(level_count));
	// Maps the cube's lowest corner to 0. With extents of (10, 5, 5) and the numbers above, scale
	// is 128 / 32 = 4 and the origin (40, 20, 20), so x = -10 lands on 0 and x = 10 on 80.
	const real_t scale = (1 << (level_count - 1)) / cube.get_longest_axis_size();
	r_capture.set_cell_space_transform(Transform(Basis().scaled(Vector3(scale, scale, scale)), cube.position * -scale));
}

// The data keeps its identity, so every node that has it sees the new one.
BakedLightmap::BakeError BakedLightmap::_replace_data(const Ref<BakedLightmapData> &p_baked, const String &p_path) {
	const Ref<BakedLightmapData> data = light_data.is_valid() ? light_data : Ref<BakedLightmapData>(memnew(BakedLightmapData));
	const Ref<BakedLightmapData> old(memnew(BakedLightmapData));
	old->_take_over(*data);
	// A copy, because set_light_data() is called on these nodes while the list is walked. Nodes
	// freed since then are skipped by the lookup.
	Vector<ObjectID> nodes = data->nodes;
	const auto for_nodes = [&nodes](const Ref<BakedLightmapData> &p_data) {
		for (const ObjectID id : nodes) {
			if (BakedLightmap *node = Object::cast_to<BakedLightmap>(ObjectDB::get_instance(id))) {
				node->set_light_data(p_data);
			}
		}
	};
	// The nodes let go of the data before its content changes and get it again afterwards. The
	// local reference keeps it alive in between.
	for_nodes(Ref<BakedLightmapData>());
	data->_take_over(*p_baked);
	const bool is_saved = ResourceSaver::save(p_path, data) == OK;
	if (is_saved) {
		data->set_path(p_path);
		if (nodes.find(get_instance_id()) < 0) {
			nodes.push_back(get_instance_id());
		}
	} else {
		// After a failed save the old content returns, and the nodes that had the data get it back
		// as it was. This node is not added to them.
		data->_take_over(*old);
	}
	for_nodes(data);
	return is_saved ? BAKE_ERROR_OK : BAKE_ERROR_CANT_CREATE_IMAGE;
}

void BakedLightmap::_save_pictures(const Ref<Lightmapper> &p_lightmapper, const Vector<MeshesFound> &p_meshes, bool p_generate_atlas,
		const String &p_path, BakedLightmapData &r_data) const {
	Vector<Ref<Image>> images;
	for (int i = 0; i < p_lightmapper->get_texture_count(); ++i) {
		images.push_back(p_lightmapper->get_texture(i));
		FAIL_IF(images[i].is_null());
	}
	FAIL_IF(images.empty());
	// Both functions take the same arguments, so the code below need not know whether the host
	// imports files.
	const auto save = ResourceLoader::import_hook ? &BakedLightmap::_import_picture : &BakedLightmap::_save_picture;
	Ref<Resource> atlas;
	String folder;
	if (p_generate_atlas) {
		atlas = (this->*save)(p_path.get_basename(), images, true);
	} else {
		folder = p_path.get_base_dir().plus_file(p_path.get_file().get_slice(".", 0) + "_Bake");
		if (!DirAccess::exists(folder)) {
			DirAccess *access = DirAccess::create_for_path(folder);
			access->make_dir(folder);
			memdelete(access);
		}
	}
	for (int i = 0; i < MIN(p_lightmapper->get_mesh_count(), p_meshes.size()); ++i) {
		// A mesh that wants no lightmap took part in the bake but gets no picture. The index still
		// advances, which keeps the pairs right.
		if (!p_meshes[i].generate_lightmap) {
			continue;
		}
		const Dictionary userdata = p_lightmapper->get_mesh_userdata(i);
		const int instance = userdata.get("subindex", -1);
		if (p_generate_atlas) {
			r_data.add_user(userdata.get("path", Variant()), atlas, p_lightmapper->get_mesh_texture_slice(i),
					p_lightmapper->get_mesh_uv_rect(i), instance);
		} else {
			BREAK_IF(i >= images.size());
			const Ref<Resource> picture = (this->*save)(folder.plus_file(images[i]->get_name()), { images[i] }, false);
			// A picture of its own has no slice, hence -1, and the mesh uses the full area of it.
			r_data.add_user(userdata.get("path", Variant()), picture, -1, Rect2(0, 0, 1, 1), instance);
		}
	}
}

static void fill(TextureLayered &r_texture, const Vector<Ref<Image>> &p_images) {
	// Size and format come from the first image, so the layers have to agree in both.
	r_texture.create(
			p_images[0]->get_width(), p_images[0]->get_height(), p_images.size(), p_images[0]->get_format(), Texture::FLAGS_DEFAULT);
	for (int i = 0; i < p_images.size(); ++i) {
		r_texture.set_layer_data(p_images[i], i);
	}
}

static void fill(ImageTexture &r_texture, const Vector<Ref<Image>> &p_images) { r_texture.create_from_image(p_images[0]); }

// What somebody loaded from there before shows the new pictures, too. Where no format takes them they go into the file of the data.
template <typename T, typename New>
static Ref<Resource> save_texture(const String &p_path, const Vector<Ref<Image>> &p_images) {
	// T is the type that a cached texture must have to be refilled, New is the type that gets
	// created. For an atlas T is the base class, and fill() is chosen by the same relation.
	const Ref<New> texture(memnew(New));
	fill(*texture, p_images);
	if (ResourceSaver::save(p_path, texture, ResourceSaver::FLAG_CHANGE_PATH) != OK) {
		return texture;
	}
	const Ref<Resource> cached = ResourceCache::get(p_path);
	if (T *old = Object::cast_to<T>(cached.ptr())) {
		fill(*old, p_images);
		return cached;
	}
	texture->set_path(p_path);
	return texture;
}

// As the layers of an atlas, or a single one.
Ref<Resource> BakedLightmap::_save_picture(const String &p_path, const Vector<Ref<Image>> &p_images, bool p_generate_atlas) const {
	return p_generate_atlas ? save_texture<TextureLayered, TextureArray>(p_path + ".texarr", p_images)
							: save_texture<ImageTexture, ImageTexture>(p_path + ".tex", p_images);
}

// For hosts that import files: writes a picture, an atlas with its layers one below the other, and says how it has to be imported.
Ref<Resource> BakedLightmap::_import_picture(const String &p_path, const Vector<Ref<Image>> &p_images, bool p_generate_atlas) const {
	Ref<Image> picture = p_images[0];
	if (p_generate_atlas) {
		const int width = picture->get_width(), height = picture->get_height();
		picture = Ref<Image>(memnew(Image));
		picture->create(width, height * p_images.size(), false, p_images[0]->get_format());
		for (int i = 0; i < p_images.size(); ++i) {
			// Three layers of 1024 x 512 make a picture of 1024 x 1536, and the last one starts at
			// y = 1024. The "slices" values below tell the importer how to cut it again.
			picture->blit_rect(p_images[i], Rect2(0, 0, width, height), Point2(0, height * i));
		}
	}
	const bool is_srgb = use_color && !use_hdr;
	const String path = p_path + (use_hdr ? ".exr" : ".png");
	_save_lightmap_image(path, picture, is_srgb);

	const Ref<ConfigFile> config(memnew(ConfigFile));
	// An import file that exists is loaded first, so settings that are not overwritten below, such
	// as the compression mode, survive a new bake.
	if (FileAccess::exists(path + ".import")) {
		config->load(path + ".import");
	} else {
		config->set_value("params", "compress/mode", 0);
	}
	config->set_value("remap", "importer", p_generate_atlas ? "texture_array" : "texture");
	config->set_value("remap", "type", p_generate_atlas ? "TextureArray" : "StreamTexture");
	config->set_value("params", "detect_3d", false);
	config->set_value("params", "flags/repeat", false);
	config->set_value("params", "flags/filter", true);
	config->set_value("params", "flags/mipmaps", false);
	config->set_value("params", "flags/srgb", is_srgb);
	if (p_generate_atlas) {
		config->set_value("params", "slices/horizontal", 1);
		config->set_value("params", "slices/vertical", p_images.size());
	}
	// The settings have to be on disk before the hook imports the picture, and the import has to
	// be done before the load.
	config->save(path + ".import");
	ResourceLoader::import_hook(path);
	return ResourceLoader::load(path);
}

// The sRGB curve, straight near black and a power above: 0.002 becomes about 0.026 and 0.5 about
// 0.735.
static float to_srgb(float p_value) { return p_value < 0.0031308f ? 12.92f * p_value : 1.055f * std::pow(p_value, 1 / 2.4f) - 0.055f; }

void BakedLightmap::_save_lightmap_image(const String &p_path, const Ref<Image> &p_image, bool p_srgb) const {
	// Works on the image in place, so the caller's pixels change too. The minimum light is applied
	// per channel while values are still linear, ahead of the sRGB curve.
	p_image->lock();
	for (int y = 0; y < p_image->get_height(); ++y) {
		for (int x = 0; x < p_image->get_width(); ++x) {
			Color color = p_image->get_pixel(x, y);
			color.r = MAX(color.r, environment_min_light.r);
			color.g = MAX(color.g, environment_min_light.g);
			color.b = MAX(color.b, environment_min_light.b);
			if (use_hdr && !use_color) {
				// FORMAT_RH keeps red alone, so the brightest channel is moved there: (0.2, 0.8,
				// 0.4) is stored as 0.8.
				color = Color(color.get_v(), 0, 0, 1);
			}
			if (p_srgb) {
				color = Color(to_srgb(color.r), to_srgb(color.g), to_srgb(color.b), color.a);
			}
			p_image->set_pixel(x, y, color);
		}
	}
	p_image->unlock();
	if (!use_color) {
		p_image->convert(use_hdr ? Image::FORMAT_RH : Image::FORMAT_L8);
	}
	const String file = p_path.begins_with("res://") ? p_path.substr(6) : p_path;
	if (use_hdr) {
		p_image->save_exr(file, !use_color);
	} else {
		p_image->save_png(file);
	}
}
