/*
 * Builds a new material on each call, in one flat color that no light changes.
 */
#include "scene/3d/drawing/outline_material.h"

Ref<SpatialMaterial> make_outline_material(const Color &p_color) {
	Ref<SpatialMaterial> material;
	material.instance();
	material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
	material->set_albedo(p_color);
	material->set_line_width(0.5);
	material->hvk_set_polygon_mode(1);
	material->hvk_set_no_stencil_test(false);
	material->hvk_set_stencil_func(2);
	material->hvk_set_stencil_op(2);
	// Without the depth test, nearer geometry doesn't hide the outline.
	material->set_flag(SpatialMaterial::FLAG_DISABLE_DEPTH_TEST, true);
	material->hvk_set_is_additional_material(true);
	return material;
}
