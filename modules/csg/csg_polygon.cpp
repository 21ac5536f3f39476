/*
 * Turns a polygon into a closed solid in one of three ways. `_build_brush` first makes an
 * `Outline`, which brings the points into one order of turning and cuts them into triangles; the
 * builder for the current mode then joins cross-sections by two triangles for each edge and closes
 * open ends with `_add_cap`. Null comes back only where the `BrushBuilder` refuses the number of
 * faces; other cases without geometry give an empty solid. In path mode the build also connects to
 * the signals of the path, and `connected_path` remembers which one, until that path or this node
 * leaves the tree.
 */
#include "modules/csg/csg_polygon.h"

#include "core/geometry/geometry.h"
#include "core/geometry/triangulate.h"
#include "scene/3d/path.h"
#include "scene/tree/scene_string_names.h"

CSGPolygon::CSGPolygon() : polygon({ Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0) }) {}

// With fewer than three points `triangles` stays empty, which `_build_brush` takes as nothing to
// build.
CSGPolygon::Outline::Outline(const Vector<Vector2> &p_polygon) : points(p_polygon) {
	if (points.size() < 3) {
		return;
	}
	// All builders rely on one order of turning to have their faces look outwards. This must come
	// before the cutting, because `triangles` holds places in `points`.
	if (polygon_signed_area(points) > 0) {
		points.invert();
	}
	triangles = Geometry::triangulate_polygon(points);
	// The box around the points, by which `_add_cap` stretches one picture over the whole cap.
	min = points[0];
	Vector2 max = min;
	for (const Vector2 &point : points) {
		min = Vector2(MIN(min.x, point.x), MIN(min.y, point.y));
		max = Vector2(MAX(max.x, point.x), MAX(max.y, point.y));
	}
	size = max - min;
}

// `p_place` tells where a point of the outline comes to lie. Pictures are mirrored where the cap is seen from behind.
template <typename Place>
void CSGPolygon::_add_cap(BrushBuilder &r_builder, const Outline &p_outline, bool p_is_flipped, bool p_is_u_flipped, const Place &p_place) {
	for (int i = 0; i < p_outline.triangles.size(); i += 3) {
		Corner corners[3];
		for (int j = 0; j < 3; ++j) {
			// Flipped, the corners are taken as 0, 2, 1, so that the triangle faces the other way.
			const Vector2 point = p_outline.points[p_outline.triangles[i + (p_is_flipped ? (3 - j) % 3 : j)]];
			const Vector2 uv = (point - p_outline.min) / p_outline.size;
			// The polygon's y goes up while v goes down. In the unit square, point (0, 1) gets (0,
			// 0), or (1, 0) if u is flipped.
			corners[j] = { p_place(point), Vector2(p_is_u_flipped ? 1 - uv.x : uv.x, 1 - uv.y) };
		}
		r_builder.add_triangle(corners[0], corners[1], corners[2], false);
	}
}

std::unique_ptr<CSGBrush> CSGPolygon::_build_depth(const Outline &p_outline) const {
	// A square has 2 triangles and 4 edges, so 2 * 2 for the caps and 4 * 2 for the sides make 12
	// faces.
	BrushBuilder builder(*this, p_outline.get_cap_face_count() * 2 + p_outline.get_side_face_count());
	if (builder.is_refused()) {
		return nullptr;
	}
	// The solid reaches from z = 0 back to z = -depth. The two caps look in opposite directions,
	// so just one is flipped, and the far one has its picture mirrored instead.
	_add_cap(builder, p_outline, false, true, [&](const Vector2 &p_point) { return Vector3(p_point.x, p_point.y, -depth); });
	_add_cap(builder, p_outline, true, false, [&](const Vector2 &p_point) { return Vector3(p_point.x, p_point.y, 0); });
	for (int i = 0; i < p_outline.points.size(); ++i) {
		const Vector2 from = p_outline.points[i], to = p_outline.points[(i + 1) % p_outline.points.size()];
		// Each edge gets a whole picture: u runs from the back to the front, v from the end of the
		// edge to its start.
		const Corner corners[4] = { { Vector3(from.x, from.y, -depth), Vector2(0, 1) }, { Vector3(to.x, to.y, -depth), Vector2(0, 0) },
			{ Vector3(to.x, to.y, 0), Vector2(1, 0) }, { Vector3(from.x, from.y, 0), Vector2(1, 1) } };
		builder.add_triangle(corners[0], corners[1], corners[2], smooth_faces);
		builder.add_triangle(corners[2], corners[3], corners[0], smooth_faces);
	}
	return builder.finish();
}

