// What a renderer is asked to draw: views, the shadows in them, and the sides of probes.
#include "tests/servers/arvr/headset.h"
#include "tests/servers/visual/scene/recorded_scene.h"

#include <random>

// Follows three meshes and then three lights through changes of mask, visibility and range. The
// log text names the instances drawn between the brackets, sorted by name, and the number of
// lights behind the plus sign. Of the four meshes, the one at z 20 lies behind the camera and the
// one at x 60 lies outside its angle.
TEST_F(RecordedScene, ShowsWhatIsInSight) {
	const RID mesh = make_mesh();
	const RID near = name("near", add(mesh, Vector3(0, 0, -5)));
	const RID far = name("far", add(mesh, Vector3(0, 0, -90)));
	name("behind", add(mesh, Vector3(0, 0, 20)));
	name("aside", add(mesh, Vector3(60, 0, -30)));
	const RID camera = server.camera_create();
	EXPECT_EQ(draw(camera), "view(far,near)+0");
	// The layer grows with the distance from the camera: 5 units away gives 0 and 90 units away
	// gives 14.
	EXPECT_EQ(find(near)->depth_layer, 0);
	EXPECT_EQ(find(far)->depth_layer, 14);
	EXPECT_EQ(renderer.vertex_count, 4) << "Also those out of sight.";
	server.hvk_instance_set_not_count(near, true);
	server.instance_set_layer_mask(far, 1 << 25);
	server.camera_set_cull_mask(camera, 1);
	EXPECT_EQ(draw(camera), "view(near)+0");
	// The count ignores the frustum but not the masks. Of the four meshes, near has been taken out
	// of the count and far no longer shares a layer with the camera, which leaves the two that are
	// out of sight.
	EXPECT_EQ(renderer.vertex_count, 2);
	server.camera_set_cull_mask(camera, 1 << 25);
	EXPECT_EQ(draw(camera), "view(far)+0");
	server.camera_set_cull_mask(camera, 0xFFFFFFFF);
	server.instance_set_visible(far, false);
	server.instance_geometry_set_cast_shadows_setting(near, VisualServer::SHADOW_CASTING_SETTING_SHADOWS_ONLY);
	// For two different reasons nothing is left: far is invisible, and near still casts shadows
	// but is not drawn itself.
	EXPECT_EQ(draw(camera), "view()+0");

	// Suns light everything, others only what is near them.
	const RID sun = add(server.directional_light_create()), lamp = add(make_omni_light(9)),
			  lonely = add(make_omni_light(1), Vector3(0, 0, -50));
	// The sun and the lamp count. The third light reaches 1 unit around z -50, where there is no
	// mesh, so it is left out until it is moved to the mesh at z -5.
	EXPECT_EQ(draw(camera), "view()+2");
	server.instance_set_transform(lonely, Transform(Basis(), Vector3(0, 0, -5)));
	server.instance_geometry_set_cast_shadows_setting(near, VisualServer::SHADOW_CASTING_SETTING_ON);
	EXPECT_EQ(draw(camera), "view(near)+3");
	// The view has three lights, the mesh lists two of them. Those are the omni lights that reach
	// it; the sun counts for the view without being paired with single instances.
	EXPECT_EQ(find(near)->light_instances.size(), 2);
	EXPECT_TRUE(server.hvk_has_visible_light_of_type(VisualServer::LIGHT_OMNI));
	server.free(lamp);
	server.free(lonely);
	// Another mesh doesn't bring the lights of the last one back.
	server.instance_set_base(near, make_mesh());
	EXPECT_FALSE(server.hvk_has_visible_light_of_type(VisualServer::LIGHT_OMNI));
	server.instance_set_visible(sun, false);
	EXPECT_EQ(draw(camera), "view(near)+0");
	EXPECT_TRUE(find(near)->light_instances.empty());

	Reports reports;
	const Silence silence;
	// The RID is valid but belongs to a mesh, so the lookup of the camera fails: the error is
	// reported and the log stays empty.
	EXPECT_EQ(draw(mesh), "");
	EXPECT_TRUE(reports.has("!camera"));
}

