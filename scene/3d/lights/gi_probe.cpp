/*
 * Turns the meshes inside a probe's box into voxel data for global illumination. `bake` collects
 * the meshes, hands them one by one to a `VoxelLightBaker`, and then either fills a `GIProbeData`
 * with the result and the probe's settings, or adds a view of the voxels for debugging. Between
 * bakes, the setters from energy to compress write both the probe's field and the data it has,
 * while a new subdivision waits for the next bake.
 */
#include "scene/3d/lights/gi_probe.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/drawing/multimesh_instance.h"
#include "scene/3d/lights/nodes_to_bake.h"
#include "scene/3d/lights/voxel_light_baker.h"

void (*GIProbe::progress_begin_hook)(int p_step_count) = nullptr;
void (*GIProbe::progress_step_hook)(int p_step, const String &p_text) = nullptr;
void (*GIProbe::progress_end_hook)() = nullptr;

void GIProbe::set_probe_data(const Ref<GIProbeData> &p_data) {
	// The instance gets its new base before the line below lets go of the old data, whose RID it
	// would otherwise still use. An empty `Ref` takes the base away. The probe's settings are not
	// written to the new data here.
	VisualServer::get_singleton()->instance_set_base(get_instance(), p_data.is_valid() ? p_data->get_rid() : RID());
	probe_data = p_data;
}

void GIProbe::set_subdiv(Subdiv p_subdiv) {
	FAIL_INDEX(p_subdiv, SUBDIV_MAX);
	subdiv = p_subdiv;
}

void GIProbe::set_energy(float p_energy) {
	energy = p_energy;
	// Without data the field alone remembers the value, and `bake` passes it on later. Data that
	// several probes share changes for all of them.
	if (probe_data.is_valid()) {
		probe_data->set_energy(energy);
	}
}

void GIProbe::set_bias(float p_bias) {
	bias = p_bias;
	if (probe_data.is_valid()) {
		probe_data->set_bias(bias);
	}
}

void GIProbe::set_normal_bias(float p_bias) {
	normal_bias = p_bias;
	if (probe_data.is_valid()) {
		probe_data->set_normal_bias(normal_bias);
	}
}

void GIProbe::set_propagation(float p_propagation) {
	propagation = p_propagation;
	if (probe_data.is_valid()) {
		probe_data->set_propagation(propagation);
	}
}

void GIProbe::set_interior(bool p_enable) {
	interior = p_enable;
	if (probe_data.is_valid()) {
		probe_data->set_interior(interior);
	}
}

void GIProbe::set_compress(bool p_enable) {
	compress = p_enable;
	if (probe_data.is_valid()) {
		probe_data->set_compress(compress);
	}
}

String GIProbe::get_configuration_warning() const {
	const String warning = VisualInstance::get_configuration_warning();
	const bool is_gles2 = OS::get_singleton()->get_current_video_driver() == OS::VIDEO_DRIVER_GLES2;
	return is_gles2 && !warning.empty() ? warning + "\n\n" : warning;
}

