// A rendering server with a scenario, whose renderer writes down which views it is asked to draw and what is in them.
#pragma once

#include "servers/visual/scene/visual_server_scene.h"
#include "tests/servers/visual/recording_renderer.h"

#include <set>

// Stands in for the scene renderer: views, shadow passes and blur steps become words in the log of
// RecordingRenderer, while matrices, light versions and counts stay in fields for tests. The RIDs
// it hands out belong to empty records of its own, which lets a test count what was left behind.
// SceneStorage keeps the picture of a GI probe in a similar way. RecordedScene swaps both into VSG
// once its server exists, and its draw() brings instances up to date, renders the camera's view,
// then the probes, and returns the log of these steps.
class SceneRecorder : public RasterizerScene {
	RID_Owner<RID_Data> _owner;

	RID _create() { return _owner.make_rid(memnew(RID_Data)); }
	// Going through a set sorts the names and drops repeats, so the order of culling has no
	// effect: tree, house, tree gives "(house,tree)", and several unnamed instances give a single
	// "?".
	static std::string _list(InstanceBase **p_instances, int p_count) {
		std::set<std::string> names;
		for (int i = 0; i < p_count; ++i) {
			names.insert(RecordingRenderer::name_of(p_instances[i]));
		}
		std::string list;
		for (const std::string &name : names) {
			list += (list.empty() ? "" : ",") + name;
		}
		return "(" + list + ")";
	}

public:
	struct ShadowPass {
		CameraMatrix projection;
		Transform transform;
		float far;
		float split;
		float bias_scale;
	};
	// Of the last light, by their numbers.
	std::map<int, ShadowPass> shadow_passes;
	std::map<RID, uint64_t> light_versions;
	// This and the projection come from the latest render_scene call, so a probe side drawn after
	// the camera overwrites them.
	Transform camera_transform;
	CameraMatrix camera;
	int shadow_size = 1024;
	int vertex_count = 0;
	// Steps that it takes to blur a reflection.
	int blur_steps = 2;
	std::map<RID, int> reflections;
	bool reflections_age = false;

	int get_count() const {
		List<RID> rids;
		_owner.get_owned_list(&rids);
		return rids.size();
	}

	RID shadow_atlas_create() override { return _create(); }
	RID reflection_atlas_create() override { return _create(); }
	RID light_instance_create(const RID &) override { return _create(); }
	RID reflection_probe_instance_create(const RID &) override { return _create(); }
	RID gi_probe_instance_create() override { return _create(); }
	bool free(const RID &p_rid) override {
		if (!_owner.owns(p_rid)) {
			return false;
		}
		// Looked up before the RID is freed, since afterwards it no longer leads to the record.
		RID_Data *record = _owner.getornull(p_rid);
		_owner.free(p_rid);
		memdelete(record);
		return true;
	}

	// As in "view(house,tree)+2", with the number of lights, and "probe3(house)+0" for a side of a probe.
	void render_scene(const Transform &p_transform, const CameraMatrix &p_projection, bool, InstanceBase **p_instances, int p_count, RID *,
			int p_light_count, RID *, int, const RID &, const RID &, const RID &, const RID &p_probe, int p_pass) override {
		camera_transform = p_transform;
		camera = p_projection;
		RecordingRenderer::write((p_probe.is_valid() ? "probe" + std::to_string(p_pass) : "view") + _list(p_instances, p_count) + "+" +
				std::to_string(p_light_count));
	}
	void render_shadow(const RID &, const RID &, int p_pass, InstanceBase **p_instances, int p_count) override {
		RecordingRenderer::write("shadow" + std::to_string(p_pass) + _list(p_instances, p_count));
	}
	void light_instance_set_shadow_transform(const RID &, const CameraMatrix &p_projection, const Transform &p_transform, float p_far,
			float p_split, int p_pass, float p_bias_scale, const Rect2 &) override {
		// A pass replaces the one with its number, so higher numbers of an earlier light remain
		// unless the map is cleared.
		shadow_passes[p_pass] = { p_projection, p_transform, p_far, p_split, p_bias_scale };
	}
	int get_directional_light_shadow_size(const RID &) override { return shadow_size; }
	bool shadow_atlas_update_light(const RID &, const RID &p_light, float, uint64_t p_version) override {
		// Stores the new version and compares it with the one before. Versions 3, 3, 4 give true,
		// false, true; a light not seen yet starts at 0.
		return std::exchange(light_versions[p_light], p_version) != p_version;
	}
	bool reflection_probe_instance_needs_redraw(const RID &) override { return reflections_age; }
	bool reflection_probe_instance_has_reflection(const RID &p_probe) override { return reflections[p_probe] == blur_steps; }
	bool reflection_probe_instance_begin_render(const RID &p_probe, const RID &) override {
		reflections[p_probe] = 0;
		return true;
	}
	bool reflection_probe_instance_postprocess_step(const RID &p_probe) override {
		RecordingRenderer::write("blur");
		// With two steps, the first call gives false and the second true, after which the probe
		// has its reflection until rendering begins again.
		return ++reflections[p_probe] == blur_steps;
	}
	void geometry_get_draw_counts(const InstanceBase *, int &r_vertices, int &) override { r_vertices = 1; }
	void set_render_info_value(int p_vertices, int) override { vertex_count = p_vertices; }
};

