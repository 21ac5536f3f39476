// Lights of canvases, and what throws shadows in them.
#include "servers/visual/rasterizer/rasterizer_storage.h"
#include "servers/visual/visual_server_canvas.h"
#include "servers/visual/visual_server_globals.h"

using Light = RasterizerCanvas::Light;
using LightOccluderInstance = RasterizerCanvas::LightOccluderInstance;

RID VisualServerCanvas::canvas_light_create() {
	Light *light = memnew(Light);
	light->light_internal = VSG::canvas_render->light_internal_create();
	return canvas_light_owner.make_rid(light);
}

// Without a canvas, or with one that isn't there, it only leaves the old one.
template <typename T>
static void _attach(const RID_Owner<VisualServerCanvas::Canvas> &p_canvases, const RID &p_canvas, T *p_record,
		Set<T *, VisualServerCanvas::ById> VisualServerCanvas::Canvas::*p_list) {
	// The stored RID is followed without a check, so it must be null or name a canvas that still
	// exists: a canvas has to be cleared from its records before it goes. Erasing ahead of the
	// insertion also lets a record that is attached to its present canvas again end up in the list
	// once.
	if (p_record->canvas.is_valid()) {
		(p_canvases.getornull(p_record->canvas)->*p_list).erase(p_record);
	}
	// An RID that the owner doesn't know is stored as null, which keeps that rule and makes the
	// next attach skip the erasing.
	p_record->canvas = p_canvases.owns(p_canvas) ? p_canvas : RID();
	if (p_record->canvas.is_valid()) {
		(p_canvases.getornull(p_canvas)->*p_list).insert(p_record);
	}
}

void VisualServerCanvas::canvas_light_attach_to_canvas(const RID &p_light, const RID &p_canvas) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	_attach(canvas_owner, p_canvas, clight, &Canvas::lights);
}

void VisualServerCanvas::canvas_light_set_enabled(const RID &p_light, bool p_enabled) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->enabled = p_enabled;
}

void VisualServerCanvas::canvas_light_set_scale(const RID &p_light, float p_scale) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->scale = p_scale;
}

void VisualServerCanvas::canvas_light_set_transform(const RID &p_light, const Transform2D &p_transform) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->xform = p_transform;
}

void VisualServerCanvas::canvas_light_set_texture(const RID &p_light, const RID &p_texture) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->texture = p_texture;
}

void VisualServerCanvas::canvas_light_set_texture_offset(const RID &p_light, const Vector2 &p_offset) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->texture_offset = p_offset;
}

void VisualServerCanvas::canvas_light_set_color(const RID &p_light, const Color &p_color) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->color = p_color;
}

void VisualServerCanvas::canvas_light_set_height(const RID &p_light, float p_height) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->height = p_height;
}

void VisualServerCanvas::canvas_light_set_energy(const RID &p_light, float p_energy) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->energy = p_energy;
}

// Both ends belong to the range, as _mask_lights skips a light for a z below z_min or above z_max:
// 0 and 0 leave z 0 alone, and a minimum above the maximum matches nothing.
void VisualServerCanvas::canvas_light_set_z_range(const RID &p_light, int p_min_z, int p_max_z) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->z_min = p_min_z;
	clight->z_max = p_max_z;
}

void VisualServerCanvas::canvas_light_set_layer_range(const RID &p_light, int p_min_layer, int p_max_layer) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->layer_min = p_min_layer;
	clight->layer_max = p_max_layer;
}

// _mask_lights considers an item if its light_mask shares at least one bit with this: a mask of 6
// meets an item with 3, as both contain the bit of value 2, and 0 meets none.
void VisualServerCanvas::canvas_light_set_item_cull_mask(const RID &p_light, int p_mask) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->item_mask = p_mask;
}

void VisualServerCanvas::canvas_light_set_item_shadow_cull_mask(const RID &p_light, int p_mask) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->item_shadow_mask = p_mask;
}

void VisualServerCanvas::canvas_light_set_mode(const RID &p_light, VisualServer::CanvasLightMode p_mode) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->mode = p_mode;
}

