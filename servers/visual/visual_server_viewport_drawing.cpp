// How viewports are drawn: which ones, in which order, and what goes into the picture of each.
#include "core/engine/display_server.h"
#include "servers/arvr/arvr_server.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_canvas.h"
#include "servers/visual/visual_server_globals.h"
#include "servers/visual/visual_server_viewport.h"

using Light = RasterizerCanvas::Light;
using LightOccluderInstance = RasterizerCanvas::LightOccluderInstance;

// Viewports that others show come before those that show them, and those in a window last.
void VisualServerViewport::_sort_active_viewports() {
	// The place makes equal entries keep their present order, whatever the sort does with ties. A
	// root at depth 0, its child at 1 and its grandchild at 2, none in a window, come out as
	// grandchild, child, root.
	struct Order {
		bool is_on_screen;
		int depth;
		uint32_t place;
		Viewport *viewport;

		bool operator<(const Order &p_order) const {
			if (is_on_screen != p_order.is_on_screen) {
				return p_order.is_on_screen;
			}
			return depth != p_order.depth ? depth > p_order.depth : place < p_order.place;
		}
	};
	LocalVector<Order> order;
	order.reserve(active_viewports.size());
	// Parents may form a circle, and this bound ends the walk. With just two active viewports that
	// are each other's parent, both get depth 2 and keep their places.
	const int max_depth = active_viewports.size();
	for (Viewport *viewport : active_viewports) {
		int depth = 0;
		for (const Viewport *above = viewport; depth < max_depth && viewport_owner.owns(above->parent); ++depth) {
			above = viewport_owner.getornull(above->parent);
		}
		order.push_back({ viewport->screen_rect.size != Size2(), depth, order.size(), viewport });
	}
	order.sort();
	for (uint32_t i = 0; i < order.size(); ++i) {
		active_viewports[i] = order[i].viewport;
	}

	// Each place goes to the first that waits for no other; when all do, they wait in a circle, and the order stays.
	uint32_t end = 0;
	for (uint32_t place = 0; place < order.size(); ++place) {
		// Places are handed out within two groups, first those outside a window and then those in
		// one. The entries of order aren't moved along with active_viewports, but as no viewport
		// leaves its group, is_on_screen still fits the place.
		while (end < order.size() && order[end].is_on_screen == order[place].is_on_screen) {
			++end;
		}
		for (uint32_t i = place; i < end; ++i) {
			if (!_has_to_wait(i, place, end)) {
				Viewport **const viewports = active_viewports.begin();
				// Brings the one found to the front and moves those it passes back by one, in
				// unchanged order: A, B, C becomes C, A, B when C is the first that needn't wait.
				std::rotate(viewports + place, viewports + i, viewports + i + 1);
				break;
			}
		}
	}
}

// For one of those that get the places from `p_begin` to `p_end`.
bool VisualServerViewport::_has_to_wait(uint32_t p_index, uint32_t p_begin, uint32_t p_end) const {
	const Viewport *viewport = active_viewports[p_index];
	// Those before p_begin have their places already, so nobody has to wait for them.
	for (uint32_t i = p_begin; i < p_end; ++i) {
		const Viewport *other = active_viewports[i];
		// Children stand before their parents already, unless they wait themselves.
		if (i != p_index && ((i < p_index && other->parent == viewport->self) || viewport->shown.has(other->self))) {
			return true;
		}
	}
	return false;
}

// Has to follow the drawing of p_viewport directly: the marks of use were emptied before, so those
// found now come from this picture. The list made here steers the order of the next frame through
// _has_to_wait().
void VisualServerViewport::_note_shown(Viewport *p_viewport) {
	LocalVector<RID> shown;
	for (const Viewport *other : active_viewports) {
		// The mark is taken before the comparison, so that the viewport's own mark goes too.
		// Otherwise the next viewport drawn would seem to have shown this one.
		if (VSG::storage->render_target_take_use(other->render_target) && other != p_viewport) {
			shown.push_back(other->self);
			if (!p_viewport->shown.has(other->self)) {
				// It may have come too late for this picture.
				VSG::request_redraw();
			}
		}
	}
	p_viewport->shown = std::move(shown);
}

