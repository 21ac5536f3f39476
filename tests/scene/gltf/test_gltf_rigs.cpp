/*
 * Imports small glTF documents built in memory and compares the scenes they become with expected
 * ones. The skin tests check which nodes turn into bones, how skeletons are split or joined, and
 * where meshes hang. The animation tests check that channels follow those nodes to where they
 * went. Nodes, skins and accessors refer to each other by the order in which they were added, so
 * one put in between shifts the numbers used later. Trees, bones and tracks are flattened to
 * strings, which checks names, parents and order at once.
 */
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/skeletons/bone_attachment.h"
#include "scene/animation/animation_player.h"
#include "tests/scene/gltf/gltf_stage.h"

// All joint indices are 0 (5121 means unsigned bytes) and the first weight of each vertex is 1, so
// the triangle hangs entirely on the first joint of its node's skin.
static std::string add_skinned_triangle(GltfDocument &r_document) {
	return r_document.add_triangle(R"(, "JOINTS_0": )" + r_document.add_accessor("VEC4", 5121, 3, std::vector<uint8_t>(12, 0)) +
			R"(, "WEIGHTS_0": )" + r_document.add_floats("VEC4", 3, { 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0 }));
}

template <typename T>
static T *find(const Node *p_root, const char *p_path) {
	return Object::cast_to<T>(p_root->get_node_or_null(NodePath(p_path)));
}

// Lists bones by index, each with its name and its parent's index, -1 for a root: "hip -1, box 0,
// hip_2 1" is a chain of three.
static std::string describe_bones(const Skeleton *p_skeleton) {
	std::string text;
	for (int i = 0; i < p_skeleton->get_bone_count(); ++i) {
		text += (i ? ", " : "") + std::string(p_skeleton->get_bone_name(i).utf8().get_data()) + " " +
				std::to_string(p_skeleton->get_bone_parent(i));
	}
	return text;
}

// A box between two joints, a lamp on the second, and a body that bends with both.
static GltfDocument make_rig() {
	GltfDocument document;
	add_skinned_triangle(document);
	// Numbered from 0 in this order: joints 1 and 3 are the two nodes named hip, and the box
	// between them is node 2. The equal names force a new one on import, hip_2 for the lower.
	for (const char *node : {
				 R"({"name": "Rig", "children": [1, 5]})",
				 R"({"name": "hip", "translation": [0, 1, 0], "scale": [2, 2, 2], "children": [2]})",
				 R"({"name": "box", "mesh": 0, "translation": [0, 2, 0], "children": [3]})",
				 R"({"name": "hip", "translation": [0, 3, 0], "children": [4]})",
				 R"({"name": "lamp", "translation": [1, 0, 0]})",
				 R"({"name": "body", "mesh": 0, "skin": 0, "translation": [9, 9, 9]})",
		 }) {
		document.add("nodes", node);
	}
	// Matrices are stored column by column, so the translation is at the end of each sixteen: 0,
	// -1, 0 for the first joint listed, node 3, and 0, -6, 0 for node 1.
	const std::string poses = document.add_floats(
			"MAT4", 2, { 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, -1, 0, 1, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, -6, 0, 1 });
	document.add("skins", R"({"joints": [3, 1], "inverseBindMatrices": )" + poses + "}");
	return document;
}

