/*
 * Checks what the servers show to scripts and how a physics engine is picked. The first test has
 * the classes register themselves, turns the entries of ClassDB back into readable signatures and
 * compares them, then compares counts and constants. The second registers engines whose creators
 * leave a number behind and return null, so the number tells which one was chosen. ClassDB and the
 * list of engines are shared by the whole process, and the steps of the second test build on one
 * another in the order they are written.
 */
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/visual/visual_server.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// As a script's author would look it up: "name(argument: type = default, ...) -> type const".
static std::string describe(const char *p_class, const char *p_method) {
	// The order of the questions matters. A class name is the most exact answer and also carries
	// enums such as PhysicsServer.BodyMode, whose plain type would read as int. A resource hint
	// comes next, and the bare Variant type is the last resort.
	const auto type_of = [](const PropertyInfo &p_info) {
		return p_info.class_name != StringName()			 ? String(p_info.class_name)
				: p_info.hint == PROPERTY_HINT_RESOURCE_TYPE ? p_info.hint_string
															 : Variant::get_type_name(p_info.type);
	};
	List<MethodInfo> methods;
	ClassDB::get_method_list(p_class, &methods, true);
	for (const MethodInfo &method : methods) {
		if (method.name != p_method) {
			continue;
		}
		String text = method.name + "(";
		int left = method.args.size();
		for (const PropertyInfo &argument : method.args) {
			text += argument.name + ": " + type_of(argument);
			// Defaults belong to the last arguments, so the place is counted from the end. With
			// four arguments and two defaults, left runs 4, 3, 2, 1: the first two get nothing,
			// the third takes entry 2 - 2 = 0 and the fourth entry 2 - 1 = 1.
			if (left <= method.default_args.size()) {
				text += " = " + String(method.default_args[method.default_args.size() - left]);
			}
			// Counts down after the default was chosen, as that needs the old value. The comma is
			// left out when the count reaches zero.
			text += --left ? ", " : "";
		}
		text += ") -> " + type_of(method.return_value) + (method.flags & METHOD_FLAG_CONST ? " const" : "");
		return text.utf8().get_data();
	}
	// A method that isn't bound gives an empty text, which differs from all descriptions in the
	// table and so fails the comparison.
	return "";
}

TEST(ServerBindings, show_scripts_names_types_and_defaults) {
	// Binding happens in these calls, so they must come before the first look into ClassDB.
	PhysicsServer::initialize_class();
	Physics2DServer::initialize_class();
	Physics2DDirectSpaceState::initialize_class();
	PhysicsDirectBodyState::initialize_class();
	VisualServer::initialize_class();

	const struct {
		const char *class_name;
		const char *description;
	} cases[] = {
		{ "PhysicsServer", "body_create(mode: PhysicsServer.BodyMode = 2, init_sleeping: bool = False) -> RID" },
		{ "PhysicsServer", "shape_get_type(shape: RID) -> PhysicsServer.ShapeType const" },
		{ "PhysicsServer", "free_rid(rid: RID) -> Nil" },
		{ "PhysicsServer", "space_get_direct_state(space: RID) -> PhysicsDirectSpaceState" },
		{ "PhysicsServer",
				"body_set_force_integration_callback(body: RID, receiver: Object, method: String, userdata: Nil = Null) -> Nil" },
		{ "PhysicsServer",
				"generic_6dof_joint_get_param(joint: RID, axis: Vector3.Axis, param: PhysicsServer.G6DOFJointAxisParam) -> float" },
		{ "PhysicsDirectBodyState", "apply_impulse(position: Vector3, j: Vector3) -> Nil" },
		{ "Physics2DServer",
				"body_test_motion(body: RID, from: Transform2D, motion: Vector2, infinite_inertia: bool, "
				"margin: float = 0.08, result: Physics2DTestMotionResult = Null) -> bool" },
		{ "Physics2DServer",
				"area_add_shape(area: RID, shape: RID, transform: Transform2D = ((1, 0), (0, 1), (0, 0)), "
				"disabled: bool = False) -> Nil" },
		{ "Physics2DServer", "joint_get_type(joint: RID) -> Physics2DServer.JointType const" },
		{ "Physics2DDirectSpaceState",
				"intersect_ray(from: Vector2, to: Vector2, exclude: Array = [], collision_layer: int = 2147483647, "
				"collide_with_bodies: bool = True, collide_with_areas: bool = False) -> Dictionary" },
		{ "VisualServer", "draw(swap_buffers: bool = True, frame_step: float = 0) -> Nil" },
		{ "VisualServer", "texture_get_type(texture: RID) -> VisualServer.TextureType const" },
		{ "VisualServer", "texture_create_from_image(image: Image, flags: int = 7) -> RID" },
		{ "VisualServer",
				"mesh_add_surface_from_arrays(mesh: RID, primitive: VisualServer.PrimitiveType, arrays: Array, blend_shapes: Array = [], "
				"compress_format: int = 97280) -> Nil" },
		{ "VisualServer", "hvk_camera_set_is_xr_main_camera(camera: RID, p_is_xr_camera: bool) -> Nil" },
		{ "VisualServer", "environment_set_ambient_light(env: RID, color: Color, energy: float = 1, sky_contibution: float = 0) -> Nil" },
		{ "VisualServer", "instances_cull_ray(from: Vector3, to: Vector3, scenario: RID = [RID]) -> Array const" },
		{ "VisualServer",
				"canvas_item_add_triangle_array(item: RID, indices: PoolIntArray, points: PoolVector2Array, colors: PoolColorArray, "
				"uvs: PoolVector2Array = [], bones: PoolIntArray = [], weights: PoolRealArray = [], texture: RID = [RID], count: int = -1, "
				"normal_map: RID = [RID], antialiased: bool = False, antialiasing_use_indices: bool = False) -> Nil" },
	};
	for (const auto &test_case : cases) {
		const std::string description = test_case.description;
		// The part before the bracket is the name to look for, so a row can't ask for one method
		// and describe another.
		EXPECT_EQ(describe(test_case.class_name, description.substr(0, description.find('(')).c_str()), description);
	}

	const struct {
		const char *class_name;
		int method_count;
		int constant_count;
		const char *constant;
		int value;
		const char *enum_name;
	} classes[] = {
		{ "PhysicsServer", 113, 125, "G6DOF_JOINT_ANGULAR_LOWER_LIMIT", 10, "G6DOFJointAxisParam" },
		{ "PhysicsServer", 113, 125, "BODY_AXIS_ANGULAR_Z", 32, "BodyAxis" },
		{ "Physics2DServer", 102, 64, "BODY_PARAM_MAX", 7, "BodyParameter" },
		{ "VisualServer", 379, 222, "ARRAY_COMPRESS_DEFAULT", 97280, "ArrayFormat" },
		{ "VisualServer", 379, 222, "INFO_VERTEX_MEM_USED", 12, "RenderInfo" },
		{ "VisualServer", 379, 222, "ARRAY_WEIGHTS_SIZE", 4, "" },
	};
	for (const auto &c : classes) {
		List<MethodInfo> methods;
		// The last argument leaves out what is inherited, so the counts are about the class
		// itself. Binding one more method or constant to a server means changing its numbers in
		// each row of the table above.
		ClassDB::get_method_list(c.class_name, &methods, true);
		EXPECT_EQ(methods.size(), c.method_count) << c.class_name;
		List<String> constants;
		ClassDB::get_integer_constant_list(c.class_name, &constants, true);
		EXPECT_EQ(constants.size(), c.constant_count) << c.class_name;
		EXPECT_EQ(ClassDB::get_integer_constant(c.class_name, c.constant), c.value);
		// A constant that was bound outside an enum, such as ARRAY_WEIGHTS_SIZE, answers with an
		// empty name.
		EXPECT_EQ(ClassDB::get_integer_constant_enum(c.class_name, c.constant), StringName(c.enum_name));
	}
}

