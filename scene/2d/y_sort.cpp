/*
 * Holds one flag and hands it to the visual server, which does the sorting.
 */
#include "scene/2d/y_sort.h"

#include "core/object/class_db.h"

// The default is sent from here, as nobody calls the setter for it; without a server it is only
// kept.
YSort::YSort() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->canvas_item_set_sort_children_by_y(get_canvas_item(), sort_enabled);
	}
}

void YSort::set_sort_enabled(bool p_enabled) {
	sort_enabled = p_enabled;
	VisualServer::get_singleton()->canvas_item_set_sort_children_by_y(get_canvas_item(), sort_enabled);
}

void YSort::_bind_methods() {
	ClassDB::bind_method({ "set_sort_enabled", "enabled" }, &YSort::set_sort_enabled);
	ClassDB::bind_method({ "is_sort_enabled" }, &YSort::is_sort_enabled);

	BIND_GROUP("Sort", "sort_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "sort_enabled"), "set_sort_enabled", "is_sort_enabled");
}
