// What scripts see of a node.
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/tree/node.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

// Makes nodes known to scripts and the editor: first two project settings, then methods,
// properties, signals and constants. The binding function does all of this in one pass and uses
// the small helper for the settings. Methods are registered under text names, and the properties
// further down refer to their setters and getters by such names, so a name changed in one place
// has to change in the other as well. The two settings are read again when a child gets a readable
// name, where their numbers choose the separator and the casing.
static void register_setting_enum(const String &p_name, const String &p_values) {
	// The default of 0 selects the first entry of the value list: no separator for the one
	// setting, PascalCase for the other.
	global_def(p_name, 0);
	// What is stored is a plain integer. The hint only gives the editor the words to show for 0,
	// 1, 2 and so on.
	ProjectSettings::get_singleton()->set_custom_property_info(p_name, PropertyInfo(Variant::INT, p_name, PROPERTY_HINT_ENUM, p_values));
}

void Node::_bind_methods() {
	// The order is shared with the table in _make_readable_child_name(): 0 is nothing, 1 a space,
	// 2 an underscore, 3 a dash. A second "Sprite" becomes "Sprite2" under 0 and "Sprite_2" under
	// 2. Projects keep the number, so reordering the words would change the meaning of existing
	// settings, and a new entry also needs a place in that table and in its range check.
	register_setting_enum("node/name_num_separator", "None,Space,Underscore,Dash");
	// The numbers are the cases of the switch in _make_readable_child_name(). For the class
	// "MeshInstance" they give "MeshInstance", "meshInstance" and "mesh_instance". A number
	// without a case leaves the class name as it is.
	register_setting_enum("node/name_casing", "PascalCase,camelCase,snake_case");

	// The first string in the braces is the name scripts call, the others name the arguments in
	// order. Values behind the method pointer are defaults for the last arguments, so here only
	// legible_unique_name can be left out.
	ClassDB::bind_method({ "add_child_below_node", "node", "child_node", "legible_unique_name" }, &Node::add_child_below_node, false);
	ClassDB::bind_method({ "set_name", "name" }, &Node::set_name);
	ClassDB::bind_method({ "get_name" }, &Node::get_name);
	// With the default, a name that is taken is replaced by a generated one in the style of
	// "@Sprite@2". Passing true looks for a readable number instead, which may take several
	// lookups.
	ClassDB::bind_method({ "add_child", "node", "legible_unique_name" }, &Node::add_child, false);
	ClassDB::bind_method({ "remove_child", "node" }, &Node::remove_child);
	ClassDB::bind_method({ "get_child_count" }, &Node::get_child_count);
	// Leads to the variant that returns an Array. It is filled anew for each call, so a script can
	// remove children while it walks over the result.
	ClassDB::bind_method({ "get_children" }, &Node::_get_children);
	ClassDB::bind_method({ "get_child", "idx" }, &Node::get_child);
	ClassDB::bind_method({ "has_node", "path" }, &Node::has_node);
	ClassDB::bind_method({ "get_node", "path" }, &Node::get_node);
	ClassDB::bind_method({ "get_node_or_null", "path" }, &Node::get_node_or_null);
	ClassDB::bind_method({ "get_parent" }, &Node::get_parent);
	// Both defaults are true, so a call with only a mask searches recursively and with the owned
	// condition on.
	ClassDB::bind_method({ "find_node", "mask", "recursive", "owned" }, &Node::find_node, true, true);
	ClassDB::bind_method({ "find_parent", "mask" }, &Node::find_parent);
	ClassDB::bind_method({ "has_node_and_resource", "path" }, &Node::has_node_and_resource);
	ClassDB::bind_method({ "get_node_and_resource", "path" }, &Node::_get_node_and_resource);
	ClassDB::bind_method({ "is_inside_tree" }, &Node::is_inside_tree);
	ClassDB::bind_method({ "is_a_parent_of", "node" }, &Node::is_a_parent_of);
	ClassDB::bind_method({ "is_greater_than", "node" }, &Node::is_greater_than);
	ClassDB::bind_method({ "get_path" }, &Node::get_path);
	ClassDB::bind_method({ "get_path_to", "node" }, &Node::get_path_to);
	ClassDB::bind_method({ "add_to_group", "group", "persistent" }, &Node::add_to_group, false);
	ClassDB::bind_method({ "remove_from_group", "group" }, &Node::remove_from_group);
	ClassDB::bind_method({ "is_in_group", "group" }, &Node::is_in_group);
	ClassDB::bind_method({ "move_child", "child_node", "to_position" }, &Node::move_child);
	// The C++ get_groups() fills a List through a pointer. Scripts get the version that returns an
	// Array instead, which holds the group names without their persistent flags.
	ClassDB::bind_method({ "get_groups" }, &Node::_get_groups);
	ClassDB::bind_method({ "raise" }, &Node::raise);
	ClassDB::bind_method({ "set_owner", "owner" }, &Node::set_owner);
	ClassDB::bind_method({ "get_owner" }, &Node::get_owner);
	ClassDB::bind_method({ "remove_and_skip" }, &Node::remove_and_skip);
	ClassDB::bind_method({ "get_index" }, &Node::get_index);
	ClassDB::bind_method({ "print_tree" }, &Node::print_tree);
	ClassDB::bind_method({ "print_tree_pretty" }, &Node::print_tree_pretty);
	ClassDB::bind_method({ "set_filename", "filename" }, &Node::set_filename);
	ClassDB::bind_method({ "get_filename" }, &Node::get_filename);
	ClassDB::bind_method({ "propagate_notification", "what" }, &Node::propagate_notification);
	// The defaults belong to args and parent_first, so only the method name is required.
	ClassDB::bind_method({ "propagate_call", "method", "args", "parent_first" }, &Node::propagate_call, Array(), false);
	ClassDB::bind_method({ "set_physics_process", "enable" }, &Node::set_physics_process);
	ClassDB::bind_method({ "get_physics_process_delta_time" }, &Node::get_physics_process_delta_time);
	ClassDB::bind_method({ "is_physics_processing" }, &Node::is_physics_processing);
	ClassDB::bind_method({ "get_process_delta_time" }, &Node::get_process_delta_time);
	ClassDB::bind_method({ "set_process", "enable" }, &Node::set_process);
	ClassDB::bind_method({ "set_process_priority", "priority" }, &Node::set_process_priority);
	ClassDB::bind_method({ "get_process_priority" }, &Node::get_process_priority);
	ClassDB::bind_method({ "is_processing" }, &Node::is_processing);
	ClassDB::bind_method({ "set_process_input", "enable" }, &Node::set_process_input);
	ClassDB::bind_method({ "is_processing_input" }, &Node::is_processing_input);
	ClassDB::bind_method({ "set_process_unhandled_input", "enable" }, &Node::set_process_unhandled_input);
	ClassDB::bind_method({ "is_processing_unhandled_input" }, &Node::is_processing_unhandled_input);
	ClassDB::bind_method({ "set_process_unhandled_key_input", "enable" }, &Node::set_process_unhandled_key_input);
	ClassDB::bind_method({ "is_processing_unhandled_key_input" }, &Node::is_processing_unhandled_key_input);
	ClassDB::bind_method({ "set_pause_mode", "mode" }, &Node::set_pause_mode);
	ClassDB::bind_method({ "get_pause_mode" }, &Node::get_pause_mode);
	ClassDB::bind_method({ "can_process" }, &Node::can_process);
	ClassDB::bind_method({ "print_stray_nodes" }, &Node::print_stray_nodes);
	ClassDB::bind_method({ "get_position_in_parent" }, &Node::get_position_in_parent);
	ClassDB::bind_method({ "set_display_folded", "fold" }, &Node::set_display_folded);
	ClassDB::bind_method({ "is_displayed_folded" }, &Node::is_displayed_folded);
	ClassDB::bind_method({ "set_process_internal", "enable" }, &Node::set_process_internal);
	ClassDB::bind_method({ "is_processing_internal" }, &Node::is_processing_internal);
	ClassDB::bind_method({ "set_physics_process_internal", "enable" }, &Node::set_physics_process_internal);
	ClassDB::bind_method({ "is_physics_processing_internal" }, &Node::is_physics_processing_internal);
	ClassDB::bind_method({ "get_tree" }, &Node::get_tree);
	// Without an argument the flags are 15, binary 1111, which sets the four lowest bits.
	ClassDB::bind_method({ "duplicate", "flags" }, &Node::duplicate, 15);
	// By default stored properties and groups are not carried over. Persistent connections,
	// ownership, the filename and the children that were not created by the node itself move to
	// the replacement either way.
	ClassDB::bind_method({ "replace_by", "node", "keep_data" }, &Node::replace_by, false);
	ClassDB::bind_method({ "set_scene_instance_load_placeholder", "load_placeholder" }, &Node::set_scene_instance_load_placeholder);
	ClassDB::bind_method({ "get_scene_instance_load_placeholder" }, &Node::get_scene_instance_load_placeholder);
	ClassDB::bind_method({ "get_viewport" }, &Node::get_viewport);
	ClassDB::bind_method({ "queue_free" }, &Node::queue_free);
	ClassDB::bind_method({ "request_ready" }, &Node::request_ready);
	// Binds further methods at this point, ahead of the property declarations below.
	_bind_network_methods();
	ClassDB::bind_method({ "_set_editor_description", "editor_description" }, &Node::_set_editor_description);
	ClassDB::bind_method({ "_get_editor_description" }, &Node::_get_editor_description);
	ClassDB::bind_method({ "_set_import_path", "import_path" }, &Node::_set_import_path);
	ClassDB::bind_method({ "_get_import_path" }, &Node::_get_import_path);
	_bind_remote_calls();
	ClassDB::bind_method({ "update_configuration_warning" }, &Node::update_configuration_warning);
	// The hvk_ switches come in pairs of setter and getter. Those for synchronisation and for the
	// function property are bound as methods only, while the last four pairs are also offered as
	// properties through the table below.
	ClassDB::bind_method({ "hvk_set_multiplayer_sync_enable", "enable" }, &Node::hvk_set_multiplayer_sync_enable);
	ClassDB::bind_method({ "hvk_get_multiplayer_sync_enable" }, &Node::hvk_get_multiplayer_sync_enable);
	ClassDB::bind_method({ "hvk_set_multiplayer_sync_transform_enable", "enable" }, &Node::hvk_set_multiplayer_sync_transform_enable);
	ClassDB::bind_method({ "hvk_get_multiplayer_sync_transform_enable" }, &Node::hvk_get_multiplayer_sync_transform_enable);
	ClassDB::bind_method({ "hvk_set_multiplayer_sync_visible_enable", "enable" }, &Node::hvk_set_multiplayer_sync_visible_enable);
	ClassDB::bind_method({ "hvk_get_multiplayer_sync_visible_enable" }, &Node::hvk_get_multiplayer_sync_visible_enable);
	ClassDB::bind_method({ "hvk_set_multiplayer_sync_albedo_enable", "enable" }, &Node::hvk_set_multiplayer_sync_albedo_enable);
	ClassDB::bind_method({ "hvk_get_multiplayer_sync_albedo_enable" }, &Node::hvk_get_multiplayer_sync_albedo_enable);
	ClassDB::bind_method({ "hvk_set_multiplayer_sync_albedo_tex_enable", "enable" }, &Node::hvk_set_multiplayer_sync_albedo_tex_enable);
	ClassDB::bind_method({ "hvk_get_multiplayer_sync_albedo_tex_enable" }, &Node::hvk_get_multiplayer_sync_albedo_tex_enable);
	ClassDB::bind_method({ "hvk_set_function_property_enable", "enable" }, &Node::hvk_set_function_property_enable);
	ClassDB::bind_method({ "hvk_get_function_property_enable" }, &Node::hvk_get_function_property_enable);
	ClassDB::bind_method({ "hvk_set_function_old_visible_flag", "flag" }, &Node::hvk_set_function_old_visible_flag);
	ClassDB::bind_method({ "hvk_get_function_old_visible_flag" }, &Node::hvk_get_function_old_visible_flag);
	ClassDB::bind_method({ "hvk_set_function_old_collision_flag", "flag" }, &Node::hvk_set_function_old_collision_flag);
	ClassDB::bind_method({ "hvk_get_function_old_collision_flag" }, &Node::hvk_get_function_old_collision_flag);
	ClassDB::bind_method({ "hvk_set_function_old_playing_state", "flag" }, &Node::hvk_set_function_old_playing_state);
	ClassDB::bind_method({ "hvk_get_function_old_playing_state" }, &Node::hvk_get_function_old_playing_state);
	ClassDB::bind_method({ "hvk_get_trans_flag" }, &Node::hvk_get_trans_flag);
	ClassDB::bind_method({ "hvk_set_trans_flag", "hvk_trans_flag" }, &Node::hvk_set_trans_flag);

	// The getter reads the text from the metadata of the node and gives an empty one where none
	// was written.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "editor_description", PROPERTY_HINT_MULTILINE_TEXT, "",
						  PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_ENGINE_INTERNAL | PROPERTY_USAGE_BIT_27),
			"_set_editor_description", "_get_editor_description");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "process_priority", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_process_priority",
			"get_process_priority");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "_import_path", PROPERTY_HINT_NONE, "",
						  PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_import_path", "_get_import_path");
	// The words count from 0, so their order has to follow the values of the PAUSE_MODE constants.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "pause_mode", PROPERTY_HINT_ENUM, "Inherit,Stop,Process"), "set_pause_mode", "get_pause_mode");
	// A usage of 0 sets no flag, not even the one for storage, so replace_by() passes over this
	// property and the next ones when it collects stored values. It hands over filename and owner
	// by itself, while the replacement goes by its own name.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "name", PROPERTY_HINT_NONE, "", 0), "set_name", "get_name");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "filename", PROPERTY_HINT_NONE, "", 0), "set_filename", "get_filename");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "owner", PROPERTY_HINT_RESOURCE_TYPE, "Node", 0), "set_owner", "get_owner");
	// The empty setter makes this property read-only. The one to assign is custom_multiplayer.
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "multiplayer", PROPERTY_HINT_RESOURCE_TYPE, "MultiplayerAPI", 0), "", "get_multiplayer");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "custom_multiplayer", PROPERTY_HINT_RESOURCE_TYPE, "MultiplayerAPI", 0),
			"set_custom_multiplayer", "get_custom_multiplayer");
	// The property names follow no single pattern: two lack the hvk_ prefix and one has its words
	// in another order than its methods. Saved scenes refer to properties by name, so renaming one
	// would cut existing scenes off from their stored values.
	const struct {
		const char *name;
		const char *setter;
		const char *getter;
	} stored_flags[] = {
		{ "function_old_visible_flag", "hvk_set_function_old_visible_flag", "hvk_get_function_old_visible_flag" },
		{ "function_old_collision_flag", "hvk_set_function_old_collision_flag", "hvk_get_function_old_collision_flag" },
		{ "hvk_old_function_playing_state", "hvk_set_function_old_playing_state", "hvk_get_function_old_playing_state" },
		{ "hvk_trans_flag", "hvk_set_trans_flag", "hvk_get_trans_flag" },
	};
	for (const auto &flag : stored_flags) {
		// This usage keeps the flags out of the inspector but lets them be saved with the node.
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, flag.name, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), flag.setter, flag.getter);
	}

	// None of these signals passes an argument, so a handler shared by several nodes has to learn
	// the sender from the binds of its connection. set_name() emits "renamed" once the name is
	// unique among the siblings, and only for a node inside the tree.
	for (const char *signal : { "ready", "renamed", "tree_entered", "tree_exiting", "tree_exited" }) {
		BIND_SIGNAL(MethodInfo(signal));
	}

	// Scripts receive a notification as a plain number and compare it with these constants. The
	// values come from the C++ declarations, so the order of the lines here has no influence on
	// them.
	BIND_CONSTANT(NOTIFICATION_ENTER_TREE);
	BIND_CONSTANT(NOTIFICATION_EXIT_TREE);
	BIND_CONSTANT(NOTIFICATION_MOVED_IN_PARENT);
	BIND_CONSTANT(NOTIFICATION_READY);
	BIND_CONSTANT(NOTIFICATION_PAUSED);
	BIND_CONSTANT(NOTIFICATION_UNPAUSED);
	BIND_CONSTANT(NOTIFICATION_PHYSICS_PROCESS);
	BIND_CONSTANT(NOTIFICATION_PROCESS);
	BIND_CONSTANT(NOTIFICATION_PARENTED);
	BIND_CONSTANT(NOTIFICATION_UNPARENTED);
	BIND_CONSTANT(NOTIFICATION_INSTANCED);
	BIND_CONSTANT(NOTIFICATION_DRAG_BEGIN);
	BIND_CONSTANT(NOTIFICATION_DRAG_END);
	BIND_CONSTANT(NOTIFICATION_PATH_CHANGED);
	BIND_CONSTANT(NOTIFICATION_INTERNAL_PROCESS);
	BIND_CONSTANT(NOTIFICATION_INTERNAL_PHYSICS_PROCESS);
	BIND_CONSTANT(NOTIFICATION_POST_ENTER_TREE);
	BIND_CONSTANT(NOTIFICATION_WM_MOUSE_ENTER);
	BIND_CONSTANT(NOTIFICATION_WM_MOUSE_EXIT);
	BIND_CONSTANT(NOTIFICATION_WM_FOCUS_IN);
	BIND_CONSTANT(NOTIFICATION_WM_FOCUS_OUT);
	BIND_CONSTANT(NOTIFICATION_WM_QUIT_REQUEST);
	BIND_CONSTANT(NOTIFICATION_WM_GO_BACK_REQUEST);
	BIND_CONSTANT(NOTIFICATION_WM_UNFOCUS_REQUEST);
	BIND_CONSTANT(NOTIFICATION_OS_MEMORY_WARNING);
	BIND_CONSTANT(NOTIFICATION_TRANSLATION_CHANGED);
	BIND_CONSTANT(NOTIFICATION_WM_ABOUT);
	BIND_CONSTANT(NOTIFICATION_CRASH);
	BIND_CONSTANT(NOTIFICATION_OS_IME_UPDATE);
	BIND_CONSTANT(NOTIFICATION_APP_RESUMED);
	BIND_CONSTANT(NOTIFICATION_APP_PAUSED);
	// These belong to named enums and are registered with their enum type, unlike the plain
	// integers above.
	BIND_ENUM_CONSTANT(PAUSE_MODE_INHERIT);
	BIND_ENUM_CONSTANT(PAUSE_MODE_STOP);
	BIND_ENUM_CONSTANT(PAUSE_MODE_PROCESS);
	BIND_ENUM_CONSTANT(DUPLICATE_SIGNALS);
	BIND_ENUM_CONSTANT(DUPLICATE_GROUPS);
	BIND_ENUM_CONSTANT(DUPLICATE_SCRIPTS);
	BIND_ENUM_CONSTANT(DUPLICATE_USE_INSTANCING);
}
