// Cuts polygons with holes into convex pieces.
//
//	TriangulatorPoly outline{ { { 0, 0 }, { 4, 0 }, { 4, 4 }, { 0, 4 } } };
//	outline.set_orientation(TriangulatorPoly::ORIENTATION_CCW);     holes: ORIENTATION_CW, and `hole` set
//	std::vector<TriangulatorPoly> pieces;
//	if (!TriangulatorPartition::partition_convex({ outline }, pieces)) ...
//
// The time grows with the cube of the number of points: meant for outlines that people draw. Nothing is shared between calls.
#pragma once

#include <vector>

struct TriangulatorPoint {
	float x = 0;
	float y = 0;

	bool operator==(const TriangulatorPoint &p_point) const = default;
};

struct TriangulatorPoly {
	// As seen with y pointing up.
	enum Orientation {
		ORIENTATION_CW = -1,
		ORIENTATION_NONE = 0,
		ORIENTATION_CCW = 1,
	};

	// The last one joins the first.
	std::vector<TriangulatorPoint> points;
	bool hole = false;

	// `ORIENTATION_NONE` for a polygon without area.
	Orientation get_orientation() const;
	// Reverses the points when they run the other way.
	void set_orientation(Orientation p_orientation);
};

namespace TriangulatorPartition {

// Appends counter-clockwise pieces. Outlines must run counter-clockwise and holes clockwise. False when a polygon crosses itself or
// a hole lies in no outline; pieces found before that stay in the result.
bool partition_convex(std::vector<TriangulatorPoly> p_polygons, std::vector<TriangulatorPoly> &r_pieces);

} // namespace TriangulatorPartition
