// Planes, rectangles and boxes.
#include "core/math/aabb.h"
#include "core/math/rect2.h"
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

static void fill_planes(quenra_core_api_1_0 &r_core) {
	// The types after the class choose the constructor: four numbers here, then three vectors,
	// then a normal with a distance.
	r_core.quenra_plane_new_with_reals = construct<Plane, real_t, real_t, real_t, real_t>;
	r_core.quenra_plane_new_with_vectors = construct<Plane, const Vector3 &, const Vector3 &, const Vector3 &>;
	r_core.quenra_plane_new_with_normal = construct<Plane, const Vector3 &, real_t>;
	r_core.quenra_plane_as_string = to_text<Plane>;
	// method<> passes the arguments on in the method's own order. Methods whose slot has another
	// order are wrapped in lambdas further down.
	r_core.quenra_plane_normalized = method<&Plane::normalized>;
	r_core.quenra_plane_center = method<&Plane::center>;
	r_core.quenra_plane_get_any_point = method<&Plane::get_any_point>;
	r_core.quenra_plane_is_point_over = method<&Plane::is_point_over>;
	r_core.quenra_plane_distance_to = method<&Plane::distance_to>;
	r_core.quenra_plane_has_point = method<&Plane::has_point>;
	r_core.quenra_plane_project = method<&Plane::project>;
	// The slot has the resulting point right after the plane, while the method takes it last and
	// as a pointer. The point is a reference here, so a library must give the address of a real
	// vector.
	r_core.quenra_plane_intersect_3 = from([](const Plane &p_plane, Vector3 &r_point, const Plane &p_b, const Plane &p_c) {
		return p_plane.intersect_3(p_b, p_c, &r_point);
	});
	// The same change of order: start and direction move in front of the point. The returned value
	// tells whether there is an intersection, so it has to be tested before the point is used.
	r_core.quenra_plane_intersects_ray = from([](const Plane &p_plane, Vector3 &r_point, const Vector3 &p_from, const Vector3 &p_dir) {
		return p_plane.intersects_ray(p_from, p_dir, &r_point);
	});
	// Takes the two ends of the segment, where the slot above takes a start and a direction. Both
	// pairs are vectors, so mixing them up would still compile.
	r_core.quenra_plane_intersects_segment = from([](const Plane &p_plane, Vector3 &r_point, const Vector3 &p_begin, const Vector3 &p_end) {
		return p_plane.intersects_segment(p_begin, p_end, &r_point);
	});
	r_core.quenra_plane_operator_neg = negate<Plane>;
	r_core.quenra_plane_operator_equal = is_equal<Plane>;
	// Works on the field alone: the normal isn't normalized, and d keeps its value. A library that
	// turns a plane has to set both.
	r_core.quenra_plane_set_normal = setter<&Plane::normal>;
	r_core.quenra_plane_get_normal = getter<&Plane::normal>;
	r_core.quenra_plane_get_d = getter<&Plane::d>;
	r_core.quenra_plane_set_d = setter<&Plane::d>;
}

// Takes both tables, because the last three slots belong to 1.1 and the others to 1.0.
static void fill_rectangles(quenra_core_api_1_0 &r_core, quenra_core_api_1_1 &r_core_1_1) {
	r_core.quenra_rect2_new_with_position_and_size = construct<Rect2, const Vector2 &, const Vector2 &>;
	r_core.quenra_rect2_new = construct<Rect2, real_t, real_t, real_t, real_t>;
	r_core.quenra_rect2_as_string = to_text<Rect2>;
	r_core.quenra_rect2_get_area = method<&Rect2::get_area>;
	// The lambda passes the other rectangle and nothing else. Through a pointer to the method,
	// default arguments would be lost and the slot would have to supply every parameter.
	r_core.quenra_rect2_intersects = from([](const Rect2 &p_rect, const Rect2 &p_b) { return p_rect.intersects(p_b); });
	r_core.quenra_rect2_encloses = method<&Rect2::encloses>;
	r_core.quenra_rect2_has_no_area = method<&Rect2::has_no_area>;
	r_core.quenra_rect2_clip = method<&Rect2::clip>;
	r_core.quenra_rect2_merge = method<&Rect2::merge>;
	r_core.quenra_rect2_has_point = method<&Rect2::has_point>;
	r_core.quenra_rect2_grow = method<&Rect2::grow>;
	r_core.quenra_rect2_expand = method<&Rect2::expand>;
	r_core.quenra_rect2_operator_equal = is_equal<Rect2>;
	r_core.quenra_rect2_get_position = getter<&Rect2::position>;
	r_core.quenra_rect2_get_size = getter<&Rect2::size>;
	// Position and size are set apart from each other. A rectangle at (0, 0) with the size (10,
	// 10) that is moved to (5, 5) keeps its size, so its far corner goes to (15, 15).
	r_core.quenra_rect2_set_position = setter<&Rect2::position>;
	r_core.quenra_rect2_set_size = setter<&Rect2::size>;

	r_core_1_1.quenra_rect2_grow_individual = method<&Rect2::grow_individual>;
	r_core_1_1.quenra_rect2_grow_margin = method<&Rect2::grow_margin>;
	r_core_1_1.quenra_rect2_abs = method<&Rect2::abs>;
}

