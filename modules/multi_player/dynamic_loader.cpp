/*
 * Takes a model from its address to its place on the player. `load()` finds the local path,
 * `load_model()` reads the file, on a thread if the player wants it, `_finish_file()` places the
 * result, and `process_load()` announces it from the node's frames. One file is read at a time:
 * `file` is set meanwhile, and a differing request waits in `is_load_waiting`. Loader, node and
 * player look each other up by instance ID, so these links keep nothing alive.
 */
#include "modules/multi_player/dynamic_loader.h"

#include "core/engine/os.h"
#include "core/files/dir_access.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "core/text/print_string.h"
#include "modules/multi_player/multi_player.h"
#include "modules/multi_player/player_node_cache.h"
#include "scene/gltf/model_request.h"
#include "scene/gui/controls/progress_bar.h"
#include "scene/tree/scene_tree.h"

SelfList<DynamicLoader>::List DynamicLoader::reading_loaders;

LoaderNode::LoaderNode(const DynamicLoader *p_loader) : loader(p_loader->get_instance_id()) {}

Ref<DynamicLoader> LoaderNode::_get_loader() {
	const Ref<DynamicLoader> found = Object::cast_to<DynamicLoader>(ObjectDB::get_instance(loader));
	// A node whose loader is gone removes itself at the next lookup.
	if (found.is_null()) {
		queue_free();
	}
	return found;
}

ProgressBar *LoaderNode::get_bar() {
	// Made hidden on first use; if the bar was freed in the meantime, a new one takes its place.
	if (ProgressBar *known = Object::cast_to<ProgressBar>(ObjectDB::get_instance(bar))) {
		return known;
	}
	ProgressBar *made = memnew(ProgressBar);
	made->set_size(Size2(400, 60));
	made->set_position(Point2(0, 200));
	made->hide();
	add_child(made);
	bar = made->get_instance_id();
	return made;
}

DynamicLoader::~DynamicLoader() {
	if (LoaderNode *node = get_loader_node()) {
		// Without a scene tree nothing would empty the deletion queue, so the node is deleted
		// directly.
		if (SceneTree::get_singleton()) {
			node->queue_free();
		} else {
			memdelete(node);
		}
	}
}

Ref<Player> DynamicLoader::get_player() const { return Object::cast_to<Player>(ObjectDB::get_instance(player)); }

void DynamicLoader::load(const String &p_url) {
	const Ref<Player> owner = get_player();
	url = p_url;
	const Ref<BuiltinPlayer> builtin = MultiPlayer::get_singleton()->get_builtin_player(p_url);
	if (builtin.is_valid()) {
		full_path = builtin->get_full_file_path();
	} else {
		String folder;
		Error err = OK;
		full_path = get_local_path(p_url, folder, err);
		if (err != OK) {
			owner->emit_signal("exception", err);
			FAIL_NOW("获取文件全路径出错");
		}
	}
	is_local = FileAccess::exists(full_path);
	// A request for the file that is being read needs nothing more, unless a refresh is wanted.
	is_load_waiting = file && (file->path != full_path || owner->need_refresh);
	if (!file) {
		start_load();
	}
}

LoaderNode *DynamicLoader::start_progress() {
	const Ref<Player> owner = get_player();
	Node *parent = owner->get_viewport();
	if (!parent) {
		return nullptr;
	}
	LoaderNode *node = get_loader_node();
	// A node in another viewport, or one about to be deleted, can't be used again.
	if (node && (viewport != parent->get_instance_id() || node->is_queued_for_deletion())) {
		node->queue_free();
		node = nullptr;
	}
	if (!node) {
		node = create_loader_node();
		loader_node = node->get_instance_id();
		viewport = parent->get_instance_id();
		// The viewport may be busy with its children, as in `_ready`.
		parent->call_deferred("add_child", node);
	}
	ProgressBar *bar = node->get_bar();
	bar->set_max(100);
	bar->set_value(0);
	bar->set_visible(owner->show_progress);
	node->set_process(true);
	// Clears what a former load left, or its end would be announced for this one.
	load_done = false;
	finish_pending = false;
	return node;
}

