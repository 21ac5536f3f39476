/*
 * Creates cameras and scenarios, changes their settings, and frees them as well as instances.
 * Callers hold RIDs; one owner for each of the three kinds turns them into pointers, and a setter
 * that finds no object changes nothing. A scenario picks its spatial index while it is
 * constructed, and `scenario_create` ties that index to the scene's pair callbacks. `free` cuts an
 * object's ties to others before its memory goes, and the destructor sends whatever is left
 * through it.
 */
#include "servers/visual/scene/visual_server_scene.h"

#include "core/engine/project_settings.h"
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/scene/gi_probe_baker.h"
#include "servers/visual/scene/spatial_partitioning_scene.h"
#include "servers/visual/visual_server_globals.h"

// The default counts both without a project and when the project doesn't have the setting.
// `use_bvh` is looked up as `rendering/quality/spatial_partitioning/use_bvh`.
static Variant get_partitioning_setting(const char *p_name, const Variant &p_default) {
	// A server without a project is a test's.
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	const String name = String("rendering/quality/spatial_partitioning/") + p_name;
	return settings && settings->has_setting(name) ? settings->get_setting(name) : p_default;
}

// The settings are read while the scenario is made, so changing them later doesn't turn an
// existing index into the other kind.
VisualServerScene::Scenario::Scenario() {
	if (get_partitioning_setting("use_bvh", true)) {
		sps = std::make_unique<SpatialPartitioningScene_BVH>();
	} else {
		sps = std::make_unique<SpatialPartitioningScene_Octree>();
	}
	// Matters to the octree alone; the BVH keeps the base class's empty `set_balance`.
	sps->set_balance(get_partitioning_setting("render_tree_balance", 0.0));
}

// Defined here because `sps` can be destroyed only where `SpatialPartitioningScene` is a complete
// type, and its header includes the scene's own.
VisualServerScene::Scenario::~Scenario() = default;

VisualServerScene::VisualServerScene() : gi_baker(std::make_unique<GIProbeBaker>()) {}

VisualServerScene::~VisualServerScene() {
	const auto free_all = [this](const RID_OwnerBase &p_owner) {
		// The RIDs are copied to a list first, since `free` takes them out of the owner while the
		// loop runs.
		List<RID> rids;
		p_owner.get_owned_list(&rids);
		for (const RID &rid : rids) {
			if (Instance *instance = instance_owner.owns(rid) ? instance_owner.getornull(rid) : nullptr) {
				// The storage goes next, and need not hear who uses what.
				instance->materials.clear();
				instance->material_override = instance->skeleton = RID();
			}
			free(rid);
		}
	};
	// Instances leave their scenarios here, so `free` finds the scenarios' lists empty afterwards.
	free_all(instance_owner);
	free_all(scenario_owner);
	free_all(camera_owner);
}

RID VisualServerScene::camera_create() { return camera_owner.make_rid(memnew(Camera)); }

// The three projection setters write just the fields that their projection needs, and the others
// keep old values. `type` tells which ones count.
void VisualServerScene::camera_set_perspective(const RID &p_camera, float p_fovy_degrees, float p_z_near, float p_z_far) {
	Camera *camera = camera_owner.get(p_camera);
	FAIL_IF(!camera);
	camera->type = Camera::PERSPECTIVE;
	camera->fov = p_fovy_degrees;
	camera->znear = p_z_near;
	camera->zfar = p_z_far;
}

void VisualServerScene::camera_set_orthogonal(const RID &p_camera, float p_size, float p_z_near, float p_z_far) {
	Camera *camera = camera_owner.get(p_camera);
	FAIL_IF(!camera);
	camera->type = Camera::ORTHOGONAL;
	camera->size = p_size;
	camera->znear = p_z_near;
	camera->zfar = p_z_far;
}

// `size`, `znear` and `zfar` are the same fields that `camera_set_orthogonal` writes, so the last
// call wins.
void VisualServerScene::camera_set_frustum(const RID &p_camera, float p_size, const Vector2 &p_offset, float p_z_near, float p_z_far) {
	Camera *camera = camera_owner.get(p_camera);
	FAIL_IF(!camera);
	camera->type = Camera::FRUSTUM;
	camera->size = p_size;
	camera->offset = p_offset;
	camera->znear = p_z_near;
	camera->zfar = p_z_far;
}

void VisualServerScene::camera_set_transform(const RID &p_camera, const Transform &p_transform) {
	Camera *camera = camera_owner.get(p_camera);
	FAIL_IF(!camera);
	// Takes scale and skew out of the basis: axes that are 2 long become 1 long, while the origin
	// stays.
	camera->transform = p_transform.orthonormalized();
}

// The companion's camera is taken as it comes.
void VisualServerScene::hvk_camera_set_extend_data(const RID &p_camera, float p_fov, const Basis &p_basic, const Vector3 &p_origin) {
	Camera *camera = camera_owner.get(p_camera);
	FAIL_IF(!camera);
	// The type and the near and far distances stay as an earlier call left them. Unlike in
	// `camera_set_transform`, the basis keeps any scale it has.
	camera->fov = p_fov;
	camera->transform = Transform(p_basic, p_origin);
}

// Makes a whole method that stores one value, so the uses below need no semicolon. A new plain
// camera setting takes one more line there.
#define CAMERA_SETTER(m_name, m_type, m_field)                                                                                             \
	void VisualServerScene::m_name(const RID &p_camera, m_type p_value) {                                                                  \
		Camera *camera = camera_owner.get(p_camera);                                                                                       \
		FAIL_IF(!camera);                                                                                                                  \
		camera->m_field = p_value;                                                                                                         \
	}