// The map of each slice must hold all that the camera sees there, whatever its shape.
TEST_F(RecordedScene, CoversTheViewWithShadowMaps) {
	const RID light = server.directional_light_create();
	server.light_set_shadow(light, true);
	server.light_set_param(light, VisualServer::LIGHT_PARAM_SHADOW_MAX_DISTANCE, 50);
	server.light_directional_set_shadow_mode(light, VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS);
	const RID sun = add(light);
	const RID camera = server.camera_create();
	// The seed is fixed, so a round that fails will fail again in the next run, and the number
	// printed with it can be looked up.
	std::mt19937 random(23);
	const auto get_number = [&](float p_from, float p_to) { return std::uniform_real_distribution<float>(p_from, p_to)(random); };
	const auto get_point = [&](float p_size) {
		return Vector3(get_number(-p_size, p_size), get_number(-p_size, p_size), get_number(-p_size, p_size));
	};
	// Shadows come from far above the view, too.
	const RID cloud = name("cloud", add(make_mesh()));
	// The remainder by 3 picks the kind of camera and the remainder by 2 a tall or a wide picture,
	// so 60 rounds try each of the six pairs ten times.
	for (int i = 0; i < 60; ++i) {
		const Transform place(Basis(get_point(3)), get_point(1000));
		const Transform light_place(Basis(get_point(3)), get_point(10));
		server.camera_set_transform(camera, place);
		server.instance_set_transform(sun, light_place);
		// Starts from a point one unit in front of the camera, which is in the first slice, and
		// goes 5000 units against the direction of the light, which shines along its negative z
		// axis. The first map must still include this mesh, or the shadows of high objects would
		// vanish.
		server.instance_set_transform(cloud, Transform(Basis(), place.xform(Vector3(0, 0, -1)) + light_place.basis.get_axis(2) * 5000));
		switch (i % 3) {
			case 0: server.camera_set_perspective(camera, 70, 0.1, 100); break;
			case 1: server.camera_set_orthogonal(camera, 20, 0.1, 100); break;
			case 2: server.camera_set_frustum(camera, 0.1, Vector2(0.05, -0.03), 0.1, 100); break;
		}
		const std::string log = draw(camera, i % 2 ? Size2(100, 400) : Size2(400, 100));
		EXPECT_EQ(log.find("shadow0(cloud) shadow1("), 0u) << i << log;
		for (int j = 0; j < 100; ++j) {
			// The shadow distance of 50 shortens the perspective and the frustum view. The
			// orthogonal one is covered up to its far plane at 100.
			const real_t end = i % 3 == 1 ? 100 : 50;
			const real_t depth = get_number(0.1, end);
			Vector3 seen(get_number(-1, 1), get_number(-1, 1), 0);
			// A Plane serves as a vector of four here, with d as w. Projecting a point on the axis
			// at this depth gives the clip z that belongs to it. Random x and y from -1 to 1 with
			// that z, sent back through the inverse matrix and divided by w, are a point the
			// camera really sees, however lopsided its frustum is.
			const Plane clip = renderer.camera.xform4(Plane(Vector3(0, 0, -depth), 1));
			const Plane point = renderer.camera.inverse().xform4(Plane(Vector3(seen.x, seen.y, clip.normal.z / clip.d), 1));
			seen = place.xform(point.normal / point.d);
			int split = 0;
			// The value `split` of a pass is the depth where its slice ends, so the first one that
			// is not smaller than the depth holds the point. The assertion comes before the next
			// read, which keeps the index within the four passes.
			while (renderer.shadow_passes[split].split < depth) {
				++split;
				ASSERT_LT(split, 4);
			}
			const SceneRecorder::ShadowPass &pass = renderer.shadow_passes[split];
			// Goes from the world into the space of the light and then into clip space, where the
			// map reaches from -1 to 1. No division by w follows, which is right because the
			// projection of a sun is orthogonal and keeps w at 1.
			const Vector3 in_map = pass.projection.xform4(Plane(pass.transform.xform_inv(seen), 1)).normal;
			EXPECT_LE(MAX(MAX(std::abs(in_map.x), std::abs(in_map.y)), std::abs(in_map.z)), 1.001) << i << " " << split;
		}
		EXPECT_EQ(renderer.shadow_passes[0].bias_scale, 1);
		EXPECT_GE(renderer.shadow_passes[3].bias_scale, 1);
		// A step of the camera moves the map by whole texels.
		const SceneRecorder::ShadowPass before = renderer.shadow_passes[1];
		server.camera_set_transform(camera, Transform(place.basis, place.origin + get_point(1)));
		// Drawing records new passes, so the earlier one had to be kept as a copy, while the new
		// one can be a reference.
		draw(camera, i % 2 ? Size2(100, 400) : Size2(400, 100));
		const SceneRecorder::ShadowPass &after = renderer.shadow_passes[1];
		// The way the map has moved is measured along its own x axis. The first entry of the
		// matrix turns it into clip units and 512 turns those into texels: a step of 0.25 is 128
		// texels. A fraction here would make the edges of shadows crawl while the camera moves.
		const Vector3 moved = before.transform.basis.xform_inv(after.transform.origin - before.transform.origin);
		const real_t texels = moved.x * after.projection.matrix[0][0] * 512;
		EXPECT_NEAR(texels, std::round(texels), 0.1);
	}
	renderer.shadow_size = 0;
	EXPECT_EQ(draw(camera, Size2(100, 100)), "view()+1") << "No room for shadows.";
}

