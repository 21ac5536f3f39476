/*
 * Opens, sizes and closes a native window for a viewport, and fills in the rendering server's
 * records about the walls. `open` creates the window and makes it known to the viewport, the OS
 * layer and the scene tree; `close` takes these ties back. The window's RID links them, and the
 * setters for size, position and fullscreen do nothing while it is invalid. `_update_window_size`
 * brings the viewport to the window's real size after opening, after such a change, and when the
 * internal process step notices another size.
 */
#include "scene/viewport/hvk_render_window.h"

#include "core/engine/display_server.h"
#include "core/math/truncation.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/tree/scene_tree.h"
#include "servers/visual/hvk_cave_info.h"
#include "servers/visual/visual_server.h"

HVKRenderWindow::HVKRenderWindow() {
	set_name("HVKRenderWindow");
	set_handle_input_locally(false);
	// Asked for at the first opening. Later this holds the size the window last had, so opening it
	// again brings that back.
	win_size = Vector2(880, 500);
}

Vector2 HVKRenderWindow::_get_centre_position() const {
	const OS *os = OS::get_singleton();
	// Middle of the main window minus half of this one: for 1920x1080 at (100, 50) and a size of
	// 880x500 that is (620, 340).
	const Vector2 position = os->get_real_window_size() * 0.5 + os->get_window_position() - win_size * 0.5;
	return Vector2(std::trunc(position.x), std::trunc(position.y));
}

void HVKRenderWindow::open() {
	if (is_open()) {
		show_window();
		return;
	}
	OS *os = OS::get_singleton();
	OS::VideoMode mode;
	mode.width = truncate_to_int(win_size.x);
	mode.height = truncate_to_int(win_size.y);
	mode.resizable = true;
	mode.quad_buffered_stereo = os->get_video_mode().quad_buffered_stereo;
	const RID window = HVKDisplayServer::get_singleton()->create_window(mode);
	// Nothing has been changed up to here, so after a failure `open` can simply be called again.
	FAIL_IF(!window.is_valid(), "Can't open another window.");

	opened = true;
	// Has to come before `_update_window_size`, which gives up without a valid RID.
	set_win_rid(window);
	os->window_attach_node(window, this);
	os->window_set_title(window, get_title());
	if (is_always_on_top()) {
		os->window_set_always_on_top(window, true);
	}

	VisualServer *server = VisualServer::get_singleton();
	server->viewport_set_hide_canvas(get_viewport_rid(), true);
	set_usage(USAGE_3D);
	set_use_render_direct_to_screen(true);
	set_use_arvr(true);
	// Made at the first opening and kept through closing, until the node is deleted.
	if (!own_camera.is_valid()) {
		own_camera = server->camera_create();
	}
	if (!get_camera()) {
		server->viewport_attach_camera(get_viewport_rid(), own_camera);
	}
	// The new size is announced by a signal whose listeners may free this node; the steps below
	// would then use a dead object.
	const ObjectGuard guard(this);
	_update_window_size();
	if (!guard) {
		return;
	}

	SceneTree *tree = SceneTree::get_singleton();
	if (tree) {
		tree->register_render_window(window, this);
	}
	if (is_inside_tree()) {
		// Closing has put an end to drawing. Before the first time it is drawn already, and a second start would be refused.
		server->viewport_set_active(get_viewport_rid(), false);
		server->viewport_set_active(get_viewport_rid(), true);
	} else if (tree && tree->get_root() && !get_parent()) {
		// Deferred, because the root may be busy with its children just now. Entering the tree
		// then starts the drawing. A node that has a parent outside the tree waits for that parent
		// to enter.
		tree->get_root()->call_deferred("add_child", this);
	}
}

void HVKRenderWindow::close(bool p_close_from_os) {
	if (!is_open()) {
		return;
	}
	// Cleared first, so that a nested call returns at once. The RID is copied because the member
	// is emptied before the OS layer needs it.
	opened = false;
	const RID window = get_win_rid();
	VisualServer::get_singleton()->viewport_set_active(get_viewport_rid(), false);
	// Without a window it would get the input of the main one.
	set_attach_to_screen_rect(Rect2());
	set_win_rid(RID());
	if (SceneTree *tree = SceneTree::get_singleton()) {
		tree->register_render_window(window, nullptr);
	}
	OS *os = OS::get_singleton();
	os->window_attach_node(window, nullptr);
	// When the platform reports the closing, it takes care of the window itself.
	if (!p_close_from_os) {
		os->window_close(window);
	}
}

void HVKRenderWindow::_update_window_size() {
	if (!get_win_rid().is_valid()) {
		return;
	}
	// The size the window really has, which need not be the one that was asked for.
	win_size = HVKDisplayServer::get_singleton()->get_window_size(get_win_rid());
	set_attach_to_screen_rect(Rect2(Vector2(), win_size));
	// Stretch and override both go, so that one pixel of the viewport is one pixel of the window.
	set_size_override_stretch(false);
	// Whoever hears of the new size may free the window.
	const ObjectGuard guard(this);
	set_size(win_size);
	if (guard) {
		set_size_override(false, Vector2());
	}
}

