/*
 * Keeps drawn outlines next to the convex polygons made from them, and does the making.
 * `make_polygons_from_outlines` counts ray crossings to tell ground from holes, has the
 * triangulator cut the ground into convex pieces, and turns these into index lists over one shared
 * vertex list. Where that fails, `partition_touching_areas` merges outlines that touch and tries
 * again. The old polygons are replaced only once a partition has succeeded. Scripts and saved
 * resources come in through the accessors bound at the end.
 */
#include "scene/navigation/navigation_polygon.h"

#include "core/containers/map.h"
#include "core/geometry/geometry.h"
#include "core/object/class_db.h"
#include "libraries/misc/triangulator/triangulator.h"

Vector<int> NavigationPolygon::get_polygon(int p_idx) {
	FAIL_INDEX_V(p_idx, polygons.size(), Vector<int>());
	return polygons[p_idx].indices;
}

void NavigationPolygon::set_outline(int p_idx, const PoolVector<Vector2> &p_outline) {
	FAIL_INDEX(p_idx, outlines.size());
	outlines.ptrw()[p_idx] = p_outline;
}

PoolVector<Vector2> NavigationPolygon::get_outline(int p_idx) const {
	FAIL_INDEX_V(p_idx, outlines.size(), PoolVector<Vector2>());
	return outlines[p_idx];
}

// Later outlines move down by one, so remove several from the highest index to the lowest.
void NavigationPolygon::remove_outline(int p_idx) {
	FAIL_INDEX(p_idx, outlines.size());
	outlines.remove(p_idx);
}

// With `p_to` outside the outline, an odd count means that `p_from` is inside. The modulo closes
// the outline: with 4 corners, i = 3 tests the edge from point 3 to point 0.
static int count_crossings(const PoolVector<Vector2> &p_outline, const Vector2 &p_from, const Vector2 &p_to) {
	const PoolVector<Vector2>::Read points = p_outline.read();
	const int count = p_outline.size();
	int crossings = 0;
	for (int i = 0; i < count; ++i) {
		crossings += Geometry::segment_intersects_segment_2d(p_from, p_to, points[i], points[(i + 1) % count]);
	}
	return crossings;
}

// Compares the point with the nearest one on each edge. As the comparison is approximate, a corner
// that misses an edge by a rounding error still counts as lying on it.
static bool is_on_outline(const PoolVector<Vector2> &p_outline, const Vector2 &p_point) {
	const PoolVector<Vector2>::Read points = p_outline.read();
	const int count = p_outline.size();
	for (int i = 0; i < count; ++i) {
		if (Geometry::get_closest_point_to_segment_2d(p_point, points[i], points[(i + 1) % count]).is_equal_approx(p_point)) {
			return true;
		}
	}
	return false;
}

// The first corner of an area, or else middle of an edge, that doesn't lie on the other one's outline: from there a ray can't tell whether
// the area is inside.
static Vector2 find_free_point(const PoolVector<Vector2> &p_area, const PoolVector<Vector2> &p_other) {
	const PoolVector<Vector2>::Read points = p_area.read();
	const int count = p_area.size();
	for (int i = 0; i < count; ++i) {
		if (!is_on_outline(p_other, points[i])) {
			return points[i];
		}
	}
	// All corners can touch while the edges run free: a diamond (2, 0), (4, 2), (2, 4), (0, 2) in
	// a square from (0, 0) to (4, 4) has no free corner, but the middle of its first edge, (3, 1),
	// is one.
	for (int i = 0; i < count; ++i) {
		const Vector2 middle = (points[i] + points[(i + 1) % count]) / 2;
		if (!is_on_outline(p_other, middle)) {
			return middle;
		}
	}
	// Nothing is free, as with the same outline twice. Needs at least one corner, which the caller
	// ensures by leaving out outlines with fewer than three.
	return points[0];
}

