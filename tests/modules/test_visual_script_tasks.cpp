/*
 * Checks how the custom node lays out its ports from stored settings, how its split task follows a
 * count that changes during a run, and how pick areas are measured, built and entered. The port
 * test needs nothing but nodes. The others share a fixture with a physics server and a tree that
 * has a current scene. Steps append letters to a common log, which take_log() hands over and
 * empties.
 */
#include "modules/visual_script/task_flow/pick_area.h"
#include "modules/visual_script/task_flow/task_node.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/physics/area.h"
#include "scene/3d/physics/collision_shape.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/shapes/primitive_shapes.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/modules/visual_script_nodes.h"
#include "tests/scene/scene_stage.h"

using Custom = QNRHVKVisualScriptCustomNode;

TEST_F(VisualScriptNodes, TaskPorts) {
	const struct {
		const char *type;
		const char *ports;
		// Type names are matched by case: "initialize" has no outputs, "Initialize" has one.
		int sequence_outputs;
	} CASES[] = {
		{ "", "->", 0 },
		{ "initialize", "->", 0 },
		{ "Initialize", "->", 1 },
		{ "SplitTask", "=> :Object", 2 },
		{ "CombineTask", ":bool :bool => :bool", 2 },
		{ "FlowControl", ":bool :bool =>", 1 },
		{ "Keyboard", ":String => :bool", 4 },
		{ "AreaTrigger", ":NodePath :NodePath => :bool", 4 },
		{ "Timer", ":float :bool => :bool", 2 },
		{ "ResetScene", "=>", 0 },
		{ "ChangeScene", ":String =>", 2 },
		{ "PrintString", "str:String =>", 1 },
		{ "AnimPlayer", ":Nil :Nil :Nil => :Nil :Nil", 2 },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = make("QNRHVKVisualScriptCustomNode", { { "logic_type", c.type } });
		EXPECT_EQ(describe_ports(node), c.ports) << c.type;
		EXPECT_EQ(node->get_output_sequence_port_count(), c.sequence_outputs) << c.type;
	}

	// Old files have a number alone, and parameters under any name.
	const struct {
		// The number read from the file, then what it turns into: 3 becomes FlowControl with mode
		// 4, 8 becomes CombineTask with mode 3. Numbers that stand for no type, such as 5 or -1,
		// stay as they are.
		int stored;
		const char *type;
		int mode;
	} OLD[] = { { 3, "FlowControl", 4 }, { 8, "CombineTask", 3 }, { 5, "", 5 }, { 12, "", 12 }, { -1, "", -1 } };
	for (const auto &old : OLD) {
		const Ref<QNRVisualScriptNode> node = make("QNRHVKVisualScriptCustomNode", { { "custom_mode", old.stored } });
		EXPECT_EQ(node->get("logic_type"), Variant(old.type));
		EXPECT_EQ(node->get("custom_mode"), Variant(old.mode));
	}
	const Ref<QNRVisualScriptNode> split =
			make("QNRHVKVisualScriptCustomNode", { { "logic_type", "SplitTask" }, { "custom_mode", 7 }, { "", 5 } });
	EXPECT_EQ(split->get_output_sequence_port_count(), 5);
	EXPECT_EQ(split->get("custom_mode"), Variant(7));
	split->set("(TaskSplit)Num", -3);
	EXPECT_EQ(split->get_output_sequence_port_count(), 0);
	const Ref<QNRVisualScriptNode> combine =
			make("QNRHVKVisualScriptCustomNode", { { "logic_type", "CombineTask" }, { "(Combine)TaskNum", 2000000000 } });
	EXPECT_EQ(combine->get_input_value_port_count(), 2);
}

// With a scene around them.
class VisualScriptTasks : public VisualScriptNodes {
protected:
	PhysicsServer *physics = nullptr;
	std::unique_ptr<SceneStage> stage;
	Spatial *scene = nullptr;

	// Areas and shapes register with the physics server when they are constructed, so it must run
	// before the stage can take any.
	void SetUp() override {
		VisualScriptNodes::SetUp();
		physics = memnew(PhysicsServerSW);
		physics->init();
		stage = std::make_unique<SceneStage>();
		scene = stage->add<Spatial>();
		stage->tree->set_current_scene(scene);
	}
	// The nodes of the stage give back their physics objects as they die, so the server is
	// finished and deleted after them.
	void TearDown() override {
		stage.reset();
		physics->finish();
		memdelete(physics);
		VisualScriptNodes::TearDown();
	}

	// The parent takes ownership. The node comes back with its own type, so it can be made, hung
	// in and kept in one expression.
	template <typename T>
	static T *add(Node *p_parent, T *p_node) {
		p_parent->add_child(p_node);
		return p_node;
	}
	static MeshInstance *add_cube(Node *p_parent, const Vector3 &p_size) {
		const Ref<CubeMesh> cube(memnew(CubeMesh));
		cube->set_size(p_size);
		MeshInstance *instance = add(p_parent, memnew(MeshInstance));
		instance->set_mesh(cube);
		return instance;
	}
};

