/*
 * Generates the vertices, normals, tangents, texture coordinates and triangles of capsules,
 * cylinders and spheres. All three work alike: a table of directions around the axis is made once,
 * then rows of vertices are laid along the axis, and each row is joined to the one before. A small
 * function for each shape says where a vertex lies, given the way along the rows and the
 * direction. The builder collects everything and fills the arrays at the end. The capsule lies
 * along z, the other two stand along y.
 */
#include "scene/meshes/round_meshes.h"

#include "core/object/class_db.h"
#include "scene/meshes/surface_builder.h"

// A direction around the axis, and where the texture is there.
struct Column {
	// From 0 to 1 for a full turn; the two below are the sine and cosine of that angle.
	float u;
	float s;
	float c;
};

static LocalVector<Column> make_columns(int p_segments) {
	LocalVector<Column> columns;
	columns.reserve(p_segments + 1);
	// One column more than there are segments: the last has the direction of the first, but u = 1
	// in place of 0, so the texture doesn't run backwards in the last segment. Four segments give
	// u = 0, 0.25, 0.5, 0.75 and 1. At least one segment is needed, as u is divided by their
	// number.
	for (int i = 0; i <= p_segments; ++i) {
		const float u = float(i) / float(p_segments);
		columns.push_back({ u, float(std::sin(u * Math_TAU)), float(std::cos(u * Math_TAU)) });
	}
	return columns;
}

// Adds a row after the other. `p_add` gets the way from the first to the last one, from 0 to 1, and a column.
template <typename F>
static void add_rows(SurfaceBuilder &r_builder, const LocalVector<Column> &p_columns, int p_rings, F p_add) {
	// `p_rings` counts the rows between the two ends, so there are two more: one ring gives rows
	// at v = 0, 0.5 and 1.
	for (int row = 0; row <= p_rings + 1; ++row) {
		const float v = float(row) / float(p_rings + 1);
		for (const Column &column : p_columns) {
			// Must add exactly one vertex, because the start of the row is worked out below from
			// the number of vertices.
			p_add(v, column);
		}
		// Counted back from the end, so it also works when the builder already holds other parts.
		// With 5 columns and 10 vertices the current row starts at 5 and the one before at 0.
		const int columns = int(p_columns.size()), current = r_builder.get_vertex_count() - columns;
		// The first row has no partner. This also keeps separate calls apart: the last row of one
		// part isn't joined to the first row of the next.
		for (int i = 0; i < columns - 1 && row > 0; ++i) {
			r_builder.add_square(current - columns + i, current + i);
		}
	}
}

void CapsuleMesh::_generate_mesh_arrays(Array &r_arrays) const {
	constexpr float THIRD = 1.0f / 3, TWO_THIRDS = 2.0f / 3;
	SurfaceBuilder builder(_get_vertex_count());
	const LocalVector<Column> columns = make_columns(radial_segments);
	// One end, then the other; the texture has a third for each part.
	const auto add_end = [&](float p_v, const Column &p_column, float p_z, float p_texture_v) {
		// A quarter circle from the tip to the rim: at 0 the ring has no width and lies `radius`
		// out along z, at 1 it has the full radius and lies at 0. Values from 1 to 2 go on to the
		// opposite tip.
		const float w = std::sin(p_v * Math_PI / 2);
		const Vector3 p(radius * p_column.s * w, radius * -p_column.c * w, radius * float(std::cos(p_v * Math_PI / 2)));
		// The normal comes from the point before it is moved along z, so it points away from the
		// center of the round end and not of the whole capsule.
		builder.add(p + Vector3(0, 0, p_z), p.normalized(), Vector3(p_column.c, p_column.s, 0), Vector2(p_column.u, p_texture_v));
	};
	add_rows(builder, columns, rings, [&](float p_v, const Column &p_column) { add_end(p_v, p_column, mid_height * 0.5f, p_v * THIRD); });
	add_rows(builder, columns, rings, [&](float p_v, const Column &p_column) {
		// With mid_height 2 and radius 1 this part runs from z = 1 to -1, and the tips lie at 2
		// and -2: the whole length is mid_height plus twice the radius.
		const float z = 0.5 * mid_height - mid_height * p_v;
		builder.add(Vector3(radius * p_column.s, radius * -p_column.c, z), Vector3(p_column.s, -p_column.c, 0),
				Vector3(p_column.c, p_column.s, 0), Vector2(p_column.u, p_v * THIRD + THIRD));
	});
	add_rows(builder, columns, rings, [&](float p_v, const Column &p_column) {
		// Continues the curve in its second half, from rim to tip. The texture needs the part from
		// 0 to 1 again, hence the 1 is taken off there.
		const float v = p_v + 1.0;
		add_end(v, p_column, mid_height * -0.5f, (v - 1.0) * THIRD + TWO_THIRDS);
	});
	builder.store(r_arrays);
}