// Empty when no areas touch.
static Vector<Vector<Vector2>> get_touching_outlines(const Vector<PoolVector<Vector2>> &p_areas) {
	bool do_touch = false;
	Vector<Vector<Vector2>> outlines;
	for (const PoolVector<Vector2> &area : p_areas) {
		Vector<Vector2> outline;
		for (const Vector2 &corner : area.read()) {
			outline.push_back(corner);
			for (const PoolVector<Vector2> &other : p_areas) {
				// Both loops go over the same list by reference, so comparing addresses keeps an
				// area from touching itself. Outlines that merely cross, with no corner on
				// another's edge, don't count as touching.
				do_touch = do_touch || (&other != &area && is_on_outline(other, corner));
			}
		}
		outlines.push_back(outline);
	}
	return do_touch ? outlines : Vector<Vector<Vector2>>();
}

static std::vector<TriangulatorPoly> make_polys(const Vector<Vector<Vector2>> &p_outlines) {
	std::vector<TriangulatorPoly> polys;
	for (const Vector<Vector2> &outline : p_outlines) {
		TriangulatorPoly &poly = polys.emplace_back();
		for (const Vector2 &corner : outline) {
			poly.points.push_back({ corner.x, corner.y });
		}
		// Relies on the cut outlines running one way around ground and the other way around holes.
		// Drawn outlines may run either way, which is why `make_polygons_from_outlines` counts
		// crossings instead.
		poly.hole = poly.get_orientation() == TriangulatorPoly::ORIENTATION_CW;
	}
	return polys;
}

// The same ground, where holes don't share edges with what is around them.
static bool partition_touching_areas(const Vector<PoolVector<Vector2>> &p_areas, std::vector<TriangulatorPoly> &r_pieces) {
	Vector<Vector<Vector2>> outlines = get_touching_outlines(p_areas);
	// Where the first cut has joined two areas, a second one finds the holes at the edge of both.
	bool is_done = false;
	for (int cut = 0; cut < 2 && !is_done; ++cut) {
		outlines = Geometry::exclude_polygons_2d(outlines);
		std::vector<TriangulatorPoly> polys = make_polys(outlines);
		// A failed attempt, here or in the caller, may have left pieces behind.
		r_pieces.clear();
		// No outlines at all counts as a failure too, so that the caller keeps its old polygons.
		is_done = !polys.empty() && TriangulatorPartition::partition_convex(std::move(polys), r_pieces);
	}
	return is_done;
}

void NavigationPolygon::make_polygons_from_outlines() {
	Vector<PoolVector<Vector2>> areas;
	Vector2 outside(-1e10f, -1e10f);
	for (const PoolVector<Vector2> &outline : outlines) {
		// Fewer than three corners enclose nothing. Such an outline is passed over here but stays
		// in `outlines`.
		if (outline.size() < 3) {
			continue;
		}
		areas.push_back(outline);
		for (const Vector2 &point : outline.read()) {
			// The largest x and y are taken separately: (0, 0), (10, 4) and (6, 8) give (10, 8),
			// which needn't be a corner. With the offset below, the point lies beyond every
			// outline.
			outside = Vector2(MAX(outside.x, point.x), MAX(outside.y, point.y));
		}
	}
	// Seen from there, no corners at round places stand in a line.
	outside += Vector2(0.7239784f, 0.819238f);

	std::vector<TriangulatorPoly> polys;
	for (int i = 0; i < areas.size(); ++i) {
		const PoolVector<Vector2>::Read points = areas[i].read();
		int crossings = 0;
		for (int j = 0; j < areas.size(); ++j) {
			// Only whether the sum is odd matters. With A around B around C, a ray from C leaves
			// both others, which makes 2 and so ground; one from B leaves A and crosses C an even
			// number of times, which is odd and so a hole.
			crossings += j == i ? 0 : count_crossings(areas[j], find_free_point(areas[i], areas[j]), outside);
		}
		TriangulatorPoly &poly = polys.emplace_back();
		for (int j = 0; j < areas[i].size(); ++j) {
			poly.points.push_back({ points[j].x, points[j].y });
		}
		poly.hole = crossings & 1;
		// The direction in which an outline was drawn means nothing; the partition gets ground
		// counterclockwise and holes clockwise.
		poly.set_orientation(poly.hole ? TriangulatorPoly::ORIENTATION_CW : TriangulatorPoly::ORIENTATION_CCW);
	}
	std::vector<TriangulatorPoly> pieces;
	// The second attempt starts from `areas`, since `polys` has been moved away by the first.
	if (!TriangulatorPartition::partition_convex(std::move(polys), pieces) && !partition_touching_areas(areas, pieces)) {
		PRINT_ERROR("NavigationPolygon: Convex partition failed!");
		return;
	}

	polygons.clear();
	vertices = PoolVector<Vector2>();
	// Gives equal corners of different pieces the same index, which is how neighbours come to
	// share vertices. Two four-cornered pieces with a common edge end up with 6 vertices, not 8.
	Map<Vector2, int> places;
	for (const TriangulatorPoly &piece : pieces) {
		Vector<int> indices;
		for (const TriangulatorPoint &corner : piece.points) {
			const Vector2 point(corner.x, corner.y);
			if (!places.has(point)) {
				// The size before the push is the index that the new vertex gets.
				places[point] = vertices.size();
				vertices.push_back(point);
			}
			indices.push_back(places[point]);
		}
		add_polygon(indices);
	}
	emit_changed();
}

