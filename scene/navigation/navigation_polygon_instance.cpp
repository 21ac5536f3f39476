/*
 * Keeps one entry in a `Navigation2D` in step with the node's polygon, its enabled flag, its
 * transform and its time in the tree. `nav_id` and `navigation` hold that link: `_register` makes
 * it when all it needs is there, `_unregister` undoes it, and the notifications and setters call
 * the two in pairs. Separately, the polygon is drawn when navigation debugging is on, and
 * `_navpoly_changed` asks for a new drawing.
 */
#include "scene/navigation/navigation_polygon_instance.h"

#include "core/object/class_db.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

// The cast to `Node2D` ends the search at the first parent of another kind, even if a
// `Navigation2D` lies further up.
Navigation2D *NavigationPolygonInstance::_find_navigation() const {
	for (Node2D *node = cast_to<Node2D>(get_parent()); node; node = cast_to<Node2D>(node->get_parent())) {
		if (Navigation2D *found = cast_to<Navigation2D>(node)) {
			return found;
		}
	}
	return nullptr;
}

// Does nothing while something is missing, so callers needn't check. It overwrites `nav_id`, so an
// earlier entry has to be removed first or it could no longer be found.
void NavigationPolygonInstance::_register() {
	if (navigation && enabled && navpoly.is_valid()) {
		nav_id = navigation->navpoly_add(navpoly, get_relative_transform_to_parent(navigation), this);
	}
}

void NavigationPolygonInstance::_unregister() {
	// An id exists only while `navigation` is set, so that needs no check of its own. A second
	// call does nothing.
	if (nav_id != -1) {
		navigation->navpoly_remove(nav_id);
		nav_id = -1;
	}
}

void NavigationPolygonInstance::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			navigation = _find_navigation();
			_register();
			break;
		case NOTIFICATION_EXIT_TREE:
			// Has to come before `navigation` is cleared, as the entry is removed through it.
			_unregister();
			navigation = nullptr;
			break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			// Without being read, it wouldn't tell of the next change.
			get_global_transform();
			// Moves without an entry can be ignored: `_register` takes the transform afresh.
			if (nav_id != -1) {
				navigation->navpoly_set_transform(nav_id, get_relative_transform_to_parent(navigation));
			}
			break;
		case NOTIFICATION_DRAW:
			if (is_inside_tree() && get_tree()->is_debugging_navigation_hint() && navpoly.is_valid()) {
				_draw_polygons();
			}
			break;
	}
}

void NavigationPolygonInstance::_draw_polygons() {
	const PoolVector<Vector2> vertices = navpoly->get_vertices();
	const int vsize = vertices.size();
	if (vsize < 3) {
		return;
	}
	Vector<int> indices;
	for (int i = 0; i < navpoly->get_polygon_count(); ++i) {
		const Vector<int> corners = navpoly->get_polygon(i);
		// Cuts the polygon into a fan around its first corner, which works because it is convex:
		// corners 4, 5, 6, 7 give 4-5-6 and 4-6-7. Fewer than three corners give nothing.
		for (int j = 2; j < corners.size(); ++j) {
			for (const int idx : { corners[0], corners[j - 1], corners[j] }) {
				// The polygon's indices are unchecked up to here. A single bad one calls off the
				// whole drawing.
				FAIL_INDEX(idx, vsize);
				indices.push_back(idx);
			}
		}
	}
	Vector<Vector2> points;
	for (const Vector2 &vertex : vertices.read()) {
		points.push_back(vertex);
	}
	const SceneTree *tree = get_tree();
	const Color color = enabled ? tree->get_navigation_debug_color() : tree->get_navigation_disabled_debug_color();
	Vector<Color> colors;
	colors.resize(vsize);
	std::fill_n(colors.ptrw(), vsize, color);
	VisualServer::get_singleton()->canvas_item_add_triangle_array(get_canvas_item(), indices, points, colors);
}

void NavigationPolygonInstance::_navpoly_changed() {
	if (is_inside_tree() && get_tree()->is_debugging_navigation_hint()) {
		update();
	}
}

void NavigationPolygonInstance::set_navigation_polygon(const Ref<NavigationPolygon> &p_navpoly) {
	// Going on with the same polygon would only remove its entry and add it again.
	if (p_navpoly == navpoly) {
		return;
	}
	_unregister();
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (navpoly.is_valid()) {
		navpoly->disconnect(changed, this, "_navpoly_changed");
	}
	navpoly = p_navpoly;
	if (navpoly.is_valid()) {
		navpoly->connect(changed, this, "_navpoly_changed");
	}
	// Also needed when the polygon is now null, so that the old drawing goes away.
	_navpoly_changed();
	_register();
}

void NavigationPolygonInstance::set_enabled(bool p_enabled) {
	if (p_enabled == enabled) {
		return;
	}
	enabled = p_enabled;
	if (enabled) {
		_register();
	} else {
		_unregister();
	}
	// Enabled and disabled polygons are drawn in different colors.
	_navpoly_changed();
}

// The player has no texts for what is missing, only their places in the list.
String NavigationPolygonInstance::get_configuration_warning() const {
	if (!is_inside_tree() || !is_visible_in_tree()) {
		return String();
	}
	String warning = Node2D::get_configuration_warning();
	// Adds one blank line for each missing thing, and only behind a warning from the base class.
	// Without such a warning the result stays empty.
	for (const bool is_missing : { navpoly.is_null(), !_find_navigation() }) {
		if (is_missing && !warning.empty()) {
			warning += "\n\n";
		}
	}
	return warning;
}

void NavigationPolygonInstance::_bind_methods() {
	ClassDB::bind_method({ "set_navigation_polygon", "navpoly" }, &NavigationPolygonInstance::set_navigation_polygon);
	ClassDB::bind_method({ "get_navigation_polygon" }, &NavigationPolygonInstance::get_navigation_polygon);
	ClassDB::bind_method({ "set_enabled", "enabled" }, &NavigationPolygonInstance::set_enabled);
	ClassDB::bind_method({ "is_enabled" }, &NavigationPolygonInstance::is_enabled);
	// The connection to the polygon's signal finds the method by this name.
	ClassDB::bind_method({ "_navpoly_changed" }, &NavigationPolygonInstance::_navpoly_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "navpoly", PROPERTY_HINT_RESOURCE_TYPE, "NavigationPolygon"), "set_navigation_polygon",
			"get_navigation_polygon");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "enabled"), "set_enabled", "is_enabled");
}
