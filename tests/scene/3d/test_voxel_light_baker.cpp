// What the baker makes of triangles and lights, as the rendering server reads it.
#include "core/math/color.h"
#include "scene/3d/lights/voxel_light_baker.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/meshes/multimesh.h"
#include "servers/visual/scene/gi_probe_voxels.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <cmath>

namespace {

Ref<SpatialMaterial> make_paint(const Color &p_color) {
	const Ref<SpatialMaterial> paint(memnew(SpatialMaterial));
	paint->set_albedo(p_color);
	return paint;
}

// From a corner along two sides; seen from where the sides run clockwise.
Ref<ArrayMesh> make_wall(const Vector3 &p_corner, const Vector3 &p_side, const Vector3 &p_other, const Ref<Material> &p_paint) {
	// For a side along y and the other along x this gives +z, from where corners 0, 1, 2 run
	// clockwise.
	const Vector3 normal = p_other.cross(p_side).normalized();
	Array arrays;
	arrays.resize(Mesh::ARRAY_MAX);
	arrays[Mesh::ARRAY_VERTEX] = PoolVector3Array({ p_corner, p_corner + p_side, p_corner + p_side + p_other, p_corner + p_other });
	arrays[Mesh::ARRAY_NORMAL] = PoolVector3Array({ normal, normal, normal, normal });
	arrays[Mesh::ARRAY_TEX_UV] = PoolVector2Array({ Vector2(0, 0), Vector2(1, 0), Vector2(1, 1), Vector2(0, 1) });
	arrays[Mesh::ARRAY_INDEX] = PoolIntArray({ 0, 1, 2, 0, 2, 3 });
	const Ref<ArrayMesh> mesh(memnew(ArrayMesh));
	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays, Array(), 0);
	mesh->surface_set_material(0, p_paint);
	return mesh;
}

// Reads the baker's ints: a header, then the cells of an octree with the root at index 0. The
// order of the members matters: read is made from data and has to be released before it.
struct Cells {
	PoolVector<int> data;
	PoolVector<int>::Read read;

	explicit Cells(const PoolVector<int> &p_data) : data(p_data), read(data.read()) {}
	const GIProbeCell *begin() const { return reinterpret_cast<const GIProbeCell *>(read.ptr() + GIProbeCell::HEADER_SIZE); }
	const GIProbeCell *end() const { return begin() + read[5]; }

	// Of the leaf at a place in cells; null for none.
	const GIProbeCell *find(int p_x, int p_y, int p_z) const {
		uint32_t cell = 0;
		// Depth 7 has 64 cells a side, so the walk starts at bit 5 and goes down one level per
		// bit. For (25, 7, 12) bits 5, 4 and 3 pick children 0, 1 and 5. A missing child ends the
		// walk before it is used as an index.
		for (int bit = read[1] - 2; bit >= 0 && cell != NO_BAKED_CELL; --bit) {
			cell = begin()[cell].children[(p_x >> bit & 1) | (p_y >> bit & 1) << 1 | (p_z >> bit & 1) << 2];
		}
		return cell == NO_BAKED_CELL ? nullptr : begin() + cell;
	}
};

} // namespace

