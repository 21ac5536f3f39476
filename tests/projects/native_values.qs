# Functions that libraries in C call on values, against the language's own.
extends SceneTree

var native = ZBNative.new()

func is_greater(a, b):
	return a > b

# Rows of a function, its arguments and what it has to give.
func compare(rows):
	for row in rows:
		var result = native.call_native("standard_varcall", "call_function", [row[0]] + row[1])
		# 32-bit programs may keep more digits of one than of the other.
		var is_same = typeof(result) == typeof(row[2]) and (
				is_equal_approx(result, row[2]) if typeof(result) == TYPE_REAL else result == row[2])
		if not is_same:
			print(row[0], row[1], " gives ", result, " instead of ", row[2])

func colors_and_vectors():
	var c = Color(0.2, 0.75, 0.5, 0.5)
	var d = Color(1, 0.25, 0, 0.25)
	var v = Vector2(3, -4)
	var w = Vector2(0.6, 0.8)
	var p = Vector3(1, 2, -3)
	var x = Vector3(1, 0, 0)
	compare([
		["color_new_rgb", [c, 0.5, 0.25, 2], Color(0.5, 0.25, 2)],
		["color_set_g", [c, 0.25], Color(0.2, 0.25, 0.5, 0.5)],
		["color_get_a", [c], c.a],
		["color_get_h", [c], c.h],
		["color_contrasted", [c], c.contrasted()],
		["color_blend", [c, d], c.blend(d)],
		["color_linear_interpolate", [c, d, 0.25], c.linear_interpolate(d, 0.25)],
		["color_operator_less", [c, d], true],
		["color_to_abgr32", [Color(0, 0.5, 1, 0)], 0x00ff8000],
		["color_lightened", [c, 0.5], c.lightened(0.5)],
		["vector2_new", [v, 1, 2], Vector2(1, 2)],
		["vector2_set_y", [v, 2], Vector2(3, 2)],
		["vector2_get_x", [v], 3.0],
		["vector2_angle_to_point", [v, w], v.angle_to_point(w)],
		["vector2_cubic_interpolate", [v, w, -v, w * 3, 0.3], v.cubic_interpolate(w, -v, w * 3, 0.3)],
		["vector2_bounce", [v, w], v.bounce(w)],
		["vector2_operator_divide_vector", [v, w], v / w],
		["vector2_operator_divide_scalar", [v, 3], v / 3],
		["vector2_move_toward", [v, w, 2], v.move_toward(w, 2)],
		["vector3_set_axis", [p, 2, 5], Vector3(1, 2, 5)],
		["vector3_get_axis", [p, 1], 2.0],
		["vector3_min_axis", [p], p.min_axis()],
		["vector3_rotated", [p, x, 0.5], p.rotated(x, 0.5)],
		["vector3_cross", [p, x], p.cross(x)],
		["vector3_outer", [p, x], p.outer(x)],
		["vector3_operator_less", [p, x], p < x],
		["vector3_direction_to", [p, x], p.direction_to(x)],
	])

