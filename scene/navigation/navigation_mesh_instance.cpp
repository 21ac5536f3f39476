/*
 * Keeps one entry in the Navigation above in step with the node's place in the tree, its mesh, its
 * transform and its switch. Entering the tree finds the Navigation and registers there, leaving
 * undoes both, and the setters renew or withdraw the entry in between. `nav_id` tells whether
 * there is an entry, and while there is one `navigation` is set. The debug view is a child made on
 * entering and found again by its id.
 */
#include "scene/navigation/navigation_mesh_instance.h"

#include "core/object/class_db.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/navigation.h"
#include "scene/tree/scene_tree.h"

Navigation *NavigationMeshInstance::_find_navigation() const {
	for (Spatial *node = cast_to<Spatial>(get_parent()); node; node = cast_to<Spatial>(node->get_parent())) {
		if (Navigation *found = cast_to<Navigation>(node)) {
			return found;
		}
	}
	return nullptr;
}

// Does nothing unless all three conditions hold, so callers needn't check them. They must have no
// entry at this point, or its id would be lost and nobody could remove it.
void NavigationMeshInstance::_register() {
	if (navigation && enabled && navmesh.is_valid()) {
		nav_id = navigation->navmesh_add(navmesh, get_relative_transform(navigation), this);
	}
}

void NavigationMeshInstance::_unregister() {
	if (nav_id != -1) {
		navigation->navmesh_remove(nav_id);
		nav_id = -1;
	}
}

// Null also when somebody freed it.
MeshInstance *NavigationMeshInstance::_get_debug_view() const { return cast_to<MeshInstance>(ObjectDB::get_instance(debug_view)); }

// Needs the tree. Callers ask while there is a debug view, which is known just between entering
// and leaving.
Ref<Material> NavigationMeshInstance::_get_debug_material() const {
	return enabled ? get_tree()->get_navigation_debug_material() : get_tree()->get_navigation_disabled_debug_material();
}

void NavigationMeshInstance::_add_debug_view() {
	MeshInstance *view = memnew(MeshInstance);
	view->set_mesh(navmesh->get_debug_edge_mesh());
	view->set_material_override(_get_debug_material());
	debug_view = view->get_instance_id();
	add_child(view);
}

void NavigationMeshInstance::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			navigation = _find_navigation();
			_register();
			if (navmesh.is_valid() && get_tree()->is_debugging_navigation_hint()) {
				_add_debug_view();
			}
			break;
		case NOTIFICATION_EXIT_TREE:
			// Comes before `navigation` is cleared, because the entry is removed through it.
			_unregister();
			navigation = nullptr;
			if (MeshInstance *view = _get_debug_view()) {
				view->queue_free();
			}
			// The view lives until the queue is worked off, so its id would still find it, and
			// set_enabled would then ask for the material of a tree that the node has left.
			debug_view = 0;
			break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			if (nav_id != -1) {
				navigation->navmesh_set_transform(nav_id, get_relative_transform(navigation));
			}
			break;
	}
}

void NavigationMeshInstance::set_navigation_mesh(const Ref<NavigationMesh> &p_navmesh) {
	if (p_navmesh == navmesh) {
		return;
	}
	// The old mesh leaves first, while its id is still known. If the new one is null, the node
	// stays without an entry.
	_unregister();
	navmesh = p_navmesh;
	_register();
	if (MeshInstance *view = _get_debug_view(); view && navmesh.is_valid()) {
		view->set_mesh(navmesh->get_debug_edge_mesh());
	}
}

void NavigationMeshInstance::set_enabled(bool p_enabled) {
	if (p_enabled == enabled) {
		return;
	}
	// Set before the calls below, which read it: _register would do nothing otherwise, and the
	// view would keep its old material.
	enabled = p_enabled;
	if (enabled) {
		_register();
	} else {
		_unregister();
	}
	if (MeshInstance *view = _get_debug_view()) {
		view->set_material_override(_get_debug_material());
	}
}

// The player has no text for what is missing, only its place in the list.
String NavigationMeshInstance::get_configuration_warning() const {
	if (!is_inside_tree() || !is_visible_in_tree()) {
		return String();
	}
	const String warning = Spatial::get_configuration_warning();
	return (navmesh.is_null() || !_find_navigation()) && !warning.empty() ? warning + "\n\n" : warning;
}

void NavigationMeshInstance::_bind_methods() {
	ClassDB::bind_method({ "set_navigation_mesh", "navmesh" }, &NavigationMeshInstance::set_navigation_mesh);
	ClassDB::bind_method({ "get_navigation_mesh" }, &NavigationMeshInstance::get_navigation_mesh);
	ClassDB::bind_method({ "set_enabled", "enabled" }, &NavigationMeshInstance::set_enabled);
	ClassDB::bind_method({ "is_enabled" }, &NavigationMeshInstance::is_enabled);

	// Properties reach their methods by name, so the names have to match those bound above.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "navmesh", PROPERTY_HINT_RESOURCE_TYPE, "NavigationMesh"), "set_navigation_mesh",
			"get_navigation_mesh");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_enabled", "is_enabled");
}
