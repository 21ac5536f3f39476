/*
 * Draws a mesh and, when a skeleton is found, has it bent by the server or by `SoftwareSkinning`.
 * Changes of mesh, skin or skeleton path end in `_initialize_skinning`, which chooses what the
 * instance draws: the mesh itself or the one that software skinning provides. In the second case
 * the skeleton's signal leads to `_update_skinning`, but only while this node is visible. Blend
 * shape weights and surface materials are also offered as properties whose names depend on the
 * mesh.
 */
#include "scene/3d/drawing/mesh_instance.h"

#include "core/object/class_db.h"
#include "scene/3d/drawing/outline_material.h"
#include "scene/3d/drawing/software_skinning.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/tree/scene_string_names.h"

MeshInstance::MeshInstance() = default;
// Defined here, where `SoftwareSkinning` is a complete type, because the smart pointer has to
// delete it.
MeshInstance::~MeshInstance() = default;

void MeshInstance::set_mesh(const Ref<Mesh> &p_mesh) {
	if (mesh == p_mesh) {
		return;
	}
	const SceneStringNames *names = SceneStringNames::get_singleton();
	if (mesh.is_valid()) {
		// Otherwise changes of the old mesh would still call `_mesh_changed`.
		mesh->disconnect(names->changed, this, names->_mesh_changed);
	}
	mesh = p_mesh;
	// It was built from the old mesh. Without this, the call with false below would keep it.
	software_skinning.reset();
	blend_shape_tracks.clear();
	if (mesh.is_null()) {
		// Software skinning is gone by now, so this only disconnects from the skeleton.
		_follow_skeleton();
		set_base(RID());
		return;
	}
	for (int i = 0; i < mesh->get_blend_shape_count(); ++i) {
		// The key is the property name, such as "blend_shapes/smile". Two shapes of the same name
		// share a track, and the later index wins.
		blend_shape_tracks["blend_shapes/" + String(mesh->get_blend_shape_name(i))].idx = i;
	}
	// Whoever asks first has the vertices made and tells all who listen: nodes that other threads put together must not be among them.
	const int surface_count = mesh->get_surface_count();
	mesh->connect(names->changed, this, names->_mesh_changed);
	// Materials set here stay with their index: going from three surfaces to two drops the third
	// and keeps the others for the new mesh.
	materials.resize(surface_count);
	_initialize_skinning(false);
}

void MeshInstance::_mesh_changed() {
	FAIL_IF(mesh.is_null());
	materials.resize(mesh->get_surface_count());
	// The software version comes from the old data and must be made anew. Otherwise the server
	// draws the mesh itself and nothing has to be rebuilt.
	if (software_skinning) {
		_initialize_skinning(true);
	}
}

// Brings the instance in line with the mesh, skin and materials. With `p_rebuilds` an existing
// software version is replaced; without it, one is made only if there is none.
void MeshInstance::_initialize_skinning(bool p_rebuilds) {
	if (mesh.is_null()) {
		return;
	}
	VisualServer *server = VisualServer::get_singleton();
	const bool is_by_software = skin_ref.is_valid() && SoftwareSkinning::is_enabled();
	// Under software skinning the server gets an empty skeleton, or it would bend vertices that
	// are already bent.
	server->instance_attach_skeleton(get_instance(), skin_ref.is_valid() && !is_by_software ? skin_ref->get_skeleton() : RID());
	if (!is_by_software) {
		software_skinning.reset();
	} else if (p_rebuilds || !software_skinning) {
		Vector<Ref<Material>> drawn_materials;
		for (int i = 0; i < materials.size(); ++i) {
			drawn_materials.push_back(get_active_material(i));
		}
		software_skinning = std::make_unique<SoftwareSkinning>(mesh, drawn_materials, transform_normals);
		// Once the bones have been applied, a new version takes their pose at once instead of
		// waiting for the next signal.
		if (are_bones_ready) {
			_update_skinning();
		}
	}
	_follow_skeleton();
	const RID drawn = software_skinning ? software_skinning->get_mesh()->get_rid() : mesh->get_rid();
	if (get_base() == drawn) {
		return;
	}
	set_base(drawn);
	// After a change of base the materials set on this instance are sent again. Empty slots are
	// skipped.
	for (int i = 0; i < materials.size(); ++i) {
		if (materials[i].is_valid()) {
			server->instance_set_surface_material(get_instance(), i, materials[i]->get_rid());
		}
	}
}

// While there is something to bend that can be seen.
void MeshInstance::_follow_skeleton() {
	Skeleton *skeleton = software_skinning && skin_ref.is_valid() && is_visible_in_tree() ? skin_ref->get_skeleton_node() : nullptr;
	const ObjectID id = skeleton ? skeleton->get_instance_id() : 0;
	// Already connected to the right one, or to none; connecting again would be an error.
	if (followed_skeleton == id) {
		return;
	}
	// An id is kept rather than a pointer, since the skeleton may be freed in the meantime. The
	// lookup then gives null and there is nothing to disconnect.
	if (Object *last = ObjectDB::get_instance(std::exchange(followed_skeleton, id))) {
		last->disconnect("skeleton_updated", this, "_update_skinning");
	}
	if (skeleton) {
		skeleton->connect("skeleton_updated", this, "_update_skinning");
	}
}

