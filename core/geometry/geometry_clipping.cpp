// Boolean operations and offsets, done by the Clipper library. It works on whole numbers and throws; both stay in this file.
#include "core/geometry/geometry.h"

#include <polyclipping/clipper.hpp>

// The library's units in one of ours.
static constexpr double SCALE_FACTOR = 100000;
// How long the tip of a mitred corner may get, in deltas.
static constexpr double MITER_LIMIT = 2;
// How far the edges of round joins may stray from the arc, in the library's units.
static constexpr double ARC_TOLERANCE = 0.25 * SCALE_FACTOR;

// False for what is not a number too.
static bool is_in_range(double p_scaled) { return std::abs(p_scaled) < double(ClipperLib::hiRange); }

// Appends the points in whole units, cutting off what is finer: 1.234567 becomes 123456. The range
// is checked before the conversion, which is undefined for numbers that don't fit. After false the
// path may be half filled, so callers must drop it.
static bool scale_path(const Vector<Vector2> &p_path, ClipperLib::Path &r_path) {
	r_path.reserve(p_path.size());
	for (const Vector2 &point : p_path) {
		const double x = point.x * SCALE_FACTOR, y = point.y * SCALE_FACTOR;
		FAIL_IF_V(!is_in_range(x) || !is_in_range(y), false, "A polygon's coordinates are too large to be clipped or offset.");
		r_path.emplace_back(ClipperLib::cInt(x), ClipperLib::cInt(y));
	}
	return true;
}

static real_t unscale(ClipperLib::cInt p_coordinate) { return real_t(p_coordinate) / SCALE_FACTOR; }

// The operation fills in the library's paths, which come back in our units; after an exception there are none.
template <typename F>
static Vector<Vector<Vector2>> run_library(F p_operation) {
	ClipperLib::Paths paths;
	try {
		p_operation(paths);
	} catch (const std::exception &exception) {
		// Whatever was filled in before the exception is dropped. The caller can't tell this from
		// an operation that leaves nothing, except by the report.
		FAIL_NOW_V(Vector<Vector<Vector2>>(), exception.what());
	}
	Vector<Vector<Vector2>> result;
	for (const ClipperLib::Path &path : paths) {
		Vector<Vector2> points;
		points.resize(int(path.size()));
		std::transform(path.begin(), path.end(), points.ptrw(),
				[](const ClipperLib::IntPoint &p_point) { return Vector2(unscale(p_point.X), unscale(p_point.Y)); });
		result.push_back(points);
	}
	return result;
}

static ClipperLib::ClipType get_clip_type(Geometry::PolyBooleanOperation p_operation) {
	switch (p_operation) {
		case Geometry::OPERATION_DIFFERENCE: return ClipperLib::ctDifference;
		case Geometry::OPERATION_INTERSECTION: return ClipperLib::ctIntersection;
		case Geometry::OPERATION_XOR: return ClipperLib::ctXor;
		// Takes union and any value not listed above.
		default: return ClipperLib::ctUnion;
	}
}

static ClipperLib::JoinType get_join_type(Geometry::PolyJoinType p_join_type) {
	switch (p_join_type) {
		case Geometry::JOIN_ROUND: return ClipperLib::jtRound;
		case Geometry::JOIN_MITER: return ClipperLib::jtMiter;
		default: return ClipperLib::jtSquare;
	}
}

static ClipperLib::EndType get_end_type(Geometry::PolyEndType p_end_type) {
	switch (p_end_type) {
		case Geometry::END_JOINED: return ClipperLib::etClosedLine;
		case Geometry::END_BUTT: return ClipperLib::etOpenButt;
		case Geometry::END_SQUARE: return ClipperLib::etOpenSquare;
		case Geometry::END_ROUND: return ClipperLib::etOpenRound;
		// END_POLYGON ends up here, which is why offset_polyline_2d turns it away beforehand.
		default: return ClipperLib::etClosedPolygon;
	}
}