// Indices aren't compared with `vertices`, so the two properties can be loaded in either order.
void NavigationPolygon::_set_polygons(const Array &p_polygons) {
	polygons.clear();
	for (const Variant &polygon : p_polygons) {
		add_polygon(polygon);
	}
}

Array NavigationPolygon::_get_polygons() const {
	Array array;
	for (const Polygon &polygon : polygons) {
		array.push_back(polygon.indices);
	}
	return array;
}

void NavigationPolygon::_set_outlines(const Array &p_outlines) {
	outlines.clear();
	for (const Variant &outline : p_outlines) {
		add_outline(outline);
	}
}

Array NavigationPolygon::_get_outlines() const {
	Array array;
	for (const PoolVector<Vector2> &outline : outlines) {
		array.push_back(outline);
	}
	return array;
}

void NavigationPolygon::_bind_methods() {
	ClassDB::bind_method({ "set_vertices", "vertices" }, &NavigationPolygon::set_vertices);
	ClassDB::bind_method({ "get_vertices" }, &NavigationPolygon::get_vertices);
	ClassDB::bind_method({ "add_polygon", "polygon" }, &NavigationPolygon::add_polygon);
	ClassDB::bind_method({ "get_polygon_count" }, &NavigationPolygon::get_polygon_count);
	ClassDB::bind_method({ "get_polygon", "idx" }, &NavigationPolygon::get_polygon);
	ClassDB::bind_method({ "clear_polygons" }, &NavigationPolygon::clear_polygons);
	ClassDB::bind_method({ "add_outline", "outline" }, &NavigationPolygon::add_outline);
	ClassDB::bind_method({ "add_outline_at_index", "outline", "index" }, &NavigationPolygon::add_outline_at_index);
	ClassDB::bind_method({ "get_outline_count" }, &NavigationPolygon::get_outline_count);
	ClassDB::bind_method({ "set_outline", "idx", "outline" }, &NavigationPolygon::set_outline);
	ClassDB::bind_method({ "get_outline", "idx" }, &NavigationPolygon::get_outline);
	ClassDB::bind_method({ "remove_outline", "idx" }, &NavigationPolygon::remove_outline);
	ClassDB::bind_method({ "clear_outlines" }, &NavigationPolygon::clear_outlines);
	ClassDB::bind_method({ "make_polygons_from_outlines" }, &NavigationPolygon::make_polygons_from_outlines);
	ClassDB::bind_method({ "_set_polygons", "polygons" }, &NavigationPolygon::_set_polygons);
	ClassDB::bind_method({ "_get_polygons" }, &NavigationPolygon::_get_polygons);
	ClassDB::bind_method({ "_set_outlines", "outlines" }, &NavigationPolygon::_set_outlines);
	ClassDB::bind_method({ "_get_outlines" }, &NavigationPolygon::_get_outlines);

	// Saved with the resource, but not shown in the inspector. The names below are what saved
	// files refer to.
	constexpr uint32_t STORED = PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL;
	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR2_ARRAY, "vertices", PROPERTY_HINT_NONE, "", STORED), "set_vertices", "get_vertices");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "polygons", PROPERTY_HINT_NONE, "", STORED), "_set_polygons", "_get_polygons");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "outlines", PROPERTY_HINT_NONE, "", STORED), "_set_outlines", "_get_outlines");
}