std::unique_ptr<CSGBrush> CSGPolygon::_build_spin(const Outline &p_outline) const {
	// A full turn closes on itself; anything less leaves two open ends.
	const bool has_caps = spin_degrees < 360;
	BrushBuilder builder(*this, p_outline.get_side_face_count() * spin_sides + (has_caps ? p_outline.get_cap_face_count() * 2 : 0));
	if (builder.is_refused()) {
		return nullptr;
	}
	const auto get_direction = [&](int p_step) {
		// In a full turn the last step takes the direction of step 0 itself, as the cosine and
		// sine of a rounded full angle would miss it slightly and leave a gap.
		const int step = has_caps ? p_step : p_step % spin_sides;
		// The minus makes the turn start towards -z: with 360 degrees and 8 sides, step 2 is a
		// quarter turn with direction (0, -1), which takes a point (1, y) to (0, y, -1).
		const float angle = -Math_TAU * (spin_degrees * (float(step) / float(spin_sides))) / 360;
		return Vector2(std::cos(angle), std::sin(angle));
	};
	// The polygon's x is the distance from the axis and its y the height, so a point with x = 0
	// stays where it is in every step.
	const auto place = [](const Vector2 &p_point, const Vector2 &p_direction) {
		return Vector3(p_point.x * p_direction.x, p_point.y, p_point.x * p_direction.y);
	};
	for (int i = 0; i < spin_sides; ++i) {
		const Vector2 a = get_direction(i), b = get_direction(i + 1);
		for (int j = 0; j < p_outline.points.size(); ++j) {
			const Vector2 from = p_outline.points[j], to = p_outline.points[(j + 1) % p_outline.points.size()];
			const Corner corners[4] = { { place(from, a), Vector2(0, 1) }, { place(to, a), Vector2(0, 0) }, { place(to, b), Vector2(1, 0) },
				{ place(from, b), Vector2(1, 1) } };
			// Turned the other way than in `_build_depth`: there the first two corners lie at the
			// back, here the first section lies in front of the next.
			builder.add_triangle(corners[0], corners[2], corners[1], smooth_faces);
			builder.add_triangle(corners[2], corners[0], corners[3], smooth_faces);
		}
		if (has_caps && i == 0) {
			// Step 0 has angle 0, so the first cap lies in the polygon's own plane.
			_add_cap(builder, p_outline, true, false, [&](const Vector2 &p_point) { return Vector3(p_point.x, p_point.y, 0); });
		}
		if (has_caps && i == spin_sides - 1) {
			_add_cap(builder, p_outline, false, true, [&](const Vector2 &p_point) { return place(p_point, b); });
		}
	}
	return builder.finish();
}

// Connects to both signals or disconnects from both, and may be called again without harm, as each
// is checked first. `_path_exited` only clears `connected_path` and leaves the connections in
// place.
void CSGPolygon::_listen_to_path(Path *p_path, bool p_enable) {
	const StringName signals[2][2] = { { SceneStringNames::get_singleton()->tree_exited, "_path_exited" },
		{ "curve_changed", "_path_changed" } };
	for (const auto &[signal, method] : signals) {
		// One that has left the tree and come back is still connected.
		if (p_path->is_connected(signal, this, method) == p_enable) {
			continue;
		}
		if (p_enable) {
			p_path->connect(signal, this, method);
		} else {
			p_path->disconnect(signal, this, method);
		}
	}
}

