/*
 * Makes the main loop that a project runs, from a script on the command line or from the class
 * that the settings name. If the loop is a `SceneTree` it is filled before it is returned: custom
 * loaders first, then autoloads, settings and certificates, and the scene last, since each may
 * need what came before. Any other loop is returned as it was made. The helpers report what they
 * can't load, and null tells the caller that there is nothing to run.
 */
#include "main/project_loop.h"

#include "core/crypto/crypto.h"
#include "core/engine/main_loop.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "core/translation/translation.h"
#include "main/startup_options.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"

namespace {

Variant get_setting(const String &p_name) { return ProjectSettings::get_singleton()->get(p_name); }

// The first argument that is neither an option nor the script, if it is a scene; otherwise the project's main scene, unless a
// script runs.
String get_main_scene(const StartupOptions &p_options) {
	static constexpr const char *EXTENSIONS[] = { "scene", "tscn", "tscene", "escn", "res", "tres" };
	for (const List<String>::Element *E = p_options.leftover_arguments.front(); E; E = E->next()) {
		// Steps over the script's path, which would otherwise count as the first plain argument.
		// From `-s tool.gd level.tscn` this picks `level.tscn`. A `-s` at the very end has no path
		// to skip and is passed over like other options.
		if ((E->get() == "-s" || E->get() == "--script") && E->next()) {
			E = E->next();
		} else if (!E->get().empty() && !E->get().begins_with("-")) {
			for (const char *extension : EXTENSIONS) {
				if (E->get().get_extension() == extension) {
					return E->get();
				}
			}
			// Only the first plain argument is looked at: after `notes.txt level.tscn` the search
			// ends at `notes.txt`, and the main scene is used.
			break;
		}
	}
	return p_options.get_script_path().empty() ? String(get_setting("application/run/main_scene")) : String();
}

// Where a scene named on the command line lies in the project. Without a folder it is in the working directory.
String get_scene_path(const String &p_path) {
	String path = p_path.replace("\\", "/");
	if (!path.begins_with("res://") && !path.is_abs_path()) {
		if (ProjectSettings::get_singleton()->is_from_pack()) {
			return "res://" + path;
		}
		DirAccessRef directory = DirAccess::create(DirAccess::ACCESS_FILESYSTEM);
		// Entering the folder lets the file system resolve a relative path. If there is no such
		// folder the path goes back as it was given, apart from its slashes, and loading it makes
		// the report.
		if (!path.get_base_dir().empty() && directory->change_dir(path.get_base_dir()) != OK) {
			return path;
		}
		path = directory->get_current_dir().plus_file(path.get_file());
	}
	return ProjectSettings::get_singleton()->localize_path(path);
}

void set_global_constant(const String &p_name, const Variant &p_value) {
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->add_global_constant(p_name, p_value);
	}
}

// Null after a report.
Node *create_autoload(const String &p_path) {
	const Ref<Resource> resource = ResourceLoader::load(p_path);
	FAIL_IF_V(resource.is_null(), nullptr, "Can't autoload: " + p_path);
	Node *node = nullptr;
	// Assigning to a `Ref` of another type gives null when the resource is not of that type, so
	// this tells scenes from scripts.
	if (const Ref<PackedScene> scene = resource; scene.is_valid()) {
		node = scene->instance();
	} else if (const Ref<Script> script = resource; script.is_valid()) {
		const StringName type = script->get_instance_base_type();
		// Checked before anything is made, so that there is nothing to free when the script
		// extends the wrong class.
		FAIL_IF_V(!ClassDB::is_parent_class(type, "Node"), nullptr, "Script does not inherit a Node: " + p_path);
		node = Object::cast_to<Node>(ClassDB::instance(type));
		FAIL_IF_V(!node, nullptr, "Cannot instance script for autoload, expected 'Node' inheritance, got: " + String(type));
		node->set_script(script.get_ref_ptr());
	}
	// Reached with null by a resource that is neither scene nor script, and by a scene that gave
	// no node.
	FAIL_IF_V(!node, nullptr, "Path in autoload not a node or script: " + p_path);
	return node;
}

// The nodes that a project wants beside every scene. Scripts may name them, and so may the scripts of other autoloads, which is
// why all the names are there first.
void add_autoloads(SceneTree *p_tree) {
	struct Autoload {
		String name;
		String path;
		bool is_global;
	};
	List<PropertyInfo> properties;
	ProjectSettings::get_singleton()->get_property_list(&properties);
	List<Autoload> autoloads;
	for (const PropertyInfo &property : properties) {
		if (property.name.begins_with("autoload/")) {
			const String path = ProjectSettings::get_singleton()->get(property.name);
			const bool is_global = path.begins_with("*");
			autoloads.push_back({ property.name.get_slice("/", 1), is_global ? path.substr(1) : path, is_global });
			if (is_global) {
				set_global_constant(autoloads.back()->get().name, Variant());
			}
		}
	}
	List<Node *> nodes;
	for (const Autoload &autoload : autoloads) {
		if (Node *node = create_autoload(autoload.path)) {
			node->set_name(autoload.name);
			nodes.push_back(node);
			if (autoload.is_global) {
				// Takes the place of the empty value from the first pass. If the node could not be
				// made, the name stays known to scripts but empty.
				set_global_constant(autoload.name, node);
			}
		}
	}
	// A second loop, so that no node joins the root before the global names stand for their nodes.
	for (Node *node : nodes) {
		p_tree->get_root()->add_child(node);
	}
}