TEST_F(RecordedScene, DrawsShadowsOfWhatIsAroundALamp) {
	const RID mesh = make_mesh(AABB(Vector3(-0.1, -0.1, -0.1), Vector3(0.2, 0.2, 0.2)));
	const char *const NAMES[6] = { "left", "right", "down", "up", "front", "back" };
	RID instances[6];
	for (int i = 0; i < 6; ++i) {
		Vector3 place(0, 0, -5);
		// Half of i picks the axis and its remainder the side. For i = 3 that is axis 1 and +2,
		// which is "up"; for i = 4 it is axis 2 and -2, so "front" stands at z -7.
		place[i / 2] += i % 2 ? 2 : -2;
		instances[i] = name(NAMES[i], add(mesh, place));
	}
	const RID light = make_omni_light(4), spot = server.spot_light_create();
	server.light_set_shadow(light, true);
	server.light_omni_set_shadow_mode(light, VisualServer::LIGHT_OMNI_SHADOW_CUBE);
	const RID lamp = add(light, Vector3(0, 0, -5));
	const RID camera = server.camera_create();
	EXPECT_EQ(draw(camera),
			"shadow0(left) shadow1(right) shadow2(down) shadow3(up) shadow4(front) shadow5(back) view(back,down,front,left,right,up)+1");
	EXPECT_EQ(renderer.shadow_passes[0].transform, find(lamp)->transform);
	// The maps of a lamp are kept until the lamp or something that casts a shadow in its range
	// changes, so a second frame draws the view alone.
	EXPECT_EQ(draw(camera), "view(back,down,front,left,right,up)+1") << "Nothing has changed.";
	server.light_omni_set_shadow_mode(light, VisualServer::LIGHT_OMNI_SHADOW_DUAL_PARABOLOID);
	server.instance_set_visible(instances[0], false);
	server.instance_geometry_set_cast_shadows_setting(instances[1], VisualServer::SHADOW_CASTING_SETTING_OFF);
	// The two passes are the halves in front of and behind the lamp. Boxes above and below stand
	// on the border and appear in both. The right one casts no shadow but stays in the view.
	EXPECT_EQ(draw(camera), "shadow0(down,front,up) shadow1(back,down,up) view(back,down,front,right,up)+1");
	EXPECT_EQ(draw(camera, Size2(100, 100), false), "view(back,down,front,right,up)+1");

	server.free(lamp);
	server.light_set_shadow(spot, true);
	server.light_set_param(spot, VisualServer::LIGHT_PARAM_RANGE, 9);
	add(spot, Vector3(0, 0, -2));
	EXPECT_EQ(draw(camera), "shadow0(back,down,front,up) view(back,down,front,right,up)+1");
	server.light_set_param(spot, VisualServer::LIGHT_PARAM_SPOT_ANGLE, 10);
	// From z -2 the lower and upper boxes are 3 units ahead and 2 aside, about 34 degrees off the
	// axis. That was inside the default cone but is outside one of 10 degrees, while front and
	// back stand on the axis itself.
	EXPECT_EQ(draw(camera), "shadow0(back,front) view(back,down,front,right,up)+1");

	// A mesh that morphs, and one of which nothing is left.
	const RID face = server.mesh_create();
	server.mesh_set_blend_shape_count(face, 1);
	server.mesh_set_custom_aabb(face, AABB(Vector3(-0.1, -0.1, -0.1), Vector3(0.2, 0.2, 0.2)));
	const RID instance = name("face", add(face, Vector3(0, 0, -5)));
	// The new instance makes the map out of date by itself. This frame settles that, so the loop
	// sees redraws caused by the weight alone.
	draw(camera);
	for (const float weight : { 0.5f, 0.5f, 0.7f }) {
		// Must be read before the weight is set. Setting 0.5 a second time changes nothing and
		// must not cost a new map.
		const bool is_new = weight != find(instance)->blend_values[0];
		server.instance_set_blend_shape_weight(instance, 0, weight);
		EXPECT_EQ(draw(camera).find("shadow0") == 0, is_new) << weight;
	}
	server.mesh_set_custom_aabb(mesh, AABB());
	// A mesh that shrinks to nothing leaves its old shadow in the map, so the map has to be drawn
	// again although fewer things cast into it.
	EXPECT_EQ(draw(camera).find("shadow0"), 0u);
}

