/*
 * Gets a glb model from disk or the network and hands it to the shared loading of `DynamicLoader`.
 * `run_load()` emits "load_file" at once for a local file; otherwise the download node fetches it
 * and emits the same signal when it is saved. Either way `hvk_load_file()` starts the reading. The
 * node also reports the progress in each processed frame and drives `process_load()`, which ends
 * the load.
 */
#include "modules/multi_player/dynamic_gltf_loader.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/text/print_string.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_tree.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gltf/model_request.h"
#include "scene/gui/controls/progress_bar.h"

// Splits the import in two, so that `read()` can run on the loader's thread and the nodes are made
// after it has ended. `error` starts as a failure, so without a successful read `make_scene()`
// gives null.
struct DynamicGLTFLoader::GLTFFile : ModelFile {
	const Ref<CustomEditorSceneImporterGLTF> importer{ memnew(CustomEditorSceneImporterGLTF) };
	GLTFState state;
	Error error = FAILED;

	void read() override { error = importer->read_document(path, CustomEditorSceneImporter::IMPORT_SCENE, state); }
	Node *make_scene() override { return error == OK ? importer->create_scene(state, importer->KEYS_PER_SECOND) : nullptr; }
};

LoaderNode *DynamicGLTFLoader::create_loader_node() { return memnew(DynamicGLTFFileDownload(this)); }

DynamicLoader::ModelFile *DynamicGLTFLoader::create_model_file() {
	GLTFFile *file = memnew(GLTFFile);
	if (LoaderNode *node = get_loader_node()) {
		// The bar is looked up here, before any thread starts, and not in `read()`.
		file->importer->set_progress(node->get_bar());
	}
	return file;
}

void DynamicGLTFLoader::warn_of_bad_model(const String &p_player) const {
	err_print_message(
			{ "DynamicGLTFLoader::hvk_load_file", __FILE__, __LINE__ }, String(u"解析glb模型出错,") + p_player, ERROR_TYPE_WARNING);
}

void DynamicGLTFLoader::run_load() {
	// The cast holds because `create_loader_node()` makes nothing else. Null means that the player
	// has no viewport.
	DynamicGLTFFileDownload *download = static_cast<DynamicGLTFFileDownload *>(start_progress());
	if (!download) {
		return;
	}
	// This runs for every load, but the signal must be connected only once.
	if (!is_connected("load_file", this, "hvk_load_file")) {
		connect("load_file", this, "hvk_load_file");
	}
	const Ref<Player> owner = get_player();
	// A local file ends any download and is read at once. A refresh, or a path that isn't being
	// fetched yet, starts a new download. If the same file is already on its way, it is left to
	// arrive.
	if (is_local && !owner->need_refresh) {
		download->cancel_request();
		emit_signal("load_file", full_path);
	} else if (owner->need_refresh || !download->is_fetching(full_path)) {
		// Cleared here so that the next load doesn't fetch the file again.
		owner->need_refresh = false;
		download->make_reauest(url);
	}
}

// Does the whole import in one call, without the player, the thread or the cache of scenes.
Node *DynamicGLTFLoader::parse_scene(const String &p_path, uint32_t p_flags, int p_bake_fps) {
	const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
	if (LoaderNode *node = get_loader_node()) {
		importer->set_progress(node->get_bar());
	}
	return importer->import_scene(p_path, p_flags, p_bake_fps);
}

static Node *add_rig_node(Node *p_parent, Node *p_owner, const String &p_name) {
	Node *node = memnew(Spatial);
	node->set_name(p_name);
	p_parent->add_child(node);
	// Has to follow `add_child()`, since an owner must be an ancestor.
	node->set_owner(p_owner);
	return node;
}

void DynamicGLTFLoader::hvk_load_file_completed() {
	const Ref<Player> owner = get_player();
	const Node *viewport = owner.is_valid() ? owner->get_viewport() : nullptr;
	const Node *model = viewport ? owner->get_model() : nullptr;
	// Each lookup depends on the one before, so if anything is missing, the scene stays as it was.
	const Node *camera = model ? viewport->find_descendant_by_name(u"第三人称相机") : nullptr;
	Node *skeleton = camera ? model->find_descendant_by_name("Skeleton") : nullptr;
	if (!skeleton) {
		return;
	}
	Node *scene_owner = camera->get_owner();
	Node *rig = add_rig_node(camera->get_parent(), scene_owner, model->get_name());
	// The skeleton ends up at RootNode/Zubo below the rig, which becomes the animation player's
	// root further down.
	Node *bones_parent = add_rig_node(add_rig_node(rig, scene_owner, "RootNode"), scene_owner, "Zubo");
	// A node has one parent at most, so it must leave the old one first.
	skeleton->get_parent()->remove_child(skeleton);
	bones_parent->add_child(skeleton);
	skeleton->set_owner(scene_owner);
	for (int i = 0; i < skeleton->get_child_count(); ++i) {
		skeleton->get_child(i)->set_owner(scene_owner);
	}

	// Without this node neither the animation player nor the tree is started.
	const Node *character = viewport->find_descendant_by_name(u"商务男");
	if (!character) {
		return;
	}
	if (AnimationPlayer *animations = Object::cast_to<AnimationPlayer>(character->find_descendant_by_name(u"动画播放器"))) {
		animations->set_root(rig->get_path());
		animations->set_current_assigned("running");
	}
	if (AnimationTree *tree = Object::cast_to<AnimationTree>(viewport->find_descendant_by_name("AnimationTree"))) {
		tree->set_active(true);
	}
}

