// The light in the cells of GI probes.
#include "servers/visual/scene/gi_probe_voxels.h"
#include "tests/gi_probe_cells.h"
#include "tests/servers/visual/scene/recorded_scene.h"

#include <random>
#include <thread>

namespace {

// Normals as bytes.
constexpr uint32_t UP = 0x80FF80;
constexpr uint32_t WHITE = 0xFFFFFF;

} // namespace

static int get_red(const GIProbeVoxels &p_voxels, int p_mipmap, int p_x, int p_y, int p_z) {
	const int width = p_voxels.get_size(0) >> p_mipmap, height = p_voxels.get_size(1) >> p_mipmap;
	// Each mipmap has half the side of the one before, with four bytes a texel: in an 8x8x8
	// volume, (3, 0, 1) in mipmap 1 is texel (1 * 4 + 0) * 4 + 3 = 19, at byte 76.
	return p_voxels.get_mipmap(p_mipmap)[((p_z * height + p_y) * width + p_x) * 4];
}

static GIProbeVoxels::LightCache make_sun(float p_energy) {
	GIProbeVoxels::LightCache sun;
	// Lights shine along their negative z axis, which this quarter turn around x points straight
	// down.
	sun.transform.basis = Basis(Vector3(-Math_PI / 2, 0, 0));
	sun.color = Color(1, 1, 1);
	sun.energy = p_energy;
	return sun;
}

TEST(GIProbeVoxels, LightsWhatNothingStandsBefore) {
	// A roof over one half of the floor.
	std::vector<Leaf> leaves;
	for (int i = 0; i < 64; ++i) {
		leaves.push_back({ i % 8, 0, i / 8, WHITE, 0, UP, 255 });
		// Covers x from 0 to 3, so the sun reaches the floor at x 6 but not at x 1.
		if (i % 8 < 4) {
			leaves.push_back({ i % 8, 5, i / 8, WHITE, 0, UP, 255 });
		}
	}
	leaves.push_back({ 7, 7, 7, 0, 0xFF0000FF, UP, 255 });
	GIProbeVoxels voxels(make_cells(4, 8, 8, 8, leaves), false);
	ASSERT_TRUE(voxels.is_valid());
	ASSERT_EQ(voxels.get_mipmap_count(), 4);
	const RID key;
	voxels.pending_light_cache[key] = make_sun(0.5);
	EXPECT_TRUE(voxels.has_changed_lights());
	voxels.relight();
	EXPECT_FALSE(voxels.has_changed_lights());
	EXPECT_EQ(get_red(voxels, 0, 1, 0, 1), 0);
	EXPECT_NEAR(get_red(voxels, 0, 1, 5, 1), 128, 1);
	EXPECT_NEAR(get_red(voxels, 0, 6, 0, 1), 128, 1);
	EXPECT_EQ(get_red(voxels, 0, 7, 7, 7), 255) << "It shines itself.";
	// Empty cells count half.
	voxels.propagation = 0.5;
	// Halves the stored values: 0.5 * 255 / 2 is about 64. The sun has not changed, so this
	// relight shows that new settings alone are taken up.
	voxels.dynamic_range = 2;
	voxels.relight();
	EXPECT_NEAR(get_red(voxels, 0, 6, 0, 1), 64, 1);
	// Covers eight cells, four of them lit floor at 64 and four empty, so the divisor is 4 + 4 *
	// 0.5 = 6 and the result about 42.
	EXPECT_NEAR(get_red(voxels, 1, 3, 0, 1), 64 * 4 / 6, 1);

	// A lamp under the roof, which reaches part of the floor.
	GIProbeVoxels::LightCache lamp = make_sun(2);
	lamp.type = VisualServer::LIGHT_OMNI;
	lamp.transform.origin = Vector3(1.5, 3.5, 1.5);
	// The floor cell at (7, 0, 7) has its centre 9 away and stays dark; the one below the lamp is
	// 3 away.
	lamp.range = 6;
	voxels.pending_light_cache[key] = lamp;
	voxels.relight();
	EXPECT_GT(get_red(voxels, 0, 1, 0, 1), 20);
	EXPECT_EQ(get_red(voxels, 0, 1, 5, 1), 0) << "It looks away.";
	EXPECT_EQ(get_red(voxels, 0, 7, 0, 7), 0);
	EXPECT_GT(get_red(voxels, 0, 3, 0, 1), 0);
	lamp.type = VisualServer::LIGHT_SPOT;
	// The floor cell at x 3 lies 2 aside and 3 below, about 34 degrees off the axis, so this cone
	// misses it.
	lamp.spot_angle = 25;
	voxels.pending_light_cache[key] = lamp;
	voxels.relight();
	EXPECT_GT(get_red(voxels, 0, 1, 0, 1), 20);
	EXPECT_EQ(get_red(voxels, 0, 3, 0, 1), 0);
}

