/*
 * Lets the physics server bend a mesh. The node swaps its mesh for a private, writable copy of the
 * first surface, gives that to the server and then rests at the world's origin, because the
 * simulated points are in world space. Before each frame is drawn, `_draw_soft_mesh` moves the
 * pinned points to their attachments, has the server write the vertices into a buffer and uploads
 * it. The original mesh and the place relative to the parent are kept aside, for storing and for
 * the next mesh.
 */
#include "scene/3d/physics/soft_body.h"

#include "scene/3d/physics/physics_body.h"
#include "scene/meshes/array_mesh.h"
#include "scene/worlds/world.h"

// The vertex buffer.

void SoftBodyVisualServerHandler::prepare(const Ref<Mesh> &p_mesh, int p_surface) {
	const VisualServer *server = VisualServer::get_singleton();
	const RID mesh = p_mesh->get_rid();
	// Cleared first and set again only after the layout has been read, so a refused mesh doesn't
	// leave the ID of an earlier one behind.
	mesh_rid = RID();
	FAIL_IF(!mesh.is_valid());
	uint32_t offsets[VisualServer::ARRAY_MAX] = {};
	// Returns the bytes from one vertex to the next and fills `offsets` with where each attribute
	// begins within a vertex.
	stride = server->mesh_surface_make_offsets_from_format(server->mesh_surface_get_format(mesh, p_surface),
			server->mesh_surface_get_array_len(mesh, p_surface), server->mesh_surface_get_array_index_len(mesh, p_surface), offsets);
	vertex_buffer = server->mesh_surface_get_array(mesh, p_surface);
	vertex_offset = offsets[VisualServer::ARRAY_VERTEX];
	normal_offset = offsets[VisualServer::ARRAY_NORMAL];
	mesh_rid = mesh;
	surface_index = p_surface;
}

void SoftBodyVisualServerHandler::_write(int p_vertex, uint32_t p_offset, const Vector3 &p_value) {
	// With a stride of 24 and an offset of 12, vertex 10 is written at byte 252. A negative index
	// gives a meaningless place, but the sign is tested before the place is used.
	const uint64_t place = uint64_t(p_vertex) * stride + p_offset;
	// `out` is set only while `_draw_soft_mesh` holds the buffer open. Points beyond its end are
	// dropped, and the whole vector has to fit: at byte 252 a vector of 12 bytes needs a buffer of
	// at least 264.
	if (out && p_vertex >= 0 && place + sizeof(p_value) <= uint64_t(vertex_buffer.size())) {
		memcpy(out + place, &p_value, sizeof(p_value));
	}
}

// Simulated points leave the box of the rest pose; with a stale box the mesh could be culled while
// it is in view.
void SoftBodyVisualServerHandler::write_aabb(const AABB &p_aabb) { VisualServer::get_singleton()->mesh_set_custom_aabb(mesh_rid, p_aabb); }

// The body.

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

// The class registry makes soft bodies without servers, too.
SoftBody::SoftBody() : body_rid(server() ? server()->soft_body_create() : RID()) {
	if (body_rid.is_valid()) {
		// Lets whoever has the server's body find this node again by its ID.
		server()->body_attach_object_instance_id(body_rid, get_instance_id());
	}
}

// The node owns the server's body, and nothing else here frees it.
SoftBody::~SoftBody() {
	if (body_rid.is_valid()) {
		server()->free(body_rid);
	}
}

void SoftBody::_notification(int p_what) {
	// Without a server there is no body, and none of the cases below can do anything.
	if (!body_rid.is_valid()) {
		return;
	}
	switch (p_what) {
		case NOTIFICATION_READY:
			// The path is resolved only when the node is ready, since the nodes it leads to must
			// be in the tree by then.
			if (!parent_collision_ignore.is_empty()) {
				add_collision_exception_with(get_node(parent_collision_ignore));
			}
			break;
		case NOTIFICATION_ENTER_WORLD:
			server()->soft_body_set_space(body_rid, get_space_rid());
			_sync_physics_mesh();
			break;
		// Only the space is given up. The mesh copy stays, so entering a world again doesn't make
		// another.
		case NOTIFICATION_EXIT_WORLD: server()->soft_body_set_space(body_rid, RID()); break;
		case NOTIFICATION_VISIBILITY_CHANGED: _sync_ray_pickable(); break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			// Points that aren't placed yet start from where the node is. Later a change counts as
			// a move only if the node isn't back in place, so that its rest at the origin isn't
			// taken for one.
			if (!are_points_placed || !is_back_in_place()) {
				_place_points();
			}
			break;
	}
}

