// Puts a navigation polygon into the nearest `Navigation2D` above, as long as the node is enabled. Only nodes with a place in 2D may lie
// between the two.
#pragma once

#include "scene/2d/node_2d.h"
#include "scene/navigation/navigation_polygon.h"

class Navigation2D;

class NavigationPolygonInstance : public Node2D {
	OBJECT_CLASS(NavigationPolygonInstance, Node2D);

	bool enabled = true;
	// With `navigation`; -1 while it has nothing of this node.
	int nav_id = -1;
	// Null outside the tree.
	Navigation2D *navigation = nullptr;
	Ref<NavigationPolygon> navpoly;

	Navigation2D *_find_navigation() const;
	void _register();
	void _unregister();
	void _draw_polygons();
	void _navpoly_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	NavigationPolygonInstance() { set_notify_transform(true); }

	void set_navigation_polygon(const Ref<NavigationPolygon> &p_navpoly);
	Ref<NavigationPolygon> get_navigation_polygon() const { return navpoly; }
	void set_enabled(bool p_enabled);
	bool is_enabled() const { return enabled; }
	String get_configuration_warning() const override;
};