TEST(GltfRigs, HaveSkeletons) {
	GltfStage stage;
	GltfDocument document = make_rig();
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	// Rig is no joint and stays a node. The box is none either, but becomes a bone to keep the two
	// hips connected. Only bones that carry something get an attachment.
	EXPECT_EQ(describe(root),
			"Spatial Scene [Spatial Rig [Skeleton Skeleton [BoneAttachment BoneAttachment [Spatial lamp], "
			"BoneAttachment BoneAttachment 2 [MeshInstance box], MeshInstance body]]]");
	const Skeleton *skeleton = find<Skeleton>(root, "Rig/Skeleton");
	EXPECT_EQ(describe_bones(skeleton), "hip -1, box 0, hip_2 1");
	EXPECT_EQ(skeleton->get_bone_rest(1).origin, Vector3(0, 2, 0));
	EXPECT_EQ(find<BoneAttachment>(skeleton, "BoneAttachment 2")->get_bone_name(), "box");
	// The bone already rests at the box's 0, 2, 0, so the mesh below it must add nothing, or it
	// would be moved twice.
	EXPECT_EQ(find<Spatial>(skeleton, "BoneAttachment 2/box")->get_transform(), Transform());

	MeshInstance *body = find<MeshInstance>(skeleton, "body");
	// glTF places a skinned mesh by its joints alone, so the node's own 9, 9, 9 is dropped.
	EXPECT_EQ(body->get_transform(), Transform());
	EXPECT_EQ(body->get_skeleton_path(), NodePath(".."));
	// In the order of the document's joints.
	const Ref<Skin> skin = body->get_skin();
	ASSERT_EQ(skin->get_bind_count(), 2);
	// Joint 3 became bone 2 and joint 1 became bone 0, so binds run against the order of the bones
	// and each must keep its own pose.
	EXPECT_EQ(skin->get_bind_bone(0), 2);
	EXPECT_EQ(skin->get_bind_bone(1), 0);
	EXPECT_EQ(skin->get_bind_pose(1).origin, Vector3(0, -6, 0));
	EXPECT_EQ(skin->get_name(), "Skin");

	// By name when asked for.
	const Ref<Skin> named = find<MeshInstance>(stage.import(document, 1, 4096), "Rig/Skeleton/body")->get_skin();
	// A bind by name has -1 as its index. The name must be the new one, as plain hip is the upper
	// joint.
	EXPECT_EQ(named->get_bind_bone(0), -1);
	EXPECT_EQ(named->get_bind_name(0), StringName("hip_2"));
}

TEST(GltfRigs, ShareWhatIsTheSame) {
	GltfStage stage;
	GltfDocument document = make_rig();
	document.add("nodes", R"({"name": "coat", "mesh": 0, "skin": 1})");
	document.add("nodes", R"({"name": "glove", "mesh": 0, "skin": 2, "children": [8]})");
	document.add("nodes", R"({"name": "finger"})");
	// Same joints and same poses (accessor 3) as the skin from make_rig(), so body and coat must
	// share one Skin.
	document.add("skins", R"({"joints": [3, 1], "inverseBindMatrices": 3})");
	document.add("skins", R"({"joints": [8, 8]})");
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	// The glove lies above its own joint.
	EXPECT_EQ(describe(root),
			"Spatial Scene [Spatial Rig [Skeleton Skeleton [BoneAttachment BoneAttachment [Spatial lamp], BoneAttachment "
			"BoneAttachment 2 [MeshInstance box], MeshInstance body, MeshInstance coat]], "
			"Spatial glove 2 [Skeleton Skeleton 2 [MeshInstance glove]]]");
	const Ref<Skin> skin = find<MeshInstance>(root, "Rig/Skeleton/body")->get_skin();
	EXPECT_EQ(find<MeshInstance>(root, "Rig/Skeleton/coat")->get_skin(), skin);
	EXPECT_EQ(find<MeshInstance>(root, "glove 2/Skeleton 2/glove")->get_skin()->get_bind_count(), 2);

	// The same poses of other bones are not the same, also when bones are named.
	GltfDocument other = make_rig();
	other.add("nodes", R"({"name": "coat", "mesh": 0, "skin": 1})");
	// The joints are swapped but the poses aren't, so the -1 now goes to the upper hip. Sharing by
	// poses alone would bind the coat to the wrong bones.
	other.add("skins", R"({"joints": [1, 3], "inverseBindMatrices": 3})");
	root = stage.import(other, 1, 4096);
	EXPECT_NE(find<MeshInstance>(root, "Rig/Skeleton/body")->get_skin(), find<MeshInstance>(root, "Rig/Skeleton/coat")->get_skin());
}