// With textures for GI probes, which remember their finest picture.
class SceneStorage : public RasterizerStorageMemory {
public:
	std::string gi_texels;
	int gi_updates = 0;

	RID gi_probe_dynamic_data_create(int p_width, int p_height, int p_depth, GIProbeCompression) override {
		gi_texels.resize(p_width * p_height * p_depth * 4);
		return texture_create();
	}
	void gi_probe_dynamic_data_update(const RID &, int, int, int p_mipmap, const void *p_texels) override {
		// Coarser mipmaps are skipped, so an upload of a whole chain counts as one update. The
		// copy takes four bytes for each texel, so the data has to be uncompressed.
		if (p_mipmap == 0) {
			memcpy(gi_texels.data(), p_texels, gi_texels.size());
			++gi_updates;
		}
	}
};

class RecordedScene : public testing::Test {
	const bool _is_current = (RecordingRenderer::make_current(), true);

protected:
	using Instance = VisualServerScene::Instance;

	SceneStorage storage;
	SceneRecorder renderer;
	VisualServerRaster server;
	// Comes after server, whose construction fills VSG, and before scenario, which is then created
	// with the recorder in place. Storage and renderer stand above server, so they outlive it when
	// members are destroyed in reverse order.
	const bool _is_recorded = (VSG::storage = &storage, VSG::scene_render = &renderer, true);
	VisualServerScene *scene = VSG::scene;
	const RID scenario = server.scenario_create();

	~RecordedScene() override { RecordingRenderer::names.clear(); }

	Instance *find(const RID &p_instance) { return scene->instance_owner.getornull(p_instance); }

	RID add(const RID &p_base, const Vector3 &p_position = Vector3()) {
		const RID instance = server.instance_create2(p_base, scenario);
		server.instance_set_transform(instance, Transform(Basis(), p_position));
		return instance;
	}
	RID name(const char *p_name, const RID &p_rid) {
		RecordingRenderer::names[p_rid] = p_name;
		return p_rid;
	}
	std::string draw(const RID &p_camera, const Size2 &p_size = Size2(100, 100), bool p_shadows = true) {
		RecordingRenderer::log.clear();
		scene->update_dirty_instances();
		// The recorder ignores which atlas it gets, so the scenario's RID serves as one; a null
		// RID asks for a view without shadows.
		scene->render_camera(p_camera, scenario, p_size, p_shadows ? scenario : RID());
		scene->render_probes();
		return RecordingRenderer::log;
	}
	RID make_mesh(const AABB &p_aabb = AABB(Vector3(-1, -1, -1), Vector3(2, 2, 2))) {
		const RID mesh = server.mesh_create();
		PoolVector<Vector3> triangle;
		triangle.resize(3);
		Array arrays;
		arrays.resize(VisualServer::ARRAY_MAX);
		arrays[VisualServer::ARRAY_VERTEX] = triangle;
		server.mesh_add_surface_from_arrays(mesh, VisualServer::PRIMITIVE_TRIANGLES, arrays);
		server.mesh_set_custom_aabb(mesh, p_aabb);
		return mesh;
	}
	RID make_omni_light(float p_range) {
		const RID light = server.omni_light_create();
		server.light_set_param(light, VisualServer::LIGHT_PARAM_RANGE, p_range);
		return light;
	}
};
