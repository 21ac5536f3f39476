/*
 * Builds and frees what an octant has in the visual server, the physics server and the navigation,
 * and keeps it in step with the world, transform and visibility of the map. Changes put octants in
 * `dirty_octants`; the queued callback empties that list and either removes an octant or rebuilds
 * its content from `cell_map` and the library. Bodies and debug meshes live as long as their
 * octant, multimeshes and navmeshes only until the next rebuild. `navigation_node` must be set
 * before octants enter the world and be cleared only after they have left it.
 */
#include "modules/gridmap/grid_map.h"
#include "scene/3d/navigation.h"
#include "scene/materials/material.h"
#include "scene/tree/call_soon.h"
#include "scene/tree/scene_tree.h"
#include "scene/worlds/world.h"
#include "servers/physics_3d/physics_server.h"

// Expects a key without an octant, as the handles of an existing one would be overwritten and
// never freed. The new octant has a body but no shapes or meshes, and it is not marked here:
// content comes with an update.
GridMap::Octant &GridMap::_add_octant(const IndexKey &p_key) {
	Octant &octant = octant_map[p_key];
	octant.key = p_key;
	PhysicsServer *physics = PhysicsServer::get_singleton();
	octant.body = physics->body_create(PhysicsServer::BODY_MODE_STATIC);
	physics->body_attach_object_instance_id(octant.body, get_instance_id());
	physics->body_set_collision_layer(octant.body, collision_layer);
	physics->body_set_collision_mask(octant.body, collision_mask);
	// The hint is read once, at creation. Later code asks only whether `debug_mesh` or
	// `debug_instance` is valid, so switching the hint does not affect octants that exist.
	if (const SceneTree *tree = SceneTree::get_singleton(); tree && tree->is_debugging_collisions_hint()) {
		VisualServer *visual = VisualServer::get_singleton();
		octant.debug_mesh = visual->mesh_create();
		octant.debug_instance = visual->instance_create();
		visual->instance_set_base(octant.debug_instance, octant.debug_mesh);
	}
	if (is_inside_world()) {
		_octant_enter_world(octant);
	}
	return octant;
}

void GridMap::_remove_octant(Octant &r_octant) {
	_free_content(r_octant);
	PhysicsServer::get_singleton()->free(r_octant.body);
	if (r_octant.debug_instance.is_valid()) {
		VisualServer::get_singleton()->free(r_octant.debug_instance);
		VisualServer::get_singleton()->free(r_octant.debug_mesh);
	}
	// Destroys the octant, so the caller's reference is dead after this line.
	octant_map.erase(r_octant.key);
}

void GridMap::_remove_all_octants() {
	// Takes the front anew each time, because the removal erases the element that an iterator
	// would stand on.
	while (!octant_map.empty()) {
		_remove_octant(octant_map.front()->value());
	}
}

void GridMap::_mark_dirty(Octant &r_octant) {
	// An octant is in the list once at most, so ten changed cells in one octant before the flush
	// cost one rebuild.
	if (!r_octant.dirty_list.in_list()) {
		dirty_octants.add(&r_octant.dirty_list);
	}
	octants_update.ask([this] { return call_soon(this, "_update_octants_callback"); });
}

void GridMap::_mark_all_dirty() {
	// Without octants nothing is marked and no call is asked for.
	for (auto &[key, octant] : octant_map) {
		_mark_dirty(octant);
	}
}

void GridMap::_update_octants_callback() {
	octants_update.end();
	while (SelfList<Octant> *dirty = dirty_octants.first()) {
		Octant &octant = *dirty->self();
		// Taken out of the list before the work, since `_remove_octant` destroys the list element
		// along with the octant. Reading `first()` again each round also covers octants marked
		// meanwhile.
		dirty_octants.remove(dirty);
		if (octant.cells.empty()) {
			_remove_octant(octant);
		} else {
			_octant_update(octant);
		}
	}
}

void GridMap::_free_content(Octant &r_octant) {
	// Comes before the clearing, because the ids that the navigation needs are kept in
	// `navmeshes`.
	_unregister_navigation(r_octant);
	r_octant.navmeshes.clear();
	for (const Octant::MultimeshInstance &shown : r_octant.multimeshes) {
		VisualServer::get_singleton()->free(shown.instance);
		VisualServer::get_singleton()->free(shown.multimesh);
	}
	r_octant.multimeshes.clear();
}

