// What a part of the tree is seen, heard and operated through. It owns a render target of the rendering server, on which the canvas
// of its 2D world, the canvas layers below it and its 3D world appear; the input of its nodes comes through it. The root of a tree is
// one. Others show up as the texture of `get_texture`, or in the window when they are attached to a rectangle of it.
//
// Every viewport has a 2D world of its own, unless it is given another one. Its canvas transform places that world on it. Without a
// 3D world of its own it shows that of the viewport above.
//
// An event goes to the nodes' `_input`, to the GUI, to `_unhandled_input` and `_unhandled_key_input`, and at last to the physics
// objects under the pointer, until somebody marks it as handled. With `handle_input_locally` the mark is the viewport's own.
//
// Sources: viewport.cpp (render target and size), viewport_worlds.cpp (worlds, transforms), viewport_cameras.cpp (with
// listeners), viewport_input.cpp, viewport_picking.cpp, viewport_picking_3d.cpp, viewport_binding.cpp. The GUI is a class of its own,
// `ViewportGUI`.
#pragma once

#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "scene/tree/node.h"

class Camera;
class CanvasLayer;
class CollisionObject;
class Control;
class InputEvent;
class InputEventWithModifiers;
class Listener;
class ObjectGuard;
class ViewportGUI;
class ViewportTexture;
class World;
class World2D;

class Viewport : public Node {
	OBJECT_CLASS(Viewport, Node);

	friend class ViewportTexture;

public:
	enum UpdateMode : int {
		UPDATE_DISABLED,
		UPDATE_ONCE,
		UPDATE_WHEN_VISIBLE,
		UPDATE_ALWAYS,
	};

	enum ClearMode : int {
		CLEAR_MODE_ALWAYS,
		CLEAR_MODE_NEVER,
		CLEAR_MODE_ONLY_NEXT_FRAME,
	};

	// The value is an index of the number of shadows.
	enum ShadowAtlasQuadrantSubdiv : int {
		SHADOW_ATLAS_QUADRANT_SUBDIV_DISABLED,
		SHADOW_ATLAS_QUADRANT_SUBDIV_1,
		SHADOW_ATLAS_QUADRANT_SUBDIV_4,
		SHADOW_ATLAS_QUADRANT_SUBDIV_16,
		SHADOW_ATLAS_QUADRANT_SUBDIV_64,
		SHADOW_ATLAS_QUADRANT_SUBDIV_256,
		SHADOW_ATLAS_QUADRANT_SUBDIV_1024,
		SHADOW_ATLAS_QUADRANT_SUBDIV_MAX,
	};

	enum MSAA : int {
		MSAA_DISABLED,
		MSAA_2X,
		MSAA_4X,
		MSAA_8X,
		MSAA_16X,
		// Scripts have no names for these two.
		MSAA_EXT_2X,
		MSAA_EXT_4X,
	};

	enum Usage : int {
		USAGE_2D,
		USAGE_2D_NO_SAMPLING,
		USAGE_3D,
		USAGE_3D_NO_EFFECTS,
	};

	enum DebugDraw : int {
		DEBUG_DRAW_DISABLED,
		DEBUG_DRAW_UNSHADED,
		DEBUG_DRAW_OVERDRAW,
		DEBUG_DRAW_WIREFRAME,
	};

	enum RenderInfo : int {
		RENDER_INFO_OBJECTS_IN_FRAME,
		RENDER_INFO_VERTICES_IN_FRAME,
		RENDER_INFO_MATERIAL_CHANGES_IN_FRAME = 3,
		RENDER_INFO_SHADER_CHANGES_IN_FRAME,
		RENDER_INFO_SURFACE_CHANGES_IN_FRAME,
		RENDER_INFO_DRAW_CALLS_IN_FRAME,
		RENDER_INFO_2D_ITEMS_IN_FRAME,
		RENDER_INFO_2D_DRAW_CALLS_IN_FRAME,
		RENDER_INFO_MAX,
	};

private:
	// The nearest one above; set when the viewport enters the tree.
	Viewport *parent = nullptr;
	// On the rendering server, which may be missing in a tool: the viewport, the texture that it renders to, and the world's canvas
	// while it shows that.
	RID viewport;
	RID render_target_texture;
	RID attached_canvas;
	// Shows the render target.
	Ref<ViewportTexture> texture;
	// All that are bound to this viewport, that one included.
	Set<ViewportTexture *> textures;

	// Pixels.
	Vector2 size;
	// Content is drawn at this size instead, stretched to the viewport's own when `size_override_stretch` is set.
	bool size_override = false;
	bool size_override_stretch = false;
	Vector2 size_override_size = Vector2(1, 1);
	Vector2 size_override_margin;
	// Where the viewport lies in its window; empty when it isn't shown there.
	Rect2 screen_attach_rect;
	RID win_rid;