// A yes under a limit moves last_frame_usec on and so uses up the interval. Ask once for each
// viewport and frame, and only when it would really be drawn.
bool VisualServerViewport::_is_due(Viewport *p_viewport) {
	if (!p_viewport->frame_rate_limited) {
		return true;
	}
	if (p_viewport->frame_rate <= 0) {
		return false;
	}
	const uint64_t interval = 1000000 / p_viewport->frame_rate;
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	// At 60 pictures a second the interval is 16666. After 20000 microseconds last_frame_usec
	// moves on by 16666, which leaves 3334 over, and the next picture is due 13332 later. After
	// 33332 or more the count starts afresh from now, so a long pause isn't followed by a burst.
	const uint64_t elapsed = now - p_viewport->last_frame_usec;
	if (elapsed < interval) {
		return false;
	}
	// What is left of the time counts for the next one, so that the rate is right on average.
	p_viewport->last_frame_usec = elapsed < interval * 2 ? p_viewport->last_frame_usec + interval : now;
	return true;
}

// One run sorts the viewports, empties the marks of use, draws and shows each viewport in turn,
// and at last looks for those that were wanted too late. The ARVR interface is held from the start
// of the run to its end.
void VisualServerViewport::draw_viewports() {
	if (ARVRServer *server = ARVRServer::get_singleton()) {
		arvr_interface = server->get_primary_interface();
		server->process_interfaces();
	}
	VSG::scene_render->set_current_eye(ARVRInterface::EYE_MONO);
	_sort_active_viewports();
	for (const Viewport *vp : active_viewports) {
		// No viewport did what was done between the frames.
		VSG::storage->render_target_take_use(vp->render_target);
	}

	for (Viewport *vp : active_viewports) {
		if (vp->update_mode == VisualServer::VIEWPORT_UPDATE_DISABLED) {
			continue;
		}
		CONTINUE_IF(!vp->render_target.is_valid());
		const bool is_visible = vp->screen_rect != Rect2() || vp->update_mode != VisualServer::VIEWPORT_UPDATE_WHEN_VISIBLE ||
				VSG::storage->render_target_was_used(vp->render_target);
		vp->was_passed_over = !is_visible;
		// The own size counts here, because size may still be that of a headset.
		if (!is_visible || vp->own_size.x <= 1 || vp->own_size.y <= 1) {
			continue;
		}
		const bool is_stereo = vp->use_arvr && arvr_interface.is_valid();
		const bool is_due = _is_due(vp);
		// Outside a window nothing is left to do without a new picture. In one, the last picture
		// is shown again below.
		if (!is_due && vp->screen_rect == Rect2()) {
			continue;
		}
		HVKDisplayServer::get_singleton()->make_current(vp->window_rid);
		if (is_due) {
			// Before drawing, since a viewport may show itself.
			VSG::storage->render_target_clear_used(vp->render_target);
			VSG::storage->hvk_render_target_set_win_rid(vp->render_target, vp->window_rid);
			if (is_stereo) {
				_draw_stereo(vp);
			} else {
				_draw_mono(vp);
			}
			_note_shown(vp);
			VSG::scene_render->set_debug_draw_mode(VisualServer::VIEWPORT_DEBUG_DRAW_DISABLED);
			if (vp->update_mode == VisualServer::VIEWPORT_UPDATE_ONCE) {
				vp->update_mode = VisualServer::VIEWPORT_UPDATE_DISABLED;
			}
		}
		if (!is_stereo) {
			// The window has another buffer in each frame, so it gets the picture even when nothing was drawn.
			_show_in_window(vp);
		}
		HVKDisplayServer::get_singleton()->swap_buffers(vp->window_rid);
	}
	for (const Viewport *vp : active_viewports) {
		// Somebody has begun to show it: the next frame draws it, even when nothing else changes.
		if (vp->was_passed_over && vp->update_mode == VisualServer::VIEWPORT_UPDATE_WHEN_VISIBLE && vp->own_size.x > 1 &&
				vp->own_size.y > 1 && VSG::storage->render_target_was_used(vp->render_target)) {
			VSG::request_redraw();
		}
	}
	arvr_interface.unref();
}

