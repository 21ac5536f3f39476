#include "modules/multi_player/dynamic_pck_loader.h"

#include "core/containers/set.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/scenes/packed_scene.h"

bool DynamicPckLoader::is_pack_open = false;
String DynamicPckLoader::open_pack;
PackedData::ReplacedFiles DynamicPckLoader::replaced_files;
LocalVector<ObjectID> DynamicPckLoader::waiting_loaders;

struct DynamicPckLoader::PackFile : ModelFile {
	const Vector<String> file_list;
	int next_file = 0;
	// The scene that was found last.
	Ref<Resource> resource;
	// Loaded before this pack, by whatever.
	Set<ObjectID> former_resources;

	explicit PackFile(const Vector<String> &p_file_list) : file_list(p_file_list) {}

	// What is in the cache under the names of this pack.
	List<Ref<Resource>> get_cached() const {
		Set<String> names;
		for (const String &name : file_list) {
			names.insert(name.trim_suffix(".import").trim_suffix(".remap"));
		}
		List<Ref<Resource>> all, found;
		ResourceCache::get_cached_resources(&all);
		for (const Ref<Resource> &cached : all) {
			if (names.has(cached->get_path().get_slice("::", 0))) {
				found.push_back(cached);
			}
		}
		return found;
	}

	void find_scene() {
		resource.unref();
		while (resource.is_null() && next_file < file_list.size()) {
			const String &name = file_list[next_file++];
			if (name.find(".scene") >= 0 || name.find(".Scene") >= 0) {
				const Ref<Resource> loaded = ResourceLoader::load(name);
				if (Object::cast_to<Mesh>(loaded.ptr()) || Object::cast_to<PackedScene>(loaded.ptr())) {
					resource = loaded;
				}
			}
		}
	}

	void read() override {
		for (const Ref<Resource> &cached : get_cached()) {
			former_resources.insert(cached->get_instance_id());
		}
		find_scene();
	}

	Node *make_node() {
		for (; resource.is_valid(); find_scene()) {
			if (const Ref<Mesh> mesh = resource; mesh.is_valid()) {
				MeshInstance *instance = memnew(MeshInstance);
				instance->set_mesh(mesh);
				instance->set_name(path.get_file().get_basename());
				return instance;
			}
			if (Node *scene = Object::cast_to<PackedScene>(resource.ptr())->instance()) {
				return scene;
			}
		}
		return nullptr;
	}

	Node *make_scene() override {
		Node *scene = make_node();
		resource.unref();
		// The next pack has its own files under these names.
		for (const Ref<Resource> &cached : get_cached()) {
			if (!former_resources.has(cached->get_instance_id())) {
				cached->set_path("");
			}
		}
		if (!scene) {
			const auto warn = [](const String &p_text) {
				err_print_message({ "DynamicPckLoader::import_pck", __FILE__, __LINE__ }, p_text, ERROR_TYPE_WARNING);
			};
			if (file_list.empty()) {
				warn(u"解析pck文件出错");
			}
			for (const String &name : file_list) {
				warn(name);
			}
		}
		return scene;
	}
};

LoaderNode *DynamicPckLoader::create_loader_node() { return memnew(DynamicPckFileParser(this)); }
DynamicLoader::ModelFile *DynamicPckLoader::create_model_file() { return memnew(PackFile(file_list)); }

void DynamicPckLoader::warn_of_bad_model(const String &p_player) const {
	err_print_message(
			{ "DynamicPckLoader::hvk_load_file", __FILE__, __LINE__ }, String(u"解析pck模型出错,") + p_player, ERROR_TYPE_WARNING);
}

void DynamicPckLoader::start_load() {
	if (is_pack_open) {
		waiting_loaders.push_back(get_instance_id());
		return;
	}
	is_pack_open = true;
	file_list.clear();
	const Error err = ProjectSettings::get_singleton()->add_content(full_path);
	if (const PackedData *packs = PackedData::get_singleton()) {
		open_pack = full_path;
		replaced_files = packs->get_replaced_files();
		if (err == OK) {
			file_list = packs->get_added_paths();
		}
	}
	run_load();
	if (!is_reading()) {
		on_file_read();
	}
}

void DynamicPckLoader::on_file_read() {
	if (PackedData *packs = PackedData::get_singleton()) {
		packs->put_back(open_pack, replaced_files);
		replaced_files.clear();
	}
	is_pack_open = false;
	while (!is_pack_open && !waiting_loaders.empty()) {
		const Ref<DynamicPckLoader> next = Object::cast_to<DynamicPckLoader>(ObjectDB::get_instance(waiting_loaders[0]));
		waiting_loaders.remove(0);
		if (next.is_valid()) {
			next->start_load();
		}
	}
}

void DynamicPckLoader::run_load() {
	if (!start_progress()) {
		return;
	}
	if (!is_connected("load_file", this, "hvk_load_file")) {
		connect("load_file", this, "hvk_load_file");
	}
	if (is_local) {
		emit_signal("load_file", full_path);
	} else {
		get_player()->emit_signal("exception", ERR_FILE_NOT_FOUND);
	}
}

Node *DynamicPckLoader::import_pck(const String &p_path) {
	PackFile file(file_list);
	file.path = p_path;
	file.read();
	return file.make_scene();
}

void DynamicPckLoader::_bind_methods() {
	ClassDB::bind_method({ "import_pck", "path" }, &DynamicPckLoader::import_pck);
	ClassDB::bind_method({ "hvk_load_file", "file_path" }, &DynamicPckLoader::hvk_load_file);
	ClassDB::bind_method({ "hvk_load_file_completed" }, &DynamicPckLoader::hvk_load_file_completed);
	BIND_SIGNAL(MethodInfo("load_file"));
}

void DynamicPckFileParser::_notification(int p_what) {
	if (p_what == NOTIFICATION_PROCESS) {
		const Ref<DynamicLoader> owner = _get_loader();
		if (owner.is_valid()) {
			owner->process_load(this);
		}
	}
}