TEST_F(RecordedScene, DrawsProbesALittleInEachFrame) {
	const RID probe = server.reflection_probe_create();
	server.reflection_probe_set_extents(probe, Vector3(9, 9, 9));
	name("box", add(make_mesh(), Vector3(-5, 0, -5)));
	const RID first = add(probe, Vector3(0, 0, -5)), second = add(probe, Vector3(0, 0, -5));
	const RID camera = server.camera_create();
	const char *const EXPECTED[] = { "probe0(box)+0", "probe1()+0", "probe2()+0", "probe3()+0", "probe4()+0", "probe5()+0", "blur",
		"blur" };
	// A probe takes eight frames, six for its sides and two for the blur, and the second begins
	// when the first is finished. The box stands straight to the left of both, so it is found in
	// side 0 and in no other.
	for (int i = 0; i < 16; ++i) {
		EXPECT_EQ(draw(camera), std::string("view(box)+0 ") + EXPECTED[i % 8]);
	}
	EXPECT_EQ(draw(camera), "view(box)+0");
	// One that lost its place doesn't hold up the others for ever.
	server.free(second);
	renderer.blur_steps = -1;
	server.instance_set_transform(first, Transform(Basis(), Vector3(0, 0, -4)));
	for (int i = 0; i < 65; ++i) {
		draw(camera);
	}
	renderer.blur_steps = 1;
	// This holds if the 65 frames have carried the probe out of its old round: it must begin again
	// with side 0, not go on with a later side or a blur.
	EXPECT_EQ(draw(camera), "view(box)+0 probe0(box)+0");
	server.reflection_probe_set_update_mode(probe, VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS);
	server.reflection_probe_set_enable_shadows(probe, true);
	// Probes that update always do not spread their work. The six sides and the blur come in the
	// same frame.
	EXPECT_EQ(draw(camera), "view(box)+0 probe0(box)+0 probe1()+0 probe2()+0 probe3()+0 probe4()+0 probe5()+0 blur");
	// Moves the probe, draws one view by hand and then frees the instance before draw() runs
	// again. Nothing may be left behind that still wants its sides drawn.
	server.instance_set_transform(first, Transform(Basis(), Vector3(0, 0, -5)));
	scene->update_dirty_instances();
	scene->render_camera(camera, scenario, Size2(1, 1), RID());
	server.free(first);
	EXPECT_EQ(draw(camera), "view(box)+0");
}

