/*
 * Answers segment and box queries on a grid of height samples. Data enter through set_data, which
 * checks them and passes them to _setup; that stores them with a bounding box, whose lower corner
 * is the origin for the places of cells. Queries divide local coordinates by the cell size to get
 * ranges of columns and rows, then build the triangles of those cells on the fly, so none are
 * stored. Projection and support look at the box alone, not at the samples.
 */
#include "core/geometry/geometry.h"
#include "core/variant/dictionary.h"
#include "core/variant/variant.h"
#include "servers/physics_3d/collision/shape_sw.h"

namespace {

// A cell's two triangles, which face up.
struct Cell {
	// Both triangles share the diagonal from b to c. The order of the corners decides which way
	// the normal points.
	Vector3 corners[2][3];

	// From the place of the first sample, and the heights on both sides of the cell.
	Cell(const Vector3 &p_origin, real_t p_size, int p_column, int p_row, const real_t *p_heights, const real_t *p_next_heights) {
		// A cell's far side comes from the same expression as its neighbor's near side, so that
		// shared corners match and leave no gap. The origin's y plays no part, since heights are
		// already in the local frame.
		const real_t near_x = p_origin.x + p_column * p_size, far_x = p_origin.x + (p_column + 1) * p_size;
		const real_t near_z = p_origin.z + p_row * p_size, far_z = p_origin.z + (p_row + 1) * p_size;
		const Vector3 a(near_x, p_heights[0], near_z), b(far_x, p_heights[1], near_z);
		const Vector3 c(near_x, p_next_heights[0], far_z), d(far_x, p_next_heights[1], far_z);
		corners[0][0] = a;
		corners[0][1] = b;
		corners[0][2] = c;
		corners[1][0] = b;
		corners[1][1] = d;
		corners[1][2] = c;
	}
};

// Indices of cells from first to last; none when last is less.
struct CellRange {
	// Places 1.2 to 3.0 give cells 1 to 2. A range wholly before the grid becomes 0 to -1, and one
	// beyond it starts at the cell count, so both are empty.
	int first;
	int last;

	// The cells between two places, which are given in cells from the first sample on.
	CellRange(double p_begin, double p_end, int p_cell_count) :
			first(_clamp(std::floor(p_begin), p_cell_count)), last(_clamp(std::ceil(p_end), p_cell_count) - 1) {}

private:
	// 0 for what is no number.
	static int _clamp(double p_place, int p_max) { return int(MIN(MAX(p_place, 0.0), double(p_max))); }
};

} // namespace

void HeightMapShapeSW::_setup(const PoolVector<real_t> &p_heights, int p_width, int p_depth, real_t p_cell_size) {
	heights = p_heights;
	width = p_width;
	depth = p_depth;
	cell_size = p_cell_size;

	const PoolVector<real_t>::Read h = heights.read();
	// Needs at least one sample, which set_data ensures.
	real_t min = h[0], max = h[0];
	for (const real_t height : h) {
		min = MIN(height, min);
		max = MAX(height, max);
	}
	const Vector3 size((width - 1) * cell_size, max - min, (depth - 1) * cell_size);
	// Five samples with cell size 2 span four cells, so x runs from -4 to 4. This comes last
	// because it notifies the owners, who may then read the new data.
	configure(AABB(Vector3(size.x * real_t(-0.5), min, size.z * real_t(-0.5)), size));
}

void HeightMapShapeSW::project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const {
	// Takes the world-aligned box around the transformed one, so the interval can be wider than
	// the surface but doesn't miss any of it.
	const AABB box = p_transform.xform(get_aabb());
	const Vector3 half = box.size * real_t(0.5);
	const real_t center = p_normal.dot(box.position + half);
	const real_t extent = p_normal.abs().dot(half);
	r_min = center - extent;
	r_max = center + extent;
}

Vector3 HeightMapShapeSW::get_support(const Vector3 &p_direction) const { return get_aabb().get_support(-p_direction); }