// The server has the mesh where the node is, and tells the points in the space of the world. So the node goes to the origin: this must not
// count for another place of the body. Without a mesh the node keeps its place for the next.
void SoftBody::_place_points() {
	if (get_mesh().is_null()) {
		return;
	}
	// Must be read before the node is reset below. With the parent at x = 10 and the node at x =
	// 12, `rest_transform` holds x = 2 and the server gets 12, while the node itself goes to 0.
	const Transform place = get_global_transform();
	const Spatial *parent = get_parent_spatial();
	rest_transform = parent ? parent->get_global_transform().affine_inverse() * place : place;
	are_points_placed = true;
	server()->soft_body_set_transform(body_rid, place);
	set_notify_transform(false);
	// A top-level node ignores its parent's transform, so the identity set next puts it at the
	// world's origin. Otherwise the points, already in world space, would be moved a second time.
	set_as_toplevel(true);
	set_transform(Transform());
	set_notify_transform(true);
	// The reset was made with notifications off, so the drawn instance is told directly.
	VisualServer::get_singleton()->instance_set_transform(get_instance(), Transform());
}

void SoftBody::set_mesh(const Ref<Mesh> &p_mesh) {
	// Compared with the mesh in use, which is the soft copy once there is one. Giving the original
	// mesh again therefore starts the body afresh.
	if (get_mesh() == p_mesh) {
		return;
	}
	MeshInstance::set_mesh(p_mesh);
	// Makes `_sync_physics_mesh` build a copy of the new mesh.
	owns_soft_mesh = false;
	if (std::exchange(are_points_placed, false)) {
		// The next one begins where this one did.
		const Spatial *parent = get_parent_spatial();
		set_notify_transform(false);
		// The node is top-level by now, so its transform has to be a global one. It follows where
		// the parent is today: a rest place of x = 2 under a parent now at x = 20 gives 22.
		set_transform(parent ? parent->get_global_transform() * rest_transform : rest_transform);
		set_notify_transform(true);
	}
	// Its stride, offsets and bytes belong to the old mesh. An empty handler is prepared anew at
	// the next draw.
	visual_server_handler = SoftBodyVisualServerHandler();
	// Outside a world the new mesh just waits; `NOTIFICATION_ENTER_WORLD` hands it over. Here the
	// server gets the mesh before it is told where the points go.
	if (body_rid.is_valid() && is_inside_world()) {
		_sync_physics_mesh();
		_place_points();
	}
}

// The copy and the identity transform are only working state. What is stored is the mesh that was
// given and the place relative to the parent, so a loaded body starts again from its rest pose.
Variant SoftBody::get_stored_value(const StringName &p_property, Receiver p_receiver) const {
	if (owns_soft_mesh && p_property == "mesh") {
		return rest_mesh;
	}
	if (are_points_placed && p_property == "transform") {
		return rest_transform;
	}
	return MeshInstance::get_stored_value(p_property, p_receiver);
}

void SoftBody::_sync_physics_mesh() {
	VisualServer *visual_server = VisualServer::get_singleton();
	// Asked beforehand, because connecting twice or disconnecting what isn't connected is an
	// error.
	const bool is_drawn = visual_server->is_connected("frame_pre_draw", this, "_draw_soft_mesh");
	if (get_mesh().is_null()) {
		server()->soft_body_set_mesh(body_rid, Ref<Reference>());
		if (is_drawn) {
			visual_server->disconnect("frame_pre_draw", this, "_draw_soft_mesh");
		}
		return;
	}
	// An owned copy has already been given to the server, so entering another world doesn't
	// restart from the rest mesh.
	if (!owns_soft_mesh) {
		_become_mesh_owner();
		server()->soft_body_set_mesh(body_rid, get_mesh());
	}
	if (!is_drawn) {
		visual_server->connect("frame_pre_draw", this, "_draw_soft_mesh");
	}
}

