/*
 * Fills an octree with the surfaces in a box, one triangle at a time. `start_bake` lays a cube
 * around the box and decides how many cells each side gets. `add_mesh` sends a triangle down from
 * the root through the children it touches, makes missing cells, and adds samples of colour,
 * emission and normal to those of the last level. These stay sums, weighted by coverage, until
 * `finish_bake` divides them and carries coverage upwards, with emission and reflected light if
 * there are light records. Meshes therefore come between the two calls.
 */
#include "scene/3d/lights/voxel_light_baker.h"

#include "core/math/face3.h"
#include "scene/materials/spatial_material.h"

static bool is_finite(const Vector3 &p_vector) {
	return std::isfinite(p_vector.x) && std::isfinite(p_vector.y) && std::isfinite(p_vector.z);
}

void VoxelLightBaker::start_bake(int p_subdiv, const AABB &p_bounds) {
	cell_subdiv = p_subdiv;
	bake_cells.clear();
	bake_cells.push_back(Cell());
	material_cache.clear();
	leaf_count = 0;
	requested_bounds.size = p_bounds.size.abs();
	// Negative sides are turned round without moving the box: position 2 with size -4 becomes
	// position -2 with size 4.
	requested_bounds.position = p_bounds.position - (requested_bounds.size - p_bounds.size) / 2;

	const int longest = requested_bounds.get_longest_axis_index();
	const float size = requested_bounds.size[longest];
	cube_bounds = AABB(requested_bounds.position, Vector3(size, size, size));
	// A shorter side doesn't need the whole cube, so its cells are halved while the half still
	// holds it. With 8 levels, a longest side of 16 and another of 3, halves of 8 and 4 are enough
	// and 2 isn't: 128 cells become 32, which reach 4 far.
	for (int axis = 0; axis < 3; ++axis) {
		axis_cells[axis] = _get_cube_size();
		for (float half = size / 2; axis != longest && half >= requested_bounds.size[axis] && axis_cells[axis] > 1; half /= 2) {
			axis_cells[axis] /= 2;
		}
	}
	cell_size = size / _get_cube_size();
	// Puts the cube's lowest corner at 0, with one unit for each cell. For a cube of 16 at X = 10
	// with 128 cells, the scale is 8 and the origin -80, so X = 12 goes to 16.
	if (size > 0) {
		const real_t scale = _get_cube_size() / size;
		to_cell_xform = Transform(Basis().scaled(Vector3(scale, scale, scale)), cube_bounds.position * -scale);
	}
}

void VoxelLightBaker::add_mesh(const Transform &p_xform, const Ref<Mesh> &p_mesh, const Vector<Ref<Material>> &p_materials,
		const Ref<Material> &p_override_material) {
	// A box without any size has no cells, and neither has one of which nobody knows where it is.
	if (!(cell_size > 0) || !std::isfinite(cell_size) || !is_finite(cube_bounds.position)) {
		return;
	}
	// The inverse transpose keeps normals at right angles to surfaces that are scaled unevenly. A
	// flattened basis has no inverse and is used as it is.
	const Basis normal_xform = p_xform.basis.determinant() == 0 ? p_xform.basis : p_xform.basis.inverse().transposed();
	for (int surface = 0; surface < p_mesh->get_surface_count(); ++surface) {
		if (p_mesh->surface_get_primitive_type(surface) != Mesh::PRIMITIVE_TRIANGLES) {
			continue;
		}
		Ref<Material> material = p_override_material;
		if (material.is_null() && surface < p_materials.size()) {
			material = p_materials[surface];
		}
		if (material.is_null()) {
			material = p_mesh->surface_get_material(surface);
		}
		const MaterialCache &entry = _material_entry(material);

		const Array arrays = p_mesh->surface_get_arrays(surface);
		if (arrays.size() != Mesh::ARRAY_MAX) {
			continue;
		}
		const PoolVector<Vector3> vertices = arrays[Mesh::ARRAY_VERTEX];
		const PoolVector<Vector2> uvs = arrays[Mesh::ARRAY_TEX_UV];
		const PoolVector<Vector3> normals = arrays[Mesh::ARRAY_NORMAL];
		const PoolVector<int> indices = arrays[Mesh::ARRAY_INDEX];
		const auto vertex = vertices.read();
		const auto uv = uvs.read();
		const auto normal = normals.read();
		const auto index = indices.read();
		const int vertex_count = vertices.size();
		const bool has_uvs = uvs.size() == vertex_count;
		const bool has_normals = normals.size() == vertex_count;
		const int face_count = (indices.size() > 0 ? indices.size() : vertex_count) / 3;
		for (int i = 0; i < face_count; ++i) {
			int corners[3];
			Vector3 places[3];
			bool is_whole = true;
			for (int j = 0; j < 3; ++j) {
				corners[j] = indices.size() > 0 ? index[i * 3 + j] : i * 3 + j;
				// A wrong index or a place that isn't finite costs this face, not the whole
				// surface.
				if (corners[j] < 0 || corners[j] >= vertex_count) {
					is_whole = false;
					break;
				}
				places[j] = p_xform.xform(vertex[corners[j]]);
				is_whole = is_whole && is_finite(places[j]);
			}
			if (!is_whole) {
				continue;
			}
			Face face(places);
			// Compared with the box that was asked for, not the cube: a face that lies wholly in
			// the widened part makes no cells.
			if (!face.triangle_box_overlap(_get_center(requested_bounds), requested_bounds.size / 2)) {
				continue;
			}
			for (int j = 0; j < 3; ++j) {
				face.uvs[j] = has_uvs ? uv[corners[j]] : Vector2();
				face.normals[j] = has_normals ? normal_xform.xform(normal[corners[j]]).normalized() : Vector3();
			}
			const int corner[3] = {};
			_voxelize_face(0, 0, corner, face, entry, cube_bounds);
		}
	}
}

