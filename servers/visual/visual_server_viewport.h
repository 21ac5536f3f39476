// The viewports of the rendering server. Each has a render target and a shadow atlas of its own, looks through a camera into a
// scenario, and shows canvases above one another. What is finished goes to a window, or is used as a texture.
//
// The sources _drawing and _stereo draw them.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "servers/arvr/stereo_output.h"
#include "servers/visual/hvk_cave_info.h"
#include "servers/visual/visual_server_canvas.h"

class VisualServerViewport {
public:
	static constexpr int NO_CAVE_ID = ARVRInterface::NO_CAVE_ID;
	static constexpr int MAX_PICTURE_SIZE = 16384;

	struct Viewport : RID_Data {
		struct CanvasData {
			Transform2D transform;
			// Higher ones are drawn later; the sublayer decides between equal layers.
			int layer = 0;
			int sublayer = 0;
		};

		RID self;
		// Drawn after this one.
		RID parent;
		// Of its picture: its own, or that of the headset while it is drawn for one.
		Size2i size;
		Size2i own_size;
		RID camera;
		RID scenario;
		// Of the companion viewer.
		RID xr_main_camera;
		RID xr_sub_camera;

		RID render_target;
		RID shadow_atlas;
		int shadow_atlas_size = 0;

		// Where the picture goes in the window; all zero while it goes nowhere. An empty window is the main one.
		Rect2 screen_rect;
		int screen = 0;
		RID window_rid;
		// The wall of a room whose walls are screens.
		int cave_id = NO_CAVE_ID;

		VisualServer::ViewportUpdateMode update_mode = VisualServer::VIEWPORT_UPDATE_WHEN_VISIBLE;
		VisualServer::ViewportClearMode clear_mode = VisualServer::VIEWPORT_CLEAR_ALWAYS;
		VisualServer::ViewportDebugDraw debug_draw = VisualServer::VIEWPORT_DEBUG_DRAW_DISABLED;
		bool transparent_background = false;
		bool use_arvr = false;
		// The root viewport of the scene tree.
		bool main_viewport = false;
		bool render_direct_to_screen = false;
		bool hide_scenario = false;
		bool hide_canvas = false;
		bool disable_environment = false;
		bool disable_3d = false;
		bool usage_disables_3d = false;
		bool keep_3d_linear = false;

		// The viewports whose pictures it used when it was drawn last.
		LocalVector<RID> shown;
		// Nobody had shown it when its turn came in the last frame.
		bool was_passed_over = false;

		bool frame_rate_limited = false;
		// No more pictures a second than this; none at all below 1.
		int frame_rate = 0;
		uint64_t last_frame_usec = 0;

		int render_info[VisualServer::VIEWPORT_RENDER_INFO_MAX] = {};

		Transform2D global_canvas_transform;
		Map<RID, CanvasData> canvas_map;

		// What views get: without room for shadows nobody sees those of suns either.
		RID get_shadow_atlas() const { return shadow_atlas_size == 0 ? RID() : shadow_atlas; }
	};

	RID_Owner<Viewport> viewport_owner;

private:
	// A canvas in the viewport that is being drawn.
	struct CanvasOrder {
		int64_t stacking;
		int layer;
		RID rid;
		VisualServerCanvas::Canvas *canvas;
		Transform2D transform;

		// One less than the layer itself when the sublayer is negative.
		int get_stacking_layer() const { return int(stacking >> 32); }
		bool operator<(const CanvasOrder &p_order) const {
			return stacking != p_order.stacking ? stacking < p_order.stacking : rid < p_order.rid;
		}
	};

	LocalVector<Viewport *> active_viewports;
	Map<int, Hvk_Cave_Info> cave_infos;
	Color clear_color{ 0, 0, 0, 1 };

	// Of the viewport that is being drawn. The lists are linked through the lights: those in sight, and among them those that throw
	// shadows, which all lie in the rectangle, and those that mask.
	LocalVector<CanvasOrder> canvas_order;
	RasterizerCanvas::Light *lights_in_sight = nullptr;
	RasterizerCanvas::Light *lights_with_shadow = nullptr;
	RasterizerCanvas::Light *lights_with_mask = nullptr;
	Rect2 shadow_rect;

	// While viewports are drawn; null when there is none.
	Ref<ARVRInterface> arvr_interface;

	// The first 3D view of a run makes shadows anew that were prepared before the settings held.
	bool is_first_3d_view = true;

	static bool _is_drawn_in_window(const Viewport *p_viewport);
	static void _place_render_target(const Viewport *p_viewport);

	void _sort_active_viewports();
	bool _has_to_wait(uint32_t p_index, uint32_t p_begin, uint32_t p_end) const;
	void _note_shown(Viewport *p_viewport);
	static bool _is_due(Viewport *p_viewport);
	void _draw_mono(Viewport *p_viewport);
	static void _show_in_window(const Viewport *p_viewport);
	void _draw_viewport(Viewport *p_viewport, ARVRInterface::Eyes p_eye);

	static bool _can_draw_3d(const Viewport *p_viewport);
	void _draw_3d_layer(Viewport *p_viewport, ARVRInterface::Eyes p_eye);
	void _draw_viewport_3d(Viewport *p_viewport, ARVRInterface::Eyes p_eye);

	static Transform2D _compose_canvas_transform(
			const Viewport *p_viewport, const VisualServerCanvas::Canvas *p_canvas, const Viewport::CanvasData &p_data);
	static void _gather_canvases(const Viewport *p_viewport, LocalVector<CanvasOrder> *r_canvases);
	void _cull_lights(const Rect2 &p_clip_rect);
	void _update_light_shadows();

	void _draw_stereo(Viewport *p_viewport);
	// False while the headset isn't ready and has no size yet.
	static bool _take_eye_size(Viewport *p_viewport, const Size2 &p_size);
	void _draw_for_headset(Viewport *p_viewport);
	void _draw_for_stereo_screen(Viewport *p_viewport, StereoOutput *p_output);
	void _draw_eye(Viewport *p_viewport, ARVRInterface::Eyes p_eye, StereoOutput *p_output);
	void _draw_xr_main_camera(Viewport *p_viewport, ARVRInterface::Eyes p_eye);

public:
	VisualServerViewport() = default;
	VisualServerViewport(const VisualServerViewport &) = delete;
	VisualServerViewport &operator=(const VisualServerViewport &) = delete;
	~VisualServerViewport();

#define VIEWPORT_CALL(m_route, m_result, m_name, m_parameters, m_arguments) m_result m_name m_parameters;
#include "servers/visual/visual_server_calls.inc"

	void set_default_clear_color(const Color &p_color) { clear_color = p_color; }
	// From the lowest to the highest.
	Vector<RID> get_canvases_in_order(const RID &p_viewport) const;

	// Everything that is active and due, and then to the screen with it.
	void draw_viewports();

	// False, without a report, when the handle isn't a viewport.
	bool free(const RID &p_rid);
};
