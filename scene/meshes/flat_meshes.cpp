/*
 * Computes the vertices of boxes, planes, prisms and quads, with normals, tangents and texture
 * coordinates. Each generator fills a `SurfaceBuilder`, sized by the mesh's vertex count, and
 * stores it in the arrays. For all but the quad, `add_grids` walks over rows and columns, lets a
 * lambda place the vertices of each crossing, and joins them with those before. It finds these by
 * number alone, so the order of adding decides the triangles.
 */
#include "scene/meshes/flat_meshes.h"

#include "core/object/class_db.h"
#include "scene/meshes/surface_builder.h"

static constexpr float THIRD = 1.0f / 3, TWO_THIRDS = 2.0f / 3;

// The lines of a grid in one direction. Each lies a step after the last, so that faces that share an edge meet exactly.
struct Lines {
	float start;
	float length;
	int divisions;

	// The outer two lines aren't divisions: 3 divisions make 5 lines and 4 squares.
	int count() const { return divisions + 2; }
	float next(float p_at) const { return p_at + length / (divisions + 1.0); }
};

// A crossing of two lines, by their numbers and places. The coordinates are those of one of the texture's parts.
struct Crossing {
	int row;
	int column;
	float row_at;
	float column_at;
	Vector2 uv;
};

// Adds a grid, or two whose vertices alternate: `p_add` adds one vertex for each. A grid that begins with a point has only one triangle
// for each square of its first band.
template <typename F>
static void add_grids(
		SurfaceBuilder &r_builder, const Lines &p_rows, const Lines &p_columns, int p_grids, F p_add, bool p_is_pointed = false) {
	Crossing crossing;
	crossing.row_at = p_rows.start;
	for (crossing.row = 0; crossing.row < p_rows.count(); ++crossing.row) {
		// The first vertices of this row and of the one before, taken before the row is added.
		// With 3 columns and 2 grids they lie 6 apart. This needs `p_add` to add exactly `p_grids`
		// vertices each time.
		const int current = r_builder.get_vertex_count(), previous = current - p_columns.count() * p_grids;
		crossing.column_at = p_columns.start;
		for (crossing.column = 0; crossing.column < p_columns.count(); ++crossing.column) {
			// Each face fills one part of the texture, so u ends at 1/3 and v at 1/2; the callers
			// shift it to their part.
			crossing.uv = Vector2(crossing.column / (3.0 * (p_columns.divisions + 1.0)), crossing.row / (2.0 * (p_rows.divisions + 1.0)));
			p_add(crossing);
			const int last = (crossing.column - 1) * p_grids;
			// A square is added with its lower right corner, the last of the four to exist, so the
			// first row and column only place vertices.
			for (int grid = 0; grid < p_grids && crossing.row > 0 && crossing.column > 0; ++grid) {
				const int above = previous + last + grid, below = current + last + grid;
				// The vertices of the first row are all at the point, so the square's other
				// triangle would have no area.
				if (p_is_pointed && crossing.row == 1) {
					r_builder.add_triangle(above + p_grids, below + p_grids, below);
				} else {
					r_builder.add_square(above, below, p_grids);
				}
			}
			crossing.column_at = p_columns.next(crossing.column_at);
		}
		crossing.row_at = p_rows.next(crossing.row_at);
	}
}

// Faces share no vertices, as each has its own normal: without divisions there are 2 * (4 + 4 + 4)
// = 24. The counts are widened first, as their products may not fit into an int.
int64_t CubeMesh::_get_vertex_count() const {
	const int64_t w = int64_t(subdivide_width) + 2, h = int64_t(subdivide_height) + 2, d = int64_t(subdivide_depth) + 2;
	return 2 * (h * w + h * d + d * w);
}

