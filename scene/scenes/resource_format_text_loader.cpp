/*
 * Reads text resources tag by tag and builds what they describe, and lists or renames the files
 * that they refer to. open_text() opens a file and reads its header; from then on each step works
 * on the tag in `next_tag` and leaves the following one there. A load goes on through _poll()
 * until _finish() has the result. For references inside values the parser calls back into the
 * loader, which looks most of them up in tables filled by earlier tags. Binary files with the
 * extension of a text scene are handed to the binary loader.
 */
#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"
#include "core/resources/foreign_load.h"
#include "core/resources/resource_format_binary.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"
#include "scene/scenes/resource_interactive_loader_text.h"

// The newest format that open() accepts. Older ones, and headers without a format, are read in the
// same way. rename_dependencies() writes this number whatever the old header said.
static constexpr int TEXT_FORMAT_VERSION = 2;

static bool is_relative(const String &p_path) { return p_path.find("://") < 0 && p_path.is_rel_path(); }

// Nothing of the file is read after the first error.
Error ResourceInteractiveLoaderText::_fail(Error p_error, const String &p_text) {
	error = p_error;
	PRINT_ERROR(path + ":" + itos(lines) + " - Parse Error: " + p_text);
	return error;
}

// Takes over the file and reads the header alone. The callbacks are set last, after the header has
// passed its checks, so callers must look at `error` before they use read_tag().
void ResourceInteractiveLoaderText::open(FileAccess *p_file) {
	file.reset(p_file);
	stream.file = p_file;
	stream.origin = VariantParser::FROM_PROJECT;
	VariantParser::Tag tag;
	const Error err = VariantParser::parse_tag(&stream, lines, error_text, tag);
	if (err != OK) {
		// ERR_FILE_EOF must not end up in `error` here, because there it stands for a load that is
		// complete, as set by _finish(). The other places that read from the stream replace it for
		// the same reason.
		_fail(err == ERR_FILE_EOF ? ERR_FILE_CORRUPT : err, err == ERR_FILE_EOF ? String("The file is empty") : error_text);
		return;
	}
	if (tag.fields.has("format") && int(tag.fields["format"]) > TEXT_FORMAT_VERSION) {
		_fail(ERR_PARSE_ERROR, "Saved with newer format version");
		return;
	}
	is_scene = tag.name == "zb_scene";
	if (!is_scene && tag.name != "zb_resource" && tag.name != "qnr_resource") {
		_fail(ERR_PARSE_ERROR, "Unrecognized file type: " + tag.name);
		return;
	}
	if (!is_scene && !tag.fields.has("type")) {
		_fail(ERR_PARSE_ERROR, "Missing 'type' field in 'quenra_resource' tag");
		return;
	}
	if (!is_scene) {
		res_type = tag.fields["type"];
	}
	if (tag.fields.has("load_steps")) {
		resources_total = tag.fields["load_steps"];
	}
	callbacks = { this, _load_named_resource, _find_ext_resource, _find_sub_resource };
}

// Replaces `next_tag`, so pointers from get_field() can't be used after it. The end of the file is
// an error here, since even the last reference must be followed by another tag.
bool ResourceInteractiveLoaderText::read_tag() {
	const Error err = VariantParser::parse_tag(&stream, lines, error_text, next_tag, &callbacks);
	if (err != OK) {
		_fail(err == ERR_FILE_EOF ? ERR_FILE_CORRUPT : err, err == ERR_FILE_EOF ? String("Unexpected end of file") : error_text);
	}
	return err == OK;
}

const Variant *ResourceInteractiveLoaderText::get_field(const char *p_name) const {
	// There are few, and looking one up by its order would make a text of the name.
	for (const auto &[name, value] : next_tag.fields) {
		if (name == p_name) {
			return &value;
		}
	}
	return nullptr;
}

String ResourceInteractiveLoaderText::resolve(const String &p_path) const {
	return is_relative(p_path) ? ProjectSettings::get_singleton()->localize_path(path.get_base_dir().plus_file(p_path).simplify_path())
							   : p_path;
}