void VisualServerViewport::_draw_mono(Viewport *p_viewport) {
	RasterizerStorage *storage = VSG::storage;
	storage->set_stereo_rendering(false);
	storage->hvk_set_3dvision_state(p_viewport->render_target, false);
	storage->render_target_set_external_texture(p_viewport->render_target, 0, 0);
	// After a drawing for a headset size is still that of the headset, so the record and the
	// target go back to the own size before the target is drawn into.
	if (p_viewport->size != p_viewport->own_size) {
		p_viewport->size = p_viewport->own_size;
		_place_render_target(p_viewport);
	}
	VSG::rasterizer->set_current_render_target(p_viewport->render_target);
	VSG::scene_render->set_debug_draw_mode(p_viewport->debug_draw);
	storage->render_info_begin_capture();
	VSG::scene_render->set_flip_screen(false);

	_draw_viewport(p_viewport, ARVRInterface::EYE_MONO);

	// A picture that nothing was drawn into is cleared when it is left.
	VSG::rasterizer->set_current_render_target(RID());
	// Leaving the target can still cause a clearing, so the capture goes on until that is done.
	storage->render_info_end_capture();
	for (int i = 0; i < VisualServer::VIEWPORT_RENDER_INFO_MAX; ++i) {
		p_viewport->render_info[i] = storage->get_captured_render_info(VisualServer::RenderInfo(i));
	}
}

void VisualServerViewport::_show_in_window(const Viewport *p_viewport) {
	// A picture that was drawn in the window is there already, and an empty rectangle means that
	// it is shown nowhere.
	if (p_viewport->screen_rect != Rect2() && !_is_drawn_in_window(p_viewport)) {
		VSG::rasterizer->hvk_blit_render_target_to_screen(p_viewport->render_target, p_viewport->screen_rect,
				HVKDisplayServer::get_singleton()->get_window_size(p_viewport->window_rid), p_viewport->screen);
	}
}

void VisualServerViewport::_draw_viewport(Viewport *p_viewport, ARVRInterface::Eyes p_eye) {
	// An environment may want the canvases up to a layer behind the 3D view, which then is drawn in between.
	bool has_canvas_background = false;
	int background_max_layer = 0;
	if (!p_viewport->hide_canvas && !p_viewport->disable_environment && VSG::scene->has_scenario(p_viewport->scenario)) {
		const RID environment = VSG::scene->scenario_get_environment(p_viewport->scenario);
		if (VSG::scene_render->is_environment(environment)) {
			has_canvas_background = VSG::scene_render->environment_get_background(environment) == VisualServer::ENV_BG_CANVAS;
			background_max_layer = VSG::scene_render->environment_get_canvas_max_layer(environment);
		}
	}

	if (p_viewport->clear_mode != VisualServer::VIEWPORT_CLEAR_NEVER) {
		VSG::rasterizer->clear_render_target(p_viewport->transparent_background ? Color(0, 0, 0, 0) : clear_color);
		if (p_viewport->clear_mode == VisualServer::VIEWPORT_CLEAR_ONLY_NEXT_FRAME) {
			p_viewport->clear_mode = VisualServer::VIEWPORT_CLEAR_NEVER;
		}
	}
	if (!has_canvas_background && _can_draw_3d(p_viewport)) {
		_draw_viewport_3d(p_viewport, p_eye);
	}
	if (p_viewport->hide_canvas) {
		return;
	}
	const Rect2 clip_rect(Vector2(), p_viewport->size);
	// The steps build on one another: _cull_lights() needs the canvases with their transforms, and
	// _update_light_shadows() needs the list and the rectangle that _cull_lights() leaves.
	_gather_canvases(p_viewport, &canvas_order);
	_cull_lights(clip_rect);
	if (lights_with_shadow) {
		_update_light_shadows();
	}
	canvas_order.sort();
	VSG::rasterizer->restore_render_target(!has_canvas_background && _can_draw_3d(p_viewport));

	for (const CanvasOrder &order : canvas_order) {
		// From here on has_canvas_background means that the 3D view is still to come, and it is
		// reset so that the view is drawn once. With 0 as the highest background layer and
		// canvases on layers -1 and 1, the one on -1 is drawn first, then the 3D view, then the
		// one on 1.
		if (has_canvas_background && order.get_stacking_layer() > background_max_layer) {
			_draw_3d_layer(p_viewport, p_eye);
			has_canvas_background = false;
		}
		Light *lights = nullptr;
		for (Light *light = lights_in_sight; light; light = light->filter_next_ptr) {
			// Compares the layer itself, not the one from stacking, which a negative sublayer
			// lowers. The chain through next_ptr is built anew for each canvas; the one through
			// filter_next_ptr must stay whole, since the next canvas walks it again.
			if (order.layer >= light->layer_min && order.layer <= light->layer_max) {
				light->next_ptr = lights;
				lights = light;
			}
		}
		VSG::canvas->render_canvas(order.canvas, order.transform, lights, lights_with_mask, clip_rect, order.layer);
		if (has_canvas_background && order.get_stacking_layer() == background_max_layer) {
			_draw_3d_layer(p_viewport, p_eye);
			has_canvas_background = false;
		}
	}
	// Reached when no canvas came up to the background layer, or when there is none: the 3D view
	// then is drawn last.
	if (has_canvas_background) {
		_draw_3d_layer(p_viewport, p_eye);
	}
}

