// Puts the pieces of two solids together: makes corners that nearly meet one, and finds out which faces lie inside the other solid.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/oa_hash_map.h"
#include "modules/csg/csg_brush_operation.h"

class FaceBVH;

class CSGBrushOperation::MeshMerge {
public:
	struct Face {
		bool from_brush_b = false;
		// Whether it lies inside the other solid.
		bool inside = false;
		bool smooth = false;
		bool invert = false;
		int32_t corners[3] = {};
		Vector2 uvs[3];
		int32_t material = -1;
	};

private:
	// A cell of the grid in which all corners are one.
	struct SnapKey {
		int32_t x = 0;
		int32_t y = 0;
		int32_t z = 0;

		bool operator==(const SnapKey &p_key) const = default;
	};
	struct SnapKeyHash {
		static uint32_t hash(const SnapKey &p_key) {
			return hash_djb2_one_32(uint32_t(p_key.z), hash_djb2_one_32(uint32_t(p_key.y), hash_djb2_one_32(uint32_t(p_key.x))));
		}
	};

	OAHashMap<SnapKey, int, SnapKeyHash> snap_lookup;
	const float snap_distance;
	// Of the faces, while they are classified.
	LocalVector<Vector3> normals;

	bool _get_point(const Vector3 &p_position, int32_t &r_index);
	bool _cast_ray(const FaceBVH &p_bvh, int p_face, const Vector3 &p_from, bool &r_is_inside);
	bool _is_face_inside(const FaceBVH &p_bvh, int p_face);

public:
	// Each where the first corner was that fell into its cell.
	LocalVector<Vector3> points;
	LocalVector<Face> faces;
	CSGBrush::MaterialNumbers materials;

	explicit MeshMerge(float p_snap_distance) : snap_distance(p_snap_distance) {}

	// Leaves out a face two corners of which are one.
	void insert_face(const Vector3 p_points[3], const Vector2 p_uvs[3], bool p_smooth, bool p_invert, const Ref<Material> &p_material,
			bool p_from_brush_b);
	// Once, when all faces are there.
	void classify_faces();
};
