// Joins, intersects or subtracts two solids. The faces of each are cut along those of the other (`Build2DFaces`), then all pieces are
// put together and sorted into those that lie inside the other solid and those that don't (`MeshMerge`), and the operation keeps one kind
// or the other.
//
// Corners nearer to each other than the snap distance are one. It is at least a hundred thousandth of the largest coordinate: below
// that, what should meet doesn't, for lack of digits.
#pragma once

#include "core/containers/map.h"
#include "modules/csg/csg_brush.h"

class CSGBrushOperation {
public:
	enum Operation : int {
		OPERATION_UNION,
		OPERATION_INTERSECTION,
		OPERATION_SUBTRACTION,
	};

	// How far off a corner may still count as lying in a face's plane. Earlier cuts leave long thin faces whose planes tilt a little.
	static float get_plane_tolerance(float p_snap_distance) { return MAX(p_snap_distance * 0.1f, float(CMP_EPSILON)); }

	class Build2DFaces;
	class MeshMerge;
	// The faces that had to be cut, by their places in their solid. One without pieces is left out.
	struct FaceSplitCollection;

	// The result may be one of the two. It lists the materials of both, also those whose faces are gone.
	static void combine_brushes(
			int p_operation, const CSGBrush &p_brush_a, const CSGBrush &p_brush_b, CSGBrush &r_result, float p_snap_distance);
	// Cuts two faces by each other where they meet.
	static void update_faces(const CSGBrush &p_brush_a, int p_face_a, const CSGBrush &p_brush_b, int p_face_b,
			FaceSplitCollection &r_collection, float p_snap_distance);
};
