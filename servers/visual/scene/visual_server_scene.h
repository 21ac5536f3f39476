// The 3D half of the rendering server: cameras, the scenarios that they look into, and the instances in these.
//
// An instance places something of the renderer's storage - its base - in a scenario. Most changes of instances only mark them:
// `update_dirty_instances` works out their bounds, tells the scenario's index where they are and notes which lights and probes reach which
// geometry. Drawing a view culls the index by the frustum and hands the renderer what is in sight.
//
// Everything here belongs to the thread that draws. There is a source for each family of operations: _instances, _updates, _rendering,
// _culling, _shadows, _probes.
#pragma once

#include "core/containers/element_pool.h"
#include "core/containers/local_vector.h"
#include "servers/visual/rasterizer/rasterizer_scene.h"

#include <memory>
#include <optional>

class ARVRInterface;
class GIProbeBaker;
class GIProbeVoxels;

class VisualServerScene {
public:
	using InstanceBase = RasterizerScene::InstanceBase;
	class SpatialPartitioningScene;
	struct Scenario;
	struct Instance;

	// All that a view, or a query, can find at most.
	static constexpr int MAX_INSTANCE_CULL = 65536;
	static constexpr int MAX_LIGHTS_CULLED = 4096;
	static constexpr int MAX_REFLECTION_PROBES_CULLED = 4096;
	static constexpr int MAX_CULL_QUERY_RESULTS = 1024;

	static constexpr uint32_t INSTANCE_GEOMETRY_MASK = 1 << VisualServer::INSTANCE_MESH | 1 << VisualServer::INSTANCE_MULTIMESH |
			1 << VisualServer::INSTANCE_IMMEDIATE | 1 << VisualServer::INSTANCE_PARTICLES;
	static constexpr bool is_geometry_instance(VisualServer::InstanceType p_type) { return INSTANCE_GEOMETRY_MASK >> p_type & 1; }

	struct Camera : RID_Data {
		enum Type : int {
			PERSPECTIVE,
			ORTHOGONAL,
			FRUSTUM,
		};

		Type type = PERSPECTIVE;
		// Vertical, in degrees.
		float fov = 70;
		float znear = 0.05;
		float zfar = 100;
		// Of the view, for the other two types.
		float size = 1;
		Vector2 offset;
		uint32_t visible_layers = 0xFFFFFFFF;
		bool vaspect = false;
		RID env;
		// Of the companion viewer.
		bool is_xr_main_camera = false;
		bool is_xr_sub_camera = false;
		Transform transform;
	};

	// Two instances that are near each other, for as long as they are. The first is a geometry, or a light that a GI probe notes.
	struct Pair {
		Instance *first;
		Instance *second;
		SelfList<Pair> first_item{ this };
		SelfList<Pair> second_item{ this };

		Pair(Instance *p_first, Instance *p_second) : first(p_first), second(p_second) {}
	};
	using PairList = SelfList<Pair>::List;

	struct InstanceGeometryData {
		bool can_cast_shadows = true;
		// A shadow of it is old in the next frame.
		bool material_is_animated = true;
		// The lists of the renderer's instances in `InstanceBase` are older than these. With a new base they are the old one's.
		bool lighting_dirty = true;
		bool reflection_dirty = true;
		bool gi_probes_dirty = true;
		PairList lighting;
		PairList reflection_probes;
		PairList gi_probes;
		PairList lightmap_captures;

		// Written out, as `std::optional` asks for it before the outer class is complete.
		InstanceGeometryData() {}
	};

	// What lights, probes and captures have.
	struct InstanceBaseData {
		PairList geometries;

		virtual ~InstanceBaseData() = default;
	};

	struct InstanceLightData : InstanceBaseData {
		// The renderer's.
		RID instance;
		// Grows when the shadow is no longer right.
		uint64_t last_version = 0;
		bool shadow_dirty = true;
		SelfList<Instance> directional_item;

		explicit InstanceLightData(Instance *p_owner) : directional_item(p_owner) {}
	};

	struct InstanceReflectionProbeData : InstanceBaseData {
		Instance *owner;
		RID instance;
		bool reflection_dirty = true;
		// Sides first, then what the renderer makes of them.
		int render_step = -1;
		SelfList<InstanceReflectionProbeData> update_list{ this };

		explicit InstanceReflectionProbeData(Instance *p_owner) : owner(p_owner) {}
	};

	struct InstanceGIProbeData : InstanceBaseData {
		Instance *owner;
		// The renderer's, and the texture that it reads the light from.
		RID probe_instance;
		RID probe_data;
		// Null while the probe has no cells, or none that make sense.
		std::shared_ptr<GIProbeVoxels> voxels;
		// Of the cells, as the storage counts it.
		uint32_t data_version = 0;
		Transform world_to_cell_xform;
		// Suns are no pairs, but count as well.
		PairList lights;
		SelfList<InstanceGIProbeData> update_item{ this };

