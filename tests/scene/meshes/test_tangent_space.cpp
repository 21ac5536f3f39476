/*
 * Checks generate_tangent_space() on small meshes built in memory. FlatMesh is both source and
 * sink: the generator reads the faces through the getters and writes back through set_tangent(),
 * which keeps each result in the Corner it belongs to. A test fills the faces, runs the generator
 * and then looks at the same corners.
 */
#include "libraries/misc/tangent_space/tangent_space.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

struct Corner {
	float position[3];
	float uv[2];
	// What it gets.
	float tangent[3] = {};
	float bitangent[3] = {};
	float magnitude = 0;
	bool is_preserved = false;
};

// All normals point along z.
struct FlatMesh : TangentSpaceInterface {
	std::vector<std::vector<Corner>> faces;
	int set_count = 0;

	int get_num_faces() const override { return int(faces.size()); }
	int get_num_vertices_of_face(int p_face) const override { return int(faces[p_face].size()); }
	void get_position(float r_position[3], int p_face, int p_corner) const override {
		std::copy_n(faces[p_face][p_corner].position, 3, r_position);
	}
	void get_normal(float r_normal[3], int, int) const override {
		r_normal[0] = r_normal[1] = 0;
		r_normal[2] = 1;
	}
	void get_tex_coord(float r_tex_coord[2], int p_face, int p_corner) const override {
		std::copy_n(faces[p_face][p_corner].uv, 2, r_tex_coord);
	}
	void set_tangent(const float p_tangent[3], const float p_bitangent[3], float p_tangent_magnitude, float, bool p_is_preserved,
			int p_face, int p_corner) override {
		Corner &corner = faces[p_face][p_corner];
		std::copy_n(p_tangent, 3, corner.tangent);
		std::copy_n(p_bitangent, 3, corner.bitangent);
		corner.magnitude = p_tangent_magnitude;
		corner.is_preserved = p_is_preserved;
		// Counts calls, not corners, and is never reset, so a check of it also covers earlier runs
		// on the same mesh.
		++set_count;
	}
	bool has_tangent(int p_face, int p_corner, float p_x, float p_y) const {
		const Corner &corner = faces[p_face][p_corner];
		return std::abs(corner.tangent[0] - p_x) < 1e-6 && std::abs(corner.tangent[1] - p_y) < 1e-6 && corner.tangent[2] == 0;
	}
};

TEST(TangentSpace, FollowsTheTexture) {
	const struct {
		float u_at_x;
		float x;
		bool is_preserved;
	} cases[] = { { 1, 1, true }, { -1, -1, false }, { 0.5, 1, true }, { 0, 1, false } };
	for (const auto &c : cases) {
		FlatMesh mesh;
		// Between the cases just u along x changes. With -1 the tangent turns to -x; with 0 there
		// is no direction to follow, and +x is expected as the default.
		mesh.faces = { { { { 0, 0, 0 }, { 0, 0 } }, { { 1, 0, 0 }, { c.u_at_x, 0 } }, { { 0, 1, 0 }, { 0, 1 } } } };
		ASSERT_TRUE(generate_tangent_space(mesh));
		for (int i = 0; i < 3; ++i) {
			EXPECT_TRUE(mesh.has_tangent(0, i, c.x, 0)) << c.u_at_x;
			EXPECT_EQ(mesh.faces[0][i].bitangent[1], 1);
			EXPECT_EQ(mesh.faces[0][i].is_preserved, c.is_preserved);
			// Length per unit of u: 0.5 over a length of 1 gives 2.
			EXPECT_FLOAT_EQ(mesh.faces[0][i].magnitude, c.u_at_x != 0 ? 1 / std::abs(c.u_at_x) : 1);
		}
	}

	FlatMesh none;
	// Faces of five or two corners yield nothing. The triangle added later has its corners in one
	// point and still gets the default tangent.
	none.faces = { std::vector<Corner>(5), std::vector<Corner>(2) };
	EXPECT_FALSE(generate_tangent_space(none));
	none.faces.push_back(std::vector<Corner>(3));
	EXPECT_TRUE(generate_tangent_space(none));
	EXPECT_EQ(none.set_count, 3);
	EXPECT_TRUE(none.has_tangent(2, 0, 1, 0));
}

// Two triangles and their common edge. The texture of the second one is turned by 90 degrees, mirrored, or both run the same way along it.
TEST(TangentSpace, JoinsNeighbours) {
	const Corner a{ { 0, 0, 0 }, { 0, 0 } }, b{ { 1, 0, 0 }, { 1, 0 } }, c{ { 0, 1, 0 }, { 0, 1 } };
	// In the texture b, turned, c run the same way round as a, b, c. The point (0.2, 0.2) lies on
	// a's side of the line from b to c, so b, mirrored, c run the other way.
	const Corner turned{ { 1, 1, 0 }, { 2, 2 } }, mirrored{ { 1, 1, 0 }, { 0.2, 0.2 } };
	FlatMesh mesh;
	mesh.faces = { { a, b, c }, { b, turned, c } };
	ASSERT_TRUE(generate_tangent_space(mesh));
	EXPECT_TRUE(mesh.has_tangent(0, 0, 1, 0));
	// Shared corners have a mean.
	EXPECT_FALSE(mesh.has_tangent(0, 1, 1, 0));
	for (int axis = 0; axis < 2; ++axis) {
		EXPECT_EQ(mesh.faces[0][1].tangent[axis], mesh.faces[1][0].tangent[axis]);
		EXPECT_EQ(mesh.faces[0][2].tangent[axis], mesh.faces[1][2].tangent[axis]);
	}

	mesh.faces = { { a, b, c }, { b, mirrored, c } };
	ASSERT_TRUE(generate_tangent_space(mesh));
	EXPECT_TRUE(mesh.has_tangent(0, 1, 1, 0));
	EXPECT_FALSE(mesh.faces[1][0].is_preserved);

	// A quad whose halves are one face, with a corner too many.
	mesh.faces = { { a, b, b, c } };
	// Whichever diagonal splits it, one half has b twice and no area. Its corners must get the
	// tangent of the other half.
	ASSERT_TRUE(generate_tangent_space(mesh));
	for (int i = 0; i < 4; ++i) {
		EXPECT_TRUE(mesh.has_tangent(0, i, 1, 0)) << i;
	}
}

// The tip of a cone: thousands of triangles with one corner in common.
TEST(TangentSpace, BearsManyTrianglesAroundACorner) {
	constexpr int COUNT = 30000;
	FlatMesh mesh;
	const auto get_rim = [](int p_index) {
		// The remainder makes the last triangle end in exactly the point where the first one
		// starts, which closes the ring.
		const float angle = p_index % COUNT * 6.2831853f / COUNT;
		const float x = std::cos(angle), y = std::sin(angle);
		// Texture and position are equal, so the tangent is x in each triangle and in the mean at
		// the tip.
		return Corner{ { x, y, 0 }, { x, y } };
	};
	for (int i = 0; i < COUNT; ++i) {
		mesh.faces.push_back({ { { 0, 0, 0 }, { 0, 0 } }, get_rim(i), get_rim(i + 1) });
	}
	ASSERT_TRUE(generate_tangent_space(mesh));
	EXPECT_NEAR(mesh.faces[COUNT / 2][0].tangent[0], 1, 1e-3);
}
