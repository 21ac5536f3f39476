// The road through the importer, and the files that it begins with.
#include "core/base/thread.h"
#include "core/files/file_access.h"
#include "core/formats/json.h"
#include "core/text/print_string.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/3d/spatial.h"
#include "scene/gltf/custom_editor_scene_importer_gltf.h"
#include "scene/gui/controls/range.h"

// Runs an import from file to scene in two halves. First read_document loads JSON text, or a
// binary container with text and data, into a GLTFState and lets the parse steps fill it; then
// create_scene makes resources and nodes of that state. Both halves stop at the first step that
// fails and report progress after those that succeed. The state owns its GLTFNodes and whatever
// skeleton nodes it still points to, and frees them at its end, however far the import came.
GLTFState::~GLTFState() {
	for (GLTFNode *node : nodes) {
		memdelete(node);
	}
	for (const GLTFSkeleton &skeleton : skeletons) {
		// Whoever hands a skeleton to the scene must clear this pointer, or the skeleton would be
		// deleted while the scene still uses it.
		if (skeleton.skeleton_node) {
			memdelete(skeleton.skeleton_node);
		}
	}
}

void CustomEditorSceneImporterGLTF::get_extensions(List<String> *r_extensions) const {
	for (const char *extension : { "gltf", "bin", "glb" }) {
		r_extensions->push_back(extension);
	}
}

// Keeps the id and not the pointer, so a bar that was freed meanwhile is simply not found.
void CustomEditorSceneImporterGLTF::set_progress(Range *p_progress) { progress = p_progress ? p_progress->get_instance_id() : 0; }

void CustomEditorSceneImporterGLTF::_progress_step() {
	// Counted on other threads as well; the next call on the main thread moves the bar by all
	// steps gathered since.
	++new_steps;
	if (!progress || !Thread::is_main_thread()) {
		return;
	}
	// Whoever hears of the new value may free the bar.
	if (Range *bar = Object::cast_to<Range>(ObjectDB::get_instance(progress))) {
		// Negative until the first use, when what is left of the bar is shared out: at 20 of 100,
		// with 16 steps, each is worth 5. Whoever adds an entry to a STEPS table below must keep
		// progress_steps fitting.
		if (progress_step < 0) {
			progress_step = (bar->get_max() - bar->get_value()) / progress_steps;
		}
		// The count is back at 0 before set_value runs, so a listener that causes another step
		// doesn't count these twice.
		bar->set_value(bar->get_value() + progress_step * std::exchange(new_steps, 0));
	}
}

Error CustomEditorSceneImporterGLTF::_parse_text(const String &p_path, const Vector<uint8_t> &p_text, GLTFState &state) {
	String text;
	// The size is passed along because the bytes don't end with a zero.
	text.parse_utf8(reinterpret_cast<const char *>(p_text.ptr()), p_text.size());
	Variant value;
	String error_text;
	int error_line = 0;
	const Error err = JSON::parse(text, value, error_text, error_line);
	if (err != OK) {
		err_print_error_with_string_error("", p_path.utf8().get_data(), error_line, error_text);
		return err;
	}
	state.json = value;
	return OK;
}

Error CustomEditorSceneImporterGLTF::_parse_json(const String &p_path, GLTFState &state) {
	Error err = OK;
	const Vector<uint8_t> text = FileAccess::get_file_as_array(p_path, &err);
	return err == OK ? _parse_text(p_path, text, state) : err;
}

// Fewer bytes than asked for when the file ends before.
static Vector<uint8_t> read_bytes(FileAccess *p_file, uint32_t p_length) {
	// The inner MIN keeps the unsigned difference from wrapping around when the position is behind
	// the end.
	const uint64_t left = p_file->get_len() - MIN(p_file->get_position(), p_file->get_len());
	Vector<uint8_t> bytes;
	// The length comes from the file itself, so it is cut to what is left before memory is taken:
	// a chunk claiming 4 GB in a file with 100 bytes left gets 100.
	if (bytes.resize(int(MIN(uint64_t(p_length), MIN(left, uint64_t(INT32_MAX))))) == OK && !bytes.empty()) {
		bytes.resize(MAX(p_file->get_buffer(bytes.ptrw(), bytes.size()), 0));
	}
	return bytes;
}

Error CustomEditorSceneImporterGLTF::_parse_glb(const String &p_path, GLTFState &state) {
	Error err = OK;
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ, &err);
	if (!file) {
		return err;
	}
	const uint32_t magic = file->get_32();
	FAIL_IF_V(magic != 0x46546C67, ERR_FILE_UNRECOGNIZED);
	// The version, and how long everything is.
	file->get_32();
	file->get_32();

	uint32_t chunk_length = file->get_32();
	uint32_t chunk_type = file->get_32();
	FAIL_IF_V(chunk_type != 0x4E4F534A, ERR_PARSE_ERROR);
	const Vector<uint8_t> text = read_bytes(file.ptr(), chunk_length);
	uint32_t len = text.size();
	// read_bytes returns less when the file is cut short, and this is where that is noticed.
	FAIL_IF_V(len != chunk_length, ERR_FILE_CORRUPT);
	err = _parse_text(p_path, text, state);
	// A container may end after its text; glb_data then stays empty.
	if (err != OK || file->get_position() >= file->get_len()) {
		return err;
	}

	chunk_length = file->get_32();
	chunk_type = file->get_32();
	// Leftover bytes too few for another chunk's header are ignored.
	if (file->eof_reached()) {
		return OK;
	}
	FAIL_IF_V(chunk_type != 0x004E4942, ERR_PARSE_ERROR);
	state.glb_data = read_bytes(file.ptr(), chunk_length);
	len = state.glb_data.size();
	FAIL_IF_V(len != chunk_length, ERR_FILE_CORRUPT);
	return OK;
}