std::unique_ptr<CSGBrush> CSGPolygon::_build_path(const Outline &p_outline) {
	Path *path = is_inside_tree() && has_node(path_node) ? cast_to<Path>(get_node(path_node)) : nullptr;
	if (!path) {
		return std::make_unique<CSGBrush>();
	}
	// The last path is looked up by its id, since it may be gone by now. Connecting comes before
	// the look at the curve, so that a path that has no length yet can still mark this node dirty
	// when its curve changes.
	if (connected_path != path->get_instance_id()) {
		if (Path *last = cast_to<Path>(ObjectDB::get_instance(connected_path))) {
			_listen_to_path(last, false);
		}
		connected_path = path->get_instance_id();
		_listen_to_path(path, true);
	}
	const Ref<Curve3D> curve = path->get_curve();
	const float length = curve.is_valid() ? curve->get_baked_length() : 0;
	// Written this way round so that NaN ends here, too.
	if (!(length > 0)) {
		return std::make_unique<CSGBrush>();
	}

	// The last piece may be shorter: a length of 3.5 with an interval of 1 makes 4 steps, with
	// sections at 0, 1, 2, 3 and 3.5. A square then has 4 * 8 side faces and 4 for the caps, 36 in
	// all.
	const double step_count = MAX(std::ceil(double(length) / path_interval), 2.0);
	const double face_count = p_outline.get_side_face_count() * step_count + (path_joined ? 0 : p_outline.get_cap_face_count() * 2);
	// Counted in double and cut off at 1e18, because a long curve with a tiny interval could
	// exceed an integer, and converting such a value is undefined. For the same reason `steps`
	// becomes an int only after the builder has agreed.
	BrushBuilder builder(*this, int64_t(MIN(face_count, 1e18)));
	if (builder.is_refused()) {
		return nullptr;
	}
	// Leads from the path's space through the world into this node's. A local path needs no such
	// step, as its curve is taken to be in this node's space already.
	const Transform path_to_this = path_local ? Transform() : get_global_transform().affine_inverse() * path->get_global_transform();
	const auto get_direction = [&](float p_from, float p_to) {
		return (curve->interpolate_baked(p_to) - curve->interpolate_baked(p_from)).normalized();
	};
	// Sections are set up in the path's space, so this node's own forward direction, -z, is
	// brought there. Otherwise the first 0.1 of the curve gives the direction.
	const Vector3 first_direction = path_rotation == PATH_ROTATION_POLYGON
			? (path->get_global_transform().affine_inverse() * get_global_transform()).basis.xform(Vector3(0, 0, -1))
			: get_direction(0, 0.1f);
	const int steps = int(step_count);
	// Without continuous u these stay 0 and 1 for each piece. With it, `to_u` starts at 0 and
	// grows by the distance between sections: pieces of length 1 get 0 to 1, then 1 to 2.
	float from_u = 0, to_u = path_continuous_u ? 0 : 1;
	Transform previous;
	for (int i = 0; i <= steps; ++i) {
		// A joined path ends with the section at offset 0. As position, direction and tilt all
		// follow from the offset, it matches the first section exactly and needs no caps.
		const float offset = i == steps && path_joined ? 0 : MIN(length, i * path_interval);
		// Looks back along the last 0.1 before the section. At offset 0 nothing lies behind, so
		// the first direction serves there.
		const Vector3 direction =
				path_rotation == PATH_ROTATION_PATH_FOLLOW && offset > 0 ? get_direction(offset - 0.1f, offset) : first_direction;
		Transform section(Basis(), curve->interpolate_baked(offset));
		section = section.looking_at(section.origin + direction, Vector3(0, 1, 0));
		// Read from the right: a point is tilted within the polygon's plane, then turned to face
		// along the direction and moved onto the curve, and last brought into this node's space.
		section = path_to_this * section * Transform(Basis(Vector3(0, 0, 1), curve->interpolate_baked_tilt(offset)));
		const auto place = [&](const Vector2 &p_point) { return section.xform(Vector3(p_point.x, p_point.y, 0)); };
		// Sides lie between two sections, so the first one only sets `previous`.
		if (i > 0) {
			if (path_continuous_u) {
				from_u = to_u;
				to_u += previous.origin.distance_to(section.origin);
			}
			for (int j = 0; j < p_outline.points.size(); ++j) {
				const Vector2 from = p_outline.points[j], to = p_outline.points[(j + 1) % p_outline.points.size()];
				const Corner corners[4] = { { previous.xform(Vector3(from.x, from.y, 0)), Vector2(from_u, 0) },
					{ previous.xform(Vector3(to.x, to.y, 0)), Vector2(from_u, 1) }, { place(to), Vector2(to_u, 1) },
					{ place(from), Vector2(to_u, 0) } };
				builder.add_triangle(corners[0], corners[2], corners[1], smooth_faces);
				builder.add_triangle(corners[2], corners[0], corners[3], smooth_faces);
			}
		}
		if (i == 0 && !path_joined) {
			_add_cap(builder, p_outline, true, false, place);
		}
		if (i == steps && !path_joined) {
			_add_cap(builder, p_outline, false, true, place);
		}
		previous = section;
	}
	std::unique_ptr<CSGBrush> brush = builder.finish();
	// A transform that mirrors, such as a scale of (-1, 1, 1), turns the solid inside out, so the
	// faces are turned back.
	if (path_to_this.basis.determinant() < 0) {
		brush->turn_faces_round();
	}
	return brush;
}