// Others may use the mesh, and it may be packed: the points need one of their own.
void SoftBody::_become_mesh_owner() {
	owns_soft_mesh = true;
	const Ref<Mesh> mesh = rest_mesh = get_mesh();
	FAIL_IF(!mesh->get_surface_count());
	// Read before the mesh is exchanged and put back afterwards, so that the override survives the
	// change of mesh.
	const Ref<Material> override_material = get_surface_material(0);
	// Positions and normals must be whole vectors, since `_write` copies them byte for byte;
	// packed ones would have another size. The dynamic flag is there because the buffer is
	// rewritten for each frame.
	const uint32_t format = (mesh->surface_get_format(0) & ~uint32_t(Mesh::ARRAY_COMPRESS_VERTEX | Mesh::ARRAY_COMPRESS_NORMAL)) |
			Mesh::ARRAY_FLAG_USE_DYNAMIC_BUFFERS;
	const Ref<ArrayMesh> soft_mesh(memnew(ArrayMesh));
	soft_mesh->add_surface_from_arrays(
			Mesh::PRIMITIVE_TRIANGLES, mesh->surface_get_arrays(0), mesh->surface_get_blend_shape_arrays(0), format);
	soft_mesh->surface_set_material(0, mesh->surface_get_material(0));
	// The base's setter is called on purpose: this class's own would drop the ownership just taken
	// and begin all over.
	MeshInstance::set_mesh(soft_mesh);
	set_surface_material(0, override_material);
}

void SoftBody::_draw_soft_mesh() {
	if (get_mesh().is_null() || get_mesh()->get_surface_count() == 0) {
		return;
	}
	SoftBodyVisualServerHandler &handler = visual_server_handler;
	// The layout is read at the first draw and kept until `set_mesh` replaces the handler.
	if (!handler.is_ready()) {
		handler.prepare(get_mesh(), 0);
		first_draw_done = true;
	}
	// Goes before the points are read, so that this frame already shows the pins at their
	// attachments.
	_move_pinned_points();
	{
		// The write access ends with this block, before the buffer is handed on for the upload,
		// and `out` is cleared so that no pointer into it is left.
		const PoolVector<uint8_t>::Write write = handler.vertex_buffer.write();
		handler.out = write.ptr();
		server()->soft_body_update_visual_server(body_rid, &handler);
		handler.out = nullptr;
	}
	VisualServer::get_singleton()->mesh_surface_update_region(handler.mesh_rid, handler.surface_index, 0, handler.vertex_buffer);
}

// Pinned points.

void SoftBody::_move_pinned_points() {
	if (!first_draw_done) {
		return;
	}
	// Paths are looked up once after a change; in other frames the saved IDs are enough. An ID,
	// unlike a pointer, can be checked when the attachment has been freed.
	const bool is_stale = std::exchange(pin_cache_stale, false);
	for (PinnedPoint &point : pinned_points) {
		if (is_stale && !point.spatial_attachment_path.is_empty()) {
			const Spatial *node = cast_to<Spatial>(get_node(point.spatial_attachment_path));
			point.attachment = node ? node->get_instance_id() : 0;
		}
		const Spatial *attachment = cast_to<Spatial>(ObjectDB::get_instance(point.attachment));
		if (attachment && attachment->is_inside_tree()) {
			// The offset is in the attachment's space: an unrotated attachment at x = 5 with an
			// offset of x = 1 holds its point at x = 6, and turning the attachment swings the
			// point around it.
			server()->soft_body_move_point(body_rid, point.point_index, attachment->get_global_transform().xform(point.offset));
		} else if (is_stale && !attachment) {
			PRINT_ERROR("Spatial node not defined in the pinned point, this is undefined behavior for SoftBody!");
		}
	}
}