Error CustomEditorSceneImporterGLTF::read_document(const String &p_path, uint32_t p_flags, GLTFState &state) {
	print_verbose("glTF: Importing file " + p_path + " as scene.");
	// Both are reset because the importer may be used again, with another bar.
	progress_step = -1;
	new_steps = 0;
	// The ending decides, in upper or lower case; whatever isn't "glb" is read as JSON text.
	const Error err = p_path.to_lower().ends_with("glb") ? _parse_glb(p_path, state) : _parse_json(p_path, state);
	if (err != OK) {
		return err;
	}
	_progress_step();

	FAIL_IF_V(!state.json.has("asset"), ERR_FILE_CORRUPT);
	const Dictionary asset = state.json.get_valid("asset");
	FAIL_IF_V(!asset.has("version"), ERR_FILE_CORRUPT);
	const String version = GLTFState::get<String>(asset, "version");
	// "2.0" gives 2 and 0.
	state.major_version = version.get_slice(".", 0).to_int();
	state.minor_version = version.get_slice(".", 1).to_int();
	// Without their unpackers nothing would be seen.
	const Array required = GLTFState::get<Array>(state.json, "extensionsRequired");
	for (const char *packing : { "KHR_draco_mesh_compression", "EXT_meshopt_compression" }) {
		FAIL_IF_V(required.has(packing), ERR_UNAVAILABLE,
				vformat("glTF: The meshes of '%s' are packed with %s, which isn't supported. Export the model without it.", p_path,
						packing));
	}
	state.import_flags = p_flags;
	state.use_named_skin_binds = p_flags & 4096;
	state.base_path = p_path.get_base_dir();

	using Step = Error (CustomEditorSceneImporterGLTF::*)(GLTFState &);
	// The order matters: _parse_animations, for one, checks its indices against the nodes and
	// meshes and takes the number of weights from the latter.
	static constexpr Step STEPS[] = {
		&CustomEditorSceneImporterGLTF::_parse_scenes,
		&CustomEditorSceneImporterGLTF::_parse_nodes,
		&CustomEditorSceneImporterGLTF::_parse_buffers,
		&CustomEditorSceneImporterGLTF::_parse_buffer_views,
		&CustomEditorSceneImporterGLTF::_parse_accessors,
		&CustomEditorSceneImporterGLTF::_parse_images,
		&CustomEditorSceneImporterGLTF::_parse_textures,
		&CustomEditorSceneImporterGLTF::_parse_skins,
		&CustomEditorSceneImporterGLTF::_determine_skeletons,
		&CustomEditorSceneImporterGLTF::_parse_meshes,
		&CustomEditorSceneImporterGLTF::_parse_lights,
		&CustomEditorSceneImporterGLTF::_parse_cameras,
		&CustomEditorSceneImporterGLTF::_parse_animations,
	};
	for (const Step step : STEPS) {
		const Error step_err = (this->*step)(state);
		if (step_err != OK) {
			return step_err;
		}
		_progress_step();
	}
	return OK;
}

Node *CustomEditorSceneImporterGLTF::create_scene(GLTFState &state, int p_bake_fps) {
	_create_textures(state);
	using Step = Error (CustomEditorSceneImporterGLTF::*)(GLTFState &);
	// Unlike the textures before them, these steps can fail, and then no scene is generated.
	static constexpr Step STEPS[] = {
		&CustomEditorSceneImporterGLTF::_parse_materials,
		&CustomEditorSceneImporterGLTF::_create_skeletons,
		&CustomEditorSceneImporterGLTF::_create_skins,
		&CustomEditorSceneImporterGLTF::_create_meshes,
	};
	for (const Step step : STEPS) {
		if ((this->*step)(state) != OK) {
			return nullptr;
		}
		_progress_step();
	}
	_assign_scene_names(state);
	Node *root = _generate_scene(state, p_bake_fps);
	_progress_step();
	return root;
}

Node *CustomEditorSceneImporterGLTF::import_scene(
		const String &p_path, uint32_t p_flags, int p_bake_fps, List<String> *r_missing_deps, Error *r_err) {
	// Lives until the return, so the finished scene must not point into it.
	GLTFState state;
	return read_document(p_path, p_flags, state) == OK ? create_scene(state, p_bake_fps) : nullptr;
}