// Child 5 is binary 101: upper in X and Z, lower in Y. In a box of 8 at 0, it starts at (4, 0, 4).
AABB VoxelLightBaker::_get_child_box(const AABB &p_box, int p_child) {
	const Vector3 half = p_box.size / 2;
	return AABB(p_box.position + half * Vector3(p_child & 1, p_child >> 1 & 1, p_child >> 2), half);
}

// Cells may move in memory with every one that is added.
void VoxelLightBaker::_voxelize_face(
		uint32_t p_cell, int p_level, const int p_corner[3], const Face &p_face, const MaterialCache &p_entry, const AABB &p_box) {
	if (p_level == cell_subdiv - 1) {
		_color_cell(bake_cells[p_cell], p_face, p_entry, p_box);
		return;
	}
	const int half = _get_cube_size() >> (p_level + 1);
	for (int i = 0; i < 8; ++i) {
		const int corner[3] = { p_corner[0] + half * (i & 1), p_corner[1] + half * (i >> 1 & 1), p_corner[2] + half * (i >> 2) };
		// Corners count cells of the last level. If 32 of 128 are used in Y, a child at 64 is left
		// out below the root and one at 32 a level further down; one at 0 goes on, and its own
		// children are checked in turn.
		if (corner[0] >= axis_cells[0] || corner[1] >= axis_cells[1] || corner[2] >= axis_cells[2]) {
			continue;
		}
		const AABB box = _get_child_box(p_box, i);
		if (!p_face.triangle_box_overlap(_get_center(box), box.size / 2)) {
			continue;
		}
		uint32_t child = bake_cells[p_cell].children[i];
		if (child == NO_CELL) {
			child = bake_cells.size();
			bake_cells[p_cell].children[i] = child;
			bake_cells.push_back(Cell());
			bake_cells[child].level = p_level + 1;
		}
		_voxelize_face(child, p_level + 1, corner, p_face, p_entry, box);
	}
}

// Textures repeat: a U of -0.25 becomes 0.75, column 96 of 128. The clamp catches a remainder that
// rounds up to 1. A single texel serves every UV, and a UV that isn't finite gets the first texel.
static Vector3 get_texel(const Vector<Color> &p_texels, const Vector2 &p_uv, int p_size) {
	int index = 0;
	if (p_texels.size() > 1 && std::isfinite(p_uv.x) && std::isfinite(p_uv.y)) {
		const int x = CLAMP(int(Math::fposmod(p_uv.x, 1.0f) * p_size), 0, p_size - 1);
		const int y = CLAMP(int(Math::fposmod(p_uv.y, 1.0f) * p_size), 0, p_size - 1);
		index = y * p_size + x;
	}
	const Color &texel = p_texels[index];
	return Vector3(texel.r, texel.g, texel.b);
}