void MeshInstance::_update_skinning() {
	FAIL_IF(!software_skinning);
	FAIL_IF(skin_ref.is_null());
	software_skinning->update(skin_ref->get_skeleton());
	// From now on a rebuild or a return to sight may update directly, without the signal.
	are_bones_ready = true;
}

void MeshInstance::set_software_skinning_transform_normals(bool p_enabled) {
	// The exchange stores the new value and returns the old one, so only a real change rebuilds.
	// Without software skinning the value waits for the next build.
	if (std::exchange(transform_normals, p_enabled) != p_enabled && software_skinning) {
		_initialize_skinning(true);
	}
}

// Turns the path into a registered skin. An empty path, or a node that isn't a `Skeleton`, leaves
// the reference null, and the mesh is drawn unbent.
void MeshInstance::_resolve_skeleton_path() {
	Ref<SkinReference> reference;
	Skeleton *skeleton = skeleton_path.is_empty() ? nullptr : cast_to<Skeleton>(get_node(skeleton_path));
	if (skeleton) {
		reference = skeleton->register_skin(skin_internal);
		// The skin of the registration is kept for the next time, while `skin` stays what
		// `set_skin` was given.
		skin_internal = reference->get_skin();
	}
	skin_ref = reference;
	// The new reference has had no update yet, so the first signal must come before its bones are
	// used.
	are_bones_ready = false;
	_initialize_skinning(false);
}

void MeshInstance::_notification(int p_what) {
	switch (p_what) {
		// Leaving the world has taken the skeleton from the instance.
		case NOTIFICATION_ENTER_WORLD: _resolve_skeleton_path(); break;
		case NOTIFICATION_VISIBILITY_CHANGED:
			// Hiding sets `followed_skeleton` to 0, so the update below runs only for a node that
			// can be seen.
			_follow_skeleton();
			if (followed_skeleton && are_bones_ready) {
				// The bones may have moved in the meantime.
				_update_skinning();
			}
			break;
	}
}

void MeshInstance::set_skin(const Ref<Skin> &p_skin) {
	// Replaces a skin left over from an earlier registration, which would otherwise be registered
	// again.
	skin_internal = p_skin;
	skin = p_skin;
	// Outside the tree the path leads nowhere; entering the world resolves it later.
	if (is_inside_tree()) {
		_resolve_skeleton_path();
	}
}

void MeshInstance::set_skeleton_path(const NodePath &p_path) {
	skeleton_path = p_path;
	if (is_inside_tree()) {
		_resolve_skeleton_path();
	}
}

void MeshInstance::set_surface_material(int p_surface, const Ref<Material> &p_material) {
	FAIL_INDEX(p_surface, materials.size());
	materials.write[p_surface] = p_material;
	VisualServer::get_singleton()->instance_set_surface_material(
			get_instance(), p_surface, p_material.is_valid() ? p_material->get_rid() : RID());
	// Software skinning was given the materials when it was built, so it has to be built again.
	if (software_skinning) {
		_initialize_skinning(true);
	}
}

void MeshInstance::set_material_override(const Ref<Material> &p_material) {
	// Comparing first spares a costly rebuild when the same material is set again.
	if (get_material_override() != p_material) {
		GeometryInstance::set_material_override(p_material);
		if (software_skinning) {
			_initialize_skinning(true);
		}
	}
}

Ref<Material> MeshInstance::get_surface_material(int p_surface) const {
	FAIL_INDEX_V(p_surface, materials.size(), Ref<Material>());
	return materials[p_surface];
}

// The override comes first, then the material set here, then the mesh's own. With no override and
// slot 1 empty, surface 1 gets what the mesh has for it.
Ref<Material> MeshInstance::get_active_material(int p_surface) const {
	if (get_material_override().is_valid()) {
		return get_material_override();
	}
	const Ref<Material> material = get_surface_material(p_surface);
	return material.is_valid() || mesh.is_null() ? material : mesh->surface_get_material(p_surface);
}

void MeshInstance::set_outline_enabled(bool p_enabled) {
	if (outline_disabled) {
		return;
	}
	// Made at the first use and then kept, so switching the outline off and on again reuses it.
	if (p_enabled && additional_material.is_null()) {
		additional_material = make_outline_material(additional_material_color);
		VisualServer::get_singleton()->hvk_instance_set_additional_material(get_instance(), additional_material->get_rid());
	}
	VisualServer::get_singleton()->hvk_instance_set_outline(get_instance(), p_enabled);
}

void MeshInstance::set_additional_material_color(const Color &p_color) {
	// Stored even without a material, so that one made later starts with this colour.
	additional_material_color = p_color;
	if (additional_material.is_valid()) {
		additional_material->set_albedo(p_color);
	}
}

