// A solid as a list of triangles: what every stage hands to the next, from a primitive's own geometry to the finished shape. A plain
// value that belongs to whoever made it; copies share their arrays until one of them is changed.
//
// With corners a, b, c the outside of the solid lies on the side of (c - a) x (b - a).
#pragma once

#include "core/containers/map.h"
#include "core/containers/pool_vector.h"
#include "core/containers/vector.h"
#include "core/math/transform.h"
#include "core/math/vector2.h"
#include "scene/materials/material.h"

struct CSGBrush {
	struct Face {
		Vector3 vertices[3];
		Vector2 uvs[3];
		// Around the corners.
		AABB bounds;
		// Shaded without edges between it and its smooth neighbours.
		bool smooth = false;
		// Shown from its other side.
		bool invert = false;
		// Where it is in `materials`; -1 for none.
		int32_t material = -1;

		void update_bounds();
		// Of unit length, outwards; all zero without an area.
		Vector3 get_normal() const { return (vertices[2] - vertices[0]).cross(vertices[1] - vertices[0]).normalized(); }
	};

	// Numbers materials in the order in which they are first asked for.
	class MaterialNumbers {
		Map<Ref<Material>, int> numbers;

	public:
		// -1 for null.
		int get_number(const Ref<Material> &p_material);
		Vector<Ref<Material>> get_materials() const;
	};

	Vector<Face> faces;
	// Each once, none of them null.
	Vector<Ref<Material>> materials;

	// Three corners for each face, and for each corner its place on the texture. The last three have an entry for each face. All but the
	// corners may be left out: an array of any other size counts for nothing.
	void build_from_faces(const PoolVector<Vector3> &p_vertices, const PoolVector<Vector2> &p_uvs, const PoolVector<bool> &p_smooth,
			const PoolVector<Ref<Material>> &p_materials, const PoolVector<bool> &p_invert);
	void copy_transformed(const CSGBrush &p_brush, const Transform &p_xform);
	// What is mirrored needs it, or its inside were outside.
	void turn_faces_round();
	// After the corners have changed.
	void update_face_bounds();
};