	UpdateMode update_mode = UPDATE_WHEN_VISIBLE;
	ClearMode clear_mode = CLEAR_MODE_ALWAYS;
	Usage usage = USAGE_3D;
	MSAA msaa = MSAA_DISABLED;
	DebugDraw debug_draw = DEBUG_DRAW_DISABLED;
	int shadow_atlas_size = 0;
	ShadowAtlasQuadrantSubdiv shadow_atlas_quadrant_subdiv[4] = {};
	bool arvr = false;
	bool render_direct_to_screen = false;
	bool transparent_bg = false;
	bool vflip = false;
	bool use_fxaa = false;
	bool use_debanding = false;
	bool hdr = true;
	bool disable_3d = false;
	bool keep_3d_linear = false;
	bool snap_controls_to_pixels = true;
	bool main_viewport = false;

	// Never null.
	Ref<World2D> world_2d;
	Ref<World> world;
	// Shown instead: a copy of `world`, or an empty one.
	Ref<World> own_world;
	Transform2D canvas_transform;
	Transform2D canvas_transform_override;
	bool canvas_transform_override_enabled = false;
	Transform2D global_canvas_transform;
	Transform2D stretch_transform;
	int canvas_sort_counter = 0;
	// Layers that show here. The null entry stands for the viewport's own canvas.
	Set<CanvasLayer *> canvas_layers;

	bool audio_listener = false;
	bool audio_listener_2d = false;
	// The listeners in the viewport's 3D world, and the one that counts; null for the camera.
	Set<Listener *> listeners;
	Listener *listener = nullptr;
	Set<Camera *> cameras;
	Camera *camera = nullptr;
	// The current one hears just now that it no longer is.
	bool is_changing_camera = false;
	// Looks at the 3D world instead of the current camera, for a debugger.
	struct CameraOverride {
		enum Projection { NONE, PERSPECTIVE, ORTHOGONAL };

		RID rid;
		Transform transform;
		Projection projection = NONE;
		float fov = 0;
		float size = 0;
		float z_near = 0;
		float z_far = 0;
	} camera_override;

	StringName input_group;
	StringName unhandled_input_group;
	StringName unhandled_key_input_group;
	bool handle_input_locally = true;
	bool locally_handled = false;
	bool gui_disable_input = false;
	ViewportGUI *const gui;

	// The physics objects under the pointer. All objects are kept by id, since whatever they are told may free them.
	bool physics_object_picking = false;
	struct WaitingPick {
		Ref<InputEvent> event;
		// The pointer has gone elsewhere meanwhile: what lay under it hears of the event, but isn't entered any more.
		bool is_over = false;
	};
	// Until the next pass, which comes with each physics frame.
	List<WaitingPick> picking_queue;
	// Mouse buttons, and fingers as -1 - index, that went down during a pause or beside the container that shows the viewport.
	Set<int> unheard_presses;
	// With the frame in which the pointer was last seen over each.
	Map<ObjectID, uint64_t> hovered_2d;
	ObjectID hovered_3d_id = 0;
	ObjectID captured_3d_id = 0;
	// Where the pointer was last; a pass without news of it asks again, since objects move, too.
	bool has_last_pointer = false;
	Vector2 last_pointer_position;
	struct PointerState {
		bool alt = false;
		bool control = false;
		bool shift = false;
		bool meta = false;
		// A bit for each button.
		int mouse_mask = 0;
	} last_pointer_state;
	// Of the last event that a 3D object got.
	Transform last_pick_object_transform;
	Transform last_pick_camera_transform;
	ObjectID last_pick_object_id = 0;

	// What collides, drawn while that is debugged.
	RID debug_contacts_2d_item;
	RID debug_contacts_3d_multimesh;
	RID debug_contacts_3d_instance;

	void _enter_tree();
	void _exit_tree();
	void _begin_showing_contacts();
	void _end_showing_contacts();
	// In the worlds that are shown now.
	void _follow_contacts();
	void _show_contacts();
	void _update_stretch_transform();
	void _send_global_canvas_transform();

	void _enter_world_2d();
	void _exit_world_2d();
	void _send_canvas_transform();
	RID _get_scenario() const;
	void _leave_world();
	void _join_world();
	void _copy_world();
	void _own_world_changed();
	void _choose_listener();
	void _choose_camera();

