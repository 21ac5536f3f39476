// What areas do to the gravity and the damping of a body inside them, for both dimensions: `V` is the vector, `Area` an `AreaBase`.
#pragma once

#include "core/containers/local_vector.h"

// What the areas add up to where a body is.
template <typename V>
struct AreaEffects {
	V gravity;
	real_t linear_damp = 0;
	real_t angular_damp = 0;

	template <typename Area>
	void add(const Area *p_area, const V &p_origin) {
		if (p_area->is_gravity_point()) {
			const V way = p_area->get_transform().xform(p_area->get_gravity_vector()) - p_origin;
			const real_t scale = p_area->get_gravity_distance_scale();
			const real_t falloff = scale > 0 ? way.length() * scale + 1 : 1;
			gravity += way.normalized() * (p_area->get_gravity() / (falloff * falloff));
		} else {
			gravity += p_area->get_gravity_vector() * p_area->get_gravity();
		}
		linear_damp += p_area->get_linear_damp();
		angular_damp += p_area->get_angular_damp();
	}
};

// The areas around a body that change something.
template <typename Area>
class SurroundingAreas {
	// One area, with the number of pairs of shapes that overlap.
	struct AreaCMP {
		Area *area;
		int ref_count;
	};
	// Highest priority last.
	LocalVector<AreaCMP> areas;

public:
	// Once for every pair of shapes that overlaps.
	void add(Area *p_area) {
		for (AreaCMP &entry : areas) {
			if (entry.area == p_area) {
				++entry.ref_count;
				return;
			}
		}
		uint32_t position = 0;
		while (position < areas.size() && areas[position].area->get_priority() <= p_area->get_priority()) {
			++position;
		}
		areas.insert(position, { p_area, 1 });
	}

	void remove(Area *p_area) {
		for (uint32_t i = 0; i < areas.size(); ++i) {
			if (areas[i].area == p_area) {
				if (--areas[i].ref_count < 1) {
					areas.remove(i);
				}
				return;
			}
		}
	}

	template <typename V>
	AreaEffects<V> combine(const Area *p_default_area, const V &p_origin) {
		using Server = typename Area::ServerInterface;
		// Priorities may have changed since the areas were entered; as a rule nothing moves.
		for (uint32_t i = 1; i < areas.size(); ++i) {
			for (uint32_t j = i; j > 0 && areas[j].area->get_priority() < areas[j - 1].area->get_priority(); --j) {
				SWAP(areas[j], areas[j - 1]);
			}
		}
		AreaEffects<V> effects;
		for (uint32_t i = areas.size(); i-- > 0;) {
			const Area *area = areas[i].area;
			const auto mode = area->get_space_override_mode();
			if (mode == Server::AREA_SPACE_OVERRIDE_REPLACE || mode == Server::AREA_SPACE_OVERRIDE_REPLACE_COMBINE) {
				effects = AreaEffects<V>();
			}
			if (mode != Server::AREA_SPACE_OVERRIDE_DISABLED) {
				effects.add(area, p_origin);
			}
			if (mode == Server::AREA_SPACE_OVERRIDE_REPLACE || mode == Server::AREA_SPACE_OVERRIDE_COMBINE_REPLACE) {
				return effects;
			}
		}
		effects.add(p_default_area, p_origin);
		return effects;
	}
};