void CapsuleMesh::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CapsuleMesh::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CapsuleMesh::get_radius);
	ClassDB::bind_method({ "set_mid_height", "mid_height" }, &CapsuleMesh::set_mid_height);
	ClassDB::bind_method({ "get_mid_height" }, &CapsuleMesh::get_mid_height);
	ClassDB::bind_method({ "set_radial_segments", "segments" }, &CapsuleMesh::set_radial_segments);
	ClassDB::bind_method({ "get_radial_segments" }, &CapsuleMesh::get_radial_segments);
	ClassDB::bind_method({ "set_rings", "rings" }, &CapsuleMesh::set_rings);
	ClassDB::bind_method({ "get_rings" }, &CapsuleMesh::get_rings);

	const char *length_hint = "0.001,100.0,0.001,or_greater", *count_hint = "1,100,1,or_greater";
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, length_hint), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mid_height", PROPERTY_HINT_RANGE, length_hint), "set_mid_height", "get_mid_height");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "radial_segments", PROPERTY_HINT_RANGE, count_hint), "set_radial_segments", "get_radial_segments");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "rings", PROPERTY_HINT_RANGE, count_hint), "set_rings", "get_rings");
}

void CylinderMesh::_generate_mesh_arrays(Array &r_arrays) const {
	SurfaceBuilder builder(_get_vertex_count());
	const LocalVector<Column> columns = make_columns(radial_segments);
	add_rows(builder, columns, rings, [&](float p_v, const Column &p_column) {
		// Goes evenly from one radius to the other: from 1 at the top to 2 at the bottom it is 1.5
		// halfway.
		const float r = top_radius + (bottom_radius - top_radius) * p_v;
		const float y = 0.5 * height - height * p_v;
		builder.add(Vector3(p_column.s * r, y, p_column.c * r), Vector3(p_column.s, 0, p_column.c), Vector3(p_column.c, 0, -p_column.s),
				Vector2(p_column.u, p_v * 0.5f));
	});

	// The lids are discs in the lower half of the texture.
	const auto add_lid = [&](float p_radius, float p_y, const Vector3 &p_normal, const Vector2 &p_uv, bool p_is_top) {
		// The lid has vertices of its own, even at the rim, because its normals point along the
		// axis while those of the side point outwards.
		const int center = builder.get_vertex_count();
		builder.add(Vector3(0, p_y, 0), p_normal, Vector3(1, 0, 0), p_uv);
		for (const Column &column : columns) {
			// A circle of radius 0.25 around `p_uv`: the top lid fills 0 to 0.5 across and 0.5 to
			// 1 down, the bottom lid the quarter beside it. The sign mirrors the bottom, which is
			// seen from the other side.
			const Vector2 uv(p_uv.x + column.s * 0.25, p_uv.y + (p_is_top ? 0.25 : -0.25) * column.c);
			builder.add(Vector3(column.s * p_radius, p_y, column.c * p_radius), p_normal, Vector3(1, 0, 0), uv);
		}
		// The rim has one vertex more than there are segments, so i + 1 exists for the last one,
		// too. With center 10 and 4 segments the top gets (10, 12, 11) up to (10, 15, 14). The
		// bottom has the last two swapped, so that it faces down.
		for (int i = center + 1; i <= center + radial_segments; ++i) {
			builder.add_triangle(center, p_is_top ? i + 1 : i, p_is_top ? i : i + 1);
		}
	};
	// A radius of 0 makes a pointed end, where a lid would consist of triangles without area.
	if (top_radius > 0) {
		add_lid(top_radius, height * 0.5f, Vector3(0, 1, 0), Vector2(0.25, 0.75), true);
	}
	if (bottom_radius > 0) {
		add_lid(bottom_radius, height * -0.5f, Vector3(0, -1, 0), Vector2(0.75, 0.75), false);
	}
	builder.store(r_arrays);
}