void CubeMesh::_generate_mesh_arrays(Array &r_arrays) const {
	SurfaceBuilder builder(_get_vertex_count());
	const Vector3 start = size * -0.5f;
	const Lines x_lines{ start.x, size.x, subdivide_width }, y_lines{ start.y, size.y, subdivide_height },
			z_lines{ start.z, size.z, subdivide_depth };
	// Front and back.
	add_grids(builder, y_lines, x_lines, 2, [&](const Crossing &p_at) {
		// Rows go down while y goes up, hence the minus: with a height of 2 the first row is at y
		// = 1. The back is the front turned half around the y axis, which keeps its triangles
		// facing outwards.
		const float x = p_at.column_at, y = p_at.row_at;
		builder.add(Vector3(x, -y, -start.z), Vector3(0, 0, 1), Vector3(1, 0, 0), p_at.uv);
		builder.add(Vector3(-x, -y, start.z), Vector3(0, 0, -1), Vector3(-1, 0, 0), p_at.uv + Vector2(TWO_THIRDS, 0));
	});
	// Right and left.
	add_grids(builder, y_lines, z_lines, 2, [&](const Crossing &p_at) {
		const float z = p_at.column_at, y = p_at.row_at;
		builder.add(Vector3(-start.x, -y, -z), Vector3(1, 0, 0), Vector3(0, 0, -1), p_at.uv + Vector2(THIRD, 0));
		builder.add(Vector3(start.x, -y, z), Vector3(-1, 0, 0), Vector3(0, 0, 1), p_at.uv + Vector2(0, 0.5));
	});
	// Top and bottom.
	add_grids(builder, z_lines, x_lines, 2, [&](const Crossing &p_at) {
		const float x = p_at.column_at, z = p_at.row_at;
		builder.add(Vector3(-x, -start.y, -z), Vector3(0, 1, 0), Vector3(-1, 0, 0), p_at.uv + Vector2(THIRD, 0.5));
		builder.add(Vector3(x, start.y, -z), Vector3(0, -1, 0), Vector3(1, 0, 0), p_at.uv + Vector2(TWO_THIRDS, 0.5));
	});
	builder.store(r_arrays);
}

void CubeMesh::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &CubeMesh::set_size);
	ClassDB::bind_method({ "get_size" }, &CubeMesh::get_size);
	ClassDB::bind_method({ "set_subdivide_width", "subdivide" }, &CubeMesh::set_subdivide_width);
	ClassDB::bind_method({ "get_subdivide_width" }, &CubeMesh::get_subdivide_width);
	ClassDB::bind_method({ "set_subdivide_height", "divisions" }, &CubeMesh::set_subdivide_height);
	ClassDB::bind_method({ "get_subdivide_height" }, &CubeMesh::get_subdivide_height);
	ClassDB::bind_method({ "set_subdivide_depth", "divisions" }, &CubeMesh::set_subdivide_depth);
	ClassDB::bind_method({ "get_subdivide_depth" }, &CubeMesh::get_subdivide_depth);

	const char *hint = "0,100,1,or_greater";
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "size"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdivide_width", PROPERTY_HINT_RANGE, hint), "set_subdivide_width", "get_subdivide_width");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "subdivide_height", PROPERTY_HINT_RANGE, hint), "set_subdivide_height", "get_subdivide_height");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdivide_depth", PROPERTY_HINT_RANGE, hint), "set_subdivide_depth", "get_subdivide_depth");
}

void PlaneMesh::_generate_mesh_arrays(Array &r_arrays) const {
	SurfaceBuilder builder(_get_vertex_count());
	const Lines x_lines{ size.x * -0.5f, size.x, subdivide_width }, z_lines{ size.y * -0.5f, size.y, subdivide_depth };
	add_grids(builder, z_lines, x_lines, 1, [&](const Crossing &p_at) {
		// A plane has the whole texture to itself, so it doesn't use `p_at.uv`. Places and
		// coordinates both run backwards: the first vertex is at +x and +z with (1, 1), so u still
		// grows with x and v with z.
		const float u = p_at.column / (subdivide_width + 1.0), v = p_at.row / (subdivide_depth + 1.0);
		builder.add(Vector3(-p_at.column_at, 0, -p_at.row_at), Vector3(0, 1, 0), Vector3(1, 0, 0), Vector2(1.0 - u, 1.0 - v));
	});
	builder.store(r_arrays);
}