// The main loop that the script extends, or null after a report.
MainLoop *create_script_loop(const String &p_path, bool p_check_only) {
	const Ref<Script> script = ResourceLoader::load(p_path);
	FAIL_IF_V(script.is_null(), nullptr, "Can't load script: " + p_path);
	// Null here is no failure: the script was only to be checked. The result is in the exit code,
	// 0 for a valid script, and the process entry puts in its own code only where none is set.
	if (p_check_only) {
		OS::get_singleton()->set_exit_code(script->is_valid() ? 0 : 1);
		return nullptr;
	}
	if (!script->can_instance()) {
		return nullptr;
	}
	Object *object = ClassDB::instance(script->get_instance_base_type());
	MainLoop *main_loop = Object::cast_to<MainLoop>(object);
	// Nothing else owns the object yet, so one of the wrong class has to be freed here.
	if (!main_loop) {
		memdelete(object);
		FAIL_NOW_V(nullptr, "Can't load the script \"" + p_path + "\" as it doesn't inherit from SceneTree or MainLoop.");
	}
	main_loop->set_init_script(script);
	return main_loop;
}

MainLoop *create_main_loop() {
	const String setting = get_setting("application/run/main_loop_type");
	// A project that names no type gets the ordinary scene tree.
	const StringName type = setting.empty() ? "SceneTree" : setting;
	if (!ClassDB::class_exists(type)) {
		OS::get_singleton()->alert("Error: MainLoop type doesn't exist: " + String(type), "ALERT!");
		return nullptr;
	}
	Object *object = ClassDB::instance(type);
	FAIL_IF_V(!object, nullptr, "Can't instance MainLoop type.");
	MainLoop *main_loop = Object::cast_to<MainLoop>(object);
	if (!main_loop) {
		memdelete(object);
		FAIL_NOW_V(nullptr, "Invalid MainLoop type.");
	}
	return main_loop;
}

// Which of the texts the setting holds, from 1; 0 for any other.
int find_choice(const char *p_setting, std::initializer_list<const char *> p_texts) {
	const String value = get_setting(p_setting);
	const auto found = std::find_if(p_texts.begin(), p_texts.end(), [&value](const char *text) { return value == text; });
	// The position matches the enum that the caller casts to, where 0 is the choice without a text
	// here. For the stretch mode, `2d` gives 1, `viewport` gives 2 and anything else 0. The texts
	// must therefore stay in the enum's order.
	return found == p_texts.end() ? 0 : int(found - p_texts.begin()) + 1;
}

void apply_settings(SceneTree *p_tree) {
	p_tree->set_screen_stretch(SceneTree::StretchMode(find_choice("display/window/stretch/mode", { "2d", "viewport" })),
			SceneTree::StretchAspect(find_choice("display/window/stretch/aspect", { "keep", "keep_width", "keep_height", "expand" })),
			Vector2(int(get_setting("display/window/size/width")), int(get_setting("display/window/size/height"))),
			get_setting("display/window/stretch/shrink"));
	p_tree->set_auto_accept_quit(get_setting("application/config/auto_accept_quit"));
	p_tree->set_quit_on_go_back(get_setting("application/config/quit_on_go_back"));
	OS::get_singleton()->set_window_title(vformat("%s (DEBUG)", tr(get_setting("application/config/name"))));
	Viewport *root = p_tree->get_root();
	root->set_shadow_atlas_size(get_setting("rendering/quality/shadow_atlas/size"));
	// One setting for each quarter of the atlas, `quadrant_0_subdiv` to `quadrant_3_subdiv`.
	for (int i = 0; i < 4; ++i) {
		root->set_shadow_atlas_quadrant_subdiv(
				i, Viewport::ShadowAtlasQuadrantSubdiv(int(get_setting("rendering/quality/shadow_atlas/quadrant_" + itos(i) + "_subdiv"))));
	}
	root->set_usage(Viewport::Usage(int(get_setting("rendering/quality/intended_usage/framebuffer_allocation"))));
	root->set_snap_controls_to_pixels(get_setting("gui/common/snap_controls_to_pixels"));
	p_tree->set_use_font_oversampling(get_setting("rendering/quality/dynamic_fonts/use_oversampling"));
}

// What the tree begins with. False after a report.
bool fill_tree(SceneTree *p_tree, const StartupOptions &p_options) {
	p_tree->set_debug_collisions_hint(p_options.show_collision_shapes);
	p_tree->set_debug_navigation_hint(p_options.show_navigation_polygons);
	// Before the first project resource is loaded, so that autoloads and the scene can be in
	// formats that the project's own loaders read.
	ResourceLoader::add_custom_loaders();
	ResourceSaver::add_custom_savers();
	add_autoloads(p_tree);
	apply_settings(p_tree);
	Crypto::load_default_certificates(global_def("network/ssl/certificates", ""));
	const String scene = get_main_scene(p_options);
	// Not an error: a script may run without a scene, or the project names none.
	if (scene.empty()) {
		return true;
	}
	const String path = get_scene_path(scene);
	const Ref<PackedScene> packed = ResourceLoader::load(path);
	// A file that can't be loaded, one that is no scene and a scene that gives no node all end in
	// the same report.
	Node *node = packed.is_valid() ? packed->instance() : nullptr;
	FAIL_IF_V(!node, false, "Failed loading scene: " + path);
	p_tree->install_current_scene(node);
	return true;
}

} // namespace

MainLoop *create_project_loop(const StartupOptions &p_options) {
	const String script_path = p_options.get_script_path();
	MainLoop *main_loop =
			script_path.empty() ? create_main_loop() : create_script_loop(script_path, p_options.leftover_arguments.find("--check-only"));
	// A script's loop can be a `SceneTree` too, and is then filled in the same way. If that fails
	// the loop is freed here, because the caller gets null and could not do it.
	if (SceneTree *tree = Object::cast_to<SceneTree>(main_loop); tree && !fill_tree(tree, p_options)) {
		memdelete(main_loop);
		return nullptr;
	}
	return main_loop;
}