func turns_and_places():
	var x = Vector3(1, 0, 0)
	var p = Vector3(1, 2, -3)
	var q = Quat(x, 0.5)
	var r = Quat(Vector3(0.1, 0.2, 0.3))
	var b = Basis(r)
	var t = Transform(b, p)
	var u = Transform2D(0.5, Vector2(5, 6))
	compare([
		["quat_new_with_axis_angle", [r, x, 0.5], q],
		["quat_xform", [q, p], q.xform(p)],
		["quat_slerp", [q, r, 0.25], q.slerp(r, 0.25)],
		["quat_operator_divide", [q, 3], q / 3.0],
		["quat_new_with_basis", [q, b], Quat(b)],
		["quat_new_with_euler", [q, p], Quat(p)],
		["basis_new_with_rows", [b, x, p, -x], Basis(x, p, -x).transposed()],
		["basis_new_with_euler_quat", [b, q], Basis(q)],
		["basis_get_euler", [b], b.get_euler()],
		["basis_get_axis", [b, 1], b.y],
		["basis_get_row", [b, 1], b.transposed().y],
		["basis_set_axis", [b, 2, p], Basis(b.x, b.y, p)],
		["basis_set_row", [Basis(), 0, p], Basis(p, Vector3(0, 1, 0), Vector3(0, 0, 1)).transposed()],
		["basis_rotated", [b, x, 0.5], b.rotated(x, 0.5)],
		["basis_operator_multiply_vector", [b, Basis(q)], b * Basis(q)],
		["basis_slerp", [b, Basis(q), 0.25], b.slerp(Basis(q), 0.25)],
		["basis_set_axis_angle_scale", [b, x, 0.5, p], Basis(x, 0.5) * Basis().scaled(p)],
		["transform_new", [t, Basis(q), x], Transform(Basis(q), x)],
		["transform_set_origin", [t, x], Transform(b, x)],
		["transform_looking_at", [t, x, Vector3(0, 1, 0)], t.looking_at(x, Vector3(0, 1, 0))],
		["transform_xform_inv_plane", [t, Plane(x, 2)], t.xform_inv(Plane(x, 2))],
		["transform_xform_aabb", [t, AABB(p, Vector3(1, 2, 3))], t.xform(AABB(p, Vector3(1, 2, 3)))],
		["transform_operator_multiply", [t, Transform(Basis(q), x)], t * Transform(Basis(q), x)],
		["transform2d_new", [u, 0.25, Vector2(1, 2)], Transform2D(0.25, Vector2(1, 2))],
		["transform2d_get_origin", [u], u.origin],
		["transform2d_basis_xform_inv_vector2", [u, Vector2(1, 2)], u.basis_xform_inv(Vector2(1, 2))],
		["transform2d_xform_rect2", [u, Rect2(1, 2, 3, 4)], u.xform(Rect2(1, 2, 3, 4))],
		["transform2d_interpolate_with", [u, Transform2D(), 0.3], u.interpolate_with(Transform2D(), 0.3)],
	])

func shapes():
	var p = Vector3(1, 2, 3)
	var rect = Rect2(1, 2, 3, 4)
	var box = AABB(p, Vector3(10, 20, 30))
	var next = AABB(Vector3(11, 2, 3), p)
	compare([
		["plane_new_with_vectors", [Plane(), p, -p, Vector3(0, 1, 0)], Plane(p, -p, Vector3(0, 1, 0))],
		["plane_has_point", [Plane(1, 0, 0, 1), p, 0], true],
		["plane_operator_neg", [Plane(1, 2, 3, 4)], -Plane(1, 2, 3, 4)],
		["rect2_encloses", [rect, rect], true],
		["rect2_has_point", [rect, rect.end], false],
		["rect2_grow_individual", [rect, 1, 2, 3, 4], rect.grow_individual(1, 2, 3, 4)],
		["rect2_grow_margin", [rect, 2, 1], rect.grow_margin(MARGIN_RIGHT, 1)],
		["rect2_grow_margin", [rect, 7, 1], rect],
		["aabb_encloses", [box, box], false],
		["aabb_intersection", [box, next], AABB(next.position, Vector3(0, 2, 3))],
		["aabb_intersects_segment", [box, Vector3(), p * 2], true],
		["aabb_get_endpoint", [box, 4], Vector3(11, 2, 3)],
	])

func wrong_arguments():
	var p = Vector3(1, 2, 3)
	compare([
		["quat_new_with_axis_angle", [Quat(1, 2, 3, 4), p, 1], Quat()],
		["basis_get_axis", [Basis(), 3], Vector3()],
		["basis_set_row", [Basis(), -1, p], Basis()],
		["vector3_get_axis", [p, 3], 0.0],
	])

func _init():
	var library = ZBNativeLibrary.new()
	library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file("native_values.so"))
	native.library = library
	native.initialize()
	colors_and_vectors()
	turns_and_places()
	shapes()
	wrong_arguments()
	var arguments = { "check_plain_values": [], "check_pool_arrays": [300, "12"], "check_arrays": [self], "check_dictionaries": [],
			"check_paths": [BoxShape.new()], "check_objects": [] }
	for check in arguments:
		print(check, ": ", native.call_native("standard_varcall", check, arguments[check]))
	print(native.call_native("count", "check_objects", [1, 2, 3]))
	native.terminate()
	# The way to call went with the library that brought it.
	var other = ZBNative.new()
	other.library = ZBNativeLibrary.new()
	other.library.set("entry/pc", OS.get_executable_path().get_base_dir().plus_file("native_core.so"))
	other.initialize()
	print(other.call_native("count", "count_openings", [1]))
	other.terminate()
	quit()
