/*
 * Ties a viewport to the 2D and 3D worlds it shows and keeps the rendering server informed. A
 * change of 3D world runs in a fixed order: `_leave_world`, then the references and the signal
 * connection, then `_join_world`. The 2D world is swapped between `_exit_world_2d` and
 * `_enter_world_2d`, and the canvas transform can be sent only while a canvas is attached between
 * those two. `update_worlds` tells the worlds' indexers what is seen.
 */
#include "scene/3d/spatial.h"
#include "scene/tree/canvas_layer.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"
#include "scene/worlds/world_environment.h"
#include "servers/visual/visual_server.h"

void Viewport::set_world_2d(const Ref<World2D> &p_world_2d) {
	if (world_2d == p_world_2d) {
		return;
	}
	if (parent && parent->find_world_2d() == p_world_2d) {
		PRINT_WARNING("Unable to use parent world as world_2d");
		return;
	}
	if (is_inside_tree()) {
		// Must run while `world_2d` is still the old world, as that is the one the viewport is
		// removed from.
		_exit_world_2d();
	}
	if (p_world_2d.is_valid()) {
		world_2d = p_world_2d;
	} else {
		PRINT_WARNING("Invalid world");
		// A null world is replaced by a fresh one, because `_enter_world_2d` uses `world_2d`
		// without a test.
		world_2d = Ref<World2D>(memnew(World2D));
	}
	if (is_inside_tree()) {
		_enter_world_2d();
	}
}

void Viewport::_enter_world_2d() {
	world_2d->get_indexer()._add_viewport(this);
	attached_canvas = world_2d->get_canvas();
	VisualServer::get_singleton()->viewport_attach_canvas(viewport, attached_canvas);
	// The server forgets it with the canvas, and takes none before.
	_send_canvas_transform();
	for (CanvasLayer *layer : canvas_layers) {
		if (layer) {
			layer->update_follow_viewport();
		}
	}
	_follow_contacts();
}

void Viewport::_exit_world_2d() {
	// Who is told may give the viewport another world.
	const Ref<World2D> left = world_2d;
	left->get_indexer()._remove_viewport(this);
	// With `attached_canvas` emptied, transforms set from now on are only stored until the next
	// `_enter_world_2d`.
	VisualServer::get_singleton()->viewport_remove_canvas(viewport, std::exchange(attached_canvas, RID()));
}

Ref<World2D> Viewport::get_world_2d() const { return world_2d; }
Ref<World2D> Viewport::find_world_2d() const { return world_2d; }

Ref<World> Viewport::get_world() const { return world; }

// The viewport's own copy comes first, then the world set on it, then whatever the parent finds in
// the same way. The result is null if none of them has one.
Ref<World> Viewport::find_world() const {
	if (own_world.is_valid()) {
		return own_world;
	}
	return world.is_valid() || !parent ? world : parent->find_world();
}

// Tells what is in the viewport's 3D world, up to viewports with a world of their own.
static void notify_world_change(Node *p_node, int p_what) {
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		Node *child = p_node->get_child(i);
		const Viewport *viewport = Object::cast_to<Viewport>(child);
		if (!child->is_inside_tree() || (viewport && (viewport->get_world().is_valid() || viewport->is_using_own_world()))) {
			continue;
		}
		// Nodes of other kinds aren't told, but the walk still goes below them, as a Spatial may
		// sit there.
		if (Object::cast_to<Spatial>(child) || Object::cast_to<WorldEnvironment>(child)) {
			child->notification(p_what);
		}
		notify_world_change(child, p_what);
	}
}

// Call it before `world` or `own_world` changes, so that `find_world` still gives the old world to
// those who are told.
void Viewport::_leave_world() {
	if (is_inside_tree()) {
		notify_world_change(this, Spatial::NOTIFICATION_EXIT_WORLD);
	}
}

void Viewport::_join_world() {
	if (is_inside_tree()) {
		notify_world_change(this, Spatial::NOTIFICATION_ENTER_WORLD);
		VisualServer::get_singleton()->viewport_set_scenario(viewport, _get_scenario());
		_follow_contacts();
	}
}

