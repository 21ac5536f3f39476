// A shape of a body and one of an area, in both dimensions. It pushes nothing: it is a constraint only so that the step visits it, and then
// tells both when the overlap begins or ends.
//
// `Constraint` is the dimension's base of constraints, an `AreaBase` the area.
#pragma once

#include "core/base/typedefs.h"

#include <utility>

template <typename Constraint, typename Body, typename Area>
class BodyAreaPair : public Constraint {
	using Server = typename Area::ServerInterface;

	bool overlapping = false;
	// What has to be taken back when the overlap ends.
	bool is_area_added = false;
	bool is_body_reported = false;

protected:
	Body *const body;
	Area *const area;
	const int body_shape;
	const int area_shape;

	BodyAreaPair(Body *p_body, int p_body_shape, Area *p_area, int p_area_shape) :
			body(p_body), area(p_area), body_shape(p_body_shape), area_shape(p_area_shape) {
		body->add_constraint(this, 0);
		area->add_constraint(this);
		if (body->get_mode() == Server::BODY_MODE_KINEMATIC) {
			// The step comes here through its body.
			body->set_active(true);
		}
	}
	~BodyAreaPair() override {
		_set_overlapping(false);
		body->remove_constraint(this);
		area->remove_constraint(this);
	}

	// Pairs begin anew when an area starts to matter, so one that doesn't needs no test.
	bool _has_effect() const {
		return area->has_monitor_callback() || area->get_space_override_mode() != Server::AREA_SPACE_OVERRIDE_DISABLED;
	}

	void _set_overlapping(bool p_overlapping) {
		if (p_overlapping == overlapping) {
			return;
		}
		overlapping = p_overlapping;
		if (overlapping) {
			is_area_added = area->get_space_override_mode() != Server::AREA_SPACE_OVERRIDE_DISABLED;
			is_body_reported = area->has_monitor_callback();
			if (is_area_added) {
				body->add_area(area);
			}
			if (is_body_reported) {
				area->add_body_to_query(body, body_shape, area_shape);
			}
		} else {
			if (is_area_added) {
				body->remove_area(area);
			}
			if (is_body_reported) {
				area->remove_body_from_query(body, body_shape, area_shape);
			}
		}
	}

public:
	// The area may act on the body from now on, or no longer; who is inside stays the same.
	void area_forces_changed() override {
		const bool is_acting = overlapping && area->get_space_override_mode() != Server::AREA_SPACE_OVERRIDE_DISABLED;
		if (std::exchange(is_area_added, is_acting) != is_acting) {
			is_acting ? body->add_area(area) : body->remove_area(area);
		}
		body->notice_change();
	}
};
