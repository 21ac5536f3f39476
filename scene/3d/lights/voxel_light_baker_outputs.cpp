/*
 * Packs the baked octree into flat arrays and shows its leaves as coloured cubes. The data for
 * global illumination needs just the cells, while the capture data and the debug view of light
 * also read the light records, and give back nothing as long as there are none. Children are
 * stored as indices into the array, so whatever drops cells has to renumber them. Nothing here
 * changes the bake.
 */
#include "scene/3d/lights/voxel_light_baker.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/meshes/multimesh.h"

// Without its fraction, and 0 for what is no number.
template <typename T>
static uint32_t cut(T p_value, T p_highest) {
	// Limited before the conversion, since a float that doesn't fit an unsigned integer has no
	// defined result.
	return p_value > 0 ? uint32_t(MIN(p_value, p_highest)) : 0;
}

// Red is in the third byte, blue in the lowest. A channel of 0.5 becomes 127, as 127.5 loses its
// fraction.
static uint32_t pack_bytes(const Vector3 &p_color) {
	return cut(p_color.x * 255.0, 255.0) << 16 | cut(p_color.y * 255.0, 255.0) << 8 | cut(p_color.z * 255.0, 255.0);
}

static uint32_t pack_emission(const Vector3 &p_emission) {
	const float length = p_emission.length();
	if (!(length > 0)) {
		return 0;
	}
	const Vector3 color = p_emission / length;
	// The color keeps only the direction of the emission; its length goes into the lowest byte, as
	// a share of 8. For (0, 0, 4) that is blue 255 and intensity 127, together 0x0000FF7F.
	// Anything longer than 8 counts as 8.
	const float intensity = float(MIN(length / 8.0, 1.0));
	return cut(color.x * 255, 255.0f) << 24 | cut(color.y * 255, 255.0f) << 16 | cut(color.z * 255, 255.0f) << 8 |
			cut(intensity * 255, 255.0f);
}

PoolVector<int> VoxelLightBaker::create_gi_data() const {
	PoolVector<int> data;
	// Counted in ints: first the header, then the cells.
	FAIL_IF_V(data.resize(GIProbeCell::HEADER_SIZE + int(bake_cells.size() * sizeof(GIProbeCell) / sizeof(int))) != OK, PoolVector<int>());
	const auto write = data.write();
	const int header[GIProbeCell::HEADER_SIZE] = { 0, cell_subdiv, axis_cells[0], axis_cells[1], axis_cells[2], int(bake_cells.size()),
		leaf_count };
	std::copy_n(header, GIProbeCell::HEADER_SIZE, write.ptr());
	GIProbeCell *packed = reinterpret_cast<GIProbeCell *>(write.ptr() + GIProbeCell::HEADER_SIZE);
	for (const Cell &cell : bake_cells) {
		// The cells are written in the order of `bake_cells`, so the indices of the children still
		// hold.
		std::copy_n(cell.children, 8, packed->children);
		packed->albedo = pack_bytes(cell.albedo);
		packed->emission = pack_emission(cell.emission);
		// Moves -1 to 1 into 0 to 1. The normal (0, 1, 0) becomes 0x7FFF7F, and a cell without one
		// gets 127 in each byte.
		packed->normal = pack_bytes(cell.normal * 0.5f + Vector3(0.5f, 0.5f, 0.5f));
		// The level is in the upper half, the coverage in the lower: level 3 with full coverage is
		// 0x0003FFFF.
		packed->level_alpha = uint32_t(cell.level) << 16 | cut(cell.coverage * 65535.0, 65535.0);
		++packed;
	}
	return data;
}

PoolVector<uint8_t> VoxelLightBaker::create_capture_data(int p_subdiv) const {
	FAIL_IF_V(bake_light.empty(), PoolVector<uint8_t>());
	LocalVector<uint32_t> new_places;
	new_places.resize(bake_cells.size());
	uint32_t count = 0;
	for (uint32_t i = 0; i < bake_cells.size(); ++i) {
		// Numbers the cells that stay, without gaps. With `p_subdiv` 2, the levels 0, 1, 2, 1 get
		// the places 0, 1, none, 2. This needs a pass of its own, as a parent may be written
		// before its child's place would be known.
		new_places[i] = bake_cells[i].level < p_subdiv ? count++ : NO_CELL;
	}
	PoolVector<uint8_t> data;
	FAIL_IF_V(data.resize(int(count * sizeof(VoxelLightBakerOctree))) != OK, PoolVector<uint8_t>());
	const auto write = data.write();
	VoxelLightBakerOctree *packed = reinterpret_cast<VoxelLightBakerOctree *>(write.ptr());
	for (uint32_t i = 0; i < bake_cells.size(); ++i) {
		if (new_places[i] == NO_CELL) {
			continue;
		}
		const Cell &cell = bake_cells[i];
		packed->alpha = cell.coverage;
		for (int side = 0; side < 6; ++side) {
			// The emission is the same on all sides. Direct light is left out.
			const Vector3 light = bake_light[i].reflected[side] + cell.emission;
			for (int channel = 0; channel < 3; ++channel) {
				// Fixed point with 1024 for 1.0, so the highest value is just under 64.
				packed->light[side][channel] = uint16_t(cut(light[channel] * 1024, 65535.0f));
			}
		}
		for (int child = 0; child < 8; ++child) {
			// A child below the last level kept has no place, so its parent ends up without it.
			packed->children[child] = cell.children[child] == NO_CELL ? NO_CELL : new_places[cell.children[child]];
		}
		++packed;
	}
	return data;
}

