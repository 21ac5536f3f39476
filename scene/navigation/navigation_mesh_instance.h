// Puts a navigation mesh into the nearest `Navigation` above, as long as the node is enabled. Only nodes with a place in 3D may lie between
// the two.
#pragma once

#include "scene/3d/spatial.h"
#include "scene/meshes/navigation_mesh.h"

class Material;
class MeshInstance;
class Navigation;

class NavigationMeshInstance : public Spatial {
	OBJECT_CLASS(NavigationMeshInstance, Spatial);

	bool enabled = true;
	// With `navigation`; -1 while it has nothing of this node.
	int nav_id = -1;
	// Null outside the tree.
	Navigation *navigation = nullptr;
	Ref<NavigationMesh> navmesh;
	// A child that shows the mesh, when the tree shows navigation and there was a mesh on entering it.
	ObjectID debug_view = 0;

	Navigation *_find_navigation() const;
	void _register();
	void _unregister();
	MeshInstance *_get_debug_view() const;
	Ref<Material> _get_debug_material() const;
	void _add_debug_view();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	NavigationMeshInstance() { set_notify_transform(true); }

	void set_navigation_mesh(const Ref<NavigationMesh> &p_navmesh);
	Ref<NavigationMesh> get_navigation_mesh() const { return navmesh; }
	void set_enabled(bool p_enabled);
	bool is_enabled() const { return enabled; }
	String get_configuration_warning() const override;
};