void CylinderMesh::_bind_methods() {
	ClassDB::bind_method({ "set_top_radius", "radius" }, &CylinderMesh::set_top_radius);
	ClassDB::bind_method({ "get_top_radius" }, &CylinderMesh::get_top_radius);
	ClassDB::bind_method({ "set_bottom_radius", "radius" }, &CylinderMesh::set_bottom_radius);
	ClassDB::bind_method({ "get_bottom_radius" }, &CylinderMesh::get_bottom_radius);
	ClassDB::bind_method({ "set_height", "height" }, &CylinderMesh::set_height);
	ClassDB::bind_method({ "get_height" }, &CylinderMesh::get_height);
	ClassDB::bind_method({ "set_radial_segments", "segments" }, &CylinderMesh::set_radial_segments);
	ClassDB::bind_method({ "get_radial_segments" }, &CylinderMesh::get_radial_segments);
	ClassDB::bind_method({ "set_rings", "rings" }, &CylinderMesh::set_rings);
	ClassDB::bind_method({ "get_rings" }, &CylinderMesh::get_rings);

	const char *length_hint = "0.001,100.0,0.001,or_greater", *count_hint = "1,100,1,or_greater";
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "top_radius", PROPERTY_HINT_RANGE, length_hint), "set_top_radius", "get_top_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bottom_radius", PROPERTY_HINT_RANGE, length_hint), "set_bottom_radius", "get_bottom_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "height", PROPERTY_HINT_RANGE, length_hint), "set_height", "get_height");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "radial_segments", PROPERTY_HINT_RANGE, count_hint), "set_radial_segments", "get_radial_segments");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "rings", PROPERTY_HINT_RANGE, count_hint), "set_rings", "get_rings");
}

void SphereMesh::_generate_mesh_arrays(Array &r_arrays) const {
	SurfaceBuilder builder(_get_vertex_count());
	// `height` is the whole extent in both cases. At height 2 a sphere reaches from 1 to -1, so
	// the scale is 1; a hemisphere has only its upper half and needs 2 to be as tall.
	const double scale = height * (is_hemisphere ? 1.0 : 0.5);
	add_rows(builder, make_columns(radial_segments), rings, [&](float p_v, const Column &p_column) {
		const float w = std::sin(p_v * Math_PI);
		const float y = float(std::cos(p_v * Math_PI)) * scale;
		Vector3 p(radius * p_column.s * w, y, radius * p_column.c * w);
		Vector3 normal = p.normalized();
		// The lower rows are pressed flat into the base. Their width still shrinks with `w`, so
		// they close the disc towards the middle: at v = 0.75 and radius 1 the ring is about 0.71
		// wide, at v = 1 it is a point.
		if (is_hemisphere && y < 0) {
			p.y = 0;
			normal = Vector3(0, -1, 0);
		}
		builder.add(p, normal, Vector3(p_column.c, 0, -p_column.s), Vector2(p_column.u, p_v));
	});
	builder.store(r_arrays);
}

void SphereMesh::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &SphereMesh::set_radius);
	ClassDB::bind_method({ "get_radius" }, &SphereMesh::get_radius);
	ClassDB::bind_method({ "set_height", "height" }, &SphereMesh::set_height);
	ClassDB::bind_method({ "get_height" }, &SphereMesh::get_height);
	ClassDB::bind_method({ "set_radial_segments", "radial_segments" }, &SphereMesh::set_radial_segments);
	ClassDB::bind_method({ "get_radial_segments" }, &SphereMesh::get_radial_segments);
	ClassDB::bind_method({ "set_rings", "rings" }, &SphereMesh::set_rings);
	ClassDB::bind_method({ "get_rings" }, &SphereMesh::get_rings);
	ClassDB::bind_method({ "set_is_hemisphere", "is_hemisphere" }, &SphereMesh::set_is_hemisphere);
	ClassDB::bind_method({ "get_is_hemisphere" }, &SphereMesh::get_is_hemisphere);

	// Counts start at 1 in the editor, in keeping with make_columns(), which divides by the
	// segments.
	const char *length_hint = "0.001,100.0,0.001,or_greater", *count_hint = "1,100,1,or_greater";
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, length_hint), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "height", PROPERTY_HINT_RANGE, length_hint), "set_height", "get_height");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "radial_segments", PROPERTY_HINT_RANGE, count_hint), "set_radial_segments", "get_radial_segments");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "rings", PROPERTY_HINT_RANGE, count_hint), "set_rings", "get_rings");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "is_hemisphere"), "set_is_hemisphere", "get_is_hemisphere");
}
