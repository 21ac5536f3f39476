// What a part of the tree is seen and heard through: it has a size, and its nodes' input comes through it. The root of a tree is one.
//
// Every viewport has a 2D world of its own, unless it is given another one. Its canvas transform places that world on it.
#pragma once

#include "core/containers/set.h"
#include "core/math/transform_2d.h"
#include "scene/tree/node.h"

class InputEvent;
class Listener;
class World2D;

class Viewport : public Node {
	OBJECT_CLASS(Viewport, Node);

	Vector2 size;
	// Content is drawn at this size instead, stretched to the viewport's own when `size_override_stretch` is set.
	bool size_override = false;
	bool size_override_stretch = false;
	Vector2 size_override_size = Vector2(1, 1);
	Vector2 size_override_margin;
	Rect2 to_screen_rect;

	// The nearest one above; set when the viewport enters the tree.
	Viewport *parent = nullptr;
	// Never null.
	Ref<World2D> world_2d;
	// On the rendering server, which may be missing in a tool: the viewport, and the world's canvas while it shows that.
	RID viewport;
	RID attached_canvas;
	Transform2D canvas_transform;
	Transform2D global_canvas_transform;
	Transform2D stretch_transform;

	bool audio_listener = false;
	bool audio_listener_2d = false;
	// The listeners in the viewport's 3D world, and the one that counts; null for the camera.
	Set<Listener *> listeners;
	Listener *listener = nullptr;

	void _update_stretch_transform();
	void _enter_world_2d();
	void _exit_world_2d();
	void _choose_listener();

	// The tree calls these for every viewport; they reach the nodes that asked for input, last in tree order first.
	void _vp_input(const Ref<InputEvent> &p_event);
	void _vp_unhandled_input(const Ref<InputEvent> &p_event);
	void _vp_input_text(const String &p_text) {}

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	Viewport();
	~Viewport() override;

	RID get_viewport_rid() const { return viewport; }
	void set_size(const Vector2 &p_size);
	Vector2 get_size() const { return size; }
	void set_size_override(bool p_enable, const Vector2 &p_size = Vector2(-1, -1), const Vector2 &p_margin = Vector2());
	bool is_size_override_enabled() const { return size_override; }
	Vector2 get_size_override() const { return size_override_size; }
	void set_size_override_stretch(bool p_enable);
	bool is_size_override_stretch_enabled() const { return size_override_stretch; }
	// Where the viewport lies in its window.
	void set_attach_to_screen_rect(const Rect2 &p_rect) { to_screen_rect = p_rect; }
	Rect2 get_attach_to_screen_rect() const { return to_screen_rect; }
	// What its content sees.
	Rect2 get_visible_rect() const;

	void set_world_2d(const Ref<World2D> &p_world_2d);
	Ref<World2D> get_world_2d() const;
	Ref<World2D> find_world_2d() const;
	void set_canvas_transform(const Transform2D &p_transform);
	Transform2D get_canvas_transform() const { return canvas_transform; }
	void set_global_canvas_transform(const Transform2D &p_transform) { global_canvas_transform = p_transform; }
	Transform2D get_global_canvas_transform() const { return global_canvas_transform; }
	Transform2D get_final_transform() const { return stretch_transform * global_canvas_transform; }

	// Whether sounds in the world are heard from here.
	void set_as_audio_listener(bool p_enable) { audio_listener = p_enable; }
	bool is_audio_listener() const { return audio_listener; }
	void set_as_audio_listener_2d(bool p_enable) { audio_listener_2d = p_enable; }
	bool is_audio_listener_2d() const { return audio_listener_2d; }

	// For listeners only. Returns whether there is no other.
	bool register_listener(Listener *p_listener);
	void unregister_listener(Listener *p_listener);
	void set_current_listener(Listener *p_listener) { listener = p_listener; }
	void make_next_listener_current(const Listener *p_excluded);
	Listener *get_listener() const { return listener; }

	void set_input_as_handled();
	bool is_input_handled() const;
};