// Reads one assignment into r_key and r_value, or the next tag into `next_tag`, and tells which it
// was. `next_tag` is emptied first, so that an empty name afterwards means that no tag came.
ResourceInteractiveLoaderText::Item ResourceInteractiveLoaderText::_read_item(String &r_key, Variant &r_value, bool p_is_of_resource) {
	next_tag = VariantParser::Tag();
	const Error err = VariantParser::parse_tag_assign_eof(&stream, lines, error_text, next_tag, r_key, r_value, &callbacks);
	// The end is fine only between assignments. With a key already read, the file stops in the
	// middle of one, and the next check reports it as corrupt.
	if (err == ERR_FILE_EOF && r_key.empty()) {
		return ITEM_END;
	}
	if (err != OK) {
		_fail(err == ERR_FILE_EOF ? ERR_FILE_CORRUPT : err, error_text);
		return ITEM_BAD;
	}
	if (!r_key.empty()) {
		return ITEM_ASSIGNMENT;
	}
	// Neither a key nor a tag was found, so this is a setting without a name. Resources may have
	// those, but nodes, connections and editable tags may not.
	if (next_tag.name.empty()) {
		if (p_is_of_resource) {
			return ITEM_ASSIGNMENT;
		}
		_fail(ERR_PARSE_ERROR, "Expected a property name before '='");
		return ITEM_BAD;
	}
	return ITEM_TAG;
}

// One step of the load. Anything but OK ends it, be it a failure or the ERR_FILE_EOF of _finish(),
// and stays in `error`, so that further calls return the same.
Error ResourceInteractiveLoaderText::_poll() {
	if (error != OK) {
		return error;
	}
	if (next_tag.name == "ext_resource") {
		return _read_ext_resource();
	}
	if (next_tag.name == "sub_resource") {
		return _read_sub_resource();
	}
	if (next_tag.name == "resource") {
		return is_scene ? _fail(ERR_FILE_CORRUPT, "found the 'resource' tag on a scene file!") : _read_main_resource();
	}
	if (next_tag.name == "node") {
		return is_scene ? _read_scene() : _fail(ERR_FILE_CORRUPT, "found the 'node' tag on a resource file!");
	}
	return _fail(ERR_FILE_CORRUPT, "Unknown tag in file: " + next_tag.name);
}

Error ResourceInteractiveLoaderText::_read_ext_resource() {
	for (const char *name : { "path", "type", "id" }) {
		if (!get_field(name)) {
			return _fail(ERR_FILE_CORRUPT, vformat("Missing '%s' in external resource tag", name));
		}
	}
	// The fields are needed until read_tag() below replaces them, so the number is copied here.
	const int id = *get_field("id");
	const String ext_path = resolve(*get_field("path"));
	Error load_error = OK;
	// A conversion loads nothing and passes the path on as written, not resolved.
	const Ref<Resource> loaded = placeholders ? placeholders->get_external(*get_field("path"), *get_field("type"))
											  : ResourceLoader::load(ext_path, "", false, &load_error);
	// A load that was refused is always an error. A resource that is missing for another reason
	// stops the load only if the setting asks for it; otherwise it is reported and the load goes
	// on without it.
	if (loaded.is_null()) {
		if (load_error == ERR_UNAUTHORIZED) {
			return _fail(load_error, "It refers to what may not be loaded: " + ext_path);
		}
		if (ResourceLoader::get_abort_on_missing_resources()) {
			return _fail(ERR_FILE_CORRUPT, "[ext_resource] referenced nonexistent resource at: " + ext_path);
		}
		ResourceLoader::notify_dependency_error(path, ext_path, *get_field("type"));
	}
	// Null is stored as well. _find_ext_resource() can then tell a file that is missing, which
	// gives null and a warning, from a number that was never declared, which is an error.
	ext_resources[id] = loaded;
	ext_paths[id] = ext_path;
	read_tag();
	++stage;
	return error;
}

// Null after a report.
Ref<Resource> ResourceInteractiveLoaderText::_create(const String &p_type) {
	// Nothing else is even created: there are classes that exist once.
	const bool is_other_class = ClassDB::class_exists(p_type) && !ClassDB::is_parent_class(p_type, "Resource");
	// Has to be asked before ClassDB::instance(), since making the object is what it may forbid.
	if (!ForeignLoad::may_make(p_type)) {
		_fail(ERR_UNAUTHORIZED, "Files from outside of the project bring no scripts when a text names them");
		return nullptr;
	}
	Object *created = is_other_class ? nullptr : ClassDB::instance(p_type);
	const Ref<Resource> made(Object::cast_to<Resource>(created));
	if (made.is_null()) {
		_fail(ERR_FILE_CORRUPT,
				(created || is_other_class ? "Can't create sub resource of type, because not a resource: "
										   : "Can't create sub resource of type: ") +
						p_type);
		memdelete(created);
	}
	return made;
}