bool VisualServerViewport::_can_draw_3d(const Viewport *p_viewport) {
	return !p_viewport->disable_3d && !p_viewport->usage_disables_3d && VSG::scene->has_camera(p_viewport->camera);
}

void VisualServerViewport::_draw_3d_layer(Viewport *p_viewport, ARVRInterface::Eyes p_eye) {
	if (_can_draw_3d(p_viewport)) {
		_draw_viewport_3d(p_viewport, p_eye);
	} else {
		VSG::scene->render_empty_scene(p_viewport->scenario, p_viewport->get_shadow_atlas());
	}
}

void VisualServerViewport::_draw_viewport_3d(Viewport *p_viewport, ARVRInterface::Eyes p_eye) {
	const RID camera = p_viewport->camera;
	const RID scenario = p_viewport->scenario;
	const bool is_on_stereo_screen = StereoOutput::singleton && StereoOutput::singleton->is_active();
	// The interface also serves viewports without use_arvr while a stereo screen is active. The
	// view of the companion camera is for use_arvr alone.
	if (arvr_interface.is_valid() && (p_viewport->use_arvr || is_on_stereo_screen)) {
		VSG::scene->render_camera(arvr_interface.ptr(), p_eye, camera, scenario, p_viewport->size, p_viewport->get_shadow_atlas());
		if (p_viewport->use_arvr) {
			_draw_xr_main_camera(p_viewport, p_eye);
		}
	} else {
		VSG::scene->render_camera(camera, scenario, p_viewport->size, p_viewport->get_shadow_atlas());
	}
	// True in the first call and false from then on, since the exchange resets the member as it
	// reads it.
	if (std::exchange(is_first_3d_view, false)) {
		VSG::scene_render->update_shadow_atlas_msm();
	}
}

Transform2D VisualServerViewport::_compose_canvas_transform(
		const Viewport *p_viewport, const VisualServerCanvas::Canvas *p_canvas, const Viewport::CanvasData &p_data) {
	Transform2D transform = p_viewport->global_canvas_transform;
	float scale = 1;
	// Just the direct parent counts, and only if this viewport shows it too; otherwise its
	// transform and parent_scale are left out. In the product of global, parent and own transform,
	// the own one acts on a point first.
	if (const auto *parent = p_viewport->canvas_map.find(p_canvas->parent)) {
		transform *= parent->value().transform;
		scale = p_canvas->parent_scale;
	}
	transform *= p_data.transform;
	if (scale != 1 && !VSG::canvas->disable_scale) {
		// Around the middle of the picture.
		const Vector2 middle = Vector2(p_viewport->size) / 2;
		// In a picture of 800 by 600 with scale 0.5, an origin at (100, 100) moves to (-300,
		// -200), shrinks to (-150, -100) and moves back to (250, 200).
		transform.set_origin(transform.get_origin() - middle);
		transform.scale(Size2(scale, scale));
		transform.set_origin(transform.get_origin() + middle);
	}
	return transform;
}

// In the order in which the canvases were made.
void VisualServerViewport::_gather_canvases(const Viewport *p_viewport, LocalVector<CanvasOrder> *r_canvases) {
	r_canvases->clear();
	for (const auto &entry : p_viewport->canvas_map) {
		VisualServerCanvas::Canvas *canvas = VSG::canvas->canvas_owner.getornull(entry.key);
		const Viewport::CanvasData &data = entry.value;
		// The layer counts in steps of 4294967296: layer 2 with sublayer 3 gives 8589934595. Layer
		// 1 with sublayer -1 gives 4294967295, one below layer 1 with sublayer 0.
		const int64_t stacking = int64_t(data.layer) * (int64_t(1) << 32) + data.sublayer;
		r_canvases->push_back({ stacking, data.layer, entry.key, canvas, _compose_canvas_transform(p_viewport, canvas, data) });
	}
}