		explicit InstanceGIProbeData(Instance *p_owner) : owner(p_owner) {}
	};

	struct InstanceLightmapCaptureData : InstanceBaseData {
		// Geometry with a lightmap that was baked together with it.
		SelfList<Instance>::List users;
	};

	struct Scenario : RID_Data {
		RID self;
		VisualServer::ScenarioDebugMode debug = VisualServer::SCENARIO_DEBUG_DISABLED;
		std::unique_ptr<SpatialPartitioningScene> sps;
		// Suns are in no index: they reach everything.
		SelfList<Instance>::List directional_lights;
		SelfList<Instance>::List instances;
		RID environment;
		RID fallback_environment;
		// Where reflections are kept, and the shadows in them; the second is made for the first probe that asks for it.
		RID reflection_atlas;
		RID reflection_probe_shadow_atlas;
		// Of what counts among its geometry.
		int64_t vertex_count = 0;
		int64_t face_count = 0;
		// Waits for the update of its index.
		SelfList<Scenario> update_item{ this };

		Scenario();
		~Scenario() override;
	};

	struct Instance final : InstanceBase {
		RID self;
		Scenario *scenario = nullptr;
		// The instance's handle in the scenario's index; 0 while it isn't there.
		uint32_t spatial_partition_id = 0;
		// What `update_dirty_instances` has to work out anew.
		bool update_aabb = false;
		bool update_materials = false;
		// Only geometry has the first, all others the second.
		std::optional<InstanceGeometryData> geometry;
		std::unique_ptr<InstanceBaseData> base_data;

		// In its own space, with the margin, and in the world.
		AABB aabb;
		AABB transformed_aabb;
		std::optional<AABB> custom_aabb;
		float extra_margin = 0;
		ObjectID object_id = 0;
		// The instance's share in the sums of the scenario.
		int vertex_count = 0;
		int face_count = 0;

		SelfList<Instance> scenario_item{ this };
		SelfList<Instance> update_item{ this };
		// Among the users of its `lightmap_capture`.
		SelfList<Instance> lightmap_item{ this };

		// Something scaled to 0, in one direction at least.
		bool is_flat() const { return transform.basis.determinant() == 0; }
		// The size of a light doesn't count, but of a flat one just the place is left.
		Transform get_light_transform() const { return is_flat() ? Transform(Basis(), transform.origin) : transform; }
		InstanceLightData *get_light() const { return static_cast<InstanceLightData *>(base_data.get()); }
		InstanceReflectionProbeData *get_reflection_probe() const { return static_cast<InstanceReflectionProbeData *>(base_data.get()); }
		InstanceGIProbeData *get_gi_probe() const { return static_cast<InstanceGIProbeData *>(base_data.get()); }
		InstanceLightmapCaptureData *get_lightmap_capture() const { return static_cast<InstanceLightmapCaptureData *>(base_data.get()); }

		void base_removed() override;
		void base_changed(bool p_aabb, bool p_materials) override;
	};

	RID_Owner<Camera> camera_owner;
	RID_Owner<Scenario> scenario_owner;
	RID_Owner<Instance> instance_owner;

private:
	// Which geometry the sums of a scenario take in.
	enum CountMode : uint32_t {
		COUNT_VISIBLE,
		COUNT_ALL,
	};
	uint32_t scene_count_mode = COUNT_VISIBLE;

	ElementPool<Pair> pairs;
	SelfList<Instance>::List _instance_update_list;
	SelfList<Scenario>::List scenario_update_list;
	SelfList<InstanceReflectionProbeData>::List reflection_probe_render_list;
	SelfList<InstanceGIProbeData>::List gi_probe_list;
	std::unique_ptr<GIProbeBaker> gi_baker;

	// What is to be drawn, from where. The scenario exists.
	struct View {
		Scenario *scenario;
		Transform transform;
		CameraMatrix projection;
		bool is_orthogonal = false;
		uint32_t visible_layers = 0xFFFFFFFF;
		// Empty when the scenario's own counts.
		RID environment;
		// Without one, nothing throws shadows, or only suns do.
		RID shadow_atlas;
		// The renderer's instance of the probe whose side this is.
		RID reflection_probe;
		int reflection_probe_pass = -1;
	};

	// Of the last view that was prepared. First the geometry to draw.
	LocalVector<InstanceBase *> instance_cull_result;
	// Omni and spot lights; and all lights as the renderer knows them: these in the same order, then the suns.
	LocalVector<Instance *> light_cull_result;
	LocalVector<RID> light_instance_cull_result;
	LocalVector<RID> reflection_probe_instance_cull_result;
	uint64_t render_pass = 1;

	// What the index found, before it is sorted out.
	LocalVector<Instance *> found_instances;
	LocalVector<InstanceBase *> instance_shadow_cull_result;