Error ResourceInteractiveLoaderText::_read_sub_resource() {
	if (!get_field("type")) {
		return _fail(ERR_FILE_CORRUPT, "Missing 'type' in external resource tag");
	}
	if (!get_field("id")) {
		return _fail(ERR_FILE_CORRUPT, "Missing 'index' in external resource tag");
	}
	const int id = *get_field("id");
	const String sub_path = path + "::" + itos(id);
	Ref<Resource> sub_resource = _find_inner(sub_path);
	// An object that already exists under this path is used as it is. Its assignments still have
	// to be read to get to the next tag, but their values are dropped.
	const bool is_new = sub_resource.is_null();
	if (is_new) {
		sub_resource = _create(*get_field("type"));
		if (sub_resource.is_null()) {
			return error;
		}
		sub_resource->set_path_while_loading(sub_path);
		sub_resource->set_sub_id(id);
	}
	// Entered before its properties are read. A reference to its own number is then found and
	// caught by way of `unfinished`, instead of being reported as unknown.
	sub_resources[id] = sub_resource;
	unfinished = sub_resource.ptr();
	++stage;

	String key;
	Variant value;
	Item item;
	while ((item = _read_item(key, value, true)) == ITEM_ASSIGNMENT) {
		if (is_new) {
			ForeignLoad::set_property(sub_resource.ptr(), key, value);
		}
	}
	// Must be reset before later tags are read, or their references to this resource would give
	// null.
	unfinished = nullptr;
	if (item == ITEM_END) {
		return _fail(ERR_FILE_CORRUPT, "Unexpected end of file");
	}
	// Only a complete object is passed to _list_inner(). What that returns takes its place in the
	// table, so later references get the returned one.
	if (item == ITEM_TAG && is_new) {
		sub_resources[id] = _list_inner(sub_resource, sub_path);
	}
	return error;
}

Error ResourceInteractiveLoaderText::_read_main_resource() {
	const Ref<Resource> made = _create(res_type);
	if (made.is_null()) {
		return error;
	}
	made->set_path_while_loading(path);
	++stage;
	String key;
	Variant value;
	// The end of the file is the only way to _finish(), so a resource that was read in part is
	// never passed to _list().
	while (true) {
		switch (_read_item(key, value, true)) {
			case ITEM_ASSIGNMENT: ForeignLoad::set_property(made.ptr(), key, value); break;
			case ITEM_END: return _finish(made);
			case ITEM_TAG: return _fail(ERR_FILE_CORRUPT, "Extra tag found when parsing main resource file");
			case ITEM_BAD: return error;
		}
	}
}

Error ResourceInteractiveLoaderText::_finish(const Ref<Resource> &p_resource) {
	// The result is what _list() returns, not the object passed in.
	resource = _list(p_resource, path);
	resource->set_translation_remapped(translation_remapped);
	error = ERR_FILE_EOF;
	return error;
}

Error ResourceInteractiveLoaderText::_read_scene() {
	const Ref<PackedScene> scene = _read_nodes();
	return scene.is_valid() ? _finish(scene) : error;
}

// Serves the loader and the converter. It starts with the tag that is already in `next_tag` and
// reads to the end of the file.
Ref<PackedScene> ResourceInteractiveLoaderText::_read_nodes() {
	Ref<PackedScene> scene;
	scene.instance();
	// No node is made here. Names, paths and values are entered into the state, and nodes and
	// connections refer to them by the numbers that it returns.
	SceneState &state = *scene->get_state().ptr();
	// Each reads on to the next tag, and is false at the end and after an error.
	bool goes_on = true;
	while (goes_on) {
		if (next_tag.name == "node") {
			goes_on = _read_node(state);
		} else if (next_tag.name == "connection") {
			goes_on = _read_connection(state);
		} else if (next_tag.name == "editable") {
			goes_on = _read_editable(state);
		} else {
			_fail(ERR_FILE_CORRUPT, "Unknown tag in scene: " + next_tag.name);
			goes_on = false;
		}
	}
	// The loop also stops at a proper end, so only `error` tells whether the scene is complete.
	return error == OK ? scene : Ref<PackedScene>();
}