TEST(GltfRigs, FillTheGapsBetweenJoints) {
	GltfStage stage;
	// Node i is named n and its number. In the first case n0 has two branches, n1 with n2 and n3
	// with n4. Joints 2 and 4 meet in n0, so n1 and n3 are added as bones but n0 isn't, which
	// leaves two roots.
	static const struct {
		// Parents, -1 for roots; then the joints of each skin.
		std::vector<int> parents;
		std::vector<const char *> skins;
		// One entry for each skeleton, in the order of their numbered names. Skins with sibling
		// joints share one, as roots 0 and 1 do; nodes 2 and 3 below different parents get two.
		std::vector<std::string> skeletons;
	} CASES[] = {
		// Up to the first common parent, which stays out.
		{ { -1, 0, 1, 0, 3 }, { "[2, 4]" }, { "n1 -1, n2 0, n3 -1, n4 2" } },
		{ { -1, 0, 1, 0 }, { "[2, 3]" }, { "n1 -1, n2 0, n3 -1" } },
		// A joint among them makes one tree.
		{ { -1, 0, 1, 2 }, { "[0, 3]" }, { "n0 -1, n1 0, n2 1, n3 2" } },
		// Roots of the scene count as siblings.
		{ { -1, -1 }, { "[0]", "[1]" }, { "n0 -1, n1 -1" } },
		{ { -1, -1, 0, 1 }, { "[2]", "[3]" }, { "n2 -1", "n3 -1" } },
		{ { -1, 0, 1 }, { "[1]", "[2, 1]" }, { "n1 -1, n2 0" } },
		// One below the other is one skeleton.
		{ { -1, 0, 1, 2 }, { "[1]", "[2]" }, { "n1 -1, n2 0" } },
	};
	for (const auto &test : CASES) {
		GltfDocument document;
		for (int i = 0; i < int(test.parents.size()); ++i) {
			std::string children;
			for (int j = 0; j < int(test.parents.size()); ++j) {
				if (test.parents[j] == i) {
					children += (children.empty() ? "" : ", ") + std::to_string(j);
				}
			}
			document.add("nodes", R"({"name": "n)" + std::to_string(i) + R"(", "children": [)" + children + "]}");
		}
		for (const char *joints : test.skins) {
			document.add("skins", std::string(R"({"joints": )") + joints + "}");
		}
		const Spatial *root = stage.import(document);
		ASSERT_NE(root, nullptr);
		for (size_t i = 0; i < test.skeletons.size(); ++i) {
			const String name = i == 0 ? String("Skeleton") : "Skeleton " + itos(i + 1);
			const Skeleton *skeleton = Object::cast_to<Skeleton>(root->find_node(name));
			ASSERT_NE(skeleton, nullptr) << test.skeletons[i];
			EXPECT_EQ(describe_bones(skeleton), test.skeletons[i]);
		}
	}

	static const char *const BROKEN[][2] = {
		{ R"({})", "!d.has(\"joints\")" },
		{ R"({"joints": []})", "A skin needs joints." },
		{ R"({"joints": [1]})", "node" },
		{ R"({"joints": [0], "inverseBindMatrices": 0})", "skin.inverse_binds.size() != joints.size()" },
	};
	for (const auto &[skin, report] : BROKEN) {
		GltfDocument document;
		// Accessor 0 holds two matrices and there is only node 0. So joint 1 points past the end,
		// and the last skin has two poses for one joint.
		document.add_floats("MAT4", 2, std::vector<float>(32));
		document.add("nodes", "{}");
		document.add("skins", skin);
		stage.expect_refused(document, report);
	}
	// A skeleton below a bone of a later one has no place, and neither has what hangs there.
	GltfDocument nested;
	add_skinned_triangle(nested);
	nested.add("nodes", "{}");
	nested.add("nodes", R"({"children": [0]})");
	nested.add("nodes", R"({"mesh": 0, "skin": 0})");
	// The lower node's skin comes first here. In the last of the cases above the upper one did,
	// and both became one skeleton.
	nested.add("skins", R"({"joints": [0]})");
	nested.add("skins", R"({"joints": [1]})");
	const Silence silence;
	Reports reports;
	const Spatial *shown = stage.import(nested);
	ASSERT_EQ(shown->get_child_count(), 2);
	EXPECT_EQ(describe(shown->get_child(0)) + ", " + describe(shown->get_child(1)), "Skeleton Skeleton 2, MeshInstance Mesh");
	EXPECT_TRUE(reports.has("glTF: Generating scene detected direct parented Skeletons"));
	// No such skin: the mesh is shown as it is.
	GltfDocument document;
	add_skinned_triangle(document);
	document.add("nodes", R"({"mesh": 0, "skin": 3, "translation": [1, 0, 0]})");
	EXPECT_EQ(find<Spatial>(stage.import(document), "Mesh")->get_transform().origin, Vector3(1, 0, 0));
}