void PlaneMesh::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &PlaneMesh::set_size);
	ClassDB::bind_method({ "get_size" }, &PlaneMesh::get_size);
	ClassDB::bind_method({ "set_subdivide_width", "subdivide" }, &PlaneMesh::set_subdivide_width);
	ClassDB::bind_method({ "get_subdivide_width" }, &PlaneMesh::get_subdivide_width);
	ClassDB::bind_method({ "set_subdivide_depth", "subdivide" }, &PlaneMesh::set_subdivide_depth);
	ClassDB::bind_method({ "get_subdivide_depth" }, &PlaneMesh::get_subdivide_depth);

	const char *hint = "0,100,1,or_greater";
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdivide_width", PROPERTY_HINT_RANGE, hint), "set_subdivide_width", "get_subdivide_width");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdivide_depth", PROPERTY_HINT_RANGE, hint), "set_subdivide_depth", "get_subdivide_depth");
}

// The ridge takes the place of the top, so there is one grid fewer than in a box: 8 + 8 + 4 = 20
// vertices without divisions.
int64_t PrismMesh::_get_vertex_count() const {
	const int64_t w = int64_t(subdivide_width) + 2, h = int64_t(subdivide_height) + 2, d = int64_t(subdivide_depth) + 2;
	return 2 * h * w + 2 * h * d + d * w;
}

void PrismMesh::_generate_mesh_arrays(Array &r_arrays) const {
	SurfaceBuilder builder(_get_vertex_count());
	const Vector3 start = size * -0.5f;
	const Lines x_lines{ start.x, size.x, subdivide_width }, y_lines{ start.y, size.y, subdivide_height },
			z_lines{ start.z, size.z, subdivide_depth };
	// 0 at the ridge, 1 at the base.
	const auto get_scale = [&](const Crossing &p_at) {
		// A prism of height 0 has all rows at one place; then the number of the row gives the
		// scale.
		return size.y != 0 ? (p_at.row_at - start.y) / size.y : p_at.row / float(subdivide_height + 1);
	};

	// Front and back get wider with each row.
	float x = 0;
	add_grids(
			builder, y_lines, x_lines, 2,
			[&](const Crossing &p_at) {
				const float scale = get_scale(p_at), width = size.x * scale;
				// Left end of the row. With a width of 2, `left_to_right` 0.5 and half way down,
				// the row is 1 wide and begins at 2 * 0.5 * 0.5 - 1 = -0.5.
				const float left = size.x * (1.0 - scale) * left_to_right + start.x;
				// The texture narrows like the face: in the same case u is shifted by 0.5 * 0.5 /
				// 3 = 1/12 and covers 1/6, in the middle of its third. The back is mirrored, so it
				// shifts by the rest.
				const float front_u = left_to_right * ((1.0 - scale) * THIRD), back_u = (1.0 - left_to_right) * ((1.0 - scale) * THIRD);
				const float u = p_at.uv.x * scale, v = p_at.uv.y;
				x = p_at.column == 0 ? 0 : x + width / (subdivide_width + 1.0);
				builder.add(Vector3(left + x, -p_at.row_at, -start.z), Vector3(0, 0, 1), Vector3(1, 0, 0), Vector2(u + front_u, v));
				builder.add(Vector3(left + width - x, -p_at.row_at, start.z), Vector3(0, 0, -1), Vector3(-1, 0, 0),
						Vector2(back_u + TWO_THIRDS + u, v));
			},
			true);
	// Right and left.
	const Vector3 left_normal = Vector3(-size.y, size.x * left_to_right, 0).normalized();
	const Vector3 right_normal = Vector3(size.y, size.x * (1.0 - left_to_right), 0).normalized();
	add_grids(builder, y_lines, z_lines, 2, [&](const Crossing &p_at) {
		const float scale = get_scale(p_at);
		// The same ends as those of the rows in front and back, so that the edges meet.
		const float left = (1.0 - scale) * size.x * left_to_right + start.x, right = size.x * scale + left;
		const float z = p_at.column_at;
		builder.add(Vector3(right, -p_at.row_at, -z), right_normal, Vector3(0, 0, -1), p_at.uv + Vector2(THIRD, 0));
		builder.add(Vector3(left, -p_at.row_at, z), left_normal, Vector3(0, 0, 1), p_at.uv + Vector2(0, 0.5));
	});
	add_grids(builder, z_lines, x_lines, 1, [&](const Crossing &p_at) {
		builder.add(
				Vector3(p_at.column_at, start.y, -p_at.row_at), Vector3(0, -1, 0), Vector3(1, 0, 0), p_at.uv + Vector2(TWO_THIRDS, 0.5));
	});
	builder.store(r_arrays);
}