bool ResourceInteractiveLoaderText::_read_node(SceneState &r_state) {
	// Asked before add_node() below, which would change the count.
	const bool is_first = r_state.get_node_count() == 0;
	if (!get_field("name")) {
		_fail(ERR_FILE_CORRUPT, "missing 'name' field from node tag");
		return false;
	}
	const int name = r_state.add_name(*get_field("name"));
	int parent = -1;
	if (const Variant *field = get_field("parent")) {
		NodePath parent_path = *field;
		parent_path.prepend_dot();
		parent = r_state.add_node_path(parent_path);
	}
	const Variant *type_field = get_field("type");
	const int type = type_field ? r_state.add_name(*type_field) : int(SceneState::TYPE_FROM_INSTANCE);
	int instance = -1;
	if (const Variant *field = get_field("instance")) {
		instance = r_state.add_value(*field);
		// An instance on the root is the scene that this one inherits from. The state keeps it as
		// its base, and the node itself goes without an instance.
		if (is_first && parent == -1) {
			r_state.set_base_scene(instance);
			instance = -1;
		}
	}
	if (const Variant *field = get_field("instance_placeholder")) {
		if (is_first) {
			_fail(ERR_FILE_CORRUPT, "Instance Placeholder can't be used for inheritance.");
			return false;
		}
		// The value is a text here and not a scene, and the flag within the number tells the two
		// apart.
		instance = r_state.add_value(String(*field)) | SceneState::FLAG_INSTANCE_PLACEHOLDER;
	}
	// An owner in the tag comes first. Otherwise a node with a parent belongs to the root, number
	// 0, if it has a type or an instance. One with neither, such as [node name="Bulb"
	// parent="Lamp"], only changes a node that comes from another scene, and keeps -1, as the root
	// does.
	int owner = -1;
	if (const Variant *field = get_field("owner")) {
		owner = r_state.add_node_path(*field);
	} else if (parent != -1 && !(type == SceneState::TYPE_FROM_INSTANCE && instance == -1)) {
		owner = 0;
	}
	const Variant *index_field = get_field("index");
	const int node = r_state.add_node(parent, owner, type, name, instance, index_field ? int(*index_field) : -1);
	if (const Variant *field = get_field("groups")) {
		const Array groups = *field;
		for (const Variant &group : groups) {
			r_state.add_node_group(node, r_state.add_name(group));
		}
	}

	// The fields of the tag are gone after the first _read_item(), so whatever is needed from them
	// must be taken above.
	String key;
	Variant value;
	Item item;
	while ((item = _read_item(key, value)) == ITEM_ASSIGNMENT) {
		const int property = r_state.add_name(key);
		r_state.add_node_property(node, property, r_state.add_value(value));
	}
	return item == ITEM_TAG;
}

bool ResourceInteractiveLoaderText::_read_connection(SceneState &r_state) {
	// Checked first, so that the fields can be used below without asking again.
	for (const char *name : { "from", "to", "signal", "method" }) {
		if (!get_field(name)) {
			_fail(ERR_FILE_CORRUPT, vformat("missing '%s' field from connection tag", name));
			return false;
		}
	}
	Vector<int> binds;
	if (const Variant *field = get_field("binds")) {
		const Array values = *field;
		for (const Variant &value : values) {
			binds.push_back(r_state.add_value(value));
		}
	}
	const int method = r_state.add_name(*get_field("method"));
	const int signal = r_state.add_name(*get_field("signal"));
	const int to = r_state.add_node_path(NodePath(*get_field("to")).simplified());
	const int from = r_state.add_node_path(NodePath(*get_field("from")).simplified());
	const Variant *flags = get_field("flags");
	// A tag without flags stands for CONNECT_PERSIST.
	r_state.add_connection(from, to, signal, method, flags ? int(*flags) : int(CONNECT_PERSIST), binds);
	return _read_next_tag();
}