TEST(PhysicsServerManager, picks_the_engine_of_the_highest_priority) {
	const String setting = PhysicsServerManager::engine_setting_name;
	global_def(setting, "DEFAULT");
	Reports reports;
	const Silence silence;
	// An unknown name is an ordinary answer and stays silent. Asking for the default while none
	// has been chosen is an error and is reported.
	EXPECT_EQ(PhysicsServerManager::new_named_server("Feather"), nullptr);
	EXPECT_TRUE(reports.empty());
	EXPECT_EQ(PhysicsServerManager::new_default_server(), nullptr);
	EXPECT_EQ(reports.take(), "PhysicsServerManager::new_default_server: Condition \"default_server_id == -1\" is true. Returned: 0");

	// Static, because the creators are lambdas without captures and may use no local variable
	// otherwise. The comma in them sets the number first and then returns null.
	static int made = 0;
	PhysicsServerManager::register_server("Feather", []() -> PhysicsServer * { return made = 1, nullptr; });
	PhysicsServerManager::register_server("Anvil", []() -> PhysicsServer * { return made = 2, nullptr; });
	EXPECT_TRUE(reports.empty());
	// None of these three calls may change the list: the name is taken, the creator is missing,
	// and so the second name was never registered and can't become the default.
	PhysicsServerManager::register_server("Anvil", []() -> PhysicsServer * { return nullptr; });
	PhysicsServerManager::register_server("Nothing", nullptr);
	PhysicsServerManager::set_default_server("Nothing", 9);
	EXPECT_EQ(reports.take(),
			"PhysicsServerManager::register_server: Condition \"find_server_id(p_name) != -1\" is true.\n"
			"PhysicsServerManager::register_server: Condition \"!p_creat_callback\" is true.\n"
			"PhysicsServerManager::set_default_server: Condition \"id == -1\" is true.");

	PhysicsServerManager::set_default_server("Feather", 0);
	// An equal priority does not push out the engine that was set before, so Feather stays. It
	// takes the 1 below to put Anvil in its place.
	PhysicsServerManager::set_default_server("Anvil", 0);
	PhysicsServerManager::new_default_server();
	EXPECT_EQ(made, 1);
	PhysicsServerManager::set_default_server("Anvil", 1);
	PhysicsServerManager::new_default_server();
	EXPECT_EQ(made, 2);
	// Asking by name pays no heed to priorities.
	PhysicsServerManager::new_named_server("Feather");
	EXPECT_EQ(made, 1);

	List<PropertyInfo> properties;
	ProjectSettings::get_singleton()->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (property.name == setting) {
			// The choices offered in the settings are sorted by name behind DEFAULT. Feather was
			// registered first and still comes last.
			EXPECT_EQ(property.hint_string, "DEFAULT,Anvil,Feather");
		}
	}
}