void DynamicLoader::_read_file(ModelFile &p_file) {
	p_file.md5 = FileAccess::get_md5(p_file.path);
	// Skips the parsing if the player already shows this content or the cache has it. The hash in
	// the key makes a changed file at the same address count as new.
	if (!p_file.is_present() && !MultiPlayer::get_node_cache()->has(p_file.url + "_" + p_file.md5)) {
		p_file.read();
	}
}

void DynamicLoader::load_model(const String &p_path) {
	const Ref<Player> owner = get_player();
	FAIL_IF(owner.is_null(), "Only the loaders of a player load models.");
	// One file at a time; `_finish_file()` has to clear it before the next.
	FAIL_IF(file);
	file = create_model_file();
	file->player = owner;
	file->url = url;
	file->path = p_path;
	// Empty unless a model is in place, so that an old hash doesn't pass for a present model.
	file->present_md5 = owner->is_loaded && owner->get_model() ? owner->get_md5_code() : String();
	if (!owner->get_use_thread()) {
		_read_file(*file);
		_finish_file();
		return;
	}
	// Listed before the thread starts, so that `finish_all()` can wait for it.
	reading_loaders.add(&reading_item);
	thread.start(
			[](void *p_loader) {
				const DynamicLoader *loader = static_cast<DynamicLoader *>(p_loader);
				_read_file(*loader->file);
				// Goes through the queue, so that the nodes are not touched from this thread.
				MessageQueue::get_singleton()->push_notification(loader->get_instance_id(), NOTIFICATION_FILE_READ);
			},
			this);
}

void DynamicLoader::_notification(int p_what) {
	// `finish_all()` may have ended the thread and dropped the file before this message arrives.
	if (p_what == NOTIFICATION_FILE_READ && thread.is_started()) {
		_finish_file();
	}
}

void DynamicLoader::_finish_file() {
	// Waits for the thread first, so nothing else uses `file` from here on. Without a thread it
	// does nothing.
	finish_thread();
	// This reference and the one in `file` make two, so a count of three or more means that
	// someone else still holds the player.
	const Ref<Player> owner = file->player;
	// The viewport may be gone, and with it the reason to load anything; or it is only this file that still holds the player.
	const bool is_wanted = !is_load_waiting && ObjectDB::get_instance(viewport) && get_loader_node() && owner->get_reference_count() > 2;
	if (is_wanted) {
		_place_model();
	}
	// Must come before `start_load()`, because `load_model()` refuses to run while a file is set.
	file.reset();
	on_file_read();
	if (std::exchange(is_load_waiting, false)) {
		start_load();
	}
}

void DynamicLoader::_place_model() {
	Player &owner = *file->player;
	if (!file->is_present()) {
		owner.set_md5_code(file->md5);
		const Ref<PlayerNodeCache> cache = MultiPlayer::get_node_cache();
		const String key = file->url + "_" + file->md5;
		Node *scene = cache->get_node(key);
		if (!scene) {
			scene = file->make_scene();
			if (scene) {
				cache->set_node(key, scene);
			} else {
				warn_of_bad_model(owner.get_name() + owner.get_id() + file->url);
			}
		}
		if (scene) {
			// The cache keeps the original and the player gets a copy, so one parsed scene can
			// serve several players.
			const Node *made = scene->duplicate();
			Node *former = owner.get_model();
			if (former && former->get_parent()) {
				former->get_parent()->remove_child(former);
			}
			owner.set_model(made);
		}
		owner.is_loaded = true;
	}
	// Set without a scene too, so that the bar goes away and the load ends.
	load_done = true;
}