// Keeps the path in any case. Only inside the tree, with a body and a node found, is the offset
// measured from where the point is now, so that attaching doesn't make it jump. With the soft body
// at the origin, a point at x = 6 and an attachment at x = 5 give an offset of x = 1. Otherwise
// the offset stays as it is and the ID is found by the next `_move_pinned_points`.
void SoftBody::_attach(PinnedPoint &r_point, const NodePath &p_path) {
	r_point.spatial_attachment_path = p_path;
	const Spatial *node = p_path.is_empty() ? nullptr : cast_to<Spatial>(get_node_or_null(p_path));
	if (node && body_rid.is_valid() && is_inside_tree()) {
		r_point.attachment = node->get_instance_id();
		r_point.offset = (node->get_global_transform().affine_inverse() * get_global_transform())
								 .xform(server()->soft_body_get_point_global_position(body_rid, r_point.point_index));
	}
}

void SoftBody::_set_pinned_point_indices(const Array &p_indices) {
	const auto pin = [&](int p_point, bool p_pin) {
		// An index of -1 stands for no vertex, and the server isn't told of it.
		if (body_rid.is_valid() && p_point != -1) {
			server()->soft_body_pin_point(body_rid, p_point, p_pin);
		}
	};
	// Entries about to be cut off are released first, as their indices are lost with the resize.
	// Going from five entries to three releases numbers 4 and 3.
	for (uint32_t i = pinned_points.size(); i-- > uint32_t(p_indices.size());) {
		pin(pinned_points[i].point_index, false);
	}
	pinned_points.resize(p_indices.size());
	for (int i = 0; i < p_indices.size(); ++i) {
		PinnedPoint &point = pinned_points[i];
		const int index = p_indices[i];
		// An entry with an unchanged index keeps its attachment. Going from [3, 7] to [3, 9]
		// leaves the first alone, releases 7 and pins 9, whose path starts empty because the old
		// one was meant for another vertex.
		if (point.point_index != index) {
			pin(point.point_index, false);
			point.point_index = index;
			pin(index, true);
			point.spatial_attachment_path = NodePath();
		}
	}
}

// Takes names such as "attachments/2/offset", which gives the third pinned point and the field
// "offset". Another form of name or an index out of range gives null, and callers then treat the
// property as unknown.
const SoftBody::PinnedPoint *SoftBody::_find_pinned_point(const String &p_name, String &r_field) const {
	if (p_name.get_slice("/", 0) != "attachments" || p_name.get_slice_count("/") < 3) {
		return nullptr;
	}
	const int index = p_name.get_slice("/", 1).to_int();
	r_field = p_name.get_slice("/", 2);
	return index >= 0 && index < int(pinned_points.size()) ? &pinned_points[index] : nullptr;
}

bool SoftBody::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "pinned_points") {
		_set_pinned_point_indices(p_value);
		return true;
	}
	String field;
	// The search is const so that `_get` can share it; here the object itself may be changed, so
	// the cast is allowed.
	PinnedPoint *point = const_cast<PinnedPoint *>(_find_pinned_point(p_name, field));
	if (point && field == "spatial_attachment_path") {
		if (body_rid.is_valid()) {
			server()->soft_body_pin_point(body_rid, point->point_index, true);
		}
		_attach(*point, p_value);
		// The next `_move_pinned_points` resolves the path, including one that couldn't be found
		// yet while the scene was loading.
		pin_cache_stale = true;
		return true;
	}
	if (point && field == "offset") {
		point->offset = p_value;
		return true;
	}
	return false;
}

bool SoftBody::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "pinned_points") {
		Array indices;
		for (const PinnedPoint &point : pinned_points) {
			indices.push_back(point.point_index);
		}
		r_value = indices;
		return true;
	}
	String field;
	const PinnedPoint *point = _find_pinned_point(p_name, field);
	if (!point) {
		return false;
	}
	// Can be read but not set under this name: vertices are chosen through "pinned_points" alone.
	if (field == "point_index") {
		r_value = point->point_index;
	} else if (field == "spatial_attachment_path") {
		r_value = point->spatial_attachment_path;
	} else if (field == "offset") {
		r_value = point->offset;
	} else {
		return false;
	}
	return true;
}