void VisualServerCanvas::canvas_light_set_shadow_enabled(const RID &p_light, bool p_enabled) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	// There is no separate flag: shadows are on as long as the light holds a buffer. Returning
	// when nothing changes keeps a second buffer from replacing the first without freeing it, and
	// a null RID from being freed.
	if (clight->shadow_buffer.is_valid() == p_enabled) {
		return;
	}
	if (p_enabled) {
		clight->shadow_buffer = VSG::storage->canvas_light_shadow_buffer_create(clight->shadow_buffer_size);
	} else {
		// The exchange leaves the field null, which the test above reads as off.
		VSG::storage->free(std::exchange(clight->shadow_buffer, RID()));
	}
}

void VisualServerCanvas::canvas_light_set_shadow_buffer_size(const RID &p_light, int p_size) {
	FAIL_IF(p_size < 32 || p_size > 16384);
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	// Rounded up before the comparison, so 100 and then 120 both mean 128 and the second call
	// keeps the buffer.
	const int size = next_power_of_2(p_size);
	if (size == clight->shadow_buffer_size) {
		return;
	}
	// Kept even while shadows are off, as canvas_light_set_shadow_enabled creates the buffer with
	// this size.
	clight->shadow_buffer_size = size;
	if (clight->shadow_buffer.is_valid()) {
		// A buffer gets its size at creation, so a light with shadows trades it for a new one;
		// nothing is copied over.
		VSG::storage->free(clight->shadow_buffer);
		clight->shadow_buffer = VSG::storage->canvas_light_shadow_buffer_create(size);
	}
}

void VisualServerCanvas::canvas_light_set_shadow_gradient_length(const RID &p_light, float p_length) {
	FAIL_IF(p_length < 0);
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->shadow_gradient_length = p_length;
}

void VisualServerCanvas::canvas_light_set_shadow_filter(const RID &p_light, VisualServer::CanvasLightShadowFilter p_filter) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->shadow_filter = p_filter;
}

void VisualServerCanvas::canvas_light_set_shadow_color(const RID &p_light, const Color &p_color) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->shadow_color = p_color;
}

void VisualServerCanvas::canvas_light_set_shadow_smooth(const RID &p_light, float p_smooth) {
	Light *clight = canvas_light_owner.get(p_light);
	FAIL_IF(!clight);
	clight->shadow_smooth = p_smooth;
}

RID VisualServerCanvas::canvas_light_occluder_create() { return canvas_light_occluder_owner.make_rid(memnew(LightOccluderInstance)); }

void VisualServerCanvas::canvas_light_occluder_attach_to_canvas(const RID &p_occluder, const RID &p_canvas) {
	LightOccluderInstance *occluder = canvas_light_occluder_owner.get(p_occluder);
	FAIL_IF(!occluder);
	_attach(canvas_owner, p_canvas, occluder, &Canvas::occluders);
}

void VisualServerCanvas::canvas_light_occluder_set_enabled(const RID &p_occluder, bool p_enabled) {
	LightOccluderInstance *occluder = canvas_light_occluder_owner.get(p_occluder);
	FAIL_IF(!occluder);
	occluder->enabled = p_enabled;
}

// Occluder and polygon refer to each other: the occluder holds the polygon's RID, the polygon
// lists the occluder in owners. Both sides have to change together, since the polygon's setters
// write through owners.
void VisualServerCanvas::canvas_light_occluder_set_polygon(const RID &p_occluder, const RID &p_polygon) {
	LightOccluderInstance *occluder = canvas_light_occluder_owner.get(p_occluder);
	FAIL_IF(!occluder);
	// Without this, later changes of the old polygon would still overwrite the caches of this
	// occluder.
	if (occluder->polygon.is_valid()) {
		canvas_light_occluder_polygon_owner.getornull(occluder->polygon)->owners.erase(occluder);
	}
	// Cleared before the new RID is looked up, so that a null or unknown polygon leaves the
	// occluder with none, rather than with one whose owners no longer list it.
	occluder->polygon = RID();
	occluder->polygon_buffer = RID();
	if (p_polygon.is_null()) {
		return;
	}
	LightOccluderPolygon *occluder_poly = canvas_light_occluder_polygon_owner.getornull(p_polygon);
	FAIL_IF(!occluder_poly);
	occluder_poly->owners.insert(occluder);
	occluder->polygon = p_polygon;
	// This RID stays the same when the polygon gets another shape. The rectangle and the cull mode
	// below are copies, which canvas_occluder_polygon_set_shape_as_lines and
	// canvas_occluder_polygon_set_cull_mode refresh through owners.
	occluder->polygon_buffer = occluder_poly->occluder;
	occluder->aabb_cache = occluder_poly->aabb;
	occluder->cull_cache = occluder_poly->cull_mode;
}