static std::string describe_tracks(const Ref<Animation> &p_animation) {
	std::string text;
	for (int i = 0; i < p_animation->get_track_count(); ++i) {
		text += (i ? "; " : "") + std::string(String(p_animation->track_get_path(i)).utf8().get_data());
		for (int j = 0; j < p_animation->track_get_key_count(i); ++j) {
			char time[20];
			snprintf(time, sizeof(time), " %g", p_animation->track_get_key_time(i, j));
			text += time;
		}
	}
	return text;
}

TEST(GltfAnimations, MoveNodesAndBones) {
	GltfStage stage;
	GltfDocument document = make_rig();
	// The import makes a key for every second and one for the end, so these times become keys at
	// 0, 1, 2 and 2.5, and key 3 below is the last.
	const std::string times = document.add_floats("SCALAR", 3, { 0, 1, 2.5f });
	const std::string places = document.add_floats("VEC3", 3, { 0, 1, 0, 4, 1, 0, 4, 1, 0 });
	// Stored as x, y, z, w. The second has length 2 and must be normalized; the third has length
	// 0, which can't be, and becomes no rotation.
	const std::string turns = document.add_floats("VEC4", 3, { 0, 0, 0, 1, 0, 0, 2, 0, 0, 0, 0, 0 });
	const std::string sampler = R"({"input": )" + times + R"(, "output": )";
	const auto channel = [](int p_node, const char *p_path, int p_sampler) {
		return R"({"sampler": )" + std::to_string(p_sampler) + R"(, "target": {"node": )" + std::to_string(p_node) + R"(, "path": ")" +
				p_path + "\"}}";
	};
	document.add("animations",
			R"({"name": "run_loop", "samplers": [)" + sampler + places + "}, " + sampler + turns +
					R"(, "interpolation": "STEP"}], "channels": [)" + channel(0, "rotation", 1) + ", " + channel(1, "translation", 0) +
					", " + channel(2, "translation", 0) + ", " + channel(5, "translation", 0) +
					R"(, {"target": {}}, {"target": {"path": "scale"}}]})");
	// An unnamed animation is called Animation, which the next one claims too, so one of them gets
	// a number, as does one run_loop. The last lacks even its lists and mustn't stop the import.
	document.add("animations", R"({"samplers": [], "channels": []})");
	document.add("animations", R"({"name": "Animation", "samplers": [], "channels": []})");
	document.add("animations", R"({"name": "run_loop", "samplers": [], "channels": []})");
	document.add("animations", R"({"name": "nothing"})");
	const Spatial *root = stage.import(document);
	ASSERT_NE(root, nullptr);
	const AnimationPlayer *player = find<AnimationPlayer>(root, "AnimationPlayer");
	for (const char *name : { "run_loop", "Animation 2", "Animation", "run_loop2" }) {
		EXPECT_TRUE(player->has_animation(name)) << name;
	}
	const Ref<Animation> run = player->get_animation("run_loop");
	EXPECT_TRUE(run->has_loop());
	EXPECT_EQ(run->get_length(), 2.5f);
	// The box moves by the bone that took its place. The body's own place doesn't count.
	EXPECT_EQ(describe_tracks(run), "Rig 0 1 2 2.5; Rig/Skeleton:hip 0 1 2 2.5; Rig/Skeleton:box 0 1 2 2.5");
	Vector3 place, scale;
	Quat rotation;
	run->transform_track_get_key(0, 1, &place, &rotation, &scale);
	EXPECT_EQ(rotation, Quat(0, 0, 1, 0));
	run->transform_track_get_key(0, 3, &place, &rotation, &scale);
	EXPECT_EQ(rotation, Quat());
	// Relative to a bone that rests at 0, 1, 0 and is twice as large.
	run->transform_track_get_key(1, 1, &place, &rotation, &scale);
	// The document puts the hip at 4, 1, 0. Less the rest's 0, 1, 0 that is 4, 0, 0, and divided
	// by the rest's scale of 2 it is 2, 0, 0.
	EXPECT_EQ(place, Vector3(2, 0, 0));
	EXPECT_TRUE(scale.is_equal_approx(Vector3(1, 1, 1)));

	// As it plays.
	find<AnimationPlayer>(root, "AnimationPlayer")->play("run_loop");
	find<AnimationPlayer>(root, "AnimationPlayer")->seek(1, true);
	const Skeleton *skeleton = find<Skeleton>(root, "Rig/Skeleton");
	// Rest and pose together give the document's place again: 0, 1, 0 plus twice 2, 0, 0 is 4, 1,
	// 0.
	EXPECT_TRUE(skeleton->get_bone_global_pose(0).is_equal_approx(Transform(2, 0, 0, 0, 2, 0, 0, 0, 2, 4, 1, 0)));
}