void SoftBody::_get_property_list(List<PropertyInfo> *p_list) const {
	// Has to come first. Values are restored in this order, and the attachments are found only
	// after this one has given the list its size. The path likewise precedes the offset, so a
	// stored offset replaces one that `_attach` has measured.
	p_list->push_back(PropertyInfo(Variant::POOL_INT_ARRAY, "pinned_points"));
	for (uint32_t i = 0; i < pinned_points.size(); ++i) {
		const String prefix = "attachments/" + itos(i) + "/";
		p_list->push_back(PropertyInfo(Variant::INT, prefix + "point_index"));
		p_list->push_back(PropertyInfo(Variant::NODE_PATH, prefix + "spatial_attachment_path"));
		p_list->push_back(PropertyInfo(Variant::VECTOR3, prefix + "offset"));
	}
}

// What it collides with.

Array SoftBody::get_collision_exceptions() {
	List<RID> exceptions;
	if (body_rid.is_valid()) {
		server()->soft_body_get_collision_exceptions(body_rid, &exceptions);
	}
	Array bodies;
	for (const RID &body : exceptions) {
		// An exception that leads to no `PhysicsBody`, such as an area, is kept as a null entry,
		// so the array is as long as the server's list.
		bodies.push_back(cast_to<PhysicsBody>(ObjectDB::get_instance(server()->body_get_object_instance_id(body))));
	}
	return bodies;
}

void SoftBody::add_collision_exception_with(Node *p_node) {
	FAIL_NULL(p_node);
	// Any collision object will do, areas included. The exception is kept by the server; the node
	// has no list of its own.
	const CollisionObject *collision_object = cast_to<CollisionObject>(p_node);
	FAIL_IF(!collision_object, "Collision exception only works between two CollisionObject.");
	_send(&PhysicsServer::soft_body_add_collision_exception, collision_object->get_rid());
}

void SoftBody::remove_collision_exception_with(Node *p_node) {
	FAIL_NULL(p_node);
	const CollisionObject *collision_object = cast_to<CollisionObject>(p_node);
	FAIL_IF(!collision_object, "Collision exception only works between two CollisionObject.");
	_send(&PhysicsServer::soft_body_remove_collision_exception, collision_object->get_rid());
}

void SoftBody::set_ray_pickable(bool p_ray_pickable) {
	ray_pickable = p_ray_pickable;
	_sync_ray_pickable();
}

void SoftBody::_sync_ray_pickable() {
	// Visibility in the tree has no meaning outside it, so until then the wish is only remembered.
	// A hidden body is unpickable in the server while `ray_pickable` keeps its value, and showing
	// the node restores it.
	if (is_inside_tree()) {
		_send(&PhysicsServer::soft_body_set_ray_pickable, ray_pickable && is_visible_in_tree());
	}
}

String SoftBody::get_configuration_warning() const {
	String warning = MeshInstance::get_configuration_warning();
	const Basis basis = get_transform().basis;
	bool is_scaled = false;
	for (int axis = 0; axis < 3; ++axis) {
		is_scaled |= Math::abs(basis.get_axis(axis).length() - 1) > 0.05;
	}
	for (const bool has_fault : { get_mesh().is_null(), is_scaled }) {
		if (has_fault && !warning.empty()) {
			warning += "\n\n";
		}
	}
	return warning;
}

