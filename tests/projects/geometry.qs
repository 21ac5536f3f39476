extends MainLoop

var square = PoolVector2Array([Vector2(0, 0), Vector2(4, 0), Vector2(4, 4), Vector2(0, 4)])
var inner = PoolVector2Array([Vector2(1, 1), Vector2(2, 1), Vector2(2, 2), Vector2(1, 2)])
var shifted = PoolVector2Array([Vector2(2, 2), Vector2(6, 2), Vector2(6, 6), Vector2(2, 6)])
var far = PoolVector2Array([Vector2(9, 9), Vector2(10, 9), Vector2(10, 10)])
var line = PoolVector2Array([Vector2(-1, 2), Vector2(5, 2)])

func bodies():
	print(Geometry.build_box_planes(Vector3(1, 2, 3)))
	print(Geometry.build_cylinder_planes(1, 2, 0), Geometry.build_cylinder_planes(1, 2, 0, Vector3.AXIS_X))
	print(Geometry.build_capsule_planes(1, 2, 8, 2).size())
	print(Geometry.build_cylinder_planes(1, 2, 8, 3))

func queries_3d():
	var a = Vector3(0, 0, 0)
	var b = Vector3(1, 0, 0)
	var c = Vector3(0, 1, 0)
	print(Geometry.get_closest_points_between_segments(Vector3(-1, 0, 0), b, Vector3(0, -1, 2), Vector3(0, 1, 2)))
	print(Geometry.get_closest_point_to_segment(Vector3(3, 1, 0), a, b), Geometry.get_closest_point_to_segment_uncapped(Vector3(3, 1, 0), a, b))
	print(Geometry.get_uv84_normal_bit(b))
	print(Geometry.ray_intersects_triangle(Vector3(0.25, 0.25, 2), Vector3(0, 0, -1), a, b, c))
	print(Geometry.segment_intersects_triangle(Vector3(0.25, 0.25, 2), Vector3(0.25, 0.25, 1), a, b, c))
	print(Geometry.segment_intersects_sphere(Vector3(0, 0, 5), Vector3(0, 0, -5), a, 1), Geometry.segment_intersects_sphere(a, b, a, 2))
	print(Geometry.segment_intersects_cylinder(Vector3(2, 0, 0), Vector3(-2, 0, 0), 2, 1))
	var box = Geometry.build_box_planes(Vector3(1, 1, 1))
	print(Geometry.segment_intersects_convex(Vector3(0, 0, 5), Vector3(0, 0, -5), box), Geometry.segment_intersects_convex(a, b, []))
	print(Geometry.clip_polygon(PoolVector3Array([a, b, c]), Plane(1, 0, 0, 0.5)))

func queries_2d():
	var a = Vector2(0, 0)
	var b = Vector2(2, 2)
	print(Geometry.is_point_in_circle(Vector2(3, 4), a, 5), Geometry.segment_intersects_circle(a, Vector2(4, 0), a, 1))
	print(Geometry.segment_intersects_segment_2d(a, b, Vector2(0, 2), Vector2(2, 0)), Geometry.segment_intersects_segment_2d(a, b, a, b))
	print(Geometry.line_intersects_line_2d(b, b, Vector2(0, -1), Vector2(1, 0)), Geometry.line_intersects_line_2d(a, b, b, b))
	print(Geometry.get_closest_points_between_segments_2d(a, Vector2(2, 0), Vector2(1, 1), Vector2(1, 3)))
	print(Geometry.get_closest_point_to_segment_2d(Vector2(3, 3), a, b), Geometry.get_closest_point_to_segment_uncapped_2d(Vector2(3, 3), a, b))
	print(Geometry.point_is_inside_triangle(Vector2(1, 0.5), a, Vector2(2, 0), b), Geometry.point_is_inside_triangle(Vector2(1, 2), a, Vector2(2, 0), b))
	print(Geometry.is_polygon_clockwise(square), Geometry.is_point_in_polygon(Vector2(1, 2), square), Geometry.is_point_in_polygon(Vector2(5, 2), square))

func polygons():
	print(Geometry.triangulate_polygon(square), Geometry.triangulate_polygon(line), Geometry.triangulate_delaunay_2d(far))
	print(Geometry.convex_hull_2d(square + inner))
	print(Geometry.merge_polygons_2d(square, shifted).size(), Geometry.merge_polygons_2d(square, far).size())
	print(Geometry.clip_polygons_2d(square, inner).size(), Geometry.exclude_polygons_2d(square, shifted).size())
	print(Geometry.intersect_polygons_2d(square, shifted), Geometry.intersect_polygons_2d(square, far))
	print(Geometry.clip_polyline_with_polygon_2d(line, square))
	print(Geometry.intersect_polyline_with_polygon_2d(line, square))
	print(Geometry.offset_polygon_2d(inner, 1, Geometry.JOIN_MITER))
	print(Geometry.offset_polyline_2d(line, 1, Geometry.JOIN_MITER, Geometry.END_BUTT))
	print(Geometry.offset_polyline_2d(line, 1, Geometry.JOIN_MITER, Geometry.END_POLYGON))

func atlas():
	print(Geometry.make_atlas([Vector2(8, 8), Vector2(8, 8)]))
	print(Geometry.make_atlas([Vector2(0.5, INF)]))

func _initialize():
	bodies()
	queries_3d()
	queries_2d()
	polygons()
	atlas()

func _idle(_delta):
	return true