bool ResourceInteractiveLoaderText::_read_editable(SceneState &r_state) {
	if (!get_field("path")) {
		_fail(ERR_FILE_CORRUPT, "missing 'path' field from editable tag");
		return false;
	}
	r_state.add_editable_instance(NodePath(*get_field("path")).simplified());
	return _read_next_tag();
}

// What follows a tag that has no properties.
bool ResourceInteractiveLoaderText::_read_next_tag() {
	String key;
	Variant value;
	const Item item = _read_item(key, value);
	// Such a tag has nothing that an assignment could belong to. One without a name has already
	// been reported by _read_item().
	if (item == ITEM_ASSIGNMENT) {
		_fail(ERR_PARSE_ERROR, "Expected '['");
	}
	return item == ITEM_TAG;
}

// A reference's number and the closing parenthesis.
Error ResourceInteractiveLoaderText::_read_reference_id(VariantParser::Stream *p_stream, int &r_id, int &r_line, String &r_error_text) {
	// The parser has taken the opening parenthesis. For ExtResource( 1 ) this takes the 1 and the
	// closing one, so that parsing goes on behind the reference even if the caller ignores the
	// number.
	VariantParser::Token token;
	VariantParser::get_token(p_stream, token, r_line, r_error_text);
	if (token.type != VariantParser::TK_NUMBER) {
		r_error_text = "Expected number (sub-resource index)";
		return ERR_PARSE_ERROR;
	}
	r_id = token.value;
	VariantParser::get_token(p_stream, token, r_line, r_error_text);
	if (token.type != VariantParser::TK_PAREN_CLOSE) {
		r_error_text = "Expected ')'";
		return ERR_PARSE_ERROR;
	}
	return OK;
}

Error ResourceInteractiveLoaderText::_find_ext_resource(
		void *p_loader, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text) {
	const ResourceInteractiveLoaderText &loader = *static_cast<ResourceInteractiveLoaderText *>(p_loader);
	int id = 0;
	const Error err = _read_reference_id(p_stream, id, r_line, r_error_text);
	if (err != OK || loader.ignore_resource_parsing) {
		return err;
	}
	// In a conversion this table holds placeholders, so they need no case of their own here,
	// unlike in _find_sub_resource().
	const Ref<Resource> *found = loader.ext_resources.getptr(id);
	if (!found) {
		r_error_text = "Can't load cached ext-resource #" + itos(id);
		return ERR_PARSE_ERROR;
	}
	r_resource = *found;
	if (r_resource.is_null()) {
		PRINT_WARNING("Couldn't load external resource: " + *loader.ext_paths.getptr(id));
	}
	return OK;
}

Error ResourceInteractiveLoaderText::_find_sub_resource(
		void *p_loader, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text) {
	const ResourceInteractiveLoaderText &loader = *static_cast<ResourceInteractiveLoaderText *>(p_loader);
	int id = 0;
	const Error err = _read_reference_id(p_stream, id, r_line, r_error_text);
	if (err != OK || loader.ignore_resource_parsing) {
		return err;
	}
	// The converter doesn't fill `sub_resources`, so the number is all that can be passed on.
	if (loader.placeholders) {
		r_resource = loader.placeholders->get_local(id);
		return OK;
	}
	// A number is known from its tag on. Resources can refer to those above them, while one that
	// comes further down is an error.
	const Ref<Resource> *found = loader.sub_resources.getptr(id);
	if (!found) {
		r_error_text = "Can't load cached sub-resource: " + loader.path + "::" + itos(id);
		return ERR_PARSE_ERROR;
	}
	// Holding itself, a resource would never be freed.
	if (*found == loader.unfinished) {
		PRINT_WARNING("A resource can't hold itself: " + loader.path + "::" + itos(id));
	} else {
		r_resource = *found;
	}
	return OK;
}