// Looks at the face along the axis that it faces most, in a grid of places.
void VoxelLightBaker::_color_cell(Cell &r_cell, const Face &p_face, const MaterialCache &p_entry, const AABB &p_box) const {
	const Vector3 &face_normal = p_face.plane.normal;
	const int axis = face_normal.abs().max_axis();
	const int axis_1 = (axis + 1) % 3, axis_2 = (axis + 2) % 3;
	Vector3 step_1, step_2, depth;
	step_1[axis_1] = p_box.size[axis_1] / color_scan_width;
	step_2[axis_2] = p_box.size[axis_2] / color_scan_width;
	depth[axis] = p_box.size[axis];
	const Face3 triangle(p_face.vertices[0], p_face.vertices[1], p_face.vertices[2]);

	Vector3 albedo, emission, normal;
	int sample_count = 0;
	const Vector3 half_column = (step_1 + step_2 + depth) / 2;
	for (int i = 0; i < color_scan_width; ++i) {
		for (int j = 0; j < color_scan_width; ++j) {
			const Vector3 from = p_box.position + step_1 * i + step_2 * j;
			if (!p_face.triangle_box_overlap(from + half_column, half_column)) {
				continue;
			}
			// A line along the axis through the middle of the column, from one depth below the
			// cell to its top, turned to start on the side to which the normal points.
			Vector3 begin = from + (step_1 + step_2) / 2 - depth;
			Vector3 end = begin + depth * 2;
			if (face_normal.dot(begin - end) < 0) {
				SWAP(begin, end);
			}
			Vector3 point;
			// If the line misses the plane, its nearer end is projected onto it. The point may
			// still be outside the triangle, as a column can overlap where its middle doesn't;
			// hence the closest point below.
			if (!p_face.plane.intersects_segment(begin, end, &point)) {
				const bool is_begin_nearer = std::abs(p_face.plane.distance_to(begin)) < std::abs(p_face.plane.distance_to(end));
				point = p_face.plane.project(is_begin_nearer ? begin : end);
			}
			Vector2 uv;
			Vector3 point_normal;
			p_face.get_attributes(triangle.get_closest_point_to(point), uv, point_normal);
			albedo += get_texel(p_entry.albedo, uv, material_texture_size);
			emission += get_texel(p_entry.emission, uv, material_texture_size);
			normal += point_normal == Vector3() ? face_normal : point_normal;
			++sample_count;
		}
	}
	// Rounding can let a face touch the cell but none of its columns. One sample keeps coverage
	// above zero, by which `_fix_up_cells` divides.
	if (sample_count == 0) {
		Vector2 uv;
		p_face.get_attributes(triangle.get_closest_point_to(_get_center(p_box)), uv, normal);
		albedo = get_texel(p_entry.albedo, uv, material_texture_size);
		emission = get_texel(p_entry.emission, uv, material_texture_size);
		sample_count = 1;
	}
	// All 16 columns make a coverage of 1, and faces add up: red in 16 and blue in 4 give 1.25, so
	// the mean is 0.8 red and 0.2 blue.
	constexpr float weight = 1.0f / (color_scan_width * color_scan_width);
	r_cell.albedo += albedo * weight;
	r_cell.emission += emission * weight;
	r_cell.normal += normal * weight;
	r_cell.coverage += sample_count * weight;
}

VoxelLightBaker::Face::Face(const Vector3 p_vertices[3]) :
		vertices{ p_vertices[0], p_vertices[1], p_vertices[2] }, lowest(p_vertices[0]), highest(p_vertices[0]),
		plane(p_vertices[0], p_vertices[1], p_vertices[2]) {
	for (int i = 0; i < 3; ++i) {
		edges[i] = vertices[(i + 1) % 3] - vertices[i];
		for (int axis = 0; axis < 3; ++axis) {
			lowest[axis] = MIN(lowest[axis], vertices[i][axis]);
			highest[axis] = MAX(highest[axis], vertices[i][axis]);
		}
	}
	cross = edges[0].cross(edges[1]);
}