Vector<RID> VisualServerViewport::get_canvases_in_order(const RID &p_viewport) const {
	const Viewport *viewport = viewport_owner.getornull(p_viewport);
	FAIL_IF_V(!viewport, Vector<RID>());
	// A list of its own, since canvas_order belongs to the viewport being drawn. Gathering and
	// sorting are the same as in _draw_viewport(), so the order is too.
	LocalVector<CanvasOrder> canvases;
	_gather_canvases(viewport, &canvases);
	canvases.sort();
	Vector<RID> rids;
	for (const CanvasOrder &order : canvases) {
		rids.push_back(order.rid);
	}
	return rids;
}

// The lights of all canvases light all canvases.
void VisualServerViewport::_cull_lights(const Rect2 &p_clip_rect) {
	// The links inside the lights still hold the lists of the last drawing; starting from null
	// drops them.
	lights_in_sight = nullptr;
	lights_with_shadow = nullptr;
	lights_with_mask = nullptr;
	for (const CanvasOrder &order : canvas_order) {
		for (Light *light : order.canvas->lights) {
			if (!light->enabled || light->texture.is_null()) {
				continue;
			}
			const Size2 size = VSG::storage->texture_size_with_proxy(light->texture) * light->scale;
			// A texture of 256 by 256 with scale 0.5 and no offset gives a size of 128 by 128 and
			// a rectangle from (-64, -64) to (64, 64). The caches hold for this drawing alone: a
			// canvas shown by two viewports gets them computed for each.
			light->rect_cache = Rect2(light->texture_offset - size / 2, size);
			light->xform_cache = order.transform * light->xform;
			if (p_clip_rect.intersects_transformed(light->xform_cache, light->rect_cache)) {
				light->filter_next_ptr = lights_in_sight;
				lights_in_sight = light;
				// Leads from the unit square to the rectangle of the light and then into the
				// picture. Its inverse turns a place in the picture into 0 to 1 across the
				// texture. A light without area, as with scale 0, has no inverse and gets the
				// identity.
				Transform2D from_rect(Vector2(size.x, 0), Vector2(0, size.y), light->rect_cache.position);
				from_rect = light->xform_cache * from_rect;
				light->light_shader_xform = from_rect.basis_determinant() != 0 ? from_rect.affine_inverse() : Transform2D();
				light->light_shader_pos = light->xform_cache.get_origin();
				if (light->shadow_buffer.is_valid()) {
					const Rect2 rect = light->xform_cache.xform(light->rect_cache);
					// The first light replaces the rectangle of the last drawing, and later ones
					// widen it, so shadow_rect means nothing while lights_with_shadow is null.
					shadow_rect = lights_with_shadow ? shadow_rect.merge(rect) : rect;
					light->radius_cache = size.length();
					light->shadows_next_ptr = lights_with_shadow;
					lights_with_shadow = light;
				}
				if (light->mode == VisualServer::CANVAS_LIGHT_MODE_MASK) {
					light->mask_next_ptr = lights_with_mask;
					lights_with_mask = light;
				}
			}
			VSG::canvas_render->light_internal_update(light->light_internal, light);
		}
	}
}

void VisualServerViewport::_update_light_shadows() {
	LightOccluderInstance *occluders = nullptr;
	for (const CanvasOrder &order : canvas_order) {
		for (LightOccluderInstance *occluder : order.canvas->occluders) {
			if (!occluder->enabled || occluder->polygon_buffer.is_null()) {
				continue;
			}
			occluder->xform_cache = order.transform * occluder->xform;
			// Tested against the rectangle of the lights and not the picture, since an occluder
			// outside the picture can throw its shadow into it. The one list serves each light
			// below.
			if (shadow_rect.intersects_transformed(occluder->xform_cache, occluder->aabb_cache)) {
				occluder->next = occluders;
				occluders = occluder;
			}
		}
	}
	for (Light *light = lights_with_shadow; light; light = light->shadows_next_ptr) {
		const Transform2D from_light = light->xform_cache;
		// The inverse leads from the picture into the space of the light. The two distances come
		// from the diagonal of its rectangle: for 128 by 128 the radius is about 181, which gives
		// about 0.181 and 199.
		VSG::canvas_render->canvas_light_shadow_buffer_update(light->shadow_buffer,
				from_light.basis_determinant() != 0 ? from_light.affine_inverse() : Transform2D(), light->item_shadow_mask,
				float(double(light->radius_cache) / 1000), float(double(light->radius_cache) * 1.1), occluders,
				&light->shadow_matrix_cache);
		// The light needs the matrix of these shadows, not that of the last frame's.
		VSG::canvas_render->light_internal_update(light->light_internal, light);
	}
}