TEST_F(RecordedScene, DrawsProbesThatSeeOneAnotherOnceAFrame) {
	const RID probe = server.reflection_probe_create();
	server.reflection_probe_set_extents(probe, Vector3(9, 9, 9));
	server.reflection_probe_set_update_mode(probe, VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS);
	renderer.reflections_age = true;
	add(make_mesh());
	for (int i = 0; i < 3; ++i) {
		add(probe, Vector3(i, 0, -5));
	}
	const RID camera = server.camera_create();
	// The probes stand 1 unit apart with extents of 9, so drawing a side of one finds the others.
	// That must not put them in line a second time: three probes with six sides make 18 in a
	// frame.
	for (int frame = 0; frame < 3; ++frame) {
		const std::string log = draw(camera);
		int sides = 0;
		for (size_t at = 0; (at = log.find("probe", at)) != std::string::npos; ++at) {
			++sides;
		}
		EXPECT_EQ(sides, 3 * 6);
	}
}

TEST_F(RecordedScene, PreparesBothEyesAtOnce) {
	// Frustums that are not symmetric. With the near plane at 0.1 the left eye, at x -1, sees from
	// -1.9 to 0.1 at a depth of 1, and the right eye, at x 1, from -0.1 to 1.9. The outer boxes
	// are thus seen by one eye each, and the box at x 3 by neither.
	struct LeaningEyes : Headset {
		CameraMatrix get_projection_for_eye(Eyes p_eye, real_t, real_t p_z_near, real_t p_z_far) override {
			CameraMatrix projection;
			const real_t shift = p_eye == EYE_LEFT ? 0.01 : -0.01;
			projection.set_frustum(-0.1 + shift, 0.1 + shift, -0.1, 0.1, p_z_near, p_z_far);
			return projection;
		}
	};
	const ARVRServer arvr_server;
	const Ref<Headset> headset(memnew(LeaningEyes));
	const RID mesh = make_mesh(AABB(Vector3(-0.1, -0.1, -0.1), Vector3(0.2, 0.2, 0.2)));
	name("left", add(mesh, Vector3(-1.8, 0, -1)));
	name("right", add(mesh, Vector3(1.8, 0, -1)));
	name("aside", add(mesh, Vector3(3, 0, -1)));
	const RID light = server.directional_light_create();
	server.light_set_shadow(light, true);
	add(light);
	const RID camera = server.camera_create();
	server.camera_set_perspective(camera, 70, 0.1, 100);
	// Rendering is called directly here, without draw(), so the new instances must be brought up
	// to date and the log emptied by hand.
	scene->update_dirty_instances();
	RecordingRenderer::log.clear();
	scene->render_camera(headset.ptr(), ARVRInterface::EYE_LEFT, camera, scenario, Size2(100, 100), scenario);
	EXPECT_EQ(renderer.camera_transform.origin, Vector3(-1, 0, 0));
	scene->render_camera(headset.ptr(), ARVRInterface::EYE_RIGHT, camera, scenario, Size2(100, 100), scenario);
	EXPECT_EQ(renderer.camera_transform.origin, Vector3(1, 0, 0));
	// The left eye comes first and prepares for both: shadows are drawn once, and both views get
	// the same list although each eye sees one box of the two. The box aside is in no view but
	// still throws a shadow into it.
	EXPECT_EQ(RecordingRenderer::log, "shadow0(aside,left,right) view(left,right)+1 view(left,right)+1");
}