// Akenine-Möller's test: they overlap unless one of these axes separates them. Touching counts.
bool VoxelLightBaker::Face::triangle_box_overlap(const Vector3 &p_center, const Vector3 &p_half) const {
	for (int axis = 0; axis < 3; ++axis) {
		if (lowest[axis] - p_center[axis] > p_half[axis] || highest[axis] - p_center[axis] < -p_half[axis]) {
			return false;
		}
	}
	const Vector3 corners[3] = { vertices[0] - p_center, vertices[1] - p_center, vertices[2] - p_center };
	// The box's corner furthest against the normal; the opposite one is furthest along it. The
	// plane misses the box if both are on the same side. The second comparison is negated so that
	// a result that isn't a number counts as a miss.
	Vector3 nearest = -p_half;
	for (int axis = 0; axis < 3; ++axis) {
		if (!(cross[axis] > 0)) {
			nearest[axis] = p_half[axis];
		}
	}
	const real_t distance = -cross.dot(corners[0]);
	if (cross.dot(nearest) + distance > 0 || !(cross.dot(-nearest) + distance >= 0)) {
		return false;
	}
	// The nine axes at right angles to an edge and a side of the box. The third corner gives the
	// triangle's other end there, and `radius` is the box's reach from its middle.
	for (int i = 0; i < 3; ++i) {
		const Vector3 &edge = edges[i];
		// Both ends of the edge are at the same place on its axes.
		const Vector3 &on_edge = corners[i];
		const Vector3 &opposite = corners[(i + 2) % 3];
		for (int axis = 0; axis < 3; ++axis) {
			const int j = (axis + 1) % 3, k = (axis + 2) % 3;
			const real_t first = edge[k] * on_edge[j] - edge[j] * on_edge[k];
			const real_t second = edge[k] * opposite[j] - edge[j] * opposite[k];
			const real_t radius = std::abs(edge[k]) * p_half[j] + std::abs(edge[j]) * p_half[k];
			if (MIN(first, second) > radius || MAX(first, second) < -radius) {
				return false;
			}
		}
	}
	return true;
}

void VoxelLightBaker::Face::get_attributes(const Vector3 &p_point, Vector2 &r_uv, Vector3 &r_normal) const {
	for (int i = 0; i < 3; ++i) {
		if (double(p_point.distance_squared_to(vertices[i])) < 1e-10) {
			r_uv = uvs[i];
			r_normal = normals[i];
			return;
		}
	}
	// Weights of the three corners. For (0, 0, 0), (2, 0, 0), (0, 2, 0) and the point (1, 0.5, 0),
	// the divisor is 16, `weight_1` 8 / 16, `weight_2` 4 / 16 and `weight_0` the remaining 0.25.
	// Without an area there are none, and the first corner is taken.
	const Vector3 side_1 = vertices[1] - vertices[0], side_2 = vertices[2] - vertices[0], point = p_point - vertices[0];
	const float m00 = side_1.dot(side_1), m01 = side_1.dot(side_2), m11 = side_2.dot(side_2);
	const float m20 = point.dot(side_1), m21 = point.dot(side_2);
	const float divisor = m00 * m11 - m01 * m01;
	if (divisor == 0) {
		r_uv = uvs[0];
		r_normal = normals[0];
		return;
	}
	const float weight_1 = (m11 * m20 - m01 * m21) / divisor;
	const float weight_2 = (m00 * m21 - m01 * m20) / divisor;
	const float weight_0 = 1 - weight_1 - weight_2;
	r_uv = uvs[0] * weight_0 + uvs[1] * weight_1 + uvs[2] * weight_2;
	r_normal = (normals[0] * weight_0 + normals[1] * weight_1 + normals[2] * weight_2).normalized();
}

// A material is read once and kept until `start_bake` clears the map, so later changes to it
// aren't seen. A null material is a key too, and gets white without emission.
const VoxelLightBaker::MaterialCache &VoxelLightBaker::_material_entry(const Ref<Material> &p_material) {
	if (const auto *found = material_cache.find(p_material)) {
		return found->value();
	}
	MaterialCache entry;
	if (const SpatialMaterial *material = Object::cast_to<SpatialMaterial>(p_material.ptr())) {
		const Ref<Texture> albedo_texture = material->get_texture(SpatialMaterial::TEXTURE_ALBEDO);
		entry.albedo = _bake_material_texture(
				albedo_texture, material->get_albedo(), albedo_texture.is_valid() ? Color(0, 0, 0) : material->get_albedo());
		const Color emission = material->get_emission() * material->get_emission_energy();
		const Ref<Texture> emission_texture = material->get_texture(SpatialMaterial::TEXTURE_EMISSION);
		// Adding gives (texel + emission) * energy, multiplying gives texel * emission * energy.
		// For energy 2, emission 0.5 and a texel of 0.25, that is 1.5 or 0.25. Without a texture,
		// the first leaves the plain emission and the second black.
		entry.emission = material->get_emission_operator() == SpatialMaterial::EMISSION_OP_ADD
				? _bake_material_texture(emission_texture, Color(1, 1, 1) * material->get_emission_energy(), emission)
				: _bake_material_texture(emission_texture, emission, Color(0, 0, 0));
	} else {
		entry.albedo = { Color(1, 1, 1) };
		entry.emission = { Color(0, 0, 0) };
	}
	return material_cache.insert(p_material, entry)->value();
}

