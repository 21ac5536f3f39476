/*
 * Keeps an occluder on the rendering server in step with the node and its polygon resource. The
 * node supplies canvas, transform and visibility through notifications; the polygon is passed as
 * an RID, so several nodes can use the same one. The node also listens to the polygon's changed
 * signal, to redraw itself.
 */
#include "scene/2d/lights/light_occluder_2d.h"

#include "core/object/class_db.h"
#include "scene/tree/scene_string_names.h"

LightOccluder2D::LightOccluder2D() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		occluder_rid = server->canvas_light_occluder_create();
	}
	// Needed for NOTIFICATION_TRANSFORM_CHANGED to arrive at all.
	set_notify_transform(true);
}

LightOccluder2D::~LightOccluder2D() {
	if (VisualServer *server = VisualServer::get_singleton(); server && occluder_rid.is_valid()) {
		server->free(occluder_rid);
	}
}

void LightOccluder2D::_notification(int p_what) {
	VisualServer *server = VisualServer::get_singleton();
	switch (p_what) {
		case NOTIFICATION_ENTER_CANVAS:
			server->canvas_light_occluder_attach_to_canvas(occluder_rid, get_canvas());
			// Transform and visibility are sent along with the canvas, so the occluder starts out
			// right whatever happened while it had none.
			server->canvas_light_occluder_set_transform(occluder_rid, get_global_transform());
			server->canvas_light_occluder_set_enabled(occluder_rid, is_visible_in_tree());
			break;
		case NOTIFICATION_TRANSFORM_CHANGED: server->canvas_light_occluder_set_transform(occluder_rid, get_global_transform()); break;
		case NOTIFICATION_VISIBILITY_CHANGED: server->canvas_light_occluder_set_enabled(occluder_rid, is_visible_in_tree()); break;
		// Only detaches. Transform and visibility on the server may grow old now, which the next
		// entry makes good.
		case NOTIFICATION_EXIT_CANVAS: server->canvas_light_occluder_attach_to_canvas(occluder_rid, RID()); break;
	}
}

void LightOccluder2D::set_occluder_polygon(const Ref<OccluderPolygon2D> &p_polygon) {
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// The old polygon must be let go before the field is overwritten, or its signal would go on
	// reaching this node. Setting the same polygon again also works, as it is disconnected here
	// before it is connected below.
	if (occluder_polygon.is_valid()) {
		occluder_polygon->disconnect(changed, this, "_poly_changed");
	}
	occluder_polygon = p_polygon;
	VisualServer::get_singleton()->canvas_light_occluder_set_polygon(
			occluder_rid, occluder_polygon.is_valid() ? occluder_polygon->get_rid() : RID());
	if (occluder_polygon.is_valid()) {
		occluder_polygon->connect(changed, this, "_poly_changed");
	}
	update();
}

void LightOccluder2D::set_occluder_light_mask(int p_mask) {
	occluder_mask = p_mask;
	VisualServer::get_singleton()->canvas_light_occluder_set_light_mask(occluder_rid, occluder_mask);
}

void LightOccluder2D::_bind_methods() {
	ClassDB::bind_method({ "set_occluder_polygon", "polygon" }, &LightOccluder2D::set_occluder_polygon);
	ClassDB::bind_method({ "get_occluder_polygon" }, &LightOccluder2D::get_occluder_polygon);
	ClassDB::bind_method({ "set_occluder_light_mask", "mask" }, &LightOccluder2D::set_occluder_light_mask);
	ClassDB::bind_method({ "get_occluder_light_mask" }, &LightOccluder2D::get_occluder_light_mask);
	// The signal is connected by this name, so it has to be bound although it is not meant for
	// scripts.
	ClassDB::bind_method({ "_poly_changed" }, &LightOccluder2D::_poly_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "occluder", PROPERTY_HINT_RESOURCE_TYPE, "OccluderPolygon2D"), "set_occluder_polygon",
			"get_occluder_polygon");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "light_mask", PROPERTY_HINT_LAYERS_2D_RENDER), "set_occluder_light_mask", "get_occluder_light_mask");
}