	// The tree calls these for every viewport; they reach the nodes that asked for input, last in tree order first.
	void _vp_input(const Ref<InputEvent> &p_event);
	void _vp_unhandled_input(const Ref<InputEvent> &p_event);
	void _vp_input_text(const String &p_text);
	bool _is_input_for_me(const InputEvent *p_event) const;
	bool _is_attached_to_screen() const { return screen_attach_rect.size.x != 0 && screen_attach_rect.size.y != 0; }
	Transform2D _window_to_viewport_transform() const;
	Vector2 _parent_window_offset() const;
	Ref<InputEvent> _event_to_viewport(const Ref<InputEvent> &p_event) const;

	void _process_picking(bool p_ignore_paused);
	bool _picks_during_pause() const;
	static int _get_pressed(const InputEvent *p_event);
	bool _misses_container(const InputEvent *p_event);
	void _pass_over_pick(const Ref<InputEvent> &p_event);
	void _remember_pointer(const InputEventWithModifiers *p_event);
	Ref<InputEvent> _make_motion_at_rest() const;
	static bool _is_motion_at_rest(const Ref<InputEvent> &p_event);
	void _pick_2d(
			const ObjectGuard &p_guard, const Ref<InputEvent> &p_event, const Vector2 &p_position, bool p_hovers, bool p_ignore_paused);
	template <typename Predicate>
	void _leave_hovered_2d(Predicate p_predicate);
	// What a ray through a point of the screen has met.
	struct PickedPlace {
		Vector2 on_screen{ 1e20f, 1e20f };
		ObjectID object = 0;
		Vector3 position;
		Vector3 normal;
		int shape = 0;
	};
	void _pick_3d(const Ref<InputEvent> &p_event, const Vector2 &p_position, bool p_hovers, bool p_ignore_paused, PickedPlace &r_last);
	void _send_pick_event_3d(CollisionObject *p_object, const Ref<InputEvent> &p_event, const PickedPlace &p_place);
	void _hover_3d(ObjectID p_id);
	void _release_hover_3d(bool p_paused_only);

	// For the message queue and signals.
	void _gui_show_tooltip();
	void _gui_remove_focus();
	void _post_gui_grab_click_focus();
	void _subwindow_visibility_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	Viewport();
	~Viewport() override;

	// The render target.
	RID get_viewport_rid() const { return viewport; }
	// As big as the viewport; users get the newest picture. Upside down unless `vflip` is set.
	Ref<ViewportTexture> get_texture() const;
	void set_size(const Vector2 &p_size);
	Vector2 get_size() const { return size; }
	void set_size_override(bool p_enable, const Vector2 &p_size = Vector2(-1, -1), const Vector2 &p_margin = Vector2());
	bool is_size_override_enabled() const { return size_override; }
	Vector2 get_size_override() const { return size_override_size; }
	void set_size_override_stretch(bool p_enable);
	bool is_size_override_stretch_enabled() const { return size_override_stretch; }
	void set_attach_to_screen_rect(const Rect2 &p_rect);
	Rect2 get_attach_to_screen_rect() const { return screen_attach_rect; }
	// What its content sees.
	Rect2 get_visible_rect() const;
	void set_use_render_direct_to_screen(bool p_enable);
	bool is_using_render_direct_to_screen() const { return render_direct_to_screen; }
	void set_transparent_background(bool p_enable);
	bool has_transparent_background() const { return transparent_bg; }
	void set_vflip(bool p_enable);
	bool get_vflip() const { return vflip; }
	void set_clear_mode(ClearMode p_mode);
	ClearMode get_clear_mode() const { return clear_mode; }
	void set_update_mode(UpdateMode p_mode);
	UpdateMode get_update_mode() const { return update_mode; }
	void set_msaa(MSAA p_msaa);
	MSAA get_msaa() const { return msaa; }
	void set_use_fxaa(bool p_enable);
	bool get_use_fxaa() const { return use_fxaa; }
	void set_use_debanding(bool p_enable);
	bool get_use_debanding() const { return use_debanding; }
	void set_hdr(bool p_enable);
	bool get_hdr() const { return hdr; }
	void set_usage(Usage p_usage);
	Usage get_usage() const { return usage; }
	void set_debug_draw(DebugDraw p_debug_draw);
	DebugDraw get_debug_draw() const { return debug_draw; }
	void set_keep_3d_linear(bool p_keep_3d_linear);
	bool get_keep_3d_linear() const { return keep_3d_linear; }
	void set_disable_3d(bool p_disable);
	bool is_3d_disabled() const { return disable_3d; }
	void set_shadow_atlas_size(int p_size);
	int get_shadow_atlas_size() const { return shadow_atlas_size; }
	void set_shadow_atlas_quadrant_subdiv(int p_quadrant, ShadowAtlasQuadrantSubdiv p_subdiv);
	ShadowAtlasQuadrantSubdiv get_shadow_atlas_quadrant_subdiv(int p_quadrant) const;
	void set_use_arvr(bool p_use);
	bool use_arvr() const { return arvr; }
	int get_render_info(RenderInfo p_info) const;
	void set_snap_controls_to_pixels(bool p_enabled) { snap_controls_to_pixels = p_enabled; }
	bool is_snap_controls_to_pixels_enabled() const { return snap_controls_to_pixels; }

