// What collides in the worlds that the viewport shows, drawn while that is debugged: squares in 2D, small octahedra in 3D.
#include "core/engine/project_settings.h"
#include "scene/meshes/array_mesh.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_3d/physics_server.h"

// Read anew on each call, so the multimesh and the physics spaces may have been given different
// limits if the setting changed in between.
static int get_max_contacts() { return ProjectSettings::get_singleton()->get("debug/shapes/collision/max_contacts_displayed"); }

// Must be paired with _end_showing_contacts(): a second call in a row would overwrite the RIDs,
// and nothing could free the first ones any more.
void Viewport::_begin_showing_contacts() {
	VisualServer *server = VisualServer::get_singleton();
	debug_contacts_2d_item = server->canvas_item_create();
	debug_contacts_3d_multimesh = server->multimesh_create();
	server->multimesh_allocate(debug_contacts_3d_multimesh, get_max_contacts(), VisualServer::MULTIMESH_TRANSFORM_3D,
			VisualServer::MULTIMESH_COLOR_8BIT, VisualServer::MULTIMESH_CUSTOM_DATA_NONE);
	// The places are allocated but hold no contacts yet; _show_contacts() raises the number when
	// it has some.
	server->multimesh_set_visible_instances(debug_contacts_3d_multimesh, 0);
	server->multimesh_set_mesh(debug_contacts_3d_multimesh, get_tree()->get_contact_debug_mesh()->get_rid());
	debug_contacts_3d_instance = server->instance_create();
	server->instance_set_base(debug_contacts_3d_instance, debug_contacts_3d_multimesh);
	_follow_contacts();
}

void Viewport::_end_showing_contacts() {
	// Pointers, so that the members themselves are emptied. A second call then finds nothing to
	// free, and the empty 2D item makes _follow_contacts() and _show_contacts() return early.
	for (RID *display : { &debug_contacts_2d_item, &debug_contacts_3d_instance, &debug_contacts_3d_multimesh }) {
		if (display->is_valid()) {
			VisualServer::get_singleton()->free(std::exchange(*display, RID()));
		}
	}
}

void Viewport::_follow_contacts() {
	// The 2D item stands for all three displays, which are made and freed together.
	if (!debug_contacts_2d_item.is_valid()) {
		return;
	}
	VisualServer *server = VisualServer::get_singleton();
	// Parent, scenario and spaces are copied to the servers here, so this has to run again
	// whenever the canvas or a world of the viewport changes.
	server->canvas_item_set_parent(debug_contacts_2d_item, attached_canvas);
	server->instance_set_scenario(debug_contacts_3d_instance, _get_scenario());
	Physics2DServer::get_singleton()->space_set_debug_contacts(world_2d->get_space(), get_max_contacts());
	// A viewport may have no 3D world, while world_2d is used unasked and has to be set.
	if (const Ref<World> shown = find_world(); shown.is_valid() && shown->get_space().is_valid()) {
		PhysicsServer::get_singleton()->space_set_debug_contacts(shown->get_space(), get_max_contacts());
	}
}

void Viewport::_show_contacts() {
	if (!debug_contacts_2d_item.is_valid() || !get_tree()->is_debugging_collisions_hint()) {
		return;
	}
	constexpr int ABOVE_ALL = 0xfffff;
	VisualServer *server = VisualServer::get_singleton();
	// Rectangles add up in the item, so those of the last call have to go first.
	server->canvas_item_clear(debug_contacts_2d_item);
	server->canvas_item_set_draw_index(debug_contacts_2d_item, ABOVE_ALL);
	const Color color = get_tree()->get_contact_debug_color();
	const Vector<Vector2> points = Physics2DServer::get_singleton()->space_get_contacts(world_2d->get_space());
	// The array may be longer than the number of contacts: with 100 points and a count of 3, only
	// the first 3 are drawn.
	const int count = MIN(Physics2DServer::get_singleton()->space_get_contact_count(world_2d->get_space()), points.size());
	for (int i = 0; i < count; ++i) {
		// Five pixels wide with the contact in the middle: a point at (10, 10) gives a square from
		// (8, 8) to (13, 13).
		server->canvas_item_add_rect(debug_contacts_2d_item, Rect2(points[i] - Vector2(2, 2), Vector2(5, 5)), color);
	}

	const Ref<World> shown = find_world();
	if (shown.is_null() || !shown->get_space().is_valid()) {
		return;
	}
	const Vector<Vector3> points_3d = PhysicsServer::get_singleton()->space_get_contacts(shown->get_space());
	// The setting may have changed since the multimesh was made.
	const int count_3d = MIN(PhysicsServer::get_singleton()->space_get_contact_count(shown->get_space()),
			MIN(points_3d.size(), server->multimesh_get_instance_count(debug_contacts_3d_multimesh)));
	// If the multimesh was made for 100 and the setting is 500 now, 300 contacts show only 100, as
	// there are no instances beyond that. Fewer contacts than before hide the rest.
	server->multimesh_set_visible_instances(debug_contacts_3d_multimesh, count_3d);
	for (int i = 0; i < count_3d; ++i) {
		server->multimesh_instance_set_transform(debug_contacts_3d_multimesh, i, Transform(Basis(), points_3d[i]));
	}
}
