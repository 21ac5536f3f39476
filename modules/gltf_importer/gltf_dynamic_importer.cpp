/*
 * Turns the path or web address of a glTF model into a node and hands that to the owning
 * `GltfImporter`. `load` works out where the file belongs on disk; if it is there, the signal
 * "load_file" leads straight to `hvk_load_file`, which parses it and calls `complete`. Otherwise a
 * `DynamicDownload` fetches it and emits the same signal once it is saved, so both ways end alike.
 */
#include "modules/gltf_importer/gltf_dynamic_importer.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/text/print_string.h"
#include "modules/gltf_importer/gltf_importer.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gltf/model_request.h"
#include "scene/tree/scene_tree.h"

String GltfDynamicImporter::_get_full_path(const String &p_path, bool &r_is_web_address, Error &r_error) {
	const String extension = p_path.get_extension().to_upper();
	if (extension != "GLB" && extension != "GLTF") {
		r_error = FAILED;
		return "";
	}
	r_error = OK;
	r_is_web_address = p_path.find("http") >= 0;
	if (!r_is_web_address) {
		return p_path;
	}
	const String remote_path = ModelRequest::get_remote_path(p_path);
	if (remote_path.empty()) {
		r_error = ERR_LINK_FAILED;
		return "";
	}
	const String models = OS::get_singleton()->get_models_dir();
	r_error = ModelRequest::make_folder(models);
	if (r_error != OK) {
		return "";
	}
	// A remote path of "a/b/chair.glb" makes the folder "a/b" below the models folder, and the
	// file goes in there.
	const String folder = models.plus_file(remote_path.get_base_dir());
	if (ModelRequest::make_folder(folder) != OK) {
		r_error = ERR_FILE_BAD_PATH;
		return "";
	}
	return folder.plus_file(remote_path.get_file());
}

void GltfDynamicImporter::load(const String &p_path) {
	bool is_web_address = false;
	Error err = OK;
	const String full_path = _get_full_path(p_path, is_web_address, err);
	if (err != OK) {
		FAIL_IF(1, "获取文件全路径出错");
	}
	// The connection outlasts the call, so a second `load` must not make it again.
	if (!is_connected("load_file", this, "hvk_load_file")) {
		connect("load_file", this, "hvk_load_file");
	}
	// Covers local files as well as those fetched earlier, which need no new request.
	if (FileAccess::exists(full_path)) {
		emit_signal("load_file", full_path);
		return;
	}
	FAIL_IF(!is_web_address, "There is no file '" + p_path + "'.");
	FAIL_NULL(SceneTree::get_singleton(), "Models can't be fetched without a scene tree.");
	// Takes a reference to `owner`, so the script may drop its importer while the download runs.
	DynamicDownload *download = memnew(DynamicDownload(owner, this, full_path));
	download->make_reauest(p_path);
	// The root may be busy with its children, as in `_ready`.
	SceneTree::get_singleton()->get_root()->call_deferred("add_child", download);
}

Node *GltfDynamicImporter::parse_scene(const String &p_path, uint32_t p_flags, int p_bake_fps) {
	const Ref<CustomEditorSceneImporterGLTF> importer(memnew(CustomEditorSceneImporterGLTF));
	return importer->import_scene(p_path, p_flags, p_bake_fps);
}

void GltfDynamicImporter::hvk_load_file(const String &p_file_path) {
	owner->complete(parse_scene(p_file_path, CustomEditorSceneImporter::IMPORT_SCENE, CustomEditorSceneImporterGLTF::KEYS_PER_SECOND));
}

void GltfDynamicImporter::_bind_methods() {
	ClassDB::bind_method({ "parse_scene", "path", "flags", "bake_fps" }, &GltfDynamicImporter::parse_scene);
	ClassDB::bind_method({ "hvk_load_file", "file_path" }, &GltfDynamicImporter::hvk_load_file);
	BIND_SIGNAL(MethodInfo("load_file"));
}

DynamicDownload::DynamicDownload(GltfImporter *p_owner, GltfDynamicImporter *p_importer, const String &p_full_path) :
		owner(p_owner), importer(p_importer), full_path(p_full_path) {}

void DynamicDownload::make_reauest(const String &p_url) {
	// A second call is refused, so the running request isn't replaced.
	FAIL_IF(request);
	request = memnew(ModelRequest(p_url, full_path));
	// Deferred, since whoever hears of the end may free the request.
	request->connect("request_completed", this, "download_file_completed", { request }, CONNECT_DEFERRED);
	// As a child, the request is freed along with this node.
	add_child(request);
}

void DynamicDownload::download_file_completed(
		int p_result, int p_response_code, const PoolStringArray &p_headers, const PoolByteArray &p_body, Node *p_request) {
	// The call is deferred, so it may arrive when this node is already on its way out.
	FAIL_IF(!request || p_request != request || is_queued_for_deletion());
	// Deletes the node only later, so its members can still be used below.
	queue_free();
	String fault;
	if (request->save(p_result, p_response_code, p_body, fault) != OK) {
		print_error(fault);
		return;
	}
	// A listener may free this node and with it the reference in `owner`. The local one keeps the
	// `GltfImporter`, and so `importer`, alive until the signal has run.
	const Ref<Reference> kept = owner;
	importer->emit_signal("load_file", full_path);
}

void DynamicDownload::_bind_methods() {
	ClassDB::bind_method({ "make_reauest" }, &DynamicDownload::make_reauest);
	ClassDB::bind_method({ "download_file_completed" }, &DynamicDownload::download_file_completed);
}
