// Tangents for normal maps: in which direction the texture runs at each corner of a mesh. Pictures were baked against exactly these, so
// every step keeps its order and its precision: what looks free to choose is not.
//
// Corners with the same position, normal and texture coordinates share their tangents when faces that don't mirror the texture against
// each other join them. Any threads at once, each with a mesh of its own.
#pragma once

// The mesh, which must not change meanwhile. Faces have three or four corners; others are left out.
class TangentSpaceInterface {
public:
	virtual ~TangentSpaceInterface() = default;

	virtual int get_num_faces() const = 0;
	virtual int get_num_vertices_of_face(int p_face) const = 0;
	virtual void get_position(float r_position[3], int p_face, int p_corner) const = 0;
	// Of unit length.
	virtual void get_normal(float r_normal[3], int p_face, int p_corner) const = 0;
	virtual void get_tex_coord(float r_tex_coord[2], int p_face, int p_corner) const = 0;
	// Both are unit vectors; the magnitudes say how far one gets while the coordinate grows by 1. The orientation is preserved where the
	// texture isn't mirrored.
	virtual void set_tangent(const float p_tangent[3], const float p_bitangent[3], float p_tangent_magnitude, float p_bitangent_magnitude,
			bool p_is_orientation_preserving, int p_face, int p_corner) = 0;
};

// Sets the tangents of all corners. Directions that differ by more than the threshold, in degrees, are not mixed. False when there is no
// face to work on: nothing is set then.
bool generate_tangent_space(TangentSpaceInterface &r_mesh, float p_angular_threshold = 180);
