/*
 * Lets editors change how big the node is shown, with the value in the node's metadata instead of
 * a field.
 */
#include "scene/2d/position_2d.h"

#include "core/object/class_db.h"

static constexpr float DEFAULT_GIZMO_EXTENTS = 10;
static constexpr const char *GIZMO_EXTENTS = "_gizmo_extents_";

void Position2D::_set_gizmo_extents(float p_extents) {
	// A null `Variant` removes the entry: 25 is stored, and going back to 10 leaves no metadata,
	// so that the getter falls back to the default.
	set_meta(GIZMO_EXTENTS, p_extents == DEFAULT_GIZMO_EXTENTS ? Variant() : Variant(p_extents));
	update();
}

float Position2D::_get_gizmo_extents() const { return has_meta(GIZMO_EXTENTS) ? float(get_meta(GIZMO_EXTENTS)) : DEFAULT_GIZMO_EXTENTS; }

void Position2D::_bind_methods() {
	ClassDB::bind_method({ "_set_gizmo_extents", "extents" }, &Position2D::_set_gizmo_extents);
	ClassDB::bind_method({ "_get_gizmo_extents" }, &Position2D::_get_gizmo_extents);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "gizmo_extents", PROPERTY_HINT_RANGE, "0,1000,0.1,or_greater",
						  PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_gizmo_extents", "_get_gizmo_extents");
}
