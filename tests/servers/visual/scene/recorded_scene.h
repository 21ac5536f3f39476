// A rendering server with a scenario, whose renderer writes down which views it is asked to draw and what is in them.
#pragma once

#include "servers/visual/scene/visual_server_scene.h"
#include "tests/servers/visual/recording_renderer.h"

class SceneRecorder : public RasterizerScene {
	RID_Owner<RID_Data> _owner;

	RID _create() { return _owner.make_rid(memnew(RID_Data)); }

public:
	int get_count() const {
		List<RID> rids;
		_owner.get_owned_list(&rids);
		return rids.size();
	}

	RID reflection_atlas_create() override { return _create(); }
	RID light_instance_create(const RID &) override { return _create(); }
	RID reflection_probe_instance_create(const RID &) override { return _create(); }
	RID gi_probe_instance_create() override { return _create(); }
	bool free(const RID &p_rid) override {
		if (!_owner.owns(p_rid)) {
			return false;
		}
		RID_Data *record = _owner.getornull(p_rid);
		_owner.free(p_rid);
		memdelete(record);
		return true;
	}
};

class RecordedScene : public testing::Test {
	const bool _is_current = (RecordingRenderer::make_current(), true);

protected:
	using Instance = VisualServerScene::Instance;

	SceneRecorder renderer;
	VisualServerRaster server;
	const bool _is_recorded = (VSG::scene_render = &renderer, true);
	VisualServerScene *scene = VSG::scene;
	const RID scenario = server.scenario_create();

	Instance *find(const RID &p_instance) { return scene->instance_owner.getornull(p_instance); }

	RID add(const RID &p_base, const Vector3 &p_position = Vector3()) {
		const RID instance = server.instance_create2(p_base, scenario);
		server.instance_set_transform(instance, Transform(Basis(), p_position));
		return instance;
	}
	RID make_mesh(const AABB &p_aabb = AABB(Vector3(-1, -1, -1), Vector3(2, 2, 2))) {
		const RID mesh = server.mesh_create();
		server.mesh_set_custom_aabb(mesh, p_aabb);
		return mesh;
	}
	RID make_omni_light(float p_range) {
		const RID light = server.omni_light_create();
		server.light_set_param(light, VisualServer::LIGHT_PARAM_RANGE, p_range);
		return light;
	}
};