Error ResourceInteractiveLoaderText::_load_named_resource(
		void *p_loader, VariantParser::Stream *p_stream, Ref<Resource> &r_resource, int &r_line, String &r_error_text) {
	const ResourceInteractiveLoaderText &loader = *static_cast<ResourceInteractiveLoaderText *>(p_loader);
	VariantParser::Token token;
	VariantParser::get_token(p_stream, token, r_line, r_error_text);
	if (token.type != VariantParser::TK_STRING) {
		r_error_text = "Expected string as argument for Resource().";
		return ERR_PARSE_ERROR;
	}
	// Worked out before `token` is used again for the parenthesis.
	const String named = loader.resolve(token.value);
	VariantParser::get_token(p_stream, token, r_line, r_error_text);
	if (token.type != VariantParser::TK_PAREN_CLOSE) {
		r_error_text = "Expected ')'";
		return ERR_PARSE_ERROR;
	}
	if (loader.placeholders) {
		r_resource = loader.placeholders->get_external(named, String());
	} else if (!loader.ignore_resource_parsing) {
		// Unlike a missing [ext_resource], a resource named within a value stops the load when it
		// can't be had. ERR_UNAUTHORIZED is kept, so that a refusal can be told from a parse
		// error.
		Error load_error = OK;
		r_resource = ResourceLoader::load(named, "", false, &load_error);
		if (r_resource.is_null()) {
			r_error_text = "Can't load resource at path: '" + named + "'.";
			return load_error == ERR_UNAUTHORIZED ? load_error : ERR_PARSE_ERROR;
		}
	}
	return OK;
}

// Who reads the file instead; null for text.
static Ref<ResourceFormatLoader> find_binary_loader(const String &p_path) {
	if (p_path.get_extension().to_lower() != "tscene") {
		return nullptr;
	}
	const FileAccessRef file(FileAccess::open(p_path, FileAccess::READ));
	uint8_t magic[4] = {};
	// A file that can't be opened or has fewer than four bytes counts as text, and the text loader
	// then meets the error.
	const bool is_binary = file && file->get_buffer(magic, 4) == 4 && (!memcmp(magic, "RSRC", 4) || !memcmp(magic, "RSCC", 4));
	return is_binary ? memnew(ResourceFormatLoaderBinary) : nullptr;
}

// Null when the file can't be opened; other errors stand in the loader.
static Ref<ResourceInteractiveLoaderText> open_text(const String &p_path, const String &p_original_path) {
	FileAccess *file = FileAccess::open(p_path, FileAccess::READ);
	if (!file) {
		return nullptr;
	}
	// The data comes from p_path, but messages, relative references and the paths of inner
	// resources go by p_original_path if there is one.
	const String path = ProjectSettings::get_singleton()->localize_path(p_original_path.empty() ? p_path : p_original_path);
	const Ref<ResourceInteractiveLoaderText> steps(memnew(ResourceInteractiveLoaderText(path)));
	steps->open(file);
	return steps;
}

Ref<ResourceInteractiveLoader> ResourceFormatLoaderText::load_interactive(
		const String &p_path, const String &p_original_path, Error *r_error) {
	if (const Ref<ResourceFormatLoader> binary = find_binary_loader(p_path); binary.is_valid()) {
		return binary->load_interactive(p_path, p_original_path, r_error);
	}
	if (r_error) {
		*r_error = ERR_CANT_OPEN;
	}
	const Ref<ResourceInteractiveLoaderText> steps = open_text(p_path, p_original_path);
	FAIL_IF_V(steps.is_null(), nullptr, "Cannot open file '" + p_path + "'.");
	// _poll() expects a tag in `next_tag`, so the first is read now. After a bad header the loader
	// is returned all the same, and its first _poll() gives the error.
	if (steps->error == OK) {
		steps->read_tag();
	}
	return steps;
}

void ResourceFormatLoaderText::get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const {
	if (p_type.empty() || p_type == "PackedScene") {
		p_extensions->push_back("tscene");
		p_extensions->push_back("tscn");
	}
	if (p_type != "PackedScene") {
		p_extensions->push_back("tresource");
	}
}

String ResourceFormatLoaderText::get_resource_type(const String &p_path) const {
	const String extension = p_path.get_extension().to_lower();
	// Scenes are told by their extension alone, without opening the file.
	if (extension == "tscene" || extension == "tscn") {
		return "PackedScene";
	}
	const Ref<ResourceInteractiveLoaderText> steps = extension == "tresource" ? open_text(p_path, String()) : nullptr;
	// Only the header has been read. A file that can't be opened or has a bad header gives an
	// empty type.
	if (steps.is_null() || steps->error != OK) {
		return String();
	}
	return steps->is_scene ? String("PackedScene") : steps->res_type;
}

