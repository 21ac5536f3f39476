// The base of everything that lives in the plane of a viewport: 2D nodes and controls. Each owns an item of the rendering server and
// keeps it where the node is: below its parent's, or on the canvas of its layer or viewport. It chains the local transforms of its
// ancestors to a global one, and passes visibility on.
//
// What an item looks like is a list of commands, which the server keeps. `update` asks for a new list; the message queue then
// empties the old one and lets NOTIFICATION_DRAW, the signal "draw" and the script's `_draw` fill it with the calls that begin with
// `draw_`. However often an item asks, it is drawn once.
//
// An item counts from its parent when that is an item, too, unless it is set as top-level. Global transforms are lazy, worked out when they
// are asked for. Who wants to hear of changes gets NOTIFICATION_TRANSFORM_CHANGED from the tree, once however often things moved, and not
// again before somebody has asked for the new transform.
//
// Sources: canvas_item.cpp (tree, visibility, redraw), canvas_item_transform.cpp, canvas_item_draw.cpp, canvas_item_binding.cpp.
#pragma once

#include "core/math/transform_2d.h"
#include "core/object/queued_call.h"
#include "scene/textures/texture.h"
#include "scene/tree/node.h"

class CanvasLayer;
class Font;
class InputEvent;
class Material;
class Mesh;
class MultiMesh;
class ObjectGuard;
class StyleBox;
class World2D;

class CanvasItem : public Node {
	OBJECT_CLASS(CanvasItem, Node);

public:
	enum BlendMode : int {
		BLEND_MODE_MIX,
		BLEND_MODE_ADD,
		BLEND_MODE_SUB,
		BLEND_MODE_MUL,
		BLEND_MODE_PREMULT_ALPHA,
		BLEND_MODE_DISABLED,
	};

	enum {
		NOTIFICATION_DRAW = 30,
		NOTIFICATION_VISIBILITY_CHANGED = 31,
		NOTIFICATION_ENTER_CANVAS = 32,
		NOTIFICATION_EXIT_CANVAS = 33,
		// At once, to those that asked for it.
		NOTIFICATION_LOCAL_TRANSFORM_CHANGED = 35,
	};

private:
	static CanvasItem *current_item_drawn;

	// On the rendering server; empty only without one.
	RID item_rid;
	// Of all items that hang directly on the same canvas; empty for those below another item.
	StringName canvas_group;
	// The layer whose canvas the item is on; null for the viewport's own.
	CanvasLayer *enclosing_layer = nullptr;
	Color modulate = Color(1, 1, 1, 1);
	Color self_modulate = Color(1, 1, 1, 1);
	// Children that are in the tree, in the order in which they came.
	List<CanvasItem *> child_items;
	List<CanvasItem *>::Element *child_entry = nullptr;
	int light_mask = 1;
	Ref<Material> material;
	mutable Transform2D global_transform_cache;
	// The descendants' are stale, too, then.
	mutable bool global_transform_stale = true;
	// The item came into the tree and has not told yet that it is seen.
	bool first_draw_pending = false;
	bool visible = true;
	QueuedCall redraw;
	bool drawing = false;
	// What was drawn last may still be there.
	bool has_drawing = false;
	bool as_toplevel = false;
	bool draw_behind_parent = false;
	bool use_parent_material = false;
	bool transform_notify_blocked = false;
	bool transform_notify_enabled = false;
	bool local_transform_notify_enabled = false;

	void _attach_to_canvas();
	void _detach_from_canvas();
	void _raise_group();
	void _toplevel_raise_self();
	void _update_callback();
	void _draw_item(const ObjectGuard &p_guard);
	void _propagate_visibility(bool p_visible);
	void _propagate_transform_dirty();
	void _set_on_top(bool p_on_top) { set_draw_behind_parent(!p_on_top); }
	bool _is_on_top() const { return !draw_behind_parent; }

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_VISIBLE; }
	void on_order_changed() override;

	// For subclasses, after each change of their local transform.
	void announce_transform_change();
	// For subclasses whose rectangle changed.
	void item_rect_changed(bool p_size_changed = true);

