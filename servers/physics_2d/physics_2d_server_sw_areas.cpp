#include "servers/physics_2d/physics_2d_server_sw.h"

Area2DSW *Physics2DServerSW::_get_area_or_default(const RID &p_area) const {
	return spaces.owns(p_area) ? spaces.getornull(p_area)->get_default_area() : areas.get(p_area);
}

RID Physics2DServerSW::area_create() { return _register(areas, memnew(Area2DSW)); }

void Physics2DServerSW::area_set_space(RID p_area, RID p_space) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	Space2DSW *space = nullptr;
	if (p_space.is_valid()) {
		space = spaces.get(p_space);
		FAIL_IF(!space);
	}
	if (area->get_space() != space) {
		area->set_space(space);
	}
}

RID Physics2DServerSW::area_get_space(RID p_area) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, RID());
	return area->get_space() ? area->get_space()->get_self() : RID();
}

void Physics2DServerSW::area_set_space_override_mode(RID p_area, AreaSpaceOverrideMode p_mode) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_space_override_mode(p_mode);
}

Physics2DServer::AreaSpaceOverrideMode Physics2DServerSW::area_get_space_override_mode(RID p_area) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, AREA_SPACE_OVERRIDE_DISABLED);
	return area->get_space_override_mode();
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
	FAIL_IF(!shape->is_configured());
	area->set_shape(p_shape_idx, shape);
}

void Physics2DServerSW::area_set_shape_transform(RID p_area, int p_shape_idx, const Transform2D &p_transform) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_shape_transform(p_shape_idx, p_transform);
}

int Physics2DServerSW::area_get_shape_count(RID p_area) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, -1);
	return area->get_shape_count();
}

RID Physics2DServerSW::area_get_shape(RID p_area, int p_shape_idx) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, RID());
	const Shape2DSW *shape = area->get_shape(p_shape_idx);
	FAIL_IF_V(!shape, RID());
	return shape->get_self();
}

Transform2D Physics2DServerSW::area_get_shape_transform(RID p_area, int p_shape_idx) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, Transform2D());
	return area->get_shape_transform(p_shape_idx);
}

void Physics2DServerSW::area_set_shape_disabled(RID p_area, int p_shape, bool p_disabled) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	FAIL_INDEX(p_shape, area->get_shape_count());
	if (area->is_shape_set_as_disabled(p_shape) == p_disabled) {
		return;
	}
	FAIL_IF(area->get_space() && flushing_queries, FLUSHING_MESSAGE);
	area->set_shape_as_disabled(p_shape, p_disabled);
}

void Physics2DServerSW::area_remove_shape(RID p_area, int p_shape_idx) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->remove_shape(p_shape_idx);
}

void Physics2DServerSW::area_clear_shapes(RID p_area) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->clear_shapes();
}

void Physics2DServerSW::area_attach_object_instance_id(RID p_area, ObjectID p_id) {
	const GuardedRecord area = _guard(_get_area_or_default(p_area));
	FAIL_IF(!area);
	area->set_instance_id(p_id);
}

ObjectID Physics2DServerSW::area_get_object_instance_id(RID p_area) const {
	const Area2DSW *area = _get_area_or_default(p_area);
	FAIL_IF_V(!area, 0);
	return area->get_instance_id();
}

void Physics2DServerSW::area_attach_canvas_instance_id(RID p_area, ObjectID p_id) {
	const GuardedRecord area = _guard(_get_area_or_default(p_area));
	FAIL_IF(!area);
	area->set_canvas_instance_id(p_id);
}

ObjectID Physics2DServerSW::area_get_canvas_instance_id(RID p_area) const {
	const Area2DSW *area = _get_area_or_default(p_area);
	FAIL_IF_V(!area, 0);
	return area->get_canvas_instance_id();
}

void Physics2DServerSW::area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) {
	const GuardedRecord area = _guard(_get_area_or_default(p_area));
	FAIL_IF(!area);
	area->set_param(p_param, p_value);
}

Variant Physics2DServerSW::area_get_param(RID p_area, AreaParameter p_param) const {
	const Area2DSW *area = _get_area_or_default(p_area);
	FAIL_IF_V(!area, Variant());
	return area->get_param(p_param);
}

void Physics2DServerSW::area_set_transform(RID p_area, const Transform2D &p_transform) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_transform(p_transform);
}

Transform2D Physics2DServerSW::area_get_transform(RID p_area) const {
	const Area2DSW *area = areas.get(p_area);
	FAIL_IF_V(!area, Transform2D());
	return area->get_transform();
}

void Physics2DServerSW::area_set_collision_mask(RID p_area, uint32_t p_mask) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_collision_mask(p_mask);
}

void Physics2DServerSW::area_set_collision_layer(RID p_area, uint32_t p_layer) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_collision_layer(p_layer);
}

void Physics2DServerSW::area_set_monitorable(RID p_area, bool p_monitorable) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	FAIL_IF(area->get_space() && flushing_queries, FLUSHING_MESSAGE);
	area->set_monitorable(p_monitorable);
}

void Physics2DServerSW::area_set_pickable(RID p_area, bool p_pickable) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_pickable(p_pickable);
}

void Physics2DServerSW::area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_monitor_callback(p_receiver ? p_receiver->get_instance_id() : 0, p_method);
}

void Physics2DServerSW::area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) {
	const GuardedRecord area = _guard(areas.get(p_area));
	FAIL_IF(!area);
	area->set_area_monitor_callback(p_receiver ? p_receiver->get_instance_id() : 0, p_method);
}