CAMERA_SETTER(camera_set_cull_mask, uint32_t, visible_layers)
CAMERA_SETTER(camera_set_environment, const RID &, env)
CAMERA_SETTER(camera_set_use_vertical_aspect, bool, vaspect)
CAMERA_SETTER(hvk_camera_set_is_xr_main_camera, bool, is_xr_main_camera)
CAMERA_SETTER(hvk_camera_set_is_xr_sub_camera, bool, is_xr_sub_camera)

bool VisualServerScene::hvk_if_xr_main_camera(const RID &p_camera) {
	// Asking about an unknown camera is no failure here; the answer is just no.
	const Camera *camera = camera_owner.getornull(p_camera);
	return camera && camera->is_xr_main_camera;
}

// Like all that creates something, it may run on any thread.
RID VisualServerScene::scenario_create() {
	Scenario *scenario = memnew(Scenario);
	// Both callbacks are set before the scenario has a RID. No instance can be put into it
	// earlier, so no pair goes unreported.
	scenario->sps->set_pair_callback(_instance_pair, this);
	scenario->sps->set_unpair_callback(_instance_unpair, this);
	scenario->reflection_atlas = VSG::scene_render->reflection_atlas_create();
	// The scenario keeps its own RID in `self`, the same one that the caller gets.
	return scenario->self = scenario_owner.make_rid(scenario);
}

#define SCENARIO_SETTER(m_name, m_type, m_field)                                                                                           \
	void VisualServerScene::m_name(const RID &p_scenario, m_type p_value) {                                                                \
		Scenario *scenario = scenario_owner.get(p_scenario);                                                                               \
		FAIL_IF(!scenario);                                                                                                                \
		scenario->m_field = p_value;                                                                                                       \
	}

// The values are stored as given; an empty RID takes an environment away.
SCENARIO_SETTER(scenario_set_debug, VisualServer::ScenarioDebugMode, debug)
SCENARIO_SETTER(scenario_set_environment, const RID &, environment)
SCENARIO_SETTER(scenario_set_fallback_environment, const RID &, fallback_environment)

void VisualServerScene::scenario_set_reflection_atlas_size(const RID &p_scenario, int p_size, int p_subdiv) {
	// The scenario itself stays as it is, since the size and the subdivision are kept by the
	// renderer under the atlas's RID.
	const Scenario *scenario = scenario_owner.get(p_scenario);
	FAIL_IF(!scenario);
	VSG::scene_render->reflection_atlas_set_size(scenario->reflection_atlas, p_size);
	VSG::scene_render->reflection_atlas_set_subdivision(scenario->reflection_atlas, p_subdiv);
}

RID VisualServerScene::scenario_get_environment(const RID &p_scenario) const {
	const Scenario *scenario = scenario_owner.get(p_scenario);
	FAIL_IF_V(!scenario, RID());
	// Just the scenario's own environment: the fallback isn't considered, and an unknown scenario
	// gives the same empty RID as one without an environment.
	return scenario->environment;
}

void VisualServerScene::hvk_scene_set_option(int p_value) {
	// Setting the same mode again costs nothing, while a new one visits the instances of all
	// scenarios and those that are in none.
	if (scene_count_mode == uint32_t(p_value)) {
		return;
	}
	scene_count_mode = p_value;
	List<RID> instances;
	instance_owner.get_owned_list(&instances);
	for (const RID &instance : instances) {
		_update_draw_counts(instance_owner.getornull(instance));
	}
}

// The result says whether the RID belonged to one of the three owners. With false nothing has been
// touched, and the caller may look for it elsewhere.
bool VisualServerScene::free(const RID &p_rid) {
	if (camera_owner.owns(p_rid)) {
		// The pointer has to be fetched first, because the RID leads nowhere once the owner has
		// let go of it.
		Camera *camera = camera_owner.getornull(p_rid);
		camera_owner.free(p_rid);
		memdelete(camera);
		return true;
	}
	if (scenario_owner.owns(p_rid)) {
		Scenario *scenario = scenario_owner.getornull(p_rid);
		// The instances live on without a scenario. Each call has to take its instance off this
		// list, or the loop would not end.
		while (SelfList<Instance> *item = scenario->instances.first()) {
			instance_set_scenario(item->self()->self, RID());
		}
		// The atlases belong to the renderer, and their RIDs are read from the scenario, so this
		// comes before it is deleted.
		VSG::scene_render->free(scenario->reflection_probe_shadow_atlas);
		VSG::scene_render->free(scenario->reflection_atlas);
		scenario_owner.free(p_rid);
		memdelete(scenario);
		return true;
	}
	if (instance_owner.owns(p_rid)) {
		Instance *instance = instance_owner.getornull(p_rid);
		// These calls find the instance by its RID, so they must come before the owner frees it.
		// Empty RIDs undo each tie in turn: lightmap, scenario, base, material and skeleton.
		instance_set_use_lightmap(p_rid, RID(), RID());
		instance_set_scenario(p_rid, RID());
		instance_set_base(p_rid, RID());
		instance_geometry_set_material_override(p_rid, RID());
		instance_attach_skeleton(p_rid, RID());
		instance_owner.free(p_rid);
		memdelete(instance);
		return true;
	}
	return false;
}
