// For a long run: test_servers --gtest_filter='*AnyOrder*' --gtest_shuffle --gtest_repeat=10000
#include "tests/random_visual_calls.h"
#include "tests/servers/visual/scene/recorded_scene.h"

// Two empty fixtures give the tests suites of their own, one drawing on a canvas and one rendering
// a scene. Neither test compares results: they pass when the server gets through the calls.
struct VisualServerCalls : RecordedDrawing {};
struct VisualServerSceneCalls : RecordedScene {};

TEST_F(VisualServerCalls, MayComeInAnyOrder) {
	const Silence silence;
	RandomCaller<VisualServer> caller;
	caller.add("viewport", add_viewport(RID()));
	for (int i = 0; i < 50000; ++i) {
		caller.call_any(RANDOM_CALLS);
		if (i % 500 == 0) {
			draw();
		}
	}
}

TEST_F(VisualServerSceneCalls, MayComeInAnyOrder) {
	const Silence silence;
	RandomCaller<VisualServer> caller;
	// The order counts, because families are picked below by their place in this list. Those that
	// can be the base of an instance come first, then material, skeleton and scenario.
	caller.partners = { "mesh", "omni_light", "spot_light", "directional_light", "multimesh", "immediate", "particles", "reflection_probe",
		"gi_probe", "lightmap_capture", "material", "skeleton", "scenario" };
	caller.add("scenario", scenario);
	for (int i = 0; i < 10000; ++i) {
		caller.call_any(RANDOM_SCENE_CALLS);
		// This holds in the first round too, so a mesh and lights with shadows are there before an
		// instance picks its base.
		if (i % 500 == 0) {
			caller.add("mesh", make_mesh());
			for (const auto &[family, light] :
					{ std::pair("omni_light", server.omni_light_create()), std::pair("spot_light", server.spot_light_create()),
							std::pair("directional_light", server.directional_light_create()) }) {
				server.light_set_shadow(light, true);
				caller.add(family, light);
			}
		}
		if (i % 20 == 0) {
			const RID base = caller.pick(caller.partners[caller.pick(10)]);
			caller.add("instance", add(base, Vector3(caller.pick(5) - 2, caller.pick(5) - 2, -caller.pick(9))));
		}
		if (i % 50 == 0) {
			// Changes to instances are only collected until here and must be applied before the
			// camera and the probes look at the scene.
			scene->update_dirty_instances();
			scene->render_camera(caller.pick("camera"), scenario, Size2(100, 100), scenario);
			scene->render_probes();
		}
		if (caller.pick(15) == 0) {
			server.free(caller.pick(caller.pick(4) ? "instance" : caller.partners[caller.pick(12)]));
		}
	}
}