void HVKRenderWindow::set_win_size(const Vector2 &p_size) {
	if (get_win_rid().is_valid()) {
		OS::get_singleton()->window_set_size(get_win_rid(), p_size);
		_update_window_size();
	}
}

void HVKRenderWindow::set_win_position(const Vector2 &p_position) {
	if (get_win_rid().is_valid()) {
		OS::get_singleton()->window_set_position(get_win_rid(), p_position);
	}
}

void HVKRenderWindow::centre_window() { set_win_position(_get_centre_position()); }

void HVKRenderWindow::set_fullscreen(bool p_enable) {
	if (get_win_rid().is_valid()) {
		OS::get_singleton()->window_set_fullscreen(get_win_rid(), p_enable);
		// Switching changes the window's size, and the viewport has to follow.
		_update_window_size();
	}
}

// A server with a thread of its own answers once it has done everything before, and draws nothing until it is told to: so long the
// record may be written.
Hvk_Cave_Info &HVKRenderWindow::_get_cave_info(int p_viewport_id) {
	return *VisualServer::get_singleton()->hvk_get_cave_info(p_viewport_id);
}

void HVKRenderWindow::set_cave_viewport_id(int p_viewport_id) {
	// The record is filed under the number and also carries it. Of the wall setters, this one
	// alone ties the viewport to a wall; the others just write to the record of the number given.
	_get_cave_info(p_viewport_id).cave_id = p_viewport_id;
	VisualServer::get_singleton()->viewport_set_cave_id(get_viewport_rid(), p_viewport_id);
}

void HVKRenderWindow::set_display_size(int p_viewport_id, const Vector2 &p_size) { _get_cave_info(p_viewport_id).display_size = p_size; }

void HVKRenderWindow::set_display_center(int p_viewport_id, const Vector3 &p_display_center) {
	_get_cave_info(p_viewport_id).display_center = p_display_center;
}

void HVKRenderWindow::set_head_rotation(int p_viewport_id, const Vector3 &p_head_rotation) {
	_get_cave_info(p_viewport_id).head_rotation = p_head_rotation;
}

void HVKRenderWindow::set_cave_win_positon(int p_viewport_id, const Vector2 &p_position) {
	_get_cave_info(p_viewport_id).win_position = p_position;
}

void HVKRenderWindow::_notification(int p_what) {
	switch (p_what) {
		// While the window is closed, `win_size` is compared with itself, so nothing happens.
		case NOTIFICATION_INTERNAL_PROCESS:
			// The user may change it, too. A minimized window has no size.
			if (const Vector2 size = is_open() ? HVKDisplayServer::get_singleton()->get_window_size(get_win_rid()) : win_size;
					size != win_size && size.x > 0 && size.y > 0) {
				_update_window_size();
			}
			break;
		case NOTIFICATION_PREDELETE:
			// The window still exists at this point, so it is closed here as well. That also stops
			// the drawing before the camera is freed.
			close(false);
			if (own_camera.is_valid()) {
				VisualServer::get_singleton()->free(own_camera);
			}
			break;
	}
}

void HVKRenderWindow::_bind_methods() {
	// Scripts pass a vector to `open`, which `_open` ignores: the size comes from `win_size`.
	ClassDB::bind_method({ "open" }, &HVKRenderWindow::_open);
	ClassDB::bind_method({ "centre_window" }, &HVKRenderWindow::centre_window);
	ClassDB::bind_method({ "set_win_position", "new_position" }, &HVKRenderWindow::set_win_position);
	ClassDB::bind_method({ "set_win_size", "new_size" }, &HVKRenderWindow::set_win_size);
	ClassDB::bind_method({ "set_fullscreen", "enable" }, &HVKRenderWindow::set_fullscreen);
	ClassDB::bind_method({ "close", "close_from_os" }, &HVKRenderWindow::close);
	ClassDB::bind_method({ "set_cave_viewport_id", "viewport_id" }, &HVKRenderWindow::set_cave_viewport_id);
	ClassDB::bind_method({ "set_display_size", "viewport_id", "size" }, &HVKRenderWindow::set_display_size);
	ClassDB::bind_method({ "set_display_center", "viewport_id", "display_center" }, &HVKRenderWindow::set_display_center);
	ClassDB::bind_method({ "set_head_rotation", "viewport_id", "head_rotation" }, &HVKRenderWindow::set_head_rotation);
	ClassDB::bind_method({ "set_cave_win_positon", "viewport_id", "position" }, &HVKRenderWindow::set_cave_win_positon);
}
