/*
 * Starts the engine by hand without a window, times what a scene tree does with many nodes, and
 * takes everything down again. Making, entering, packing, saving and loading are set against a
 * tree of plain structures of the same shape, built and freed in each run. Freeing sprites and
 * resizing controls are set against an easier case of themselves, and scripted frames against real
 * time. One SceneTree is shared, and each measurement frees the nodes it made before the next
 * begins.
 */
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/object/message_queue.h"
#include "core/register_core_types.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "drivers/register_driver_types.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "modules/zbscript/register_types.h"
#include "scene/2d/drawing/sprite.h"
#include "scene/gui/controls/container.h"
#include "scene/register_scene_types.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/scene_tree.h"
#include "servers/register_server_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"
#include "tests/temporary_dir.h"

#include <memory>
#include <string>
#include <vector>

namespace {

// What a tree of things costs at the least.
struct Plain {
	std::string name;
	// Only points back; ownership runs downwards through `children`. The address stays good while
	// the vectors grow, as each child has an allocation of its own and the root stays in place on
	// the stack.
	Plain *parent = nullptr;
	std::vector<std::unique_ptr<Plain>> children;
};

void add_plain(Plain &r_parent, int p_count) {
	for (int i = 0; i < p_count; ++i) {
		r_parent.children.push_back(std::make_unique<Plain>(Plain{ "thing" + std::to_string(i), &r_parent, {} }));
	}
}

// A tree with a root, `p_branches` below it and `p_leaves` below each of these, all of them the root's own.
Node *make_nodes(int p_branches, int p_leaves) {
	Node *root = memnew(Node);
	root->set_name("thing");
	const auto add = [&](Node *p_parent, int p_index) {
		Node *node = memnew(Node);
		node->set_name("thing" + itos(p_index));
		p_parent->add_child(node);
		// After add_child, since an owner has to be an ancestor. Packing skips nodes that the root
		// does not own, so without this the scenes below would hold the root alone.
		node->set_owner(root);
		return node;
	};
	// Makes 1 + branches * (1 + leaves) nodes: 9 and 10 give exactly 100, 1000 and 99 give
	// 100,001. The caller owns the result.
	for (int i = 0; i < p_branches; ++i) {
		Node *branch = add(root, i);
		for (int j = 0; j < p_leaves; ++j) {
			add(branch, j);
		}
	}
	return root;
}

void make_plain_tree(int p_branches, int p_leaves) {
	Plain root;
	add_plain(root, p_branches);
	for (const auto &branch : root.children) {
		add_plain(*branch, p_leaves);
	}
	// The tree is freed on return, so a run pays for making and freeing, like the nodes' side.
	keep(root);
}

void measure_entering(SceneTree *p_tree) {
	struct Shape {
		const char *made;
		const char *entered;
		int branches, leaves;
	};
	for (const Shape &shape : { Shape{ "make 100,000 nodes, 100 to a parent", "they enter and leave the tree", 1000, 99 },
				 Shape{ "make 100,000 nodes of one parent", "they enter and leave the tree", 100000, 0 } }) {
		const auto make_plain = [&] { make_plain_tree(shape.branches, shape.leaves); };
		compare(
				shape.made, 0, [&] { memdelete(make_nodes(shape.branches, shape.leaves)); }, make_plain);
		// Made outside the timed part, so only entering and leaving count. remove_child hands the
		// nodes back without freeing them, which lets the next run add them again.
		Node *nodes = make_nodes(shape.branches, shape.leaves);
		const auto enter_and_leave = [&] {
			p_tree->get_root()->add_child(nodes);
			p_tree->get_root()->remove_child(nodes);
		};
		compare(shape.entered, 0, enter_and_leave, make_plain);
		memdelete(nodes);
	}
}

void measure_clearing(SceneTree *p_tree) {
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	const auto make_and_free = [&](bool p_is_one_by_one) {
		Node *parent = memnew(Node);
		p_tree->get_root()->add_child(parent);
		for (int i = 0; i < 4000; ++i) {
			Sprite *sprite = memnew(Sprite);
			sprite->set_texture(texture);
			parent->add_child(sprite);
		}
		// Takes the first child each time, with up to 3,999 siblings behind it. If a removal cost
		// more the more siblings there are, it would show here. When all go at once the loop is
		// skipped and the parent frees its children.
		while (p_is_one_by_one && parent->get_child_count() > 0) {
			memdelete(parent->get_child(0));
		}
		memdelete(parent);
		// Whatever the run has queued is handled within it and does not pile up for the next.
		MessageQueue::get_singleton()->flush();
	};
	compare(
			"make 4,000 sprites and free one after the other, to all at once", 1.5, [&] { make_and_free(true); },
			[&] { make_and_free(false); });
}

void measure_frames(SceneTree *p_tree, const TemporaryDir &p_dir) {
	constexpr int NODES = 10000, FRAMES = 300;
	p_dir.write("mover.qs", "extends Node\nvar time = 0.0\nfunc _process(delta):\n\ttime += delta\n");
	const Ref<Resource> script = ResourceLoader::load(p_dir.path("mover.qs"));
	Node *parent = memnew(Node);
	p_tree->get_root()->add_child(parent);
	const auto start = std::chrono::steady_clock::now();
	for (int i = 0; i < NODES; ++i) {
		Node *node = memnew(Node);
		// Set before the node enters the tree, so it enters with its `_process` already there.
		node->set_script(script.get_ref_ptr());
		parent->add_child(node);
	}
	const std::chrono::duration<double> made = std::chrono::steady_clock::now() - start;
	// Entering is timed once, against one frame of 1/60 second: 0.05 seconds would make three
	// frames.
	print_ratio("10,000 nodes with a script enter, to a frame", made.count(), 1 / 60.0, 0);
	// The fastest of three rounds counts, as other load on the machine can only slow a round down.
	double best = 1e9;
	for (int round = 0; round < 3; ++round) {
		const auto round_start = std::chrono::steady_clock::now();
		for (int i = 0; i < FRAMES; ++i) {
			p_tree->idle(1 / 60.0f);
		}
		best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - round_start).count());
	}
	// 300 frames stand for 5 seconds, so a round of half a second takes a tenth of real time.
	print_ratio("their _process over 300 frames, to real time", best, FRAMES / 60.0, 0);
	memdelete(parent);
}

