/*
 * Implements the calls on areas that need more than a lookup and one answer: making them, placing
 * them in spaces and changing their shapes. Each call resolves its RIDs first and changes nothing
 * when one is unknown.
 */
#include "servers/physics_2d/physics_2d_server_sw.h"

// Tries the spaces first. An RID that is neither a space nor an area ends in `areas.get` and gives
// null.
Area2DSW *Physics2DServerSW::_get_area_or_default(const RID &p_area) const {
	return spaces.owns(p_area) ? spaces.getornull(p_area)->get_default_area() : areas.get(p_area);
}

RID Physics2DServerSW::area_create() { return _register(areas, memnew(Area2DSW)); }

// An empty RID takes the area out of its space, while an unknown one fails and leaves it where it
// is.
void Physics2DServerSW::area_set_space(RID p_area, RID p_space) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	Space2DSW *space = nullptr;
	if (p_space.is_valid()) {
		space = spaces.get(p_space);
		FAIL_IF(!space);
	}
	// Setting the same space again must not make the area leave and enter.
	if (area->get_space() != space) {
		area->set_space(space);
	}
}

void Physics2DServerSW::area_add_shape(RID p_area, RID p_shape, const Transform2D &p_transform, bool p_disabled) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	Shape2DSW *shape = shapes.get(p_shape);
	FAIL_IF(!shape);
	area->add_shape(shape, p_transform, p_disabled);
}

void Physics2DServerSW::area_set_shape(RID p_area, int p_shape_idx, RID p_shape) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	Shape2DSW *shape = shapes.get(p_shape);
	FAIL_IF(!shape);
	// Stricter than `area_add_shape`, which also takes a shape without data.
	FAIL_IF(!shape->is_configured());
	area->set_shape(p_shape_idx, shape);
}

RID Physics2DServerSW::area_get_shape(RID p_area, int p_shape_idx) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, RID());
	const Shape2DSW *shape = area->get_shape(p_shape_idx);
	FAIL_IF_V(!shape, RID());
	return shape->get_self();
}

void Physics2DServerSW::area_set_shape_disabled(RID p_area, int p_shape, bool p_disabled) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	FAIL_INDEX(p_shape, area->get_shape_count());
	// Stands before the flushing test, so that repeating the present state is no error in a
	// receiver.
	if (area->is_shape_set_as_disabled(p_shape) == p_disabled) {
		return;
	}
	FAIL_IF(area->get_space() && flushing_queries, FLUSHING_MESSAGE);
	area->set_shape_as_disabled(p_shape, p_disabled);
}

void Physics2DServerSW::area_set_monitorable(RID p_area, bool p_monitorable) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	// Applies even when the value stays the same; an area outside any space may be changed at any
	// time.
	FAIL_IF(area->get_space() && flushing_queries, FLUSHING_MESSAGE);
	area->set_monitorable(p_monitorable);
}