PoolVector<Face3> MeshInstance::get_faces(uint32_t p_usage_flags) const {
	return mesh.is_valid() && (p_usage_flags & (FACES_SOLID | FACES_ENCLOSING)) ? mesh->get_faces() : PoolVector<Face3>();
}

// "material/2" gives 2 if there are at least three slots. Another prefix or an index out of range
// gives -1, which `_set` and `_get` take as not theirs.
int MeshInstance::_get_material_index(const StringName &p_name) const {
	const String name = p_name;
	const int index = name.begins_with("material/") ? name.get_slicec('/', 1).to_int() : -1;
	return index >= 0 && index < materials.size() ? index : -1;
}

bool MeshInstance::_set(const StringName &p_name, const Variant &p_value) {
	if (!get_instance().is_valid()) {
		return false;
	}
	if (Map<StringName, BlendShapeTrack>::Element *track = blend_shape_tracks.find(p_name)) {
		// Kept here as well, because `_get` reads the weight from the track and not from the
		// server.
		track->value().value = p_value;
		VisualServer::get_singleton()->instance_set_blend_shape_weight(get_instance(), track->value().idx, track->value().value);
		return true;
	}
	const int index = _get_material_index(p_name);
	if (index >= 0) {
		set_surface_material(index, p_value);
	}
	return index >= 0;
}

bool MeshInstance::_get(const StringName &p_name, Variant &r_value) const {
	if (const Map<StringName, BlendShapeTrack>::Element *track = blend_shape_tracks.find(p_name)) {
		r_value = track->value().value;
		return true;
	}
	const int index = _get_material_index(p_name);
	if (index >= 0) {
		r_value = materials[index];
	}
	return index >= 0;
}

void MeshInstance::_get_property_list(List<PropertyInfo> *p_list) const {
	List<String> names;
	for (const auto &[name, track] : blend_shape_tracks) {
		names.push_back(name);
	}
	// Sorted as text, so the order shown doesn't depend on that of the map.
	names.sort();
	for (const String &name : names) {
		p_list->push_back(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_RANGE, "-1,1,0.00001"));
	}
	// Counts the surfaces of the mesh, not the slots: without a mesh none are listed, though old
	// slots may remain.
	for (int i = 0; mesh.is_valid() && i < mesh->get_surface_count(); ++i) {
		p_list->push_back(
				PropertyInfo(Variant::OBJECT, "material/" + itos(i), PROPERTY_HINT_RESOURCE_TYPE, "ShaderMaterial,SpatialMaterial"));
	}
}

void MeshInstance::_bind_methods() {
	ClassDB::bind_method({ "set_mesh", "mesh" }, &MeshInstance::set_mesh);
	ClassDB::bind_method({ "get_mesh" }, &MeshInstance::get_mesh);
	ClassDB::bind_method({ "set_skeleton_path", "skeleton_path" }, &MeshInstance::set_skeleton_path);
	ClassDB::bind_method({ "get_skeleton_path" }, &MeshInstance::get_skeleton_path);
	ClassDB::bind_method({ "set_skin", "skin" }, &MeshInstance::set_skin);
	ClassDB::bind_method({ "get_skin" }, &MeshInstance::get_skin);
	ClassDB::bind_method({ "get_surface_material_count" }, &MeshInstance::get_surface_material_count);
	ClassDB::bind_method({ "set_surface_material", "surface", "material" }, &MeshInstance::set_surface_material);
	ClassDB::bind_method({ "get_surface_material", "surface" }, &MeshInstance::get_surface_material);
	ClassDB::bind_method({ "get_active_material", "surface" }, &MeshInstance::get_active_material);
	ClassDB::bind_method({ "set_software_skinning_transform_normals", "enabled" }, &MeshInstance::set_software_skinning_transform_normals);
	ClassDB::bind_method(
			{ "is_software_skinning_transform_normals_enabled" }, &MeshInstance::is_software_skinning_transform_normals_enabled);
	ClassDB::bind_method({ "create_trimesh_collision" }, &MeshInstance::create_trimesh_collision);
	ClassDB::bind_method({ "create_convex_collision" }, &MeshInstance::create_convex_collision);
	// This and `_update_skinning` are connected to signals by name, so they have to be bound
	// although scripts have no need of them.
	ClassDB::bind_method({ "_mesh_changed" }, &MeshInstance::_mesh_changed);
	ClassDB::bind_method({ "_update_skinning" }, &MeshInstance::_update_skinning);
	ClassDB::bind_method({ "create_debug_tangents" }, &MeshInstance::create_debug_tangents);
	ClassDB::set_method_flags(get_class_static(), "create_debug_tangents", METHOD_FLAGS_DEFAULT | METHOD_FLAG_EDITOR);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh"), "set_mesh", "get_mesh");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "skin", PROPERTY_HINT_RESOURCE_TYPE, "Skin"), "set_skin", "get_skin");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "skeleton", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Skeleton"), "set_skeleton_path",
			"get_skeleton_path");
}