void VisualServerCanvas::canvas_light_occluder_set_transform(const RID &p_occluder, const Transform2D &p_transform) {
	LightOccluderInstance *occluder = canvas_light_occluder_owner.get(p_occluder);
	FAIL_IF(!occluder);
	occluder->xform = p_transform;
}

void VisualServerCanvas::canvas_light_occluder_set_light_mask(const RID &p_occluder, int p_mask) {
	LightOccluderInstance *occluder = canvas_light_occluder_owner.get(p_occluder);
	FAIL_IF(!occluder);
	occluder->light_mask = p_mask;
}

RID VisualServerCanvas::canvas_occluder_polygon_create() {
	LightOccluderPolygon *polygon = memnew(LightOccluderPolygon);
	polygon->occluder = VSG::storage->canvas_light_occluder_create();
	return canvas_light_occluder_polygon_owner.make_rid(polygon);
}

void VisualServerCanvas::canvas_occluder_polygon_set_shape(
		const RID &p_occluder_polygon, const PoolVector<Vector2> &p_shape, bool p_closed) {
	const int count = p_shape.size();
	// Too few points for an outline go on as they are: none clears the shape, two are one line
	// whether closed or not, and a single one is refused there for its odd count.
	if (count < 3) {
		canvas_occluder_polygon_set_shape_as_lines(p_occluder_polygon, p_shape);
		return;
	}
	PoolVector<Vector2> lines;
	// Four points give four lines and eight ends if closed, three lines and six ends if open.
	const int line_count = p_closed ? count : count - 1;
	FAIL_IF(lines.resize(line_count * 2) != OK);
	{
		const PoolVector<Vector2>::Read points = p_shape.read();
		const PoolVector<Vector2>::Write ends = lines.write();
		for (int i = 0; i < line_count; ++i) {
			ends[i * 2] = points[i];
			// The remainder matters for the closing line alone: with four points, i = 3 leads back
			// to point 0, while an open outline stops at i = 2.
			ends[i * 2 + 1] = points[(i + 1) % count];
		}
	}
	canvas_occluder_polygon_set_shape_as_lines(p_occluder_polygon, lines);
}

void VisualServerCanvas::canvas_occluder_polygon_set_shape_as_lines(const RID &p_occluder_polygon, const PoolVector<Vector2> &p_shape) {
	LightOccluderPolygon *occluder_poly = canvas_light_occluder_polygon_owner.get(p_occluder_polygon);
	FAIL_IF(!occluder_poly);
	// Two points in a row make one line, so an odd count is refused, before anything has changed.
	FAIL_IF(p_shape.size() & 1);
	occluder_poly->aabb = Rect2();
	{
		const PoolVector<Vector2>::Read points = p_shape.read();
		for (int i = 0; i < p_shape.size(); ++i) {
			if (i == 0) {
				// The first point sets the corner, as growing from the empty rectangle would take
				// in the origin: (10, 10) and (20, 15) give a size of (10, 5), not (20, 15).
				// Without points the rectangle stays empty.
				occluder_poly->aabb.position = points[i];
			} else {
				occluder_poly->aabb.expand_to(points[i]);
			}
		}
	}
	VSG::storage->canvas_light_occluder_set_polylines(occluder_poly->occluder, p_shape);
	for (LightOccluderInstance *owner : occluder_poly->owners) {
		owner->aabb_cache = occluder_poly->aabb;
	}
}

void VisualServerCanvas::canvas_occluder_polygon_set_cull_mode(
		const RID &p_occluder_polygon, VisualServer::CanvasOccluderPolygonCullMode p_mode) {
	LightOccluderPolygon *occluder_poly = canvas_light_occluder_polygon_owner.get(p_occluder_polygon);
	FAIL_IF(!occluder_poly);
	// Stored here for occluders that get this polygon later; the loop below reaches those that
	// have it now.
	occluder_poly->cull_mode = p_mode;
	for (LightOccluderInstance *owner : occluder_poly->owners) {
		owner->cull_cache = p_mode;
	}
}