std::unique_ptr<CSGBrush> CSGPolygon::_build_brush() {
	const Outline outline(polygon);
	// Also empty if the points could not be cut into triangles.
	if (!outline.triangles.empty()) {
		switch (mode) {
			case MODE_DEPTH: return _build_depth(outline);
			case MODE_SPIN: return _build_spin(outline);
			case MODE_PATH: return _build_path(outline);
		}
	}
	return std::make_unique<CSGBrush>();
}

void CSGPolygon::_notification(int p_what) {
	if (p_what == NOTIFICATION_EXIT_TREE) {
		// The id is cleared before disconnecting, so the next build in the tree finds a different
		// path and connects anew. The lookup gives null if the path was freed or none was
		// connected.
		if (Path *path = cast_to<Path>(ObjectDB::get_instance(std::exchange(connected_path, 0)))) {
			_listen_to_path(path, false);
		}
	}
}

void CSGPolygon::validate_property_info(PropertyInfo &r_property) const {
	// Settings of the other modes are hidden from the editor but still saved, so they survive a
	// change of mode. In depth mode this concerns all names that begin with "spin" or "path".
	if ((r_property.name.begins_with("spin") && mode != MODE_SPIN) || (r_property.name.begins_with("path") && mode != MODE_PATH) ||
			(r_property.name == "depth" && mode != MODE_DEPTH)) {
		r_property.usage = PROPERTY_USAGE_STORAGE;
	}
	CSGPrimitive::validate_property_info(r_property);
}

void CSGPolygon::set_polygon(const Vector<Vector2> &p_polygon) {
	polygon = p_polygon;
	_mark_dirty();
}

void CSGPolygon::set_mode(Mode p_mode) {
	mode = p_mode;
	_mark_dirty();
}

void CSGPolygon::set_depth(float p_depth) {
	// A negative depth would swap the caps and turn the faces inside out.
	FAIL_IF(p_depth < 0.001);
	depth = p_depth;
	_mark_dirty();
}

void CSGPolygon::set_spin_degrees(float p_spin_degrees) {
	// Beyond a full turn the solid would run into itself.
	FAIL_IF(p_spin_degrees < 0.01 || p_spin_degrees > 360);
	spin_degrees = p_spin_degrees;
	_mark_dirty();
}

void CSGPolygon::set_spin_sides(int p_spin_sides) {
	// With two steps a full turn would fold flat.
	FAIL_IF(p_spin_sides < 3);
	spin_sides = p_spin_sides;
	_mark_dirty();
}

void CSGPolygon::set_path_node(const NodePath &p_path) {
	// Only stored here; `_build_path` looks the node up and lets go of the path used before.
	path_node = p_path;
	_mark_dirty();
}

void CSGPolygon::set_path_interval(float p_interval) {
	// The length is divided by this, so 0 would ask for endless steps.
	FAIL_IF(p_interval < 0.001, "Path interval cannot be smaller than 0.001.");
	path_interval = p_interval;
	_mark_dirty();
}

void CSGPolygon::set_path_rotation(PathRotation p_rotation) {
	path_rotation = p_rotation;
	_mark_dirty();
}

void CSGPolygon::set_path_local(bool p_enable) {
	path_local = p_enable;
	_mark_dirty();
}

void CSGPolygon::set_path_continuous_u(bool p_enable) {
	path_continuous_u = p_enable;
	_mark_dirty();
}

void CSGPolygon::set_path_joined(bool p_enable) {
	path_joined = p_enable;
	_mark_dirty();
}

void CSGPolygon::set_smooth_faces(bool p_smooth_faces) {
	smooth_faces = p_smooth_faces;
	_mark_dirty();
}