static void fill_boxes(quenra_core_api_1_0 &r_core) {
	// Boxes are made from position and size, not from two corners: (1, 1, 1) and (2, 2, 2) reach
	// to (3, 3, 3).
	r_core.quenra_aabb_new = construct<AABB, const Vector3 &, const Vector3 &>;
	r_core.quenra_aabb_get_position = getter<&AABB::position>;
	// As with rectangles, a new position moves the whole box, and a new size moves only the far
	// corner.
	r_core.quenra_aabb_set_position = setter<&AABB::position>;
	r_core.quenra_aabb_get_size = getter<&AABB::size>;
	r_core.quenra_aabb_set_size = setter<&AABB::size>;
	r_core.quenra_aabb_as_string = to_text<AABB>;
	r_core.quenra_aabb_get_area = method<&AABB::get_area>;
	r_core.quenra_aabb_has_no_area = method<&AABB::has_no_area>;
	r_core.quenra_aabb_has_no_surface = method<&AABB::has_no_surface>;
	r_core.quenra_aabb_intersects = method<&AABB::intersects>;
	r_core.quenra_aabb_encloses = method<&AABB::encloses>;
	r_core.quenra_aabb_merge = method<&AABB::merge>;
	r_core.quenra_aabb_intersection = method<&AABB::intersection>;
	r_core.quenra_aabb_intersects_plane = method<&AABB::intersects_plane>;
	// Only the returned answer goes back to the library. Unlike the slots for planes, this one has
	// no argument for a point of contact.
	r_core.quenra_aabb_intersects_segment =
			from([](const AABB &p_box, const Vector3 &p_from, const Vector3 &p_to) { return p_box.intersects_segment(p_from, p_to); });
	r_core.quenra_aabb_has_point = method<&AABB::has_point>;
	r_core.quenra_aabb_get_support = method<&AABB::get_support>;
	r_core.quenra_aabb_get_longest_axis = method<&AABB::get_longest_axis>;
	r_core.quenra_aabb_get_longest_axis_index = method<&AABB::get_longest_axis_index>;
	r_core.quenra_aabb_get_longest_axis_size = method<&AABB::get_longest_axis_size>;
	r_core.quenra_aabb_get_shortest_axis = method<&AABB::get_shortest_axis>;
	r_core.quenra_aabb_get_shortest_axis_index = method<&AABB::get_shortest_axis_index>;
	r_core.quenra_aabb_get_shortest_axis_size = method<&AABB::get_shortest_axis_size>;
	r_core.quenra_aabb_expand = method<&AABB::expand>;
	r_core.quenra_aabb_grow = method<&AABB::grow>;
	// The index goes straight to the method; nothing here limits it to the corners that a box has.
	r_core.quenra_aabb_get_endpoint = method<&AABB::get_endpoint>;
	r_core.quenra_aabb_operator_equal = is_equal<AABB>;
}

// The three calls fill different slots and read none, so their order doesn't matter.
void fill_shapes(NativeInterface &r_interface) {
	fill_planes(r_interface.core);
	fill_rectangles(r_interface.core, r_interface.core_1_1);
	fill_boxes(r_interface.core);
}