void GIProbe::_gather_plot_meshes(const Node *p_node, List<PlotMesh> &r_meshes) const {
	const AABB box = get_aabb();
	const Transform to_probe = get_global_transform().affine_inverse();
	Vector<ObjectID> nodes;
	list_nodes_to_bake(p_node, false, nodes);
	for (const ObjectID id : nodes) {
		Spatial *node = Object::cast_to<Spatial>(ObjectDB::get_instance(id));
		if (!node || !node->is_visible_in_tree()) {
			continue;
		}
		const Transform xform = to_probe * node->get_global_transform();
		const MeshInstance *instance = Object::cast_to<MeshInstance>(node);
		if (instance && instance->get_flag(GeometryInstance::FLAG_USE_BAKED_LIGHT) && instance->get_mesh().is_valid() &&
				box.intersects(xform.xform(instance->get_mesh()->get_aabb()))) {
			PlotMesh plot{ instance->get_material_override(), {}, instance->get_mesh(), xform };
			for (int i = 0; i < plot.mesh->get_surface_count(); ++i) {
				plot.materials.push_back(instance->get_surface_material(i));
			}
			r_meshes.push_back(plot);
		}
		// Every visible `Spatial` is asked, a `MeshInstance` too. The pairs are a transform and
		// then a mesh, and a last value without a partner is left out. From here on `node` isn't
		// touched, because the script may have freed it.
		const Array meshes = node->call("get_meshes");
		for (int i = 0; i + 1 < meshes.size(); i += 2) {
			const Ref<Mesh> mesh = meshes[i + 1];
			const Transform mesh_xform = xform * Transform(meshes[i]);
			if (mesh.is_valid() && box.intersects(mesh_xform.xform(mesh->get_aabb()))) {
				// Nothing from the node replaces the materials of these meshes: the override is
				// null and the list empty.
				r_meshes.push_back({ Ref<Material>(), {}, mesh, mesh_xform });
			}
		}
	}
}

void GIProbe::bake(Node *p_from_node, bool p_create_visual_debug) {
	p_from_node = p_from_node ? p_from_node : get_parent();
	FAIL_NULL(p_from_node);
	// The scripts that are asked for meshes, and the hooks, may do anything.
	const ObjectGuard guard(this);
	// Read once, before any script runs, so that the baker and the bounds of the data get the same
	// box.
	const AABB box = get_aabb();
	VoxelLightBaker baker;
	// Each level halves the cells of the one before, starting with one cell: 7 levels end at 2^6 =
	// 64 cells along an axis, 10 at 512. The order follows the `Subdiv` values.
	static constexpr int LEVEL_COUNTS[SUBDIV_MAX] = { 7, 8, 9, 10 };
	baker.start_bake(LEVEL_COUNTS[subdiv], box);

	List<PlotMesh> meshes;
	_gather_plot_meshes(p_from_node, meshes);
	if (progress_begin_hook) {
		// One step more than there are meshes, for the finish: three meshes are steps 0 to 2, and
		// step 3 finishes.
		progress_begin_hook(meshes.size() + 1);
	}
	int step = 0;
	for (const PlotMesh &plot : meshes) {
		if (progress_step_hook) {
			progress_step_hook(step, String(tr("Plotting Meshes")) + " " + itos(step) + "/" + itos(meshes.size()));
		}
		baker.add_mesh(plot.xform, plot.mesh, plot.materials, plot.override_material);
		++step;
	}
	if (progress_step_hook) {
		progress_step_hook(step, tr("Finishing Plot"));
	}
	baker.finish_bake();

	// False once a script or hook has freed this probe; the result is then dropped.
	if (guard && p_create_visual_debug) {
		MultiMeshInstance *view = memnew(MultiMeshInstance);
		view->set_multimesh(baker.create_debug_multimesh(VoxelLightBaker::DEBUG_ALBEDO));
		add_child(view);
		// Only after `add_child`, as an owner has to be above the node in the tree. With an owner,
		// the view is saved with the scene.
		view->set_owner(get_owner());
	} else if (guard) {
		// Data that is there already is filled again rather than replaced, so whoever else holds
		// it sees the new bake.
		const Ref<GIProbeData> data = probe_data.is_valid() ? probe_data : Ref<GIProbeData>(memnew(GIProbeData));
		data->set_bounds(box);
		data->set_cell_size(baker.get_cell_size());
		data->set_dynamic_data(baker.create_gi_data());
		data->set_dynamic_range(dynamic_range);
		data->set_energy(energy);
		data->set_bias(bias);
		data->set_normal_bias(normal_bias);
		data->set_propagation(propagation);
		data->set_interior(interior);
		data->set_compress(compress);
		data->set_to_cell_xform(baker.get_to_cell_xform());
		set_probe_data(data);
	}
	// Outside the branches, and static, so the progress ends even when the probe is gone.
	if (progress_end_hook) {
		progress_end_hook();
	}
}

