/*
 * Times scene nodes against bare calls that do the same work further down: mesh nodes against
 * their visual instances, animation players against plain property sets, skeletons against matrix
 * products, and rigid bodies against bodies made straight in the physics server. One headless tree
 * serves all four measurements in turn. Each hangs its nodes under a parent of its own and frees
 * that parent at the end, so the next one's frames do not carry them. Inside a measurement,
 * captured counters keep the values moving from call to call.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "core/text/print_string.h"
#include "scene/2d/physics/collision_shape_2d.h"
#include "scene/2d/physics/rigid_body_2d.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/skeletons/human_like_ik.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/meshes/round_meshes.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "scene/worlds/world_2d.h"

#include <vector>

namespace {

constexpr float STEP = 1 / 60.0f;

void measure_meshes(SceneTree *p_tree, VisualServer &r_server) {
	constexpr int COUNT = 10000;
	Spatial *parent = memnew(Spatial);
	p_tree->get_root()->add_child(parent);
	const Ref<SphereMesh> mesh(memnew(SphereMesh));
	std::vector<MeshInstance *> nodes;
	for (int i = 0; i < COUNT; ++i) {
		nodes.push_back(memnew(MeshInstance));
		nodes.back()->set_mesh(mesh);
		parent->add_child(nodes.back());
	}
	float place = 0;
	const auto move_nodes = [&] {
		// Both lambdas raise the same counter, so no call writes a transform that the call before
		// it has already set.
		place += 1;
		for (int i = 0; i < COUNT; ++i) {
			nodes[i]->set_translation(Vector3(i, place, 0));
		}
		// Part of what the nodes cost: work that the tree puts off until the frame is counted too.
		p_tree->idle(STEP);
	};
	const auto move_instances = [&] {
		place += 1;
		for (int i = 0; i < COUNT; ++i) {
			r_server.instance_set_transform(nodes[i]->get_instance(), Transform(Basis(), Vector3(i, place, 0)));
		}
	};
	compare("move 10,000 mesh nodes, to their instances alone", 0, move_nodes, move_instances);
	// The vector holds bare pointers; the nodes themselves go with their parent.
	memdelete(parent);
}

void measure_players(SceneTree *p_tree) {
	constexpr int PLAYERS = 1000, TRACKS = 20;
	const Ref<Animation> animation(memnew(Animation));
	// Without the loop the players would come to their end, and later calls of `advance` would
	// have nothing to animate.
	animation->set_loop(true);
	for (int i = 0; i < TRACKS; ++i) {
		animation->add_track(Animation::TYPE_VALUE);
		animation->track_set_path(i, NodePath("thing" + itos(i) + ":position"));
		// Keys lie at 0, 0.25, 0.5, 0.75 and 1 second, 15 steps of 1/60 apart. In track 3 the key
		// at 0.25 is Vector2(1, 3).
		for (int key = 0; key < 5; ++key) {
			animation->track_insert_key(i, key * 0.25f, Vector2(key, i));
		}
	}
	Node *parent = memnew(Node);
	p_tree->get_root()->add_child(parent);
	std::vector<AnimationPlayer *> players;
	std::vector<Node2D *> things;
	for (int i = 0; i < PLAYERS; ++i) {
		Node *root = memnew(Node);
		parent->add_child(root);
		for (int j = 0; j < TRACKS; ++j) {
			things.push_back(memnew(Node2D));
			// The tracks find their targets by these names, so they must match the paths above.
			// The things are siblings of the player, and the names repeat only under different
			// roots.
			things.back()->set_name("thing" + itos(j));
			root->add_child(things.back());
		}
		players.push_back(memnew(AnimationPlayer));
		root->add_child(players.back());
		players.back()->add_animation("move", animation);
		players.back()->play("move");
	}
	const auto play = [&] {
		for (AnimationPlayer *player : players) {
			player->advance(STEP);
		}
	};
	// Made once out here, so the loop does not pay for turning text into a StringName.
	const StringName position = "position";
	float place = 0;
	const auto set = [&] {
		place += 1;
		for (Node2D *thing : things) {
			thing->set(position, Vector2(place, 0));
		}
	};
	compare("1,000 players of 20 tracks, to setting the properties", 0, play, set);
	memdelete(parent);
}

void measure_bodies(SceneTree *p_tree, Physics2DServer *p_server) {
	constexpr int COUNT = 1000;
	Node2D *parent = memnew(Node2D);
	p_tree->get_root()->add_child(parent);
	// Shared by the nodes and the server's own bodies. The latter are given only its RID, so this
	// reference has to outlive them.
	const Ref<CircleShape2D> shape(memnew(CircleShape2D));
	const RID space = p_server->space_create();
	std::vector<RID> bodies;
	for (int i = 0; i < COUNT; ++i) {
		RigidBody2D *body = memnew(RigidBody2D);
		CollisionShape2D *collision_shape = memnew(CollisionShape2D);
		collision_shape->set_shape(shape);
		body->add_child(collision_shape);
		body->set_position(Vector2(i * 40, 0));
		parent->add_child(body);

		bodies.push_back(p_server->body_create());
		p_server->body_add_shape(bodies.back(), shape->get_rid());
		p_server->body_set_state(bodies.back(), Physics2DServer::BODY_STATE_TRANSFORM, Transform2D(0, Vector2(i * 40, 0)));
		p_server->body_set_space(bodies.back(), space);
	}
	const RID world_space = p_tree->get_root()->find_world_2d()->get_space();
	// Both sides run the same ten steps, the tree's iteration included; only the active space
	// differs. The order is that of a frame: sync and flush, then the tree, then end_sync and the
	// step.
	const auto step = [&](const RID &p_space) {
		p_server->space_set_active(p_space, true);
		for (int i = 0; i < 10; ++i) {
			p_server->sync();
			p_server->flush_queries();
			p_tree->iteration(STEP);
			p_server->end_sync();
			p_server->step(STEP);
		}
		p_server->space_set_active(p_space, false);
	};
	// Off from the start, or the world's bodies would be stepped along with the bare ones. From
	// here on, `step` turns a space on only for its own run.
	p_server->space_set_active(world_space, false);
	compare(
			"1,000 rigid bodies as nodes, to the server's alone", 0, [&] { step(world_space); }, [&] { step(space); });
	// No node owns these bodies, so they are freed by hand, and before the space that they are in.
	for (const RID &body : bodies) {
		p_server->free(body);
	}
	p_server->free(space);
	memdelete(parent);
}

// 100 of 100 bones each: a body, and what hangs on its hands.
void measure_skeletons(SceneTree *p_tree) {
	constexpr int COUNT = 100, BONES = 100;
	// `parent` is a row of this same table, always an earlier one, and `place` is the offset from
	// it. The head thus rests at a height of 1 + 0.6 + 0.1 = 1.7.
	static constexpr struct {
		const char *name;
		int parent;
		Vector3 place;
	} BODY[] = {
		{ "pelvis", -1, Vector3(0, 1, 0) },
		{ "neck", 0, Vector3(0, 0.6f, 0) },
		{ "head", 1, Vector3(0, 0.1f, 0) },
		{ "right_shoulder", 1, Vector3(-0.2f, -0.1f, 0) },
		{ "right_elbow", 3, Vector3(-0.3f, 0, -0.02f) },
		{ "right_hand", 4, Vector3(-0.25f, 0, 0.02f) },
		{ "left_shoulder", 1, Vector3(0.2f, -0.1f, 0) },
		{ "left_elbow", 6, Vector3(0.3f, 0, -0.02f) },
		{ "left_hand", 7, Vector3(0.25f, 0, 0.02f) },
		{ "right_hip", 0, Vector3(-0.1f, -0.05f, 0) },
		{ "right_knees", 9, Vector3(0, -0.45f, 0.02f) },
		{ "right_ankle", 10, Vector3(0, -0.42f, -0.02f) },
		{ "left_hip", 0, Vector3(0.1f, -0.05f, 0) },
		{ "left_knees", 12, Vector3(0, -0.45f, 0.02f) },
		{ "left_ankle", 13, Vector3(0, -0.42f, -0.02f) },
	};
	constexpr int PARTS = std::size(BODY);
	Node *parent = memnew(Node);
	p_tree->get_root()->add_child(parent);
	std::vector<Skeleton *> skeletons;
	std::vector<HumanLikeIK *> solvers;
	std::vector<Ref<SkinReference>> skins;
	for (int i = 0; i < COUNT; ++i) {
		Skeleton *skeleton = memnew(Skeleton);
		HumanLikeIK *solver = memnew(HumanLikeIK);
		parent->add_child(skeleton);
		for (int bone = 0; bone < BONES; ++bone) {
			const bool is_part = bone < PARTS;
			skeleton->add_bone(is_part ? String(BODY[bone].name) : itos(bone));
			// From 16 on the bones form chains of four that hang in turn on row 5, the right hand,
			// and row 8, the left: 16 goes to 5 and 17 to 16, 20 goes to 8 and 21 to 20. Bone 15
			// follows 14. A parent's number is always the lower one, so it has been added before
			// its child.
			skeleton->set_bone_parent(bone, is_part ? BODY[bone].parent : (bone % 4 ? bone - 1 : 5 + bone % 8 / 4 * 3));
			skeleton->set_bone_rest(bone, Transform(Basis(), is_part ? BODY[bone].place : Vector3(0.02f, 0, 0)));
			if (is_part) {
				solver->set(String(BODY[bone].name) + "_bone", BODY[bone].name);
			}
		}
		skeletons.push_back(skeleton);
		solvers.push_back(solver);
		// Registered once all bones are there, and held until the last measurement is over.
		skins.push_back(skeleton->register_skin(Ref<Skin>()));
	}
	float turn = 0;
	const auto pose = [&] {
		turn += 0.01f;
		const Transform bent(Basis(Vector3(0, 0, 1), turn));
		for (Skeleton *skeleton : skeletons) {
			for (int bone = 0; bone < BONES; ++bone) {
				skeleton->set_bone_pose(bone, bent);
			}
		}
		p_tree->idle(STEP);
	};
	std::vector<Transform> poses(BONES), globals(BONES);
	const auto multiply = [&] {
		for (int i = 0; i < COUNT; ++i) {
			for (int bone = 1; bone < BONES; ++bone) {
				// Two products a bone, as for a rest and a pose, along one straight chain: 2 * 99
				// * 100 = 19,800 in a call.
				globals[bone] = globals[bone - 1] * (poses[bone] * poses[0]);
			}
			keep(globals);
		}
	};
	compare("pose 100 skeletons of 100 bones, to the matrices alone", 0, pose, multiply);

	// They miss their magnets.
	print_error_enabled = false;
	// Only now do the solvers join the skeletons, so the posing above was timed without them.
	// Until here nothing owned them.
	for (int i = 0; i < COUNT; ++i) {
		skeletons[i]->add_child(solvers[i]);
		solvers[i]->start();
	}
	// Two targets in turn, so every call has to solve anew. At rest the right shoulder is at
	// (-0.2, 1.5, 0) and the arm is about 0.55 long: the first target is 0.52 away, the second
	// 0.66, which the arm alone cannot reach.
	const Variant steps[] = { Transform(Basis(), Vector3(-0.5f, 1.2f, 0.3f)), Transform(Basis(), Vector3(0.4f, 1.7f, 0.2f)) };
	int frame = 0;
	const auto reach = [&] {
		++frame;
		for (HumanLikeIK *solver : solvers) {
			solver->call("set_right_hand_target_transform", steps[frame % 2]);
		}
		p_tree->idle(STEP);
	};
	compare("100 bodies of 100 bones that reach for targets, to the matrices alone", 0, reach, multiply);
	// The references go while their skeletons still live.
	skins.clear();
	memdelete(parent);
	// The switch holds for the whole program; a return before this line would leave later errors
	// silent.
	print_error_enabled = true;
}

} // namespace

// What nodes add to the servers and objects that they move.
BENCHMARK(moving) {
	in_headless_scene([](SceneTree *p_tree) {
		measure_meshes(p_tree, *VisualServer::get_singleton());
		measure_players(p_tree);
		measure_skeletons(p_tree);
		measure_bodies(p_tree, Physics2DServer::get_singleton());
	});
}