void DynamicLoader::process_load(LoaderNode *p_node) {
	// Takes two calls: the first after the model is placed only makes a note, the second hides the
	// bar and emits the signal. So at least one frame lies between.
	if (std::exchange(load_done, false)) {
		finish_pending = true;
	} else if (std::exchange(finish_pending, false)) {
		p_node->set_process(false);
		p_node->get_bar()->hide();
		const Ref<Player> owner = get_player();
		if (owner.is_valid()) {
			owner->emit_signal("load_file_completed");
		}
	}
}

void DynamicLoader::finish_thread() {
	if (thread.is_started()) {
		thread.wait_to_finish();
		reading_loaders.remove(&reading_item);
	}
}

void DynamicLoader::finish_all() {
	// `finish_thread()` takes the loader off the list, which ends the loop. The files read are
	// dropped, not placed.
	while (reading_loaders.first()) {
		DynamicLoader *loader = reading_loaders.first()->self();
		loader->finish_thread();
		// May be the last to hold the player.
		const ScopedPtr<ModelFile> dropped = std::move(loader->file);
	}
}

// Creates the folders on the way. A remote path of a/b.glb under the base d gives d/a/b.glb and
// the folder d/a. On failure the result is empty and `r_error` tells why; `r_dir` is set only at
// the very end.
String DynamicLoader::get_local_path(const String &p_url, String &r_dir, Error &r_error, bool p_builtin, const String &p_base_dir) {
	const String extension = p_url.get_extension().to_upper();
	if (extension != "GLB" && extension != "PCK") {
		r_error = FAILED;
		return "";
	}
	const String remote_path = p_url.find("http") >= 0 ? ModelRequest::get_remote_path(p_url) : String();
	if (remote_path.empty()) {
		r_error = ERR_LINK_FAILED;
		return "";
	}
	const String base_dir = p_base_dir.empty() ? OS::get_singleton()->get_multiplay_dir() : p_base_dir;
	r_error = ModelRequest::make_folder(base_dir);
	if (r_error != OK) {
		return "";
	}
	const bool is_fetched = extension == "GLB" && !p_builtin;
	if (is_fetched && MultiPlayer::get_singleton().is_valid()) {
		const Ref<BuiltinPlayer> builtin = MultiPlayer::get_singleton()->get_builtin_player(p_url);
		if (builtin.is_valid()) {
			return builtin->get_full_file_path();
		}
	}
	const String folder = base_dir.plus_file(remote_path.get_base_dir());
	r_error = ModelRequest::make_folder(folder);
	if (r_error != OK) {
		// For a fetched model any folder error becomes a bad path; packs and built-in files keep
		// the real one.
		r_error = is_fetched ? ERR_FILE_BAD_PATH : r_error;
		return "";
	}
	r_dir = folder;
	return folder.plus_file(remote_path.get_file());
}

bool DynamicLoader::delete_local_file(const String &p_path) {
	if (p_path.empty()) {
		return false;
	}
	// Packs are left on disk, yet count as done.
	if (p_path.get_extension().to_upper() == "PCK") {
		return true;
	}
	String folder;
	Error err = OK;
	const String path = get_local_path(p_path, folder, err);
	if (err != OK) {
		return false;
	}
	// A file that isn't there counts as deleted.
	if (FileAccess::exists(path)) {
		DirAccess::remove_file_or_error(path);
	}
	return true;
}

Ref<Texture> DynamicLoader::load_image_texture(const String &p_path) {
	// A missing file is reported with its path; one that can't be loaded just gives null.
	if (!DirAccessRef(DirAccess::create(DirAccess::ACCESS_FILESYSTEM))->file_exists(p_path)) {
		print_error("image is missing, image path:");
		print_error(p_path);
		return Ref<Texture>();
	}
	const Ref<Image> image(memnew(Image));
	if (image->load(p_path) != OK) {
		return Ref<Texture>();
	}
	const Ref<ImageTexture> texture(memnew(ImageTexture));
	texture->create_from_image(image);
	return texture;
}