TEST(VoxelLightBaker, FillsTheCellsThatSurfacesPass) {
	SceneStage stage;
	VoxelLightBaker baker;
	// Depth 7 gives 2^6 = 64 cells along the longest side, so a cell measures 10 / 64 = 0.15625.
	// The height of 2 takes 12.8 cells, which the header rounds up to 16.
	baker.start_bake(7, AABB(Vector3(-5, 0, 0), Vector3(10, 2, 5)));
	EXPECT_FLOAT_EQ(baker.get_cell_size(), 0.15625f);
	EXPECT_EQ(baker.get_to_cell_xform().xform(Vector3(5, 2, 5)), Vector3(64, 12.8f, 32));
	// Turned and moved into the box: what was its front looks up.
	const Ref<SpatialMaterial> paint = make_paint(Color(1, 0.5, 0));
	paint->set_emission(Color(4, 0, 0));
	// The turn takes +z to +y, and the wall's y from -4 to -2 becomes z from 4 to 2. Its height of
	// 1.1 is 7.04 in cells, so it fills layer 7.
	const Transform place(Basis(Vector3(1, 0, 0), -Math_PI / 2), Vector3(0, 1.1f, 0));
	baker.add_mesh(place, make_wall(Vector3(-1, -4, 0), Vector3(0, 2, 0), Vector3(2, 0, 0), paint), {}, Ref<Material>());
	baker.finish_bake();
	const Cells cells(baker.create_gi_data());
	EXPECT_EQ(cells.read[1], 7);
	EXPECT_EQ(cells.read[2], 64);
	EXPECT_EQ(cells.read[3], 16);
	EXPECT_EQ(cells.read[4], 32);
	int leaf_count = 0;
	for (const GIProbeCell &cell : cells) {
		// The level is in the upper 16 bits, the alpha in the lower. The root is level 0, so the
		// leaves of depth 7 are at level 6.
		if (cell.level_alpha >> 16 == 6) {
			++leaf_count;
			EXPECT_EQ(cell.albedo, 0xff7f00u);
			EXPECT_EQ(cell.emission, 0xff00007fu);
			// Each axis goes from -1..1 into a byte: 0 becomes 7f and 1 becomes ff, so this is
			// straight up. Inner cells hold a zero vector.
			EXPECT_EQ(cell.normal, 0x7fff7fu);
			EXPECT_EQ(cell.level_alpha & 0xffff, 0xffffu);
		} else {
			EXPECT_EQ(cell.albedo, 0u);
			EXPECT_EQ(cell.normal, 0x7f7f7fu);
		}
	}
	// From -1 to 1 and from 2 to 4, which is 25.6 to 38.4 and 12.8 to 25.6 in cells.
	EXPECT_EQ(leaf_count, 14 * 14);
	EXPECT_EQ(cells.read[6], leaf_count);
	EXPECT_TRUE(cells.find(25, 7, 12) && cells.find(38, 7, 25));
	// One cell beyond either end, and one layer above or below, there is nothing.
	EXPECT_FALSE(cells.find(24, 7, 12) || cells.find(39, 7, 25) || cells.find(30, 8, 20) || cells.find(30, 6, 20));
	EXPECT_TRUE(GIProbeVoxels(cells.data, false).is_valid());

	const Ref<MultiMesh> view = baker.create_debug_multimesh(VoxelLightBaker::DEBUG_ALBEDO);
	EXPECT_EQ(view->get_instance_count(), leaf_count);
	EXPECT_EQ(view->get_instance_color(0).to_rgba32(), 0xff7f00ffu);
	const Silence silence;
	EXPECT_TRUE(baker.create_debug_multimesh(VoxelLightBaker::DEBUG_LIGHT).is_null());
}

TEST(VoxelLightBaker, SamplesPictures) {
	SceneStage stage;
	const Ref<Image> image(memnew(Image));
	image->create(2, 1, false, Image::FORMAT_RGB8);
	image->lock();
	image->set_pixel(0, 0, Color(1, 0, 0));
	image->set_pixel(1, 0, Color(0, 0, 1));
	image->unlock();
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(image);
	const Ref<SpatialMaterial> paint = make_paint(Color(1, 1, 0.5));
	// The picture is multiplied by the albedo: red stays ff0000, blue is halved to 00007f. Its u
	// runs along x, so cell 1 reads the left pixel and cell 14 the right one.
	paint->set_texture(SpatialMaterial::TEXTURE_ALBEDO, texture);
	VoxelLightBaker baker;
	baker.start_bake(5, AABB(Vector3(), Vector3(16, 16, 16)));
	baker.add_mesh(
			Transform(), make_wall(Vector3(0, 0.5f, 0), Vector3(16, 0, 0), Vector3(0, 0, 16), Ref<Material>()), { paint }, Ref<Material>());
	baker.finish_bake();
	const Cells cells(baker.create_gi_data());
	EXPECT_EQ(cells.find(1, 0, 8)->albedo, 0xff0000u);
	EXPECT_EQ(cells.find(14, 0, 8)->albedo, 0x00007fu);
}

// Nothing hangs, and no memory is asked for, whatever boxes and meshes there are.
TEST(VoxelLightBaker, BearsOddBoxesAndMeshes) {
	SceneStage stage;
	const Ref<Mesh> wall = make_wall(Vector3(-1, 0, -1), Vector3(0, 0, 2), Vector3(2, 0, 0), Ref<Material>());
	constexpr float INF = std::numeric_limits<float>::infinity();
	const struct {
		AABB box;
		// With a side of 16, depth 5 makes cells of size 1. The wall reaches from 7 to 9 in cells,
		// and cells it merely touches count, so 6 to 9 are filled: 4 * 4 = 16, or 4 * 1 where the
		// box has no depth either. A negative size describes the same box.
		int leaf_count;
	} boxes[] = {
		{ AABB(Vector3(-8, 0, -8), Vector3(16, 0, 16)), 16 },
		{ AABB(Vector3(8, 0, 8), Vector3(-16, 0, -16)), 16 },
		{ AABB(Vector3(-8, 0, 0), Vector3(16, 0, 0)), 4 },
		{ AABB(), 0 },
		{ AABB(Vector3(-INF, -INF, -INF), Vector3(INF, INF, INF)), 0 },
		{ AABB(Vector3(NAN, 0, 0), Vector3(1, 1, 1)), 0 },
	};
	for (const auto &[box, leaf_count] : boxes) {
		VoxelLightBaker baker;
		baker.start_bake(5, box);
		baker.add_mesh(Transform(), wall, {}, Ref<Material>());
		// A wall at a NaN or infinite place must add no leaf to those of the first.
		baker.add_mesh(Transform(Basis(), Vector3(NAN, 0, 0)), wall, {}, Ref<Material>());
		baker.add_mesh(Transform(Basis(), Vector3(INF, 0, 0)), wall, {}, Ref<Material>());
		// No start_light_bake() came before, and this direction is zero: the lights must leave the
		// leaf count alone.
		baker.add_directional_light(Vector3(), Color(1, 1, 1), 1, 1, true);
		baker.add_omni_light(Vector3(), Color(1, 1, 1), 1, 1, 0, 1, true);
		baker.add_spot_light(Vector3(0, 1, 0), Vector3(0, 1, 0), Color(1, 1, 1), 1, 1, 9, 1, 0, 1, true);
		baker.finish_bake();
		EXPECT_EQ(Cells(baker.create_gi_data()).read[6], leaf_count) << String(box).utf8().get_data();
		EXPECT_GE(baker.create_capture_data(4).size(), int(sizeof(VoxelLightBakerOctree)));
	}
}