void measure_scenes(const TemporaryDir &p_dir) {
	Node *root = make_nodes(9, 10);
	Ref<PackedScene> scene(memnew(PackedScene));
	scene->pack(root);
	// The packed scene keeps its own description of the nodes and no longer needs them.
	memdelete(root);
	compare(
			"instance 100 nodes 1,000 times", 0,
			[&] {
				for (int i = 0; i < 1000; ++i) {
					memdelete(scene->instance());
				}
			},
			[] {
				for (int i = 0; i < 1000; ++i) {
					make_plain_tree(9, 10);
				}
			});

	root = make_nodes(100, 99);
	// With a dot this is the Ref's method and puts a new, empty PackedScene into `scene`; with an
	// arrow, as above, it is the scene's and builds nodes.
	scene.instance();
	scene->pack(root);
	const String path = p_dir.path("scene.tscn");
	const auto make_plain = [] { make_plain_tree(100, 99); };
	compare(
			"pack 10,000 nodes", 0, [&] { Ref<PackedScene>(memnew(PackedScene))->pack(root); }, make_plain);
	compare(
			"save them as text", 0, [&] { ResourceSaver::save(path, scene); }, make_plain);
	// Reads the file that the line before has saved, so the two cannot change places. The `true`
	// passes over the resource cache, or later runs would be handed the scene already loaded.
	compare(
			"load them from text", 0, [&] { keep(ResourceLoader::load(path, "", true).is_valid()); }, make_plain);
	memdelete(root);
}

// Panels in panels, ten in each that is branched, and plain controls in the innermost ones.
Control *add_controls(Node *p_parent, int p_depth, int p_branched) {
	Control *last = nullptr;
	for (int i = 0; i < 10; ++i) {
		Control *control = p_depth > 1 ? memnew(PanelContainer) : memnew(Control);
		p_parent->add_child(control);
		// The last panel always goes deeper, the others only while `p_branched` is above zero.
		// From depth 4, a `p_branched` of 4 gives 10 + 100 + 1,000 + 10,000 = 11,110 controls, and
		// 0 gives 4 * 10 = 40. Either way the control returned lies equally deep.
		last = p_depth > 1 && (i == 9 || p_branched > 0) ? add_controls(control, p_depth - 1, p_branched - 1) : control;
	}
	return last;
}

void measure_controls(SceneTree *p_tree) {
	const auto change = [](Control *p_control) {
		for (int i = 0; i < 100; ++i) {
			// Alternates between 100 and 101, so each call is a change, also from the last of one
			// run to the first of the next. The flush after each keeps the layouts from merging
			// into one.
			p_control->set_custom_minimum_size(Size2(100 + i % 2, 10));
			MessageQueue::get_singleton()->flush();
		}
	};
	Control *many = memnew(PanelContainer);
	Control *few = memnew(PanelContainer);
	p_tree->get_root()->add_child(many);
	p_tree->get_root()->add_child(few);
	Control *one_of_many = add_controls(many, 4, 4);
	Control *one_of_few = add_controls(few, 4, 0);
	// Gets the first layout of both trees out of the way before the clock runs.
	MessageQueue::get_singleton()->flush();
	compare(
			"a control among 11,110 needs more room, to one among 40", 0, [&] { change(one_of_many); }, [&] { change(one_of_few); });
	memdelete(many);
	memdelete(few);
}

} // namespace

// All of it against a tree of plain structures, made and freed.
BENCHMARK(nodes) {
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	register_core_types();
	register_core_driver_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	// Kept by no variable here; it is fetched through its singleton to be freed.
	memnew(ProjectSettings);
	register_server_types();
	register_scene_types();
	register_zbscript_types();
	ScriptServer::init_languages();
	{
		// The block ends the queue, the directory and the visual server before the types are
		// unregistered below. The tree is freed by hand inside it, while they still exist.
		MessageQueue message_queue;
		const TemporaryDir dir;
		// Comes before the visual server is made, so that it finds the headless rasterizer in
		// place.
		RasterizerHeadless::make_current();
		VisualServerRaster visual_server;
		SceneTree *tree = memnew(SceneTree);
		tree->init();
		measure_entering(tree);
		measure_clearing(tree);
		measure_frames(tree, dir);
		measure_scenes(dir);
		measure_controls(tree);
		tree->finish();
		memdelete(tree);
	}
	unregister_zbscript_types();
	unregister_scene_types();
	unregister_server_types();
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_driver_types();
	unregister_core_types();
	memdelete(os);
}