void PrismMesh::_bind_methods() {
	ClassDB::bind_method({ "set_left_to_right", "left_to_right" }, &PrismMesh::set_left_to_right);
	ClassDB::bind_method({ "get_left_to_right" }, &PrismMesh::get_left_to_right);
	ClassDB::bind_method({ "set_size", "size" }, &PrismMesh::set_size);
	ClassDB::bind_method({ "get_size" }, &PrismMesh::get_size);
	ClassDB::bind_method({ "set_subdivide_width", "segments" }, &PrismMesh::set_subdivide_width);
	ClassDB::bind_method({ "get_subdivide_width" }, &PrismMesh::get_subdivide_width);
	ClassDB::bind_method({ "set_subdivide_height", "segments" }, &PrismMesh::set_subdivide_height);
	ClassDB::bind_method({ "get_subdivide_height" }, &PrismMesh::get_subdivide_height);
	ClassDB::bind_method({ "set_subdivide_depth", "segments" }, &PrismMesh::set_subdivide_depth);
	ClassDB::bind_method({ "get_subdivide_depth" }, &PrismMesh::get_subdivide_depth);

	const char *hint = "0,100,1,or_greater";
	// Below 0 or above 1 the ridge hangs over the base: with a width of 2, a value of 2 puts it at
	// x = -1 + 2 * 2 = 3.
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "left_to_right", PROPERTY_HINT_RANGE, "-2.0,2.0,0.1"), "set_left_to_right", "get_left_to_right");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "size"), "set_size", "get_size");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdivide_width", PROPERTY_HINT_RANGE, hint), "set_subdivide_width", "get_subdivide_width");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "subdivide_height", PROPERTY_HINT_RANGE, hint), "set_subdivide_height", "get_subdivide_height");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "subdivide_depth", PROPERTY_HINT_RANGE, hint), "set_subdivide_depth", "get_subdivide_depth");
}

// Six vertices without indices, each three a triangle; the two share the diagonal from (-1, -1) to
// (1, 1). v is 1 at the bottom, since it grows downwards.
void QuadMesh::_generate_mesh_arrays(Array &r_arrays) const {
	SurfaceBuilder builder(_get_vertex_count());
	const Vector2 half = size * 0.5f;
	for (const Vector2 &corner : { Vector2(-1, -1), Vector2(-1, 1), Vector2(1, 1), Vector2(-1, -1), Vector2(1, 1), Vector2(1, -1) }) {
		builder.add(
				Vector3(half.x * corner.x, half.y * corner.y, 0), Vector3(0, 0, 1), Vector3(1, 0, 0), Vector2(corner.x > 0, corner.y < 0));
	}
	builder.store(r_arrays);
}

void QuadMesh::_bind_methods() {
	ClassDB::bind_method({ "set_size", "size" }, &QuadMesh::set_size);
	ClassDB::bind_method({ "get_size" }, &QuadMesh::get_size);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "size"), "set_size", "get_size");
}