// Lights that came and went leave nothing behind, however strange they are; and compressed pictures look like the others.
TEST(GIProbeVoxels, ForgetsLightsThatWent) {
	std::mt19937 random(5);
	const auto get_number = [&](float p_from, float p_to) { return std::uniform_real_distribution<float>(p_from, p_to)(random); };
	std::vector<Leaf> leaves;
	for (int i = 0; i < 700; ++i) {
		leaves.push_back(
				{ int(random() % 16), int(random() % 8), int(random() % 16), uint32_t(random()) & WHITE, 0, uint32_t(random()), 200 });
	}
	const PoolVector<int> cells = make_cells(5, 16, 8, 16, leaves);
	// The old voxels go through all 30 rounds, the other two see just the lights of the last.
	GIProbeVoxels old_voxels(cells, false), new_voxels(cells, false), compressed(cells, true);
	ASSERT_TRUE(compressed.is_valid() && compressed.is_compressed());
	std::vector<RID> keys;
	RID_Owner<RID_Data> owner;
	RID_Data records[4];
	for (RID_Data &record : records) {
		keys.push_back(owner.make_rid(&record));
	}
	const float strange[] = { 0, -1, 1e9, 1e30, INFINITY, NAN };
	for (int round = 0; round < 30; ++round) {
		auto &lights = old_voxels.pending_light_cache;
		if (round == 29) {
			// Energy and attenuation are not set anew below, so without this a strange value from
			// an earlier round could stay to the end.
			lights.clear();
		}
		GIProbeVoxels::LightCache &light = lights[keys[random() % 4]];
		light.type = VisualServer::LightType(random() % 3);
		light.transform = Transform(Basis(Vector3(get_number(-3, 3), get_number(-3, 3), 0)),
				Vector3(get_number(-9, 20), get_number(-9, 20), get_number(-9, 20)));
		light.color = Color(get_number(0, 1), get_number(0, 1), get_number(0, 1));
		light.range = 40;
		light.spot_angle = 60;
		light.visible = random() % 4 || round == 29;
		if (round < 25 && random() % 3 == 0) {
			float *const params[] = { &light.energy, &light.range, &light.attenuation, &light.spot_angle, &light.transform.origin.x };
			*params[random() % 5] = strange[random() % 6];
		}
		old_voxels.relight();
	}
	new_voxels.pending_light_cache = compressed.pending_light_cache = old_voxels.pending_light_cache;
	new_voxels.relight();
	compressed.relight();
	int lit = 0;
	for (int mipmap = 0; mipmap < new_voxels.get_mipmap_count(); ++mipmap) {
		const LocalVector<uint8_t> &texels = new_voxels.get_mipmap(mipmap);
		// Equal to the byte, so adding and removing lights in steps must leave no rounding behind.
		EXPECT_TRUE(std::equal(texels.begin(), texels.end(), old_voxels.get_mipmap(mipmap).begin())) << mipmap;
		lit += std::count_if(texels.begin(), texels.end(), [](uint8_t p_byte) { return p_byte > 30; });
	}
	EXPECT_GT(lit, 100);

	const uint8_t *block = compressed.get_mipmap(0).ptr();
	double error = 0;
	for (int i = 0; i < 16 * 8 * 16 / 16; ++i, block += 16) {
		// Blocks of 4x4 texels stand four to a row, two rows to a slice. Block 13 is in slice 1,
		// second row, second column: (8 + 4) * 16 + 4 = 196.
		const int first_texel = (i / 8 * 8 + i / 4 % 2 * 4) * 16 + i % 4 * 4;
		uint64_t alphas = 0;
		memcpy(&alphas, block + 2, 6);
		for (int j = 0; j < 16; ++j) {
			const uint8_t *expected = &new_voxels.get_mipmap(0)[(first_texel + j / 4 * 16 + j % 4) * 4];
			// Alpha codes take three bits each and colour codes two. Codes 0 and 1 are the end
			// values, higher ones lie between: alpha code 2 is a seventh of the way, 7 is six
			// sevenths.
			const int alpha_code = alphas >> (3 * j) & 7, code = block[12 + j / 4] >> (j % 4 * 2) & 3;
			const float alpha_weight = alpha_code < 2 ? alpha_code : (alpha_code - 1) / 7.0f;
			EXPECT_EQ(std::lround(block[0] + (block[1] - block[0]) * alpha_weight), expected[3]);
			const float weight = code < 2 ? code : (code - 1) / 3.0f;
			// Green is split over the two bytes of an end colour, three bits in each, which makes
			// 0 to 63.
			const float greens[2] = { float((block[9] & 7) << 3 | block[8] >> 5), float((block[11] & 7) << 3 | block[10] >> 5) };
			error += std::abs((greens[0] + (greens[1] - greens[0]) * weight) / 63 * 255 - expected[1]);
		}
	}
	EXPECT_LT(error / (16 * 8 * 16), 4);
}