// A floor with a plate over its left half.
TEST(VoxelLightBaker, LightsWhatNothingStandsBefore) {
	SceneStage stage;
	enum Kind { SUN, OMNI, SPOT, SPOT_ASIDE };
	const struct {
		// For the left half, then the right. The plate ends at x = 7 and the lamps hang at (8, 15,
		// 8), so it shades the left: a ray to (1.5, 0.5) passes y = 8.5 at about x = 5.1.
		Kind kind;
		bool is_lit[2];
	} cases[] = { { SUN, { false, true } }, { OMNI, { false, true } }, { SPOT, { false, true } }, { SPOT_ASIDE, { false, false } } };
	for (const auto &[kind, is_lit] : cases) {
		VoxelLightBaker baker;
		baker.start_bake(5, AABB(Vector3(), Vector3(16, 16, 16)));
		const Ref<Material> paint = make_paint(Color(1, 0.5, 0));
		baker.add_mesh(Transform(), make_wall(Vector3(0, 0.5f, 0), Vector3(16, 0, 0), Vector3(0, 0, 16), paint), {}, Ref<Material>());
		baker.add_mesh(Transform(), make_wall(Vector3(0, 8.5f, 0), Vector3(7, 0, 0), Vector3(0, 0, 16), paint), {}, Ref<Material>());
		// Light falls on cells that are already filled, so the walls come before this call and the
		// lights after it.
		baker.start_light_bake(1);
		const Color white(1, 1, 1);
		switch (kind) {
			case SUN: baker.add_directional_light(Vector3(0, -1, 0), white, 2, 1, false); break;
			case OMNI: baker.add_omni_light(Vector3(8, 15, 8), white, 2, 1, 100, 1, false); break;
			// The spot's vector points back towards the lamp, while the sun's points the way its
			// light goes. So up lights the floor here, and down in SPOT_ASIDE misses it.
			case SPOT: baker.add_spot_light(Vector3(8, 15, 8), Vector3(0, 1, 0), white, 2, 1, 100, 1, 80, 1, false); break;
			case SPOT_ASIDE: baker.add_spot_light(Vector3(8, 15, 8), Vector3(0, -1, 0), white, 2, 1, 100, 1, 80, 1, false); break;
		}
		baker.finish_bake();
		const PoolVector<uint8_t> bytes = baker.create_capture_data(5);
		const auto read = bytes.read();
		const VoxelLightBakerOctree *cells = reinterpret_cast<const VoxelLightBakerOctree *>(read.ptr());
		for (int half = 0; half < 2; ++half) {
			const int x = half ? 14 : 1;
			uint32_t cell = 0;
			for (int bit = 3; bit >= 0; --bit) {
				// The floor is in layer 0, so the y bit, worth 2, is left out.
				cell = cells[cell].children[(x >> bit & 1) | (8 >> bit & 1) << 2];
			}
			ASSERT_NE(cell, NO_BAKED_CELL);
			// The floor sends it up, that is to what looks down, in its own colour.
			const auto &light = cells[cell].light;
			EXPECT_EQ(light[2][0] > 100, is_lit[half]) << kind << " " << half;
			EXPECT_NEAR(light[2][1], light[2][0] / 2, 1);
			EXPECT_EQ(light[2][2] + light[3][0], 0);
			if (kind == SUN && half) {
				// Energy 2 falls straight on a red of 1, so 1024 stands for 1.
				EXPECT_EQ(light[2][0], 2048);
			}
		}
		// The root sees a part of it.
		EXPECT_EQ(cells[0].light[2][0] > 0, is_lit[1]);
		EXPECT_EQ(baker.create_capture_data(1).size(), int(sizeof(VoxelLightBakerOctree)));
	}
}