// Makes a world even when `world` is null, because a valid `own_world` is also the flag that says
// a copy is in use.
void Viewport::_copy_world() { own_world = world.is_valid() ? Ref<World>(world->duplicate()) : Ref<World>(memnew(World)); }

void Viewport::set_world(const Ref<World> &p_world) {
	if (world == p_world) {
		return;
	}
	_leave_world();
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// The signal is connected just while both worlds are valid. It has to be cut here, before
	// `world` names another one.
	if (own_world.is_valid() && world.is_valid()) {
		world->disconnect(changed, this, "_own_world_changed");
	}
	world = p_world;
	if (own_world.is_valid()) {
		_copy_world();
		if (world.is_valid()) {
			world->connect(changed, this, "_own_world_changed");
		}
	}
	_join_world();
}

void Viewport::set_use_own_world(bool p_enable) {
	if (p_enable == own_world.is_valid()) {
		return;
	}
	_leave_world();
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	if (p_enable) {
		_copy_world();
		if (world.is_valid()) {
			world->connect(changed, this, "_own_world_changed");
		}
	} else {
		own_world = Ref<World>();
		if (world.is_valid()) {
			world->disconnect(changed, this, "_own_world_changed");
		}
	}
	_join_world();
}

// The shared world has changed, so the copy is made anew, and the nodes leave and join around the
// swap.
void Viewport::_own_world_changed() {
	FAIL_IF(world.is_null());
	FAIL_IF(own_world.is_null());
	_leave_world();
	_copy_world();
	_join_world();
}

bool Viewport::is_using_own_world() const { return own_world.is_valid(); }

RID Viewport::_get_scenario() const {
	const Ref<World> shown = find_world();
	return shown.is_valid() ? shown->get_scenario() : RID();
}

void Viewport::update_worlds() {
	if (!is_inside_tree()) {
		return;
	}
	// Maps the visible rectangle back into canvas coordinates. With a canvas scaled by 2 and no
	// other transform, a view of 800 by 600 sees 400 by 300. `canvas_transform` counts here even
	// while the override is on.
	const Rect2 seen = (global_canvas_transform * canvas_transform).affine_inverse().xform(get_visible_rect());
	// Who is told may free the viewport.
	const Ref<World2D> shown = world_2d;
	const Ref<World> shown_3d = find_world();
	const uint64_t frame = get_tree()->get_frame();
	shown->get_indexer()._update_viewport(this, seen);
	shown->get_indexer()._update_visibility();
	if (shown_3d.is_valid()) {
		shown_3d->get_indexer()._update_visibility(frame);
	}
}

void Viewport::set_canvas_transform(const Transform2D &p_transform) {
	// Kept even while the override is on, so that `enable_canvas_transform_override` can send it
	// when the override ends.
	canvas_transform = p_transform;
	if (!canvas_transform_override_enabled) {
		_send_canvas_transform();
	}
}

void Viewport::_send_canvas_transform() {
	if (attached_canvas.is_valid()) {
		VisualServer::get_singleton()->viewport_set_canvas_transform(
				viewport, attached_canvas, canvas_transform_override_enabled ? canvas_transform_override : canvas_transform);
	}
}

void Viewport::enable_canvas_transform_override(bool p_enable) {
	if (canvas_transform_override_enabled != p_enable) {
		canvas_transform_override_enabled = p_enable;
		_send_canvas_transform();
	}
}

void Viewport::set_canvas_transform_override(const Transform2D &p_transform) {
	if (canvas_transform_override != p_transform) {
		canvas_transform_override = p_transform;
		if (canvas_transform_override_enabled) {
			_send_canvas_transform();
		}
	}
}

void Viewport::set_global_canvas_transform(const Transform2D &p_transform) {
	global_canvas_transform = p_transform;
	_send_global_canvas_transform();
}

void Viewport::_send_global_canvas_transform() {
	// Sends what `get_final_transform` gives, not the bare member.
	VisualServer::get_singleton()->viewport_set_global_canvas_transform(viewport, get_final_transform());
}