bool HeightMapShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	const AABB box = get_aabb();
	// The test for no samples comes first, as the cell size is still 0 then and is divided by
	// below. Growing the box gives a flat map some thickness.
	if (heights.empty() || !box.grow(cell_size * real_t(0.001)).intersects_segment(p_begin, p_end)) {
		return false;
	}
	const PoolVector<real_t>::Read h = heights.read();
	const Vector3 line = p_end - p_begin;

	// Column after column of cells along x, and in each the cells that the segment crosses. Both ranges are a little too wide, so that
	// no segment slips through between two cells.
	constexpr double SLACK = 1e-4;
	const double x = (double(p_begin.x) - box.position.x) / cell_size, z = (double(p_begin.z) - box.position.z) / cell_size;
	const double dx = double(line.x) / cell_size, dz = double(line.z) / cell_size;
	const CellRange columns(MIN(x, x + dx) - SLACK, MAX(x, x + dx) + SLACK, width - 1);
	const int column_count = columns.last - columns.first + 1;
	for (int i = 0; i < column_count; ++i) {
		// Columns are visited in the direction of travel, so the first one with a hit ends the
		// search.
		const int column = dx >= 0 ? columns.first + i : columns.last - i;
		double enters = 0, leaves = 1;
		// The part of the segment inside this column, as fractions of its length. From x = 2.3
		// with dx = 1.8, column 3 gets about 0.39 to 0.94. With hardly any movement along x the
		// division would be useless, so the whole segment counts.
		if (std::abs(dx) > SLACK) {
			const double a = (column - SLACK - x) / dx, b = (column + 1 + SLACK - x) / dx;
			enters = MAX(MIN(a, b), 0.0);
			leaves = MIN(MAX(a, b), 1.0);
		}
		const double z_in = z + dz * enters, z_out = z + dz * leaves;
		const double y_in = p_begin.y + line.y * enters, y_out = p_begin.y + line.y * leaves;
		const CellRange rows(MIN(z_in, z_out) - SLACK, MAX(z_in, z_out) + SLACK, depth - 1);
		real_t nearest = 1e20;
		for (int row = rows.first; row <= rows.last; ++row) {
			// Rows and columns stop one short of the last sample, so the next sample and the next
			// row exist.
			const real_t *samples = &h[row * width + column], *next_samples = samples + width;
			const real_t lowest = MIN(MIN(samples[0], samples[1]), MIN(next_samples[0], next_samples[1]));
			const real_t highest = MAX(MAX(samples[0], samples[1]), MAX(next_samples[0], next_samples[1]));
			const double tolerance = SLACK * cell_size;
			// Compares heights over the whole column, which is coarse but spares building most
			// triangles out of reach.
			if (MIN(y_in, y_out) > highest + tolerance || MAX(y_in, y_out) < lowest - tolerance) {
				continue;
			}
			const Cell cell(box.position, cell_size, column, row, samples, next_samples);
			for (const Vector3(&corner)[3] : cell.corners) {
				Vector3 point;
				// Rows aren't visited in order of travel, so every hit in the column is compared.
				// The dot product grows along the segment and needs no square root.
				if (Geometry::segment_intersects_triangle(p_begin, p_end, corner[0], corner[1], corner[2], &point) &&
						line.dot(point - p_begin) < nearest) {
					nearest = line.dot(point - p_begin);
					r_point = point;
					r_normal = Plane(corner[0], corner[1], corner[2]).normal;
				}
			}
		}
		if (nearest < real_t(1e20)) {
			return true;
		}
	}
	return false;
}

void HeightMapShapeSW::cull(const AABB &p_local_aabb, Callback p_callback, void *p_userdata) const {
	if (heights.empty()) {
		return;
	}
	const PoolVector<real_t>::Read h = heights.read();
	const AABB box = get_aabb();
	const Vector3 begin = p_local_aabb.position, end = p_local_aabb.get_end();
	const CellRange columns((double(begin.x) - box.position.x) / cell_size, (double(end.x) - box.position.x) / cell_size, width - 1);
	const CellRange rows((double(begin.z) - box.position.z) / cell_size, (double(end.z) - box.position.z) / cell_size, depth - 1);
	// One face serves all calls and is overwritten for each triangle.
	FaceShapeSW face_shape;
	for (int row = rows.first; row <= rows.last; ++row) {
		for (int column = columns.first; column <= columns.last; ++column) {
			const real_t *samples = &h[row * width + column];
			const Cell cell(box.position, cell_size, column, row, samples, samples + width);
			for (const Vector3(&corner)[3] : cell.corners) {
				// Only heights are left to test, as each triangle's box fills its cell along x and
				// z. Mere touching doesn't count.
				if (MIN(MIN(corner[0].y, corner[1].y), corner[2].y) >= end.y ||
						MAX(MAX(corner[0].y, corner[1].y), corner[2].y) <= begin.y) {
					continue;
				}
				std::copy_n(corner, 3, face_shape.vertex);
				face_shape.normal = Plane(corner[0], corner[1], corner[2]).normal;
				p_callback(p_userdata, &face_shape);
			}
		}
	}
}

void HeightMapShapeSW::set_data(const Variant &p_data) {
	FAIL_IF(p_data.get_type() != Variant::DICTIONARY);
	const Dictionary d = p_data;
	FAIL_IF(!d.has("width"));
	FAIL_IF(!d.has("depth"));
	FAIL_IF(!d.has("heights"));
	// Wide enough for the product of any two numbers of samples.
	const int64_t width = int(d.get_valid("width")), depth = int(d.get_valid("depth"));
	const real_t cell_size = d.get("cell_size", 1.0);
	const PoolVector<real_t> heights = d.get_valid("heights");
	FAIL_IF(width <= 0);
	FAIL_IF(depth <= 0);
	FAIL_IF(cell_size <= 0.00001);
	// Also catches a value that is no number, which passes the comparison above.
	FAIL_IF(!std::isfinite(cell_size));
	// All indexing relies on this match. It also keeps both numbers small enough for the int
	// parameters of _setup.
	FAIL_IF(heights.size() != (width * depth));
	_setup(heights, width, depth, cell_size);
}

Variant HeightMapShapeSW::get_data() const {
	Dictionary d;
	d["width"] = width;
	d["depth"] = depth;
	d["cell_size"] = cell_size;
	d["heights"] = heights;
	return d;
}