void DynamicGLTFLoader::_bind_methods() {
	ClassDB::bind_method({ "parse_scene", "path", "flags", "bake_fps" }, &DynamicGLTFLoader::parse_scene);
	// `run_load()` connects to this by name, so it has to be bound.
	ClassDB::bind_method({ "hvk_load_file", "file_path" }, &DynamicGLTFLoader::hvk_load_file);
	ClassDB::bind_method({ "hvk_load_file_completed" }, &DynamicGLTFLoader::hvk_load_file_completed);
	BIND_SIGNAL(MethodInfo("load_file"));
}

// Looked up by ID, so a request that was freed elsewhere gives null and no dangling pointer.
ModelRequest *DynamicGLTFFileDownload::_get_request() const { return Object::cast_to<ModelRequest>(ObjectDB::get_instance(request)); }

bool DynamicGLTFFileDownload::is_fetching(const String &p_path) const {
	const ModelRequest *current = _get_request();
	return current && current->get_path() == p_path;
}

void DynamicGLTFFileDownload::cancel_request() {
	if (ModelRequest *current = _get_request()) {
		current->queue_free();
	}
	// The request itself lives on until the queue is emptied. With the ID cleared, a late signal
	// from it is ignored.
	request = 0;
}

void DynamicGLTFFileDownload::make_reauest(const String &p_url) {
	const Ref<DynamicLoader> owner = _get_loader();
	FAIL_IF(owner.is_null());
	cancel_request();
	// The target path comes from the loader, so `load()` must have set it before.
	ModelRequest *made = memnew(ModelRequest(p_url, owner->get_full_path()));
	// Deferred, since whoever hears of the end may free the request.
	made->connect("request_completed", this, "download_file_completed", { made }, CONNECT_DEFERRED);
	request = made->get_instance_id();
	add_child(made);
}

void DynamicGLTFFileDownload::download_file_completed(
		int p_result, int p_response_code, const PoolStringArray &p_headers, const PoolByteArray &p_body, Node *p_request) {
	const ModelRequest *done = _get_request();
	const Ref<DynamicLoader> owner = _get_loader();
	// Only the current request counts; `p_request` is the one bound to the signal, which may have
	// been replaced since.
	if (!done || done != p_request || owner.is_null()) {
		return;
	}
	// Comes before the signals, as a listener may start another request that must not be
	// cancelled. `done` can still be used, because `queue_free()` deletes later.
	cancel_request();
	String fault;
	const Error err = done->save(p_result, p_response_code, p_body, fault);
	if (err == OK) {
		owner->emit_signal("load_file", done->get_path());
		return;
	}
	get_bar()->hide();
	const Ref<Player> player = owner->get_player();
	if (player.is_valid()) {
		player->emit_signal("exception", err);
	}
	print_error(fault);
}

// What comes fills the first half of the bar, the importer the rest.
void DynamicGLTFFileDownload::_show_request(const ModelRequest *p_request) {
	ProgressBar *bar = get_bar();
	const int64_t size = p_request->get_body_size();
	if (p_request->get_downloaded_bytes() > 0) {
		// With 1 MB of 4 MB received the bar stands at 1 / 8, and at the end of the download at
		// one half. A negative size counts as zero.
		bar->set_max(double(MAX(size, int64_t(0))) * 2);
		bar->set_value(double(p_request->get_downloaded_bytes()));
	}
	const int status = p_request->get_http_client_status();
	if (status == HTTPClient::STATUS_BODY && size <= 0) {
		// Without a known size there is nothing to show. `_notification()` makes the bar opaque
		// again in the next frame.
		bar->set_modulate(Color(0, 0, 0, 0));
	}
	// The exchange comes first so that the status is stored in any case; the bar is reset once on
	// entering a phase, not in every frame.
	if (std::exchange(last_status, status) != status &&
			(status == HTTPClient::STATUS_RESOLVING || status == HTTPClient::STATUS_CONNECTING ||
					status == HTTPClient::STATUS_REQUESTING)) {
		bar->set_max(1);
		bar->set_value(0);
	}
}

void DynamicGLTFFileDownload::_notification(int p_what) {
	if (p_what != NOTIFICATION_PROCESS) {
		return;
	}
	const Ref<DynamicLoader> owner = _get_loader();
	const Ref<Player> player = owner.is_valid() ? owner->get_player() : Ref<Player>();
	if (player.is_null()) {
		return;
	}
	// A listener of "progress_status" may free this node, and then `process_load()` must not get
	// it.
	const ObjectGuard guard(this);
	ProgressBar *bar = get_bar();
	bar->set_modulate(Color(1, 1, 1, 1));
	if (const ModelRequest *current = _get_request()) {
		_show_request(current);
	}
	player->emit_signal("progress_status", bar->get_max() > 0 ? bar->get_value() / bar->get_max() : 0.0);
	if (guard) {
		owner->process_load(this);
	}
}

void DynamicGLTFFileDownload::_bind_methods() {
	ClassDB::bind_method({ "make_reauest" }, &DynamicGLTFFileDownload::make_reauest);
	ClassDB::bind_method({ "download_file_completed" }, &DynamicGLTFFileDownload::download_file_completed);
}