TEST(GltfAnimations, FollowTheirCurves) {
	GltfStage stage;
	static const struct {
		const char *interpolation;
		// CUBICSPLINE has three values per key: tangent in, value, tangent out. Halfway from 2 to
		// 4 is 3, plus an eighth of the 2 seconds times the difference of the inner tangents: 3 +
		// 0.25 * (4 - -4) = 5. The outer 9s must have no effect. CATMULLROMSPLINE has one more
		// point at either end: (-0 + 9 * 2 + 9 * 4 - 6) / 16 = 3.
		std::vector<float> values;
		// At 0, 1, 2, 3 and 4 seconds, with keys at 1 and 3.
		std::vector<float> expected;
	} CASES[] = {
		{ "LINEAR", { 2, 4 }, { 2, 2, 3, 4, 4 } },
		{ "cubic", { 2, 4 }, { 2, 2, 3, 4, 4 } },
		{ "STEP", { 2, 4 }, { 2, 2, 2, 4, 4 } },
		{ "CUBICSPLINE", { 9, 2, 4, -4, 4, 9 }, { 2, 2, 5, 4, 4 } },
		{ "CUBICSPLINE", { 9, 2, 8, 0, 4, 9 }, { 2, 2, 5, 4, 4 } },
		{ "CATMULLROMSPLINE", { 0, 2, 4, 6 }, { 2, 2, 3, 4, 4 } },
	};
	for (const auto &test : CASES) {
		GltfDocument document;
		document.add("nodes", R"({"name": "a"})");
		document.add("nodes", R"({"name": "b"})");
		std::vector<float> places;
		for (const float value : test.values) {
			places.insert(places.end(), { value, 0, 0 });
		}
		const std::string output = document.add_floats("VEC3", int(test.values.size()), places);
		// A single key at 4 seconds on the other node stretches the animation past the curve's
		// last key at 3, so there is a value to read at 4.
		const std::string end = document.add_floats("SCALAR", 1, { 4 });
		document.add("animations",
				R"({"samplers": [{"input": )" + document.add_floats("SCALAR", 2, { 1, 3 }) + R"(, "output": )" + output +
						R"(, "interpolation": ")" + test.interpolation + R"("}, {"input": )" + end + R"(, "output": )" + output +
						R"(}], "channels": [{"sampler": 1, "target": {"node": 0, "path": "translation"}},
						{"sampler": 0, "target": {"node": 1, "path": "translation"}}]})");
		const Spatial *root = stage.import(document);
		ASSERT_NE(root, nullptr);
		const Ref<Animation> animation = find<AnimationPlayer>(root, "AnimationPlayer")->get_animation("Animation");
		for (int i = 0; i < 5; ++i) {
			Vector3 place;
			ASSERT_EQ(animation->transform_track_get_key(1, i, &place, nullptr, nullptr), OK);
			EXPECT_FLOAT_EQ(place.x, test.expected[i]) << test.interpolation << " " << i;
		}
	}
}