// A is the subject and B the clip, so a difference is A without B. The order of the two matters
// there, and only A may be an open line.
Vector<Vector<Vector2>> Geometry::_paths_boolean(
		PolyBooleanOperation p_operation, const Vector<Vector2> &p_path_a, const Vector<Vector2> &p_path_b, bool p_is_a_open) {
	ClipperLib::Path path_a, path_b;
	if (!scale_path(p_path_a, path_a) || !scale_path(p_path_b, path_b)) {
		return Vector<Vector<Vector2>>();
	}
	return run_library([&](ClipperLib::Paths &r_paths) {
		ClipperLib::Clipper clipper;
		clipper.AddPath(path_a, ClipperLib::ptSubject, !p_is_a_open);
		clipper.AddPath(path_b, ClipperLib::ptClip, true);
		// The library refuses to put open paths into plain lists. They go through a tree, from
		// which only the open ones are taken.
		if (p_is_a_open) {
			ClipperLib::PolyTree tree;
			clipper.Execute(get_clip_type(p_operation), tree, ClipperLib::pftEvenOdd, ClipperLib::pftEvenOdd);
			ClipperLib::OpenPathsFromPolyTree(tree, r_paths);
		} else {
			// Even-odd filling makes the direction of the points irrelevant. Where a polygon
			// covers the same place twice, that place counts as a hole.
			clipper.Execute(get_clip_type(p_operation), r_paths, ClipperLib::pftEvenOdd, ClipperLib::pftEvenOdd);
		}
	});
}

// Keeps what an odd number of the polygons cover. A small square inside a large one becomes a
// hole, returned as a polygon of its own in the same flat list; a third one inside that is solid
// again.
Vector<Vector<Vector2>> Geometry::exclude_polygons_2d(const Vector<Vector<Vector2>> &p_polygons) {
	ClipperLib::Paths polygons(p_polygons.size());
	for (int i = 0; i < p_polygons.size(); ++i) {
		// One polygon out of range gives up the whole operation, as leaving it out would turn
		// covered places into holes and holes into covered places.
		if (!scale_path(p_polygons[i], polygons[i])) {
			return Vector<Vector<Vector2>>();
		}
	}
	return run_library([&](ClipperLib::Paths &r_paths) {
		// Asks for outlines that don't touch themselves, at the cost of extra work.
		ClipperLib::Clipper clipper(ClipperLib::ioStrictlySimple);
		clipper.AddPaths(polygons, ClipperLib::ptSubject, true);
		clipper.Execute(ClipperLib::ctUnion, r_paths, ClipperLib::pftEvenOdd);
	});
}

Vector<Vector<Vector2>> Geometry::_path_offset(
		const Vector<Vector2> &p_path, real_t p_delta, PolyJoinType p_join_type, PolyEndType p_end_type) {
	// The distance needs the same scale as the points: 0.5 becomes 50000. It is checked
	// separately, since a path within range says nothing about it.
	const double delta = p_delta * SCALE_FACTOR;
	FAIL_IF_V(!is_in_range(delta), Vector<Vector<Vector2>>(), "The distance is too large to offset by.");
	ClipperLib::Path path;
	if (!scale_path(p_path, path)) {
		return Vector<Vector<Vector2>>();
	}
	return run_library([&](ClipperLib::Paths &r_paths) {
		// Both limits are handed over, but the mitre limit only matters for mitred joins and the
		// tolerance only for round joins and ends.
		ClipperLib::ClipperOffset clipper(MITER_LIMIT, ARC_TOLERANCE);
		clipper.AddPath(path, get_join_type(p_join_type), get_end_type(p_end_type));
		clipper.Execute(r_paths, delta);
	});
}

// For lines, open or joined into a loop. As a polygon the line would be closed and filled, and its
// outline moved to one side only.
Vector<Vector<Vector2>> Geometry::offset_polyline_2d(
		const Vector<Vector2> &p_polyline, real_t p_delta, PolyJoinType p_join_type, PolyEndType p_end_type) {
	FAIL_IF_V(p_end_type == END_POLYGON, Vector<Vector<Point2>>(),
			"Attempt to offset a polyline like a polygon (use offset_polygon_2d instead).");
	return _path_offset(p_polyline, p_delta, p_join_type, p_end_type);
}