	int _cull(const Scenario *p_scenario, const Vector<Plane> &p_planes, uint32_t p_mask);
	void _prepare_scene(const View &p_view, const Vector<Plane> *p_cull_planes = nullptr);
	void _prepare_geometry(const View &p_view, Instance *p_instance);
	void _prepare_light(const View &p_view, Instance *p_instance);
	void _prepare_reflection_probe(const View &p_view, Instance *p_instance);
	void _update_shadows(const View &p_view);
	void _render_scene(const View &p_view);

	// For the passes of one light. Each gets what throws shadows within the planes; the depths count from the plane that the pass looks
	// away from. The results tell whether one of them will look different in the next frame.
	bool _cull_shadow_casters(const Scenario *p_scenario, const Vector<Plane> &p_planes, const Plane &p_near);
	bool _render_shadow_pass(const View &p_view, const InstanceLightData *p_light, const CameraMatrix &p_projection,
			const Transform &p_transform, const Vector<Plane> &p_planes, const Plane &p_near, float p_far, int p_pass);
	int _get_shadow_slices(const View &p_view, const RID &p_light, real_t (&r_distances)[5]);
	bool _update_directional_shadow(const View &p_view, const Instance *p_instance);
	bool _update_omni_shadow(const View &p_view, const Instance *p_instance);
	bool _update_spot_shadow(const View &p_view, const Instance *p_instance);
	bool _light_instance_update_shadow(const View &p_view, const Instance *p_instance);

	void _prepare_both_eyes(const View &p_left, ARVRInterface *p_interface, const Camera *p_camera, real_t p_aspect);
	static void _place_companion_view(View &r_view, const Camera *p_camera, const Transform &p_origin, const Vector3 &p_display_center);

	bool _render_reflection_probe_step(Instance *p_instance, int p_step);
	void _render_reflection_probes();
	static void _setup_gi_probe(InstanceGIProbeData *p_probe);
	static void _place_gi_probe(InstanceGIProbeData *p_probe);
	static void _collect_gi_probe_lights(const InstanceGIProbeData *p_probe);
	void _update_gi_probe(InstanceGIProbeData *p_probe);

	void _instance_queue_update(Instance *p_instance, bool p_update_aabb, bool p_update_materials = false);
	void _update_instance_aabb(Instance *p_instance);
	static void _resize_materials(Instance *p_instance);
	void _update_instance_materials(Instance *p_instance);
	void _update_instance(Instance *p_instance);
	void _update_dirty_instance(Instance *p_instance);
	void _update_draw_counts(Instance *p_instance);
	static void _mark_shadows_dirty(const InstanceGeometryData &p_geometry);
	static void _update_instance_lightmap_captures(Instance *p_instance);

	static bool _is_directional_light(const Instance *p_instance);
	// The types that lights, probes and captures look for while they are visible.
	static uint32_t _get_pairable_mask(VisualServer::InstanceType p_type);
	static void _leave_index(Instance *p_instance);
	void _remove_base(Instance *p_instance);
	void _add_base(Instance *p_instance, const RID &p_base);
	void _place_particles(const Instance &p_instance);
	static void _leave_lightmap(Instance *p_instance);

	static void *_instance_pair(
			void *p_self, uint32_t p_id_a, Instance *p_a, int p_subindex_a, uint32_t p_id_b, Instance *p_b, int p_subindex_b);
	static void _instance_unpair(void *p_self, uint32_t p_id_a, Instance *p_a, int p_subindex_a, uint32_t p_id_b, Instance *p_b,
			int p_subindex_b, void *p_pair_data);

	// The pair has just begun, or is about to end.
	void _pair_changed(const Pair *p_pair);

	template <typename Cull>
	Vector<ObjectID> _find_objects(const RID &p_scenario, Cull p_cull) const;

public:
	VisualServerScene();
	VisualServerScene(const VisualServerScene &) = delete;
	VisualServerScene &operator=(const VisualServerScene &) = delete;
	// Frees what is left, while the renderer still exists.
	virtual ~VisualServerScene();

#define SCENE_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters;
#include "servers/visual/visual_server_calls.inc"

	virtual bool has_camera(const RID &p_camera) const { return camera_owner.owns(p_camera); }
	virtual bool has_scenario(const RID &p_scenario) const { return scenario_owner.owns(p_scenario); }
	virtual RID scenario_get_environment(const RID &p_scenario) const;

	// Once a frame, before the viewports are drawn; queries do it as well.
	void update_dirty_instances();
	// Once a frame, after the viewports.
	void render_probes();

	// Into the current render target; the second one shows what an eye sees, and the last one only what is behind everything.
	virtual void render_camera(const RID &p_camera, const RID &p_scenario, const Size2 &p_viewport_size, const RID &p_shadow_atlas);
	virtual void render_camera(ARVRInterface *p_interface, int p_eye, const RID &p_camera, const RID &p_scenario,
			const Size2 &p_viewport_size, const RID &p_shadow_atlas);
	virtual void render_empty_scene(const RID &p_scenario, const RID &p_shadow_atlas);

	// False, without a report, when the handle names nothing of the above.
	bool free(const RID &p_rid);
};