TEST(GIProbeVoxels, RefusesCellsThatAreNoTree) {
	std::mt19937 random(7);
	std::vector<Leaf> leaves;
	for (int i = 0; i < 30; ++i) {
		leaves.push_back({ int(random() % 8), int(random() % 8), int(random() % 8), WHITE, 0, UP, 255 });
	}
	const PoolVector<int> cells = make_cells(4, 8, 8, 8, leaves);
	const Silence silence;
	int refused = 0;
	for (int i = 0; i < 3000; ++i) {
		PoolVector<int> broken = cells;
		for (int count = random() % 3; count >= 0; --count) {
			// Hits either entries 1 to 5 or anything from 16 on; the new values are mostly small,
			// since these can pass for the number of a cell.
			const int place = random() % 2 ? 1 + random() % 5 : 16 + random() % (cells.size() - 16);
			broken.set(place, random() % 4 ? int(random() % 64) : int(random()));
		}
		if (random() % 4 == 0) {
			broken.resize(random() % cells.size());
		}
		GIProbeVoxels voxels(broken, random() % 2);
		if (!voxels.is_valid()) {
			++refused;
			continue;
		}
		voxels.pending_light_cache[RID()] = make_sun(1);
		// What was accepted has to survive being walked through.
		voxels.relight();
	}
	EXPECT_GT(refused, 1000);
	EXPECT_LT(refused, 2990);
}

TEST_F(RecordedScene, BringsChangedLightsToProbes) {
	const RID probe = server.gi_probe_create();
	server.gi_probe_set_bounds(probe, AABB(Vector3(), Vector3(8, 8, 8)));
	server.gi_probe_set_dynamic_data(probe, make_cells(4, 8, 8, 8, { { 3, 0, 3, WHITE, 0, UP, 255 } }));
	const RID instance = add(probe);
	const auto wait = [&](int p_updates) {
		// The light may take several frames to arrive, so this draws until the picture has come,
		// and then once more to see that nothing asks for another frame.
		while (storage.gi_updates < p_updates) {
			VSG::change_count = 0;
			scene->update_dirty_instances();
			scene->render_probes();
			EXPECT_GT(VSG::change_count, 0) << "Somebody has to draw the next frame.";
			std::this_thread::sleep_for(std::chrono::milliseconds(1));
		}
		VSG::change_count = 0;
		scene->render_probes();
		EXPECT_EQ(VSG::change_count, 0);
		EXPECT_EQ(storage.gi_updates, p_updates);
		// The only cell, (3, 0, 3). Without the cast to an unsigned byte, 255 could come out as
		// -1.
		return int(uint8_t(storage.gi_texels[(3 * 64 + 3) * 4]));
	};
	EXPECT_EQ(wait(1), 0);
	const RID light = server.directional_light_create();
	const RID sun = add(light);
	server.instance_set_transform(sun, Transform(Basis(Vector3(-Math_PI / 2, 0, 0))));
	EXPECT_GT(wait(2), 250);
	server.light_set_param(light, VisualServer::LIGHT_PARAM_ENERGY, 0.5);
	EXPECT_NEAR(wait(3), 128, 2);
	server.instance_set_visible(sun, false);
	EXPECT_EQ(wait(4), 0);
	const RID lamp = add(make_omni_light(6), Vector3(3.5, 4, 3.5));
	EXPECT_GT(wait(5), 20);
	// The probe moves away from under the lamp.
	server.instance_set_transform(instance, Transform(Basis(), Vector3(5, 0, 0)));
	// The cell is now centred at x 8.5, about 6.1 from the lamp, whose range is 6.
	EXPECT_EQ(wait(6), 0);
	server.instance_set_transform(lamp, Transform(Basis(), Vector3(8, 4, 3)));
	scene->update_dirty_instances();
	scene->render_probes();
	// The lamp's move may have started work on a new picture; once the probe is freed, none may
	// come in.
	server.free(instance);
	server.free(probe);
	scene->render_probes();
	EXPECT_EQ(storage.gi_updates, 6);
}