void GIProbe::_bind_methods() {
	ClassDB::bind_method({ "set_probe_data", "data" }, &GIProbe::set_probe_data);
	ClassDB::bind_method({ "get_probe_data" }, &GIProbe::get_probe_data);
	ClassDB::bind_method({ "set_subdiv", "subdiv" }, &GIProbe::set_subdiv);
	ClassDB::bind_method({ "get_subdiv" }, &GIProbe::get_subdiv);
	ClassDB::bind_method({ "set_extents", "extents" }, &GIProbe::set_extents);
	ClassDB::bind_method({ "get_extents" }, &GIProbe::get_extents);
	ClassDB::bind_method({ "set_dynamic_range", "max" }, &GIProbe::set_dynamic_range);
	ClassDB::bind_method({ "get_dynamic_range" }, &GIProbe::get_dynamic_range);
	ClassDB::bind_method({ "set_energy", "max" }, &GIProbe::set_energy);
	ClassDB::bind_method({ "get_energy" }, &GIProbe::get_energy);
	ClassDB::bind_method({ "set_bias", "max" }, &GIProbe::set_bias);
	ClassDB::bind_method({ "get_bias" }, &GIProbe::get_bias);
	ClassDB::bind_method({ "set_normal_bias", "max" }, &GIProbe::set_normal_bias);
	ClassDB::bind_method({ "get_normal_bias" }, &GIProbe::get_normal_bias);
	ClassDB::bind_method({ "set_propagation", "max" }, &GIProbe::set_propagation);
	ClassDB::bind_method({ "get_propagation" }, &GIProbe::get_propagation);
	ClassDB::bind_method({ "set_interior", "enable" }, &GIProbe::set_interior);
	ClassDB::bind_method({ "is_interior" }, &GIProbe::is_interior);
	ClassDB::bind_method({ "set_compress", "enable" }, &GIProbe::set_compress);
	ClassDB::bind_method({ "is_compressed" }, &GIProbe::is_compressed);
	ClassDB::bind_method({ "bake", "from_node", "create_visual_debug" }, &GIProbe::bake, Variant(), false);
	ClassDB::bind_method({ "debug_bake" }, &GIProbe::debug_bake);
	ClassDB::set_method_flags(get_class_static(), "debug_bake", METHOD_FLAGS_DEFAULT | METHOD_FLAG_EDITOR);

	// The names follow the order of the enum, as the position in the hint is the value: `128` is
	// 1.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdiv", PROPERTY_HINT_ENUM, "64,128,256,512"), "set_subdiv", "get_subdiv");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "extents"), "set_extents", "get_extents");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "dynamic_range", PROPERTY_HINT_RANGE, "1,16,1"), "set_dynamic_range", "get_dynamic_range");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "energy", PROPERTY_HINT_RANGE, "0,16,0.01,or_greater"), "set_energy", "get_energy");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "propagation", PROPERTY_HINT_RANGE, "0,2,0.01"), "set_propagation", "get_propagation");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bias", PROPERTY_HINT_RANGE, "0,4,0.001"), "set_bias", "get_bias");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "normal_bias", PROPERTY_HINT_RANGE, "0,4,0.001"), "set_normal_bias", "get_normal_bias");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "interior"), "set_interior", "is_interior");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "compress"), "set_compress", "is_compressed");
	// A copy of the probe must not share the data, because a bake writes into it in place.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "data", PROPERTY_HINT_RESOURCE_TYPE, "GIProbeData",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE),
			"set_probe_data", "get_probe_data");

	BIND_ENUM_CONSTANT(SUBDIV_64);
	BIND_ENUM_CONSTANT(SUBDIV_128);
	BIND_ENUM_CONSTANT(SUBDIV_256);
	BIND_ENUM_CONSTANT(SUBDIV_512);
	BIND_ENUM_CONSTANT(SUBDIV_MAX);
}