// From -1 to 1 on each axis.
static Ref<Mesh> make_cube() {
	PoolVector<Vector3> vertices;
	PoolVector<Color> colors;
	for (int face = 0; face < 6; ++face) {
		Vector3 corners[4];
		for (int i = 0; i < 4; ++i) {
			const int up = i < 2 ? 1 : -1;
			const int place[3] = { 1, up, i & 1 ? -up : up };
			for (int j = 0; j < 3; ++j) {
				// The first three faces lie at +1 on x, y and z, the others opposite. Negating a
				// corner on three axes turns the winding round, so those faces take their corners
				// in reverse to look outwards too.
				corners[face < 3 ? i : 3 - i][(face + j) % 3] = real_t(face < 3 ? place[j] : -place[j]);
			}
		}
		for (const int corner : { 0, 1, 2, 2, 3, 0 }) {
			vertices.push_back(corners[corner]);
			// White, so that the color of the instance comes through unchanged.
			colors.push_back(Color(1, 1, 1, 1));
		}
	}
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = vertices;
	arrays[Mesh::ARRAY_COLOR] = colors;
	const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
	const Ref<SpatialMaterial> material(memnew(SpatialMaterial));
	material->set_flag(SpatialMaterial::FLAG_SRGB_VERTEX_COLOR, true);
	material->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
	material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
	material->set_albedo(Color(1, 1, 1, 1));
	mesh->surface_set_material(0, material);
	return mesh;
}

Ref<MultiMesh> VoxelLightBaker::create_debug_multimesh(DebugMode p_mode) const {
	const Ref<MultiMesh> mm;
	FAIL_IF_V(p_mode == DEBUG_LIGHT && bake_light.size() == 0, mm);
	const Ref<MultiMesh> multimesh(memnew(MultiMesh));
	// The formats have to be set while the multimesh has no instances, so the count comes after
	// them.
	multimesh->set_transform_format(MultiMesh::TRANSFORM_3D);
	multimesh->set_color_format(MultiMesh::COLOR_8BIT);
	// Must match the leaves that `_add_debug_cells` reaches, as it fills one instance for each.
	multimesh->set_instance_count(leaf_count);
	multimesh->set_mesh(make_cube());
	int index = 0;
	_add_debug_cells(0, 0, cube_bounds, multimesh.ptr(), index, p_mode);
	return multimesh;
}

Color VoxelLightBaker::_get_debug_color(uint32_t p_cell, DebugMode p_mode) const {
	Vector3 color;
	if (p_mode == DEBUG_ALBEDO) {
		color = bake_cells[p_cell].albedo;
	} else if (p_mode == DEBUG_LIGHT) {
		for (int side = 0; side < 6; ++side) {
			// A sum over the sides, not a mean. Modes other than albedo and light leave the cube
			// black.
			color += bake_light[p_cell].reflected[side] + bake_light[p_cell].direct[side];
		}
	}
	return Color(color.x, color.y, color.z);
}

void VoxelLightBaker::_add_debug_cells(
		uint32_t p_cell, int p_level, const AABB &p_box, MultiMesh *r_multimesh, int &r_index, DebugMode p_mode) const {
	if (p_level == cell_subdiv - 1) {
		// Half the size, because the cube is 2 wide.
		r_multimesh->set_instance_transform(r_index, Transform(Basis().scaled(p_box.size / 2), _get_center(p_box)));
		r_multimesh->set_instance_color(r_index, _get_debug_color(p_cell, p_mode));
		// Shared by the whole recursion, so the leaves get consecutive instances.
		++r_index;
		return;
	}
	for (int i = 0; i < 8; ++i) {
		if (const uint32_t child = bake_cells[p_cell].children[i]; child != NO_CELL) {
			_add_debug_cells(child, p_level + 1, _get_child_box(p_box, i), r_multimesh, r_index, p_mode);
		}
	}
}