void CSGPolygon::_bind_methods() {
	ClassDB::bind_method({ "set_polygon", "polygon" }, &CSGPolygon::set_polygon);
	ClassDB::bind_method({ "get_polygon" }, &CSGPolygon::get_polygon);
	ClassDB::bind_method({ "set_mode", "mode" }, &CSGPolygon::set_mode);
	ClassDB::bind_method({ "get_mode" }, &CSGPolygon::get_mode);
	ClassDB::bind_method({ "set_depth", "depth" }, &CSGPolygon::set_depth);
	ClassDB::bind_method({ "get_depth" }, &CSGPolygon::get_depth);
	ClassDB::bind_method({ "set_spin_degrees", "degrees" }, &CSGPolygon::set_spin_degrees);
	ClassDB::bind_method({ "get_spin_degrees" }, &CSGPolygon::get_spin_degrees);
	ClassDB::bind_method({ "set_spin_sides", "spin_sides" }, &CSGPolygon::set_spin_sides);
	ClassDB::bind_method({ "get_spin_sides" }, &CSGPolygon::get_spin_sides);
	ClassDB::bind_method({ "set_path_node", "path" }, &CSGPolygon::set_path_node);
	ClassDB::bind_method({ "get_path_node" }, &CSGPolygon::get_path_node);
	ClassDB::bind_method({ "set_path_interval", "distance" }, &CSGPolygon::set_path_interval);
	ClassDB::bind_method({ "get_path_interval" }, &CSGPolygon::get_path_interval);
	ClassDB::bind_method({ "set_path_rotation", "mode" }, &CSGPolygon::set_path_rotation);
	ClassDB::bind_method({ "get_path_rotation" }, &CSGPolygon::get_path_rotation);
	ClassDB::bind_method({ "set_path_local", "enable" }, &CSGPolygon::set_path_local);
	ClassDB::bind_method({ "is_path_local" }, &CSGPolygon::is_path_local);
	ClassDB::bind_method({ "set_path_continuous_u", "enable" }, &CSGPolygon::set_path_continuous_u);
	ClassDB::bind_method({ "is_path_continuous_u" }, &CSGPolygon::is_path_continuous_u);
	ClassDB::bind_method({ "set_path_joined", "enable" }, &CSGPolygon::set_path_joined);
	ClassDB::bind_method({ "is_path_joined" }, &CSGPolygon::is_path_joined);
	_bind_material_methods<CSGPolygon>();
	ClassDB::bind_method({ "set_smooth_faces", "smooth_faces" }, &CSGPolygon::set_smooth_faces);
	ClassDB::bind_method({ "get_smooth_faces" }, &CSGPolygon::get_smooth_faces);
	ClassDB::bind_method({ "_is_editable_3d_polygon" }, &CSGPolygon::_is_editable_3d_polygon);
	ClassDB::bind_method({ "_has_editable_3d_polygon_no_depth" }, &CSGPolygon::_has_editable_3d_polygon_no_depth);
	// `_listen_to_path` connects these two by name, so the names here must match the ones there.
	ClassDB::bind_method({ "_path_exited" }, &CSGPolygon::_path_exited);
	ClassDB::bind_method({ "_path_changed" }, &CSGPolygon::_path_changed);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "polygon"), "set_polygon", "get_polygon");
	// The names stand in the order of the `Mode` values; `path_rotation` below follows
	// `PathRotation` in the same way.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Depth,Spin,Path"), "set_mode", "get_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "depth", PROPERTY_HINT_EXP_RANGE, "0.001,1000.0,0.001,or_greater"), "set_depth", "get_depth");
	// The editor's range starts at 1, while the setter also takes smaller angles.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "spin_degrees", PROPERTY_HINT_RANGE, "1,360,0.1"), "set_spin_degrees", "get_spin_degrees");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "spin_sides", PROPERTY_HINT_RANGE, "3,64,1"), "set_spin_sides", "get_spin_sides");
	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "path_node", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Path"), "set_path_node", "get_path_node");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "path_interval", PROPERTY_HINT_EXP_RANGE, "0.001,1000.0,0.001,or_greater"),
			"set_path_interval", "get_path_interval");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "path_rotation", PROPERTY_HINT_ENUM, "Polygon,Path,PathFollow"), "set_path_rotation",
			"get_path_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "path_local"), "set_path_local", "is_path_local");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "path_continuous_u"), "set_path_continuous_u", "is_path_continuous_u");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "path_joined"), "set_path_joined", "is_path_joined");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "smooth_faces"), "set_smooth_faces", "get_smooth_faces");
	BIND_PROPERTY(_get_material_info(), "set_material", "get_material");

	BIND_ENUM_CONSTANT(MODE_DEPTH);
	BIND_ENUM_CONSTANT(MODE_SPIN);
	BIND_ENUM_CONSTANT(MODE_PATH);
	BIND_ENUM_CONSTANT(PATH_ROTATION_POLYGON);
	BIND_ENUM_CONSTANT(PATH_ROTATION_PATH);
	BIND_ENUM_CONSTANT(PATH_ROTATION_PATH_FOLLOW);
}