	// The one that fills the main window.
	void set_main_viewport(bool p_enabled);
	void set_win_rid(const RID &p_window);
	RID get_win_rid() const { return win_rid; }
	// Redraws all items below, up to other viewports.
	void update_canvas_items();

	// Worlds.
	void set_world(const Ref<World> &p_world);
	Ref<World> get_world() const;
	Ref<World> find_world() const;
	void set_use_own_world(bool p_enable);
	bool is_using_own_world() const;
	void set_world_2d(const Ref<World2D> &p_world_2d);
	Ref<World2D> get_world_2d() const;
	Ref<World2D> find_world_2d() const;
	// Tells the notifiers of both worlds what became visible; the tree calls it with every step.
	void update_worlds();

	void set_canvas_transform(const Transform2D &p_transform);
	Transform2D get_canvas_transform() const { return canvas_transform; }
	void set_global_canvas_transform(const Transform2D &p_transform);
	Transform2D get_global_canvas_transform() const { return global_canvas_transform; }
	// From the viewport's content to its pixels.
	Transform2D get_final_transform() const { return stretch_transform * global_canvas_transform; }
	// For a debugger: shown instead of the canvas transform.
	void enable_canvas_transform_override(bool p_enable);
	void set_canvas_transform_override(const Transform2D &p_transform);

	// For canvas layers only, when they begin and end to show here.
	void register_canvas_layer(CanvasLayer *p_layer) { canvas_layers.insert(p_layer); }
	void unregister_canvas_layer(CanvasLayer *p_layer) { canvas_layers.erase(p_layer); }
	// The places of the items that hang directly on the world's canvas, which the tree gives out in its own order.
	int next_canvas_sort_index() { return canvas_sort_counter++; }
	void reset_canvas_sort_index() { canvas_sort_counter = 0; }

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

	// For cameras only; what is invisible is not taken. The one that comes and goes as the current camera is notified with 50 and 51.
	bool register_camera(Camera *p_camera);
	bool has_camera(Camera *p_camera) const { return cameras.has(p_camera); }
	void unregister_camera(Camera *p_camera);
	void set_current_camera(Camera *p_camera);
	void make_next_camera_current(const Camera *p_excluded);
	Camera *get_camera() const { return camera; }
	void attach_xr_main_camera(const Camera *p_camera);
	void attach_xr_sub_camera(const Camera *p_camera);
	Vector2 get_camera_coords(const Vector2 &p_point) const { return get_final_transform().xform(p_point); }

	// For a debugger: its own look at the 3D world. What is set while the override is off is lost.
	void enable_camera_override(bool p_enable);
	void set_camera_override_transform(const Transform &p_transform);
	void set_camera_override_perspective(float p_fov, float p_z_near, float p_z_far);
	void set_camera_override_orthogonal(float p_size, float p_z_near, float p_z_far);

	// Input. These two take events in the viewport's own coordinates, from whoever shows it.
	void input(const Ref<InputEvent> &p_local_event);
	void unhandled_input(const Ref<InputEvent> &p_local_event);
	// This lets go of the physics objects under the pointer, too.
	void set_input_as_handled();
	bool is_input_handled() const;
	void set_handle_input_locally(bool p_enable) { handle_input_locally = p_enable; }
	bool is_handling_input_locally() const { return handle_input_locally; }
	void set_disable_input(bool p_disable);
	bool is_input_disabled() const { return gui_disable_input; }
	static bool is_mouse_captured();
	Vector2 get_mouse_position() const;
	void warp_mouse(const Vector2 &p_to_position);
	// In pixels of the window that shows the viewport.
	Vector2 get_place_in_window(const Vector2 &p_point) const;
	void set_physics_object_picking(bool p_enable);
	bool get_physics_object_picking() const { return physics_object_picking; }
	// Tells the objects under the pointer that it left; with `p_paused_only` those that a pause has stopped.
	void release_pick_hover(bool p_paused_only);

	ViewportGUI &get_gui() const { return *gui; }
	// The open popup that takes the clicks; null without one.
	Control *get_modal_stack_top() const;
	bool gui_has_modal_stack() const;
	Variant gui_get_drag_data() const;
	bool gui_is_dragging() const;
};