void GridMap::_octant_update(Octant &r_octant) {
	// Everything is built from nothing, so old shapes, multimeshes and navmeshes have to go first
	// or they would double.
	_free_content(r_octant);
	PhysicsServer *physics = PhysicsServer::get_singleton();
	physics->body_clear_shapes(r_octant.body);

	// Where each item of the library stands, in the order of the cells.
	Map<int, Vector<Transform>> places;
	PoolVector<Vector3> debug_vertices;
	for (const IndexKey &key : r_octant.cells) {
		// Each key in `cells` must also be in `cell_map`, as `[]` would add an empty cell for a
		// missing one.
		const Cell &cell = cell_map[key];
		// A cell whose item the library lacks stays in the map and merely gives nothing; it
		// appears once an update finds the item.
		if (mesh_library.is_null() || !mesh_library->has_item(cell.item)) {
			continue;
		}
		const Transform transform = _get_cell_transform(key, cell);
		// Baked meshes replace only what is seen. Shapes and navmeshes are still made for each
		// cell.
		if (baked_meshes.empty() && mesh_library->get_item_mesh(cell.item).is_valid()) {
			places[cell.item].push_back(transform);
		}
		for (const MeshLibrary::ShapeData &data : mesh_library->get_item_shapes(cell.item)) {
			if (data.shape.is_null()) {
				continue;
			}
			// Shapes are placed in the map's space; the body itself carries the global transform.
			// Moving the map therefore needs no new shapes.
			physics->body_add_shape(r_octant.body, data.shape->get_rid(), transform * data.local_transform);
			if (r_octant.debug_mesh.is_valid()) {
				data.shape->add_vertices_to_array(debug_vertices, transform * data.local_transform);
			}
		}
		if (const Ref<NavigationMesh> navmesh = mesh_library->get_item_navmesh(cell.item); navmesh.is_valid()) {
			// The id of -1 makes `_register_navigation` below add it.
			r_octant.navmeshes.push_back({ -1, navmesh, transform * mesh_library->get_item_navmesh_transform(cell.item) });
		}
	}
	_register_navigation(r_octant);
	_add_debug_lines(r_octant, debug_vertices);

	VisualServer *visual = VisualServer::get_singleton();
	for (const auto &[item, transforms] : places) {
		// One multimesh for each item: five cells of item 2 and three of item 7 give two
		// multimeshes, with five and three transforms.
		Octant::MultimeshInstance shown{ visual->instance_create(), visual->multimesh_create() };
		visual->multimesh_allocate(shown.multimesh, transforms.size(), VisualServer::MULTIMESH_TRANSFORM_3D,
				VisualServer::MULTIMESH_COLOR_NONE, VisualServer::MULTIMESH_CUSTOM_DATA_NONE);
		visual->multimesh_set_mesh(shown.multimesh, mesh_library->get_item_mesh(item)->get_rid());
		for (int i = 0; i < transforms.size(); ++i) {
			visual->multimesh_instance_set_transform(shown.multimesh, i, transforms[i]);
		}
		visual->instance_set_base(shown.instance, shown.multimesh);
		// Outside a world this is left to `_enter_world`.
		if (is_inside_world()) {
			_place_instance(shown.instance);
			visual->instance_set_visible(shown.instance, is_visible_in_tree());
		}
		r_octant.multimeshes.push_back(shown);
	}
}

void GridMap::_add_debug_lines(const Octant &p_octant, const PoolVector<Vector3> &p_vertices) {
	if (p_octant.debug_mesh.is_null()) {
		return;
	}
	VisualServer *visual = VisualServer::get_singleton();
	// Cleared before the check for vertices, so that an octant that lost its last shape loses its
	// lines too. It also makes the new surface number 0, which the material below relies on.
	visual->mesh_clear(p_octant.debug_mesh);
	if (p_vertices.size() == 0) {
		return;
	}
	Array arrays;
	arrays.resize(VisualServer::ARRAY_MAX);
	arrays[VisualServer::ARRAY_VERTEX] = p_vertices;
	visual->mesh_add_surface_from_arrays(p_octant.debug_mesh, VisualServer::PRIMITIVE_LINES, arrays);
	if (SceneTree *tree = SceneTree::get_singleton()) {
		visual->mesh_surface_set_material(p_octant.debug_mesh, 0, tree->get_collision_debug_material()->get_rid());
	}
}

// The world.

void GridMap::_place_instance(const RID &p_instance) const {
	// For use inside a world only, where there is a scenario and a global transform.
	VisualServer::get_singleton()->instance_set_scenario(p_instance, get_scenario_rid());
	VisualServer::get_singleton()->instance_set_transform(p_instance, get_global_transform());
}

void GridMap::_octant_enter_world(Octant &r_octant) {
	// The transform is set before the space, so the body does not enter at an old place.
	PhysicsServer::get_singleton()->body_set_state(r_octant.body, PhysicsServer::BODY_STATE_TRANSFORM, get_global_transform());
	PhysicsServer::get_singleton()->body_set_space(r_octant.body, get_space_rid());
	if (r_octant.debug_instance.is_valid()) {
		_place_instance(r_octant.debug_instance);
	}
	for (const Octant::MultimeshInstance &shown : r_octant.multimeshes) {
		_place_instance(shown.instance);
	}
	_register_navigation(r_octant);
}