public:
	CanvasItem();
	~CanvasItem() override;

	RID get_canvas_item() const { return item_rid; }
	// Null for an item that starts a chain of its own.
	CanvasItem *get_parent_item() const { return as_toplevel ? nullptr : cast_to<CanvasItem>(get_parent()); }
	void set_as_toplevel(bool p_enable);
	bool is_set_as_toplevel() const { return as_toplevel; }
	// 0 for the viewport's own canvas, both.
	int get_canvas_layer_number() const;
	ObjectID get_canvas_layer_id() const;

	void show();
	void hide();
	// Showing obeys the node's function switch, unlike `show`.
	void set_visible(bool p_visible);
	bool is_visible() const { return visible; }
	bool is_visible_in_tree() const;

	// Asks for a redraw. While the item is being drawn that does nothing.
	void update();
	// Null unless an item is being drawn just now.
	static CanvasItem *get_current_item_drawn() { return current_item_drawn; }

	virtual void set_light_mask(int p_light_mask);
	int get_light_mask() const { return light_mask; }
	// Colours the item and all below it, the second one only the item.
	void set_modulate(const Color &p_modulate);
	Color get_modulate() const { return modulate; }
	virtual void set_self_modulate(const Color &p_self_modulate);
	Color get_self_modulate() const { return self_modulate; }
	void set_draw_behind_parent(bool p_enable);
	bool is_draw_behind_parent_enabled() const { return draw_behind_parent; }
	virtual void set_material(const Ref<Material> &p_material);
	Ref<Material> get_material() const;
	virtual void set_use_parent_material(bool p_enable);
	bool get_use_parent_material() const { return use_parent_material; }

	// Transforms. Outside the tree only the local one is known.
	virtual Transform2D get_transform() const = 0;
	virtual Transform2D get_global_transform() const;
	// With the canvas's own transform: where the item is in its viewport.
	virtual Transform2D get_global_transform_with_canvas() const;
	Transform2D get_canvas_transform() const;
	Transform2D get_viewport_transform() const;
	Rect2 get_viewport_rect() const;
	// What the viewport shows of the item's canvas, in the canvas's coordinates.
	Rect2 get_shown_canvas_rect() const;
	RID get_canvas() const;
	Ref<World2D> get_world_2d() const;
	Vector2 get_global_mouse_position() const;
	Vector2 get_local_mouse_position() const;
	// From viewport coordinates to the item's own.
	Vector2 make_canvas_position_local(const Vector2 &p_screen_point) const;
	Ref<InputEvent> make_input_local(const Ref<InputEvent> &p_event) const;
	// What the anchors of child controls refer to.
	virtual Rect2 get_anchoring_rect() const { return Rect2(); }

	void set_notify_transform(bool p_enable);
	bool is_transform_notification_enabled() const { return transform_notify_enabled; }
	void set_notify_local_transform(bool p_enable) { local_transform_notify_enabled = p_enable; }
	bool is_local_transform_notification_enabled() const { return local_transform_notify_enabled; }
	void set_transform_notify_blocked(bool p_blocked) { transform_notify_blocked = p_blocked; }
	void force_update_transform();

	// Drawing, for NOTIFICATION_DRAW, the signal "draw" and `_draw`; only the two that draw meshes work at any time. What was drawn
	// first lies below. Angles are radians; a line of width 1 is a pixel wide at any scale.
	void draw_line(const Vector2 &p_from, const Vector2 &p_to, const Color &p_color, float p_width = 1, bool p_antialiased = false);
	// One connected line, with one colour or one for each point.
	void draw_polyline(const Vector<Vector2> &p_points, const Color &p_color, float p_width = 1, bool p_antialiased = false);
	void draw_polyline_colors(
			const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width = 1, bool p_antialiased = false);
	void draw_arc(const Vector2 &p_center, float p_radius, float p_start_angle, float p_end_angle, int p_point_count, const Color &p_color,
			float p_width = 1, bool p_antialiased = false);
	// A line between every two points.
	void draw_multiline(const Vector<Vector2> &p_points, const Color &p_color, float p_width = 1, bool p_antialiased = false);
	void draw_multiline_colors(
			const Vector<Vector2> &p_points, const Vector<Color> &p_colors, float p_width = 1, bool p_antialiased = false);
	// The width and smoothing are for the outline.
	void draw_rect(const Rect2 &p_rect, const Color &p_color, bool p_filled = true, float p_width = 1, bool p_antialiased = false);
	void draw_circle(const Vector2 &p_position, float p_radius, const Color &p_color);
	void draw_texture(const Ref<Texture> &p_texture, const Vector2 &p_position, const Color &p_modulate = Color(1, 1, 1),
			const Ref<Texture> &p_normal_map = Ref<Texture>());
	void draw_texture_rect(const Ref<Texture> &p_texture, const Rect2 &p_rect, bool p_tile, const Color &p_modulate = Color(1, 1, 1),
			bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>());
	void draw_texture_rect_region(const Ref<Texture> &p_texture, const Rect2 &p_rect, const Rect2 &p_src_rect,
			const Color &p_modulate = Color(1, 1, 1), bool p_transpose = false, const Ref<Texture> &p_normal_map = Ref<Texture>(),
			bool p_clip_uv = true);
	void draw_style_box(const Ref<StyleBox> &p_style_box, const Rect2 &p_rect);
	// A point, a line, a triangle or a quad, by the number of points.
	void draw_primitive(const Vector<Vector2> &p_points, const Vector<Color> &p_colors, const Vector<Vector2> &p_uvs,
			const Ref<Texture> &p_texture = Ref<Texture>(), float p_width = 1, const Ref<Texture> &p_normal_map = Ref<Texture>());
	void draw_polygon(const Vector<Vector2> &p_points, const Vector<Color> &p_colors, const Vector<Vector2> &p_uvs = Vector<Vector2>(),
			const Ref<Texture> &p_texture = Ref<Texture>(), const Ref<Texture> &p_normal_map = Ref<Texture>(), bool p_antialiased = false);
	void draw_colored_polygon(const Vector<Vector2> &p_points, const Color &p_color, const Vector<Vector2> &p_uvs = Vector<Vector2>(),
			const Ref<Texture> &p_texture = Ref<Texture>(), const Ref<Texture> &p_normal_map = Ref<Texture>(), bool p_antialiased = false);
	// From the left end of the baseline. With a `p_clip_w` of 0 or more the text ends before it gets wider.
	void draw_string(const Ref<Font> &p_font, const Vector2 &p_position, const String &p_text, const Color &p_modulate = Color(1, 1, 1),
			int p_clip_w = -1);
	// Returns how far the next character is.
	float draw_char(const Ref<Font> &p_font, const Vector2 &p_position, const String &p_char, const String &p_next,
			const Color &p_modulate = Color(1, 1, 1));
	void draw_mesh(const Ref<Mesh> &p_mesh, const Ref<Texture> &p_texture, const Ref<Texture> &p_normal_map = Ref<Texture>(),
			const Transform2D &p_transform = Transform2D(), const Color &p_modulate = Color(1, 1, 1));
	void draw_multimesh(
			const Ref<MultiMesh> &p_multimesh, const Ref<Texture> &p_texture, const Ref<Texture> &p_normal_map = Ref<Texture>());
	// For the commands that follow. The scale acts after the rotation, along the item's axes.
	void draw_set_transform(const Vector2 &p_position, float p_rotation, const Vector2 &p_scale);
	void draw_set_transform_matrix(const Transform2D &p_xform);
};
