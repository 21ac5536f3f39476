/*
 * Steps 200 animation trees that share one graph of blends and compares that with stepping 200
 * animation players on one animation each. Each character has two parts that the tracks move, a
 * player that holds ten animations, and a tree that takes them from it. The players are in manual
 * mode, and advance() pushes the trees or the players by 0.016 seconds.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "scene/3d/spatial.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_node_animation.h"
#include "scene/animation/tree/animation_node_blend_tree.h"
#include "scene/animation/tree/animation_tree.h"
#include "scene/animation/tree/blending_nodes.h"

constexpr int CHARACTERS = 200;
constexpr int ANIMATIONS = 10;

// Within a second both parts move p_way units along x, so animations made with different values
// really differ when they are blended.
static Ref<Animation> _make_animation(float p_way) {
	const Ref<Animation> animation(memnew(Animation));
	animation->set_loop(true);
	for (const char *path : { "Body", "Head" }) {
		const int track = animation->add_track(Animation::TYPE_TRANSFORM);
		animation->track_set_path(track, String(path));
		animation->transform_track_insert_key(track, 0, Vector3(), Quat(), Vector3(1, 1, 1));
		animation->transform_track_insert_key(track, 1, Vector3(p_way, 0, 0), Quat(), Vector3(1, 1, 1));
	}
	return animation;
}

// 20 nodes: ten animations, nine blends that fold them into one, and the output.
static Ref<AnimationNodeBlendTree> _make_graph() {
	const Ref<AnimationNodeBlendTree> graph(memnew(AnimationNodeBlendTree));
	StringName last;
	for (int i = 0; i < ANIMATIONS; ++i) {
		const Ref<AnimationNodeAnimation> animation(memnew(AnimationNodeAnimation));
		const StringName name = "animation" + itos(i);
		animation->set_animation(itos(i));
		graph->add_node(name, animation);
		if (i == 0) {
			last = name;
			continue;
		}
		const StringName blend = "blend" + itos(i);
		graph->add_node(blend, Ref<AnimationNode>(memnew(AnimationNodeBlend2)));
		// The blends form a chain: blend1 takes animation0 and animation1, blend2 takes blend1 and
		// animation2, and so on up to blend9, which feeds the output.
		graph->connect_node(blend, 0, last);
		graph->connect_node(blend, 1, name);
		last = blend;
	}
	graph->connect_node("output", 0, last);
	return graph;
}

// All characters share the graph and the animations.
BENCHMARK(animation_graphs) {
	in_headless_scene([](SceneTree *p_tree) {
		Ref<Animation> animations[ANIMATIONS];
		for (int i = 0; i < ANIMATIONS; ++i) {
			animations[i] = _make_animation(i + 1);
		}
		const Ref<AnimationNodeBlendTree> graph = _make_graph();
		LocalVector<AnimationPlayer *> players;
		LocalVector<AnimationTree *> trees;
		for (int i = 0; i < CHARACTERS; ++i) {
			Spatial *character = memnew(Spatial);
			for (const char *name : { "Body", "Head" }) {
				Spatial *part = memnew(Spatial);
				part->set_name(name);
				character->add_child(part);
			}
			AnimationPlayer *player = memnew(AnimationPlayer);
			for (int j = 0; j < ANIMATIONS; ++j) {
				player->add_animation(itos(j), animations[j]);
			}
			player->set_animation_process_mode(AnimationPlayer::ANIMATION_PROCESS_MANUAL);
			character->add_child(player);
			AnimationTree *tree = memnew(AnimationTree);
			character->add_child(tree);
			p_tree->get_root()->add_child(character);
			player->play("0");
			tree->set_animation_player(tree->get_path_to(player));
			tree->set_tree_root(graph);
			for (int j = 1; j < ANIMATIONS; ++j) {
				// These parameters belong to the tree, not to the shared graph, and exist only
				// once the graph is set. At 0.5 both inputs of each blend have weight: animation9
				// counts for 0.5, animation8 for 0.25, and animation0 and animation1 for 1/512
				// each.
				tree->set("parameters/blend" + itos(j) + "/blend_amount", 0.5);
			}
			players.push_back(player);
			trees.push_back(tree);
		}
		const auto advance = [](const auto &p_nodes) {
			for (auto *node : p_nodes) {
				node->advance(0.016f);
			}
		};
		// The first step may set up what later ones reuse, so it is made outside the measurement.
		advance(trees);
		compare(
				"200 graphs of 20 nodes, to 200 players of one animation", 0, [&] { advance(trees); }, [&] { advance(players); });
	});
}