void GridMap::_octant_exit_world(Octant &r_octant) {
	// An empty RID takes the body out of its space but keeps it and its shapes, so entering again
	// needs no rebuild.
	PhysicsServer::get_singleton()->body_set_space(r_octant.body, RID());
	if (r_octant.debug_instance.is_valid()) {
		VisualServer::get_singleton()->instance_set_scenario(r_octant.debug_instance, RID());
	}
	for (const Octant::MultimeshInstance &shown : r_octant.multimeshes) {
		VisualServer::get_singleton()->instance_set_scenario(shown.instance, RID());
	}
	_unregister_navigation(r_octant);
}

void GridMap::_octant_transform(const Octant &p_octant) {
	const Transform transform = get_global_transform();
	PhysicsServer::get_singleton()->body_set_state(p_octant.body, PhysicsServer::BODY_STATE_TRANSFORM, transform);
	if (p_octant.debug_instance.is_valid()) {
		VisualServer::get_singleton()->instance_set_transform(p_octant.debug_instance, transform);
	}
	for (const Octant::MultimeshInstance &shown : p_octant.multimeshes) {
		VisualServer::get_singleton()->instance_set_transform(shown.instance, transform);
	}
	if (navigation_node) {
		// Navmeshes stand relative to the navigation, not the world. With a navigation at x = 10,
		// an unrotated map at x = 14 and a navmesh at 2 in the map, the result is 4 + 2 = 6.
		const Transform to_navigation = get_relative_transform(navigation_node);
		for (const Octant::NavMesh &navmesh : p_octant.navmeshes) {
			navigation_node->navmesh_set_transform(navmesh.id, to_navigation * navmesh.transform);
		}
	}
}

void GridMap::_register_navigation(Octant &r_octant) {
	if (!navigation_node) {
		return;
	}
	const Transform to_navigation = get_relative_transform(navigation_node);
	for (Octant::NavMesh &navmesh : r_octant.navmeshes) {
		// Both entering the world and an update come here; the check keeps a navmesh from being
		// added twice.
		if (navmesh.id == -1) {
			navmesh.id = navigation_node->navmesh_add(navmesh.mesh, to_navigation * navmesh.transform, this);
		}
	}
}

void GridMap::_unregister_navigation(Octant &r_octant) {
	if (!navigation_node) {
		return;
	}
	for (Octant::NavMesh &navmesh : r_octant.navmeshes) {
		// Back to -1, so that the next registration adds it again.
		navigation_node->navmesh_remove(std::exchange(navmesh.id, -1));
	}
}

void GridMap::_enter_world() {
	// Finds the nearest `Navigation` above. The search ends at the first parent that is not a
	// `Spatial`, even if a navigation stands higher up.
	for (Spatial *node = cast_to<Spatial>(get_parent()); node && !navigation_node; node = cast_to<Spatial>(node->get_parent())) {
		navigation_node = cast_to<Navigation>(node);
	}
	// Remembered because everything is placed right below; `_apply_transform` then has nothing to
	// do until the map really moves.
	last_global_transform = get_global_transform();
	for (auto &[key, octant] : octant_map) {
		_octant_enter_world(octant);
	}
	for (const BakedMesh &baked : baked_meshes) {
		_place_instance(baked.instance);
	}
	// Comes last, as placing an instance does not set its visibility.
	_apply_visibility();
}

void GridMap::_exit_world() {
	for (auto &[key, octant] : octant_map) {
		_octant_exit_world(octant);
	}
	for (const BakedMesh &baked : baked_meshes) {
		VisualServer::get_singleton()->instance_set_scenario(baked.instance, RID());
	}
	// Only now, since `_unregister_navigation` does nothing without the node and the ids would
	// stay behind.
	navigation_node = nullptr;
}

void GridMap::_apply_transform() {
	const Transform transform = get_global_transform();
	if (transform == last_global_transform) {
		return;
	}
	last_global_transform = transform;
	for (const auto &[key, octant] : octant_map) {
		_octant_transform(octant);
	}
	for (const BakedMesh &baked : baked_meshes) {
		VisualServer::get_singleton()->instance_set_transform(baked.instance, transform);
	}
}

// The lines around the shapes stay.
void GridMap::_apply_visibility() {
	if (!is_inside_tree()) {
		return;
	}
	const bool is_shown = is_visible_in_tree();
	// Covers what exists now; instances made later take their visibility when they are created.
	for (const auto &[key, octant] : octant_map) {
		for (const Octant::MultimeshInstance &shown : octant.multimeshes) {
			VisualServer::get_singleton()->instance_set_visible(shown.instance, is_shown);
		}
	}
	for (const BakedMesh &baked : baked_meshes) {
		VisualServer::get_singleton()->instance_set_visible(baked.instance, is_shown);
	}
}

void GridMap::_apply_collision_layers() {
	// Changes the existing bodies in place, without a rebuild. New octants read the same two
	// fields in `_add_octant`.
	for (const auto &[key, octant] : octant_map) {
		PhysicsServer::get_singleton()->body_set_collision_layer(octant.body, collision_layer);
		PhysicsServer::get_singleton()->body_set_collision_mask(octant.body, collision_mask);
	}
}