TEST(GltfAnimations, BlendShapes) {
	GltfStage stage;
	// Times are given as 2, then 0.5, so weights 1, 2, 3, 4 mean shapes of 1 and 2 at 2 seconds,
	// but 3 and 4 at 0.5. Only the first shape has a name; the second becomes morph_1 after its
	// index.
	const auto make = [](const char *p_interpolation, const std::vector<float> &p_weights) {
		GltfDocument document;
		document.add("nodes",
				R"({"name": "face", "mesh": )" +
						document.add_triangle("", R"(, "targets": [{}, {}])", R"(, "extras": {"targetNames": ["a:b/c"]})") + "}");
		document.add("animations",
				R"({"samplers": [{"input": )" + document.add_floats("SCALAR", 2, { 2, 0.5f }) + R"(, "output": )" +
						document.add_floats("SCALAR", int(p_weights.size()), p_weights) + R"(, "interpolation": ")" + p_interpolation +
						R"("}], "channels": [{"sampler": 0, "target": {"node": 0, "path": "weights"}}]})");
		return document;
	};
	// Keys in any order; all shapes of a key lie side by side.
	Spatial *root = stage.import(make("STEP", { 1, 2, 3, 4 }));
	ASSERT_NE(root, nullptr);
	AnimationPlayer *player = find<AnimationPlayer>(root, "AnimationPlayer");
	const Ref<Animation> animation = player->get_animation("Animation");
	EXPECT_EQ(describe_tracks(animation), "face:blend_shapes/a:b/c 0.5 2; face:blend_shapes/morph_1 0.5 2");
	EXPECT_EQ(animation->track_get_interpolation_type(0), Animation::INTERPOLATION_NEAREST);
	EXPECT_FALSE(animation->track_is_imported(0));
	player->play("Animation");
	player->seek(1, true);
	EXPECT_EQ(find<MeshInstance>(root, "face")->get("blend_shapes/a:b/c"), Variant(3.0f));
	EXPECT_EQ(find<MeshInstance>(root, "face")->get("blend_shapes/morph_1"), Variant(4.0f));

	// A bone leaves its mesh to a child.
	GltfDocument bone = make("STEP", { 1, 2, 3, 4 });
	// The face itself is the joint, so its node turns into a bone, and the tracks must find the
	// mesh below the attachment.
	bone.add("skins", R"({"joints": [0]})");
	EXPECT_EQ(describe_tracks(find<AnimationPlayer>(stage.import(bone), "AnimationPlayer")->get_animation("Animation")),
			"Skeleton/BoneAttachment/face:blend_shapes/a:b/c 0.5 2; Skeleton/BoneAttachment/face:blend_shapes/morph_1 0.5 2");

	// Two keys of two shapes with three values each make 12.
	stage.expect_refused(make("CUBICSPLINE", { 1, 2, 3, 4 }), "Invalid weight data, expected 12 weight values, got 4 instead.");
}

TEST(GltfAnimations, EndSomeTime) {
	GltfStage stage;
	for (const float time : { 1e9f, 3e38f, INFINITY, NAN }) {
		GltfDocument document;
		document.add("nodes", "{}");
		document.add("animations",
				R"({"samplers": [{"input": )" + document.add_floats("SCALAR", 1, { time }) + R"(, "output": )" +
						document.add_floats("VEC3", 1, { 1, 2, 3 }) +
						R"(}], "channels": [{"sampler": 0, "target": {"node": 0, "path": "translation"}}]})");
		// Without a finite end the whole document is refused. A merely distant one costs only the
		// animation, since a key for every second would be too many.
		if (!std::isfinite(time)) {
			stage.expect_refused(document, "is_endless");
			continue;
		}
		const Silence silence;
		Reports reports;
		const AnimationPlayer *player = find<AnimationPlayer>(stage.import(document), "AnimationPlayer");
		EXPECT_FALSE(player->has_animation("Animation"));
		EXPECT_TRUE(reports.has("too long"));
		// Without a rate there are but the first key and the last.
		EXPECT_TRUE(find<AnimationPlayer>(stage.import(document, -1), "AnimationPlayer")->has_animation("Animation"));
	}
}