// Without a picture, one texel stands for all.
Vector<Color> VoxelLightBaker::_bake_material_texture(const Ref<Texture> &p_texture, const Color &p_multiply, const Color &p_add) {
	Ref<Image> image;
	if (p_texture.is_valid()) {
		image = p_texture->get_data();
	}
	if (image.is_null() || image->is_empty()) {
		return { p_add };
	}
	// The steps below change the image in place, so they work on a copy and leave the texture's
	// alone.
	image = image->duplicate();
	if (image->is_compressed()) {
		image->decompress();
	}
	image->convert(Image::FORMAT_RGBA8);
	image->resize(material_texture_size, material_texture_size, Image::INTERPOLATE_CUBIC);
	const PoolVector<uint8_t> bytes = image->get_data();
	constexpr int texel_count = material_texture_size * material_texture_size;
	// If a step failed, the format or size is wrong, and the bytes can't be read as texels. More
	// than 128 * 128 * 4 = 65536 are fine, as mipmaps follow the full picture.
	if (image->get_format() != Image::FORMAT_RGBA8 || bytes.size() < texel_count * 4) {
		return { p_add };
	}
	const auto byte = bytes.read();
	Vector<Color> texels;
	texels.resize(texel_count);
	Color *write = texels.ptrw();
	for (int i = 0; i < texel_count; ++i) {
		const uint8_t *texel = &byte[i * 4];
		write[i] = Color(float(texel[0] / 255.0 * p_multiply.r + p_add.r), float(texel[1] / 255.0 * p_multiply.g + p_add.g),
				float(texel[2] / 255.0 * p_multiply.b + p_add.b), float(texel[3] / 255.0));
	}
	return texels;
}

void VoxelLightBaker::finish_bake() {
	// Running this again changes nothing, as the last level then has coverage 1 and the upper ones
	// start from zero. Faces added in between would be weighed against means instead of sums.
	leaf_count = 0;
	_fix_up_cells(0, 0);
}

// Makes means of the sums, and gathers the light from below.
void VoxelLightBaker::_fix_up_cells(uint32_t p_cell, int p_level) {
	Cell &cell = bake_cells[p_cell];
	if (p_level == cell_subdiv - 1) {
		++leaf_count;
		cell.albedo /= cell.coverage;
		cell.emission /= cell.coverage;
		cell.normal /= cell.coverage;
		// Normals of faces that look opposite ways cancel out, as in a thin wall; what little
		// remains tells no direction.
		cell.normal = double(cell.normal.length()) < 0.01 ? Vector3() : cell.normal.normalized();
		cell.coverage = 1;
		return;
	}
	cell.albedo = cell.emission = cell.normal = Vector3();
	Light *light = bake_light.empty() ? nullptr : &bake_light[p_cell];
	if (light) {
		std::fill_n(light->reflected, 6, Vector3());
	}
	float coverage = 0;
	int found_count = 0;
	for (const uint32_t child : cell.children) {
		if (child == NO_CELL) {
			continue;
		}
		_fix_up_cells(child, p_level + 1);
		coverage += bake_cells[child].coverage;
		++found_count;
		if (light) {
			for (int side = 0; side < 6; ++side) {
				light->reflected[side] += bake_light[child].reflected[side];
			}
			cell.emission += bake_cells[child].emission;
		}
	}
	// Missing children count as empty: two full ones give 0.25.
	cell.coverage = coverage / 8;
	if (light && found_count > 0) {
		// Lies between dividing by all 8 places and by the children found. With 2 children, a
		// `propagation` of 0 gives 8, 1 gives 2 and 0.85 gives 2.9. With no children it could be
		// 0, hence the check.
		const float divisor = 8 + (found_count - 8) * propagation;
		for (Vector3 &reflected : light->reflected) {
			reflected /= divisor;
		}
		cell.emission /= divisor;
	}
}