void SoftBody::_bind_methods() {
	constexpr InheritedMethodBinder<SoftBody> bind;
	// For paths that editors choose in a way of their own.
	constexpr PropertyHint PATH_HINT = PropertyHint(30);
	// Connected to "frame_pre_draw" by this name, so it must stay bound under it.
	bind({ "_draw_soft_mesh" }, &SoftBody::_draw_soft_mesh);
	bind({ "set_collision_mask", "collision_mask" }, &SoftBody::set_collision_mask);
	bind({ "get_collision_mask" }, &SoftBody::get_collision_mask);
	bind({ "set_collision_layer", "collision_layer" }, &SoftBody::set_collision_layer);
	bind({ "get_collision_layer" }, &SoftBody::get_collision_layer);
	bind({ "set_collision_mask_bit", "bit", "value" }, &SoftBody::set_collision_mask_bit);
	bind({ "get_collision_mask_bit", "bit" }, &SoftBody::get_collision_mask_bit);
	bind({ "set_collision_layer_bit", "bit", "value" }, &SoftBody::set_collision_layer_bit);
	bind({ "get_collision_layer_bit", "bit" }, &SoftBody::get_collision_layer_bit);
	bind({ "set_parent_collision_ignore", "parent_collision_ignore" }, &SoftBody::set_parent_collision_ignore);
	bind({ "get_parent_collision_ignore" }, &SoftBody::get_parent_collision_ignore);
	bind({ "get_collision_exceptions" }, &SoftBody::get_collision_exceptions);
	bind({ "add_collision_exception_with", "body" }, &SoftBody::add_collision_exception_with);
	bind({ "remove_collision_exception_with", "body" }, &SoftBody::remove_collision_exception_with);
	bind({ "set_simulation_precision", "simulation_precision" }, &SoftBody::set_simulation_precision);
	bind({ "get_simulation_precision" }, &SoftBody::get_simulation_precision);
	bind({ "set_total_mass", "mass" }, &SoftBody::set_total_mass);
	bind({ "get_total_mass" }, &SoftBody::get_total_mass);
	bind({ "set_linear_stiffness", "linear_stiffness" }, &SoftBody::set_linear_stiffness);
	bind({ "get_linear_stiffness" }, &SoftBody::get_linear_stiffness);
	// The unusual spelling is part of the property's name, which scenes and scripts use; changing
	// it would break them.
	bind({ "set_areaAngular_stiffness", "areaAngular_stiffness" }, &SoftBody::set_areaAngular_stiffness);
	bind({ "get_areaAngular_stiffness" }, &SoftBody::get_areaAngular_stiffness);
	bind({ "set_volume_stiffness", "volume_stiffness" }, &SoftBody::set_volume_stiffness);
	bind({ "get_volume_stiffness" }, &SoftBody::get_volume_stiffness);
	bind({ "set_pressure_coefficient", "pressure_coefficient" }, &SoftBody::set_pressure_coefficient);
	bind({ "get_pressure_coefficient" }, &SoftBody::get_pressure_coefficient);
	bind({ "set_pose_matching_coefficient", "pose_matching_coefficient" }, &SoftBody::set_pose_matching_coefficient);
	bind({ "get_pose_matching_coefficient" }, &SoftBody::get_pose_matching_coefficient);
	bind({ "set_damping_coefficient", "damping_coefficient" }, &SoftBody::set_damping_coefficient);
	bind({ "get_damping_coefficient" }, &SoftBody::get_damping_coefficient);
	bind({ "set_drag_coefficient", "drag_coefficient" }, &SoftBody::set_drag_coefficient);
	bind({ "get_drag_coefficient" }, &SoftBody::get_drag_coefficient);
	bind({ "set_ray_pickable", "ray_pickable" }, &SoftBody::set_ray_pickable);
	bind({ "is_ray_pickable" }, &SoftBody::is_ray_pickable);

	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "parent_collision_ignore", PATH_HINT, "Parent collision object"),
			"set_parent_collision_ignore", "get_parent_collision_ignore");
	// Such ranges shape the editor's field; they don't limit what a script passes to the setter.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "simulation_precision", PROPERTY_HINT_RANGE, "1,100,1"), "set_simulation_precision",
			"get_simulation_precision");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "total_mass", PROPERTY_HINT_RANGE, "0.01,10000,1"), "set_total_mass", "get_total_mass");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_stiffness", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_linear_stiffness",
			"get_linear_stiffness");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "areaAngular_stiffness", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_areaAngular_stiffness",
			"get_areaAngular_stiffness");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "volume_stiffness", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_volume_stiffness",
			"get_volume_stiffness");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pressure_coefficient"), "set_pressure_coefficient", "get_pressure_coefficient");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "damping_coefficient", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_damping_coefficient",
			"get_damping_coefficient");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "drag_coefficient", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_drag_coefficient",
			"get_drag_coefficient");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pose_matching_coefficient", PROPERTY_HINT_RANGE, "0,1,0.01"),
			"set_pose_matching_coefficient", "get_pose_matching_coefficient");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "ray_pickable"), "set_ray_pickable", "is_ray_pickable");
}