TEST_F(VisualScriptTasks, BranchesChangeWhileTheyRun) {
	Graph graph;
	// Nobody says how many there are.
	const Ref<Custom> split = make("QNRHVKVisualScriptCustomNode", { { "logic_type", "SplitTask" } });
	const int id = graph.add(split);
	graph.chain({ 0, id });
	for (int i = 0; i < 3; ++i) {
		graph.then({ id, i }, graph.flow(0, 1, [this, i, split](Step &) {
			log += char('a' + i);
			// The second step changes the count while the split is going through its branches. On
			// the first call the log is "ab" here, size 2, so 8 is set and the third branch runs,
			// too.
			if (i == 1) {
				split->set_task_split_num(log.size() < 4 ? 8 : 2);
			}
			return 0;
		}));
	}
	scene->set_script(graph.script);
	scene->call("f");
	// More than the graph was wired for, then fewer.
	EXPECT_EQ(take_log(), "abc");
	// Four characters up front make the size 6 in the second step, so it sets 2 and the third
	// branch is dropped in mid-run.
	log = "....";
	scene->call("f");
	EXPECT_EQ(take_log(), "....ab");
	scene->call("f");
	EXPECT_EQ(take_log(), "ab");
	split->set_task_split_num(0);
	scene->call("f");
	EXPECT_EQ(take_log(), "");
	// The scene lives on until TearDown, longer than the local graph, so the script is taken off
	// it first.
	scene->set_script(RefPtr());
}

TEST_F(VisualScriptTasks, PickAreas) {
	// The target's scale and rotation, the mesh, and the half size of the box in the area's own space.
	const struct {
		Basis basis;
		Vector3 size;
		Vector3 extents;
		// What the box covers in the world: twice the extents times the scale. The area does not
		// turn with its target, so the quarter turn in the third row swaps x and z in the extents,
		// and (1, 1, 2) gives (4, 4, 8). A scale of 0 on one axis yields 0.1 on each axis instead
		// of the measured size.
		Vector3 world_size;
	} CASES[] = {
		{ Basis(), Vector3(4, 2, 2), Vector3(2, 1, 1), Vector3(4, 2, 2) },
		{ Basis(Vector3(), Vector3(2, 2, 2)), Vector3(4, 2, 2), Vector3(2, 1, 1), Vector3(8, 4, 4) },
		{ Basis(Vector3(0, Math_PI / 2, 0), Vector3(2, 2, 2)), Vector3(4, 2, 2), Vector3(1, 1, 2), Vector3(4, 4, 8) },
		{ Basis(Vector3(), Vector3(0, 1, 1)), Vector3(4, 2, 2), Vector3(0.1f, 0.1f, 0.1f), Vector3(0, 0.2f, 0.2f) },
	};
	for (const auto &c : CASES) {
		MeshInstance *target = add_cube(scene, c.size);
		target->set_transform(Transform(c.basis, Vector3(1, 2, 3)));
		PickAreaMeasure measure;
		measure.measure_node_visual_box(target);
		const Area *area = measure.build_manual_pick_area(target);
		EXPECT_EQ(measure.build_manual_pick_area(target), area);
		const Ref<BoxShape> box = Object::cast_to<CollisionShape>(area->get_child(0))->get_shape();
		EXPECT_LT(box->get_extents().distance_to(c.extents), 1e-4f) << plain(String(box->get_extents()));
		const AABB covered = area->get_global_transform().xform(AABB(-box->get_extents(), box->get_extents() * 2));
		EXPECT_LT(covered.size.distance_to(c.world_size), 1e-4f) << plain(String(covered));
		EXPECT_LT((covered.position + covered.size * 0.5f).distance_to(Vector3(1, 2, 3)), 1e-4f);
		memdelete(target);
	}

	// An area below the target is enough, a hidden mesh is nothing.
	Spatial *group = add(scene, memnew(Spatial));
	add_cube(group, Vector3(1, 1, 1))->hide();
	PickAreaMeasure measure;
	measure.measure_subtree_visual_box(group);
	EXPECT_FALSE(measure.found || measure.has_collision);
	Area *area = add(group, memnew(Area));
	add(area, memnew(CollisionShape));
	// Measuring does more than read: the area is closed to rays here and open to them afterwards.
	area->set_ray_pickable(false);
	measure.measure_subtree_visual_box(group);
	EXPECT_TRUE(measure.has_collision && area->is_ray_pickable());

	// What has entered stands for all above it and for its shapes.
	const Ref<Custom> node = make("QNRHVKVisualScriptCustomNode");
	node->area_trigger_entered_signal_callback(area);
	node->area_trigger_entered_signal_callback(area);
	EXPECT_TRUE(node->is_in_area(group) && node->is_in_area(area->get_child(0)));
	EXPECT_FALSE(node->is_in_area(group->get_child(0)));
	// Entries are not counted, so one exit ends both.
	node->area_trigger_exited_signal_callback(area);
	EXPECT_FALSE(node->is_in_area(area));
	node->area_trigger_entered_signal_callback(area);
	// From one area into the next.
	Area *doors[] = { add(scene, memnew(Area)), add(scene, memnew(Area)) };
	Spatial *walker = add(scene, memnew(Spatial));
	node->area_trigger_entered_signal_callback(walker, doors[0]);
	EXPECT_TRUE(node->is_in_area(walker, doors[0]) && !node->is_in_area(walker, doors[1]));
	// Entries belong to the area named with them: leaving the first door late does not undo
	// entering the second.
	node->area_trigger_entered_signal_callback(walker, doors[1]);
	node->area_trigger_exited_signal_callback(walker, doors[0]);
	EXPECT_TRUE(!node->is_in_area(walker, doors[0]) && node->is_in_area(walker, doors[1]));
	// The area dies while it still counts as entered, without an exit callback, and must not be
	// found any more.
	memdelete(area);
	EXPECT_FALSE(node->is_in_area(group));
}