void ResourceFormatLoaderText::get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types) {
	if (const Ref<ResourceFormatLoader> binary = find_binary_loader(p_path); binary.is_valid()) {
		binary->get_dependencies(p_path, p_dependencies, p_add_types);
		return;
	}
	const Ref<ResourceInteractiveLoaderText> steps = open_text(p_path, String());
	FAIL_IF(steps.is_null(), "Cannot open file '" + p_path + "'.");
	// The loop also reads the first tag after the references, which may hold one itself, such as
	// the instance of a node. Looking that up would fail, since the tables are not filled here.
	steps->ignore_resource_parsing = true;
	while (steps->error == OK && steps->read_tag() && steps->next_tag.name == "ext_resource") {
		const Variant *path = steps->get_field("path");
		const Variant *type = steps->get_field("type");
		FAIL_IF(!path || !type || !steps->get_field("id"), "Incomplete external resource tag in '" + p_path + "'.");
		p_dependencies->push_back(steps->resolve(*path) + (p_add_types ? "::" + String(*type) : String()));
	}
}

// The header and the references are written anew; the rest is copied as it is.
Error ResourceFormatLoaderText::rename_dependencies(const String &p_path, const Map<String, String> &p_map) {
	if (const Ref<ResourceFormatLoader> binary = find_binary_loader(p_path); binary.is_valid()) {
		return binary->rename_dependencies(p_path, p_map);
	}
	const Ref<ResourceInteractiveLoaderText> steps = open_text(p_path, String());
	FAIL_IF_V(steps.is_null(), ERR_CANT_OPEN, "Cannot open file '" + p_path + "'.");
	steps->ignore_resource_parsing = true;
	const String folder = steps->path.get_base_dir();
	String references;
	uint64_t references_end = 0;
	while (steps->error == OK && steps->read_tag() && steps->next_tag.name == "ext_resource") {
		const Variant *path_field = steps->get_field("path");
		const Variant *type = steps->get_field("type");
		const Variant *id = steps->get_field("id");
		FAIL_IF_V(!path_field || !type || !id, ERR_FILE_CORRUPT, "Incomplete external resource tag in '" + p_path + "'.");
		String path = *path_field;
		const bool relative = is_relative(path);
		if (relative) {
			path = folder.plus_file(path).simplify_path();
		}
		if (const Map<String, String>::Element *renamed = p_map.find(path)) {
			path = renamed->get();
		}
		if (relative) {
			path = folder.path_to_file(path);
		}
		references +=
				"[ext_resource path=\"" + path.c_escape() + "\" type=\"" + String(*type).c_escape() + "\" id=" + itos(int(*id)) + "]\n";
		// Has to be taken before the loop reads another tag, because everything behind the last
		// reference is copied and not rewritten.
		references_end = steps->get_position();
	}
	// Nothing has been written yet, so a file with an error or without references stays as it is.
	if (steps->error != OK || references.empty()) {
		return steps->error;
	}

	const String type = steps->is_scene ? String() : " type=\"" + steps->res_type.c_escape() + "\"";
	const char *kind = steps->is_scene ? "[zb_scene" : p_path.get_extension() == "qdns" ? "[qnr_resource" : "[zb_resource";
	Error err;
	const FileAccessRef out(FileAccess::open_to_replace(p_path, &err));
	FAIL_IF_V(err != OK, ERR_CANT_CREATE, "Cannot create file '" + p_path + "'.");
	// A rename doesn't change how many resources there are, so load_steps is taken from the old
	// header.
	out->store_string(kind + type + " load_steps=" + itos(steps->resources_total) + " format=" + itos(TEXT_FORMAT_VERSION) + "]\n\n");
	out->store_string(references);
	FileAccess *in = steps->get_file();
	// The parser has read on to the next tag, so this goes back. `references` ends with a line
	// break of its own, which is why one right behind the old tag is skipped; any other character
	// is kept.
	in->seek(references_end);
	// The line that the last reference ended.
	if (in->get_8() != '\n') {
		in->seek(references_end);
	}
	uint8_t block[16384];
	for (int size; (size = in->get_buffer(block, sizeof(block))) > 0;) {
		out->store_buffer(block, size);
	}
	// Both have the same path, so the old file is read to its end and closed before the new one
	// is.
	in->close();
	out->close();
	return out->get_error() == OK ? OK : ERR_CANT_CREATE;
}
