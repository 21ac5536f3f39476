/*
 * Loads a binary resource file in steps. `Head::read` recognizes the file and sets the byte order,
 * `open` reads the tables, and each `_poll` then loads one other file or makes one resource of
 * this file, the main one last. Values are decoded recursively and find the resources they refer
 * to in what earlier steps left behind, so the order of the steps matters. Missing bytes read as
 * zero and set a lasting flag in `BinaryInput`, which is checked after groups of reads. Listing
 * and renaming dependencies start from the same tables.
 */
#include "core/engine/project_settings.h"
#include "core/files/file_access_compressed.h"
#include "core/image/image.h"
#include "core/object/class_db.h"
#include "core/resources/foreign_load.h"
#include "core/resources/resource_binary_streams.h"
#include "core/resources/resource_format_binary.h"
#include "core/variant/value_depth.h"

using namespace BinaryFormat;

void (*ResourceFormatLoaderBinary::resource_created_func)(Resource *p_resource) = nullptr;

namespace {

// Shared by the full loader and `get_resource_type`, which needs nothing beyond it. The zeros set
// here count as a supported version, so a file rejected by its first bytes isn't reported as
// having a wrong version.
struct Head {
	bool is_compressed = false;
	bool is_big_endian = false;
	uint32_t major = 0;
	uint32_t minor = 0;
	uint32_t format = 0;
	String type;

	// Takes the file over. ERR_FILE_UNRECOGNIZED also for versions that this engine does not read.
	Error read(FileAccess *p_file, BinaryInput &r_input);
	// The minor version plays no part. Major 6 is accepted besides 0 to 3, but the format limit
	// holds for it too.
	bool is_supported() const { return format <= FORMAT_VERSION && (major <= ENGINE_MAJOR || major == 6); }
	String get_version_message(const String &p_path) const {
		return vformat("File '%s' can't be loaded, as it uses a format version (%d) or engine version (%d.%d) which are not supported by "
					   "your engine version (%s).",
				p_path, format, major, minor, itos(ENGINE_MAJOR) + "." + itos(ENGINE_MINOR));
	}
};

Error Head::read(FileAccess *p_file, BinaryInput &r_input) {
	// Owns the file from the start, so the early returns below close it.
	FileAccessRef file = p_file;
	uint8_t magic[MAGIC_LENGTH] = {};
	file->get_buffer(magic, MAGIC_LENGTH);
	is_compressed = memcmp(magic, COMPRESSED_MAGIC, MAGIC_LENGTH) == 0;
	if (is_compressed) {
		FileAccessCompressed *content = memnew(FileAccessCompressed);
		// On failure the plain file still belongs to `file`, so only the wrapper is deleted.
		const Error err = content->open_after_magic(file.ptr());
		if (err != OK) {
			memdelete(content);
			return err;
		}
		// The wrapper has the plain file now. Without the release, the reset would close it while
		// the wrapper reads from it.
		file.release();
		file.reset(content);
	} else if (memcmp(magic, MAGIC, MAGIC_LENGTH) != 0) {
		return ERR_FILE_UNRECOGNIZED;
	}
	r_input.open(file.release());
	// Read before the byte order is known, which does no harm: a number other than zero stays so
	// with its bytes reversed.
	is_big_endian = r_input.get_32() != 0;
	r_input.get_32();
	r_input.set_swapped(is_big_endian);
	major = r_input.get_32();
	minor = r_input.get_32();
	format = r_input.get_32();
	// Has to come before the version check: missing numbers read as zero and would pass for
	// version 0.
	if (r_input.is_damaged()) {
		return ERR_FILE_CORRUPT;
	}
	if (!is_supported()) {
		return ERR_FILE_UNRECOGNIZED;
	}
	type = r_input.get_string();
	return r_input.is_damaged() ? ERR_FILE_CORRUPT : OK;
}

String localize(const String &p_path) { return ProjectSettings::get_singleton()->localize_path(p_path); }

bool is_relative(const String &p_path) { return p_path.find("://") < 0 && p_path.is_rel_path(); }

// Loads the other files one by one, then makes the resources one by one.
class ResourceInteractiveLoaderBinary : public ResourceInteractiveLoader {
	OBJECT_CLASS(ResourceInteractiveLoaderBinary, ResourceInteractiveLoader);

public:
	struct ExternalResource {
		String path;
		String type;
		// Once loaded.
		Ref<Resource> resource;
	};

	// The offset is a position for `input.seek`, so it has to be shifted when the tables before it
	// change their size.
	struct InternalResource {
		String path;
		uint64_t offset;
	};

	// Names the resources that belong to the file.
	String res_path;
	Head head;
	BinaryInput input;
	Vector<ExternalResource> external_resources;
	Vector<InternalResource> internal_resources;
	// Where the tables of other files and of resources lie.
	uint64_t tables_begin = 0;
	// What lies before `tables_begin` and from here on is copied as it is when dependencies are
	// renamed.
	uint64_t tables_end = 0;
	// Other files to load instead of those that are named.
	Map<String, String> remaps;
	// ERR_FILE_EOF stands for a load that came to its end, not for a failure.
	Error error = OK;

	void open(FileAccess *p_file);

	void set_local_path(const String &p_local_path) override {}
	Ref<Resource> get_resource() override { return resource; }
	Error _poll() override;
	int get_stage() const override { return stage; }
	int get_stage_count() const override { return external_resources.size() + internal_resources.size(); }
	void set_translation_remapped(bool p_remapped) override { translation_remapped = p_remapped; }
	void get_external_resource_paths(Vector<String> *r_paths) override {
		r_paths->clear();
		for (const ExternalResource &external : external_resources) {
			r_paths->push_back(external.path);
		}
	}

private:
	bool translation_remapped = false;
	int stage = 0;
	Vector<StringName> string_map;
	// What this file's values may refer to, by number and by path; held until the load is over.
	HashMap<int, Ref<Resource>> local_resources;
	// The keys are the paths as the file writes them, since its values use the same spelling.
	HashMap<String, Ref<Resource>> named_resources;
	Ref<Resource> resource;
	// The one whose properties are being read.
	const Resource *unfinished = nullptr;

	// Also ends a successful load, with ERR_FILE_EOF. Later polls return what is stored here and
	// do nothing else.
	Error _fail(Error p_error) {
		input.close();
		error = p_error;
		return error;
	}

	String _resolve(const String &p_path) const;
	Error _load_external(ExternalResource &r_external);
	Error _load_internal(const InternalResource &p_internal, bool p_is_main);
	Error _read_properties(Resource *p_resource);

	StringName _read_name();
	Error _read_value(Variant &r_value);
	Error _read_object(Variant &r_value);
	Error _read_image(Variant &r_value);
	PoolVector<uint8_t> _read_bytes();
	NodePath _read_node_path();
};

}

void ResourceInteractiveLoaderBinary::open(FileAccess *p_file) {
	error = head.read(p_file, input);
	if (error != OK) {
		input.close();
		// An unsupported version also gives ERR_FILE_UNRECOGNIZED, so it has to be told apart
		// first to get its own message.
		FAIL_IF(!head.is_supported(), head.get_version_message(res_path));
		FAIL_IF(error == ERR_FILE_UNRECOGNIZED, "Unrecognized binary resource file: " + res_path + ".");
		FAIL_NOW("Failed to open binary resource file: " + res_path + ".");
	}
	// The reserved part between the class name and the names: 8 + 14 * 4 = 64 bytes.
	input.skip(8 + RESERVED_FIELDS * 4);

	// The argument is the least that an entry can take: 4 for a string's length, 8 below for two
	// strings, 12 for a string and an offset. This bounds the loops by the size of the file.
	for (uint32_t i = 0, count = input.get_count(4); i < count && !input.is_damaged(); ++i) {
		string_map.push_back(input.get_string());
	}
	tables_begin = input.get_position();
	for (uint32_t i = 0, count = input.get_count(8); i < count && !input.is_damaged(); ++i) {
		// The class comes first in the file but second in the struct, so it is read ahead of the
		// braces.
		const String type = input.get_string();
		external_resources.push_back({ input.get_string(), type, nullptr });
	}
	for (uint32_t i = 0, count = input.get_count(12); i < count && !input.is_damaged(); ++i) {
		const String path = input.get_string();
		internal_resources.push_back({ path, input.get<uint64_t>() });
	}
	tables_end = input.get_position();
	// A file without resources is refused too, as `_poll` takes the last one for the main
	// resource.
	if (input.is_damaged() || internal_resources.empty()) {
		_fail(ERR_FILE_CORRUPT);
		FAIL_NOW("Premature end of file (EOF): " + res_path + ".");
	}
}

Error ResourceInteractiveLoaderBinary::_poll() {
	if (error != OK) {
		return error;
	}
	// Negative while other files are left. With 2 of them and 3 resources, stages 0 and 1 load
	// files, stages 2 to 4 give 0 to 2, and 2 is the main resource.
	const int s = stage - external_resources.size();
	if (s < 0) {
		// This counts the stage and records failures itself, unlike `_load_internal`.
		return _load_external(external_resources.write[stage]);
	}
	const bool is_main = s == internal_resources.size() - 1;
	const Error err = _load_internal(internal_resources[s], is_main);
	if (err != OK) {
		return _fail(err);
	}
	++stage;
	if (is_main) {
		// This poll still returns OK; the next one returns ERR_FILE_EOF and so tells the caller to
		// stop.
		_fail(ERR_FILE_EOF);
		// Values that needed a resource hold it themselves by now, so the loader lets go of its
		// references.
		local_resources.clear();
		named_resources.clear();
	}
	return OK;
}

// Paths may count from the file's own folder.
String ResourceInteractiveLoaderBinary::_resolve(const String &p_path) const {
	const String path = is_relative(p_path) ? localize(res_path.get_base_dir().plus_file(p_path).simplify_path()) : p_path;
	const Map<String, String>::Element *remapped = remaps.find(path);
	return remapped ? remapped->get() : path;
}

Error ResourceInteractiveLoaderBinary::_load_external(ExternalResource &r_external) {
	const String path = _resolve(r_external.path);
	Error load_error = OK;
	r_external.resource = ResourceLoader::load(path, "", false, &load_error);
	if (r_external.resource.is_null()) {
		// A refused load ends everything, whatever the setting for missing resources says.
		if (load_error == ERR_UNAUTHORIZED) {
			return _fail(load_error);
		}
		if (ResourceLoader::get_abort_on_missing_resources()) {
			_fail(ERR_FILE_MISSING_DEPENDENCIES);
			FAIL_NOW_V(error, "Can't load dependency: " + path + ".");
		}
		// The load goes on with a null resource in this place. Values that refer to it become
		// null, with a warning from `_read_object`.
		ResourceLoader::notify_dependency_error(res_path, path, r_external.type);
	}
	++stage;
	return OK;
}

Error ResourceInteractiveLoaderBinary::_load_internal(const InternalResource &p_internal, bool p_is_main) {
	const bool is_local = p_internal.path.begins_with(LOCAL_PREFIX);
	const String number = is_local ? p_internal.path.right(strlen(LOCAL_PREFIX)) : String();
	// Files may hold copies of others. A stranger's copy doesn't stand for the project's own file.
	const String copied_path = ForeignLoad::is_restricted() ? String() : p_internal.path;
	const String path = p_is_main ? res_path : is_local ? res_path + "::" + number : copied_path;
	// Uses the path from the table instead of `path`, because a restricted load leaves the latter
	// empty for copies while values still refer to them by name.
	const auto remember = [&](const Ref<Resource> &p_resource) {
		if (is_local) {
			local_resources[number.to_int()] = p_resource;
		} else {
			named_resources[p_internal.path] = p_resource;
		}
	};
	if (!p_is_main) {
		// A resource that is already in memory is shared, and its bytes in the file are never
		// read. The main resource is made anew in any case.
		const Ref<Resource> cached = is_local ? _find_inner(path) : ResourceCache::get(path);
		if (cached.is_valid()) {
			remember(cached);
			return OK;
		}
	}

	// Needed even when resources lie one after the other, since a cached one before this was
	// skipped.
	input.seek(p_internal.offset);
	const String type = input.get_string();
	// Nothing else is even created: there are classes that exist once.
	const bool is_other_class = ClassDB::class_exists(type) && !ClassDB::is_parent_class(type, "Resource");
	FAIL_IF_V(is_other_class, ERR_FILE_CORRUPT, res_path + ":Resource type in resource field not a resource, type is: " + type + ".");
	FAIL_IF_V(!ForeignLoad::may_make(type), ERR_UNAUTHORIZED,
			res_path + ": Files from outside of the project bring no scripts when a text names them.");
	// With damaged input the class name may be cut short, so nothing is made from it.
	Object *created = input.is_damaged() ? nullptr : ClassDB::instance(type);
	FAIL_IF_V(!created, ERR_FILE_CORRUPT, res_path + ":Resource of unrecognized type in file: " + type + ".");
	const Ref<Resource> made(Object::cast_to<Resource>(created));
	if (made.is_null()) {
		// The failed cast left the object without an owner, so it has to be deleted by hand.
		memdelete(created);
		FAIL_NOW_V(ERR_FILE_CORRUPT, res_path + ":Resource type in resource field not a resource, type is: " + type + ".");
	}
	if (ResourceFormatLoaderBinary::resource_created_func) {
		ResourceFormatLoaderBinary::resource_created_func(made.ptr());
	}
	// The path is set before the properties, but listing and caching wait until these were read
	// without error. A half-read resource is never handed on.
	made->set_path_while_loading(path);
	unfinished = made.ptr();
	const Error err = _read_properties(made.ptr());
	if (err != OK) {
		return err;
	}
	if (p_is_main) {
		resource = _list(made, path);
		resource->set_translation_remapped(translation_remapped);
	} else {
		// What the listing returns is remembered instead of `made`, so that later values refer to
		// the same object that others get.
		remember(is_local ? _list_inner(made, path) : ResourceCache::add(made, path));
	}
	return OK;
}

Error ResourceInteractiveLoaderBinary::_read_properties(Resource *p_resource) {
	// A property takes at least 8 bytes: its name and the tag of its value.
	for (uint32_t i = 0, count = input.get_count(8); i < count; ++i) {
		const StringName name = _read_name();
		FAIL_IF_V(name == StringName(), ERR_FILE_CORRUPT);
		Variant value;
		const Error err = _read_value(value);
		if (err != OK) {
			return err;
		}
		ForeignLoad::set_property(p_resource, name, value);
	}
	// Catches a missing count as well: it reads as 0, so the loop doesn't run and the resource
	// would seem complete without properties.
	FAIL_IF_V(input.is_damaged(), ERR_FILE_CORRUPT);
	return OK;
}

StringName ResourceInteractiveLoaderBinary::_read_name() {
	const uint32_t id = input.get_32();
	// 0x80000003 announces 3 bytes of text right here; 3 is the fourth entry in the table of
	// names.
	if (id & INLINE_NAME) {
		return input.get_text(id & ~INLINE_NAME);
	}
	if (id >= uint32_t(string_map.size())) {
		// There is no error to return from here, so the damage is noted for callers that check
		// after several reads.
		input.set_damaged();
		return StringName();
	}
	return string_map[int(id)];
}

NodePath ResourceInteractiveLoaderBinary::_read_node_path() {
	const int name_count = input.get<uint16_t>();
	const uint16_t subname_word = input.get<uint16_t>();
	// Older files keep the property apart.
	const int subname_count = (subname_word & ~ABSOLUTE_PATH) + (head.format < 3);
	Vector<StringName> names[2];
	for (int i = 0; i < name_count + subname_count && !input.is_damaged(); ++i) {
		// The comparison picks the list: with 2 names, indices 0 and 1 go to the first and 2
		// onwards to the second.
		names[i >= name_count].push_back(_read_name());
	}
	return NodePath(names[0], names[1], subname_word & ABSOLUTE_PATH);
}

PoolVector<uint8_t> ResourceInteractiveLoaderBinary::_read_bytes() {
	const PoolVector<uint8_t> bytes = input.get_array<uint8_t>();
	// Passes the zeros that fill up to a multiple of 4: 3 after 5 bytes, none after 8. Without
	// this the next tag would be read from the wrong place.
	input.skip(-uint32_t(bytes.size()) % 4);
	return bytes;
}

Error ResourceInteractiveLoaderBinary::_read_image(Variant &r_value) {
	const uint32_t encoding = input.get_32();
	if (encoding == IMAGE_EMPTY) {
		r_value = Ref<Image>();
		return OK;
	}
	if (encoding == IMAGE_RAW) {
		const uint32_t width = input.get_32();
		const uint32_t height = input.get_32();
		const bool mipmaps = input.get_32() != 0;
		const uint32_t format = input.get_32();
		// The upper 8 bits of the word have to be zero; the rest is the pixel format.
		FAIL_IF_V(format >> 24, ERR_PARSE_ERROR, "Format version for encoded binary image is too new.");
		Ref<Image> image;
		image.instance();
		// The sizes are limited because one above INT32_MAX would turn negative as an int. The
		// pixels come next in the file, and as the other arguments were read beforehand, the order
		// in which arguments are evaluated doesn't matter.
		image->create(
				int(MIN<uint32_t>(width, INT32_MAX)), int(MIN<uint32_t>(height, INT32_MAX)), mipmaps, Image::Format(format), _read_bytes());
		r_value = image;
		return OK;
	}
	// Read before the encoding is judged, so that the input stands at the next value even when
	// nothing can unpack this one. The image is null then.
	const PoolVector<uint8_t> packed = _read_bytes();
	const auto unpack = encoding == IMAGE_LOSSLESS ? Image::lossless_unpacker : encoding == IMAGE_LOSSY ? Image::lossy_unpacker : nullptr;
	r_value = unpack && !input.is_damaged() ? unpack(packed) : Ref<Image>();
	return OK;
}

Error ResourceInteractiveLoaderBinary::_read_object(Variant &r_value) {
	const uint32_t kind = input.get_32();
	Ref<Resource> found;
	String path;
	switch (kind) {
		// Leaves `r_value` alone, which callers pass in as a new, empty Variant.
		case OBJECT_EMPTY: return OK;
		case OBJECT_PATH: {
			path = input.get_string();
			// A copy within this file goes before the file of that name. The path is resolved only
			// after this lookup, as the keys are unresolved.
			if (const Ref<Resource> *named = named_resources.getptr(path)) {
				found = *named;
			} else if (!input.is_damaged()) {
				path = _resolve(path);
				Error load_error = OK;
				found = ResourceLoader::load(path, "", false, &load_error);
				if (load_error == ERR_UNAUTHORIZED) {
					return load_error;
				}
			}
		} break;
		case OBJECT_LOCAL: {
			const int number = int(input.get_32());
			path = res_path + "::" + itos(number);
			// Finds only what earlier steps made. A reference to a resource further on in the file
			// gives null and a warning, and the load goes on.
			if (const Ref<Resource> *local = local_resources.getptr(number)) {
				found = *local;
			}
		} break;
		case OBJECT_EXTERNAL: {
			const uint32_t index = input.get_32();
			// A wrong index costs this one value and not the whole file.
			if (index >= uint32_t(external_resources.size())) {
				PRINT_WARNING("Broken external resource! (index out of size)");
				r_value = Variant();
				return OK;
			}
			path = external_resources[int(index)].path;
			found = external_resources[int(index)].resource;
		} break;
		default: FAIL_NOW_V(ERR_FILE_CORRUPT);
	}
	// Holding itself, a resource would never be freed.
	if (found == unfinished) {
		found.unref();
	}
	if (found.is_null()) {
		PRINT_WARNING("Couldn't load resource: " + path);
	}
	r_value = found;
	return OK;
}

Error ResourceInteractiveLoaderBinary::_read_value(Variant &r_value) {
	// Counts the nested calls, so a file can't exhaust the stack. The writer limits its values
	// with the same class.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return ERR_FILE_CORRUPT;
	}
	// A missing tag reads as 0, which is none of the tags and fails below. This ends the loops
	// over elements when the file stops early, however large their count is.
	const uint32_t tag = input.get_32();
	switch (tag) {
		case TAG_NIL: r_value = Variant(); break;
		case TAG_BOOL: r_value = input.get_32() != 0; break;
		// Without the cast, -1 would come back as 4294967295.
		case TAG_INT: r_value = int32_t(input.get_32()); break;
		case TAG_INT64: r_value = input.get<int64_t>(); break;
		case TAG_REAL: r_value = input.get<float>(); break;
		case TAG_DOUBLE: r_value = input.get<double>(); break;
		case TAG_STRING: r_value = input.get_string(); break;
		// The numbers of such a type are read one by one, as the byte order applies to each of
		// them and not to the whole.
		case TAG_VECTOR2: r_value = input.get_reals<Vector2>(); break;
		case TAG_RECT2: r_value = input.get_reals<Rect2>(); break;
		case TAG_VECTOR3: r_value = input.get_reals<Vector3>(); break;
		case TAG_PLANE: r_value = input.get_reals<Plane>(); break;
		case TAG_QUAT: r_value = input.get_reals<Quat>(); break;
		case TAG_AABB: r_value = input.get_reals<::AABB>(); break;
		case TAG_BASIS: r_value = input.get_reals<Basis>(); break;
		case TAG_TRANSFORM: r_value = input.get_reals<Transform>(); break;
		case TAG_TRANSFORM2D: r_value = input.get_reals<Transform2D>(); break;
		case TAG_COLOR: r_value = input.get_reals<Color>(); break;
		case TAG_IMAGE: return _read_image(r_value);
		case TAG_NODE_PATH: r_value = _read_node_path(); break;
		case TAG_RID: r_value = input.get_32(); break;
		case TAG_OBJECT: return _read_object(r_value);
		case TAG_DICTIONARY: {
			// Containers grow as their elements are read: a count alone is no reason to take memory.
			Dictionary entries;
			// The top bit is not part of the count: 0x80000002 means 2 entries.
			for (uint32_t i = 0, count = input.get_32() & ~INLINE_NAME; i < count; ++i) {
				Variant key, value;
				const Error err = _read_value(key) != OK || _read_value(value) != OK ? ERR_FILE_CORRUPT : OK;
				FAIL_IF_V(err, ERR_FILE_CORRUPT, "Error when trying to parse Variant.");
				entries[key] = value;
			}
			r_value = entries;
		} break;
		case TAG_ARRAY: {
			Array elements;
			for (uint32_t i = 0, count = input.get_32() & ~INLINE_NAME; i < count; ++i) {
				Variant value;
				const Error err = _read_value(value);
				FAIL_IF_V(err, ERR_FILE_CORRUPT, "Error when trying to parse Variant.");
				elements.push_back(value);
			}
			r_value = elements;
		} break;
		case TAG_BYTES: r_value = _read_bytes(); break;
		case TAG_INTS: r_value = input.get_array<int>(); break;
		case TAG_REALS: r_value = input.get_array<real_t>(); break;
		case TAG_STRINGS: {
			PoolStringArray texts;
			// Unlike for the containers above, room is taken at once. That is bounded, as a string
			// needs at least 4 bytes of the file.
			const uint32_t count = input.get_count(4);
			if (texts.resize(int(count)) == OK) {
				for (String &text : texts.write()) {
					text = input.get_string();
				}
			}
			r_value = texts;
		} break;
		case TAG_VECTOR2S: r_value = input.get_array<Vector2>(); break;
		case TAG_VECTOR3S: r_value = input.get_array<Vector3>(); break;
		case TAG_COLORS: r_value = input.get_array<Color>(); break;
		default: FAIL_NOW_V(ERR_FILE_CORRUPT);
	}
	// Checks the cases that end in a break. Images and objects return on their own, and their
	// damage shows at the next tag or at the end of the properties.
	return input.is_damaged() ? ERR_FILE_CORRUPT : OK;
}

Ref<ResourceInteractiveLoader> ResourceFormatLoaderBinary::load_interactive(
		const String &p_path, const String &p_original_path, Error *r_error) {
	if (r_error) {
		*r_error = ERR_FILE_CANT_OPEN;
	}
	Error err;
	FileAccess *file = FileAccess::open(p_path, FileAccess::READ, &err);
	FAIL_IF_V(err != OK, nullptr, "Cannot open file '" + p_path + "'.");
	Ref<ResourceInteractiveLoaderBinary> steps;
	steps.instance();
	// Has to be set before `open`, whose messages name it. The original path goes first, so that a
	// file that stands in for another passes for the one that was asked for.
	steps->res_path = localize(p_original_path.empty() ? p_path : p_original_path);
	// The loader is returned even when this fails; its `error` tells, and so does the first poll.
	steps->open(file);
	return steps;
}

void ResourceFormatLoaderBinary::get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const {
	List<String> extensions;
	if (p_type.empty()) {
		ClassDB::get_resource_extensions(&extensions);
	} else {
		ClassDB::get_extensions_for_class(p_type, &extensions);
	}
	extensions.sort();
	for (const String &extension : extensions) {
		p_extensions->push_back(extension.to_lower());
	}
}

String ResourceFormatLoaderBinary::get_resource_type(const String &p_path) const {
	FileAccess *file = FileAccess::open(p_path, FileAccess::READ);
	Head head;
	BinaryInput input;
	// Reads no further than the class name. A file that can't be opened, recognized or read that
	// far gives an empty type.
	return file && head.read(file, input) == OK ? head.type : String();
}

void ResourceFormatLoaderBinary::get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types) {
	// Reads the tables and polls nothing, so no other file is loaded. Paths are passed on as they
	// are written, relative ones too.
	const Ref<ResourceInteractiveLoaderBinary> steps = load_interactive(p_path);
	if (steps.is_null() || steps->error != OK) {
		return;
	}
	for (const ResourceInteractiveLoaderBinary::ExternalResource &external : steps->external_resources) {
		p_dependencies->push_back(p_add_types && !external.type.empty() ? external.path + "::" + external.type : external.path);
	}
}

// The same file with other tables.
Error ResourceFormatLoaderBinary::rename_dependencies(const String &p_path, const Map<String, String> &p_map) {
	const Ref<ResourceInteractiveLoaderBinary> steps = load_interactive(p_path);
	if (steps.is_null()) {
		return ERR_CANT_OPEN;
	}
	if (steps->error != OK) {
		return steps->error;
	}
	if (steps->head.format == 0) {
		PRINT_WARNING("This file is old, so it can't refactor dependencies, opening and resaving '" + p_path + "'.");
		// Here the new paths are used for loading, and saving the loaded resource then writes them
		// down.
		steps->remaps = p_map;
		const Error err = steps->wait();
		// `_poll` ends a complete load with this code, so anything else means that it broke off.
		FAIL_IF_V(err != ERR_FILE_EOF, ERR_FILE_CORRUPT);
		Ref<ResourceFormatSaverBinary> saver;
		saver.instance();
		return saver->save(p_path, steps->get_resource());
	}

	const String folder = p_path.get_base_dir();
	// Built in memory first, because the offsets depend on the size of the finished tables.
	BinaryOutput tables;
	// The rest of the file is copied unchanged, so the tables have to keep its byte order.
	tables.set_swapped(steps->head.is_big_endian);
	tables.put_32(steps->external_resources.size());
	for (const ResourceInteractiveLoaderBinary::ExternalResource &external : steps->external_resources) {
		const bool relative = is_relative(external.path);
		const String path = relative ? folder.plus_file(external.path).simplify_path() : external.path;
		const Map<String, String>::Element *renamed = p_map.find(path);
		tables.put_string(external.type);
		tables.put_string(!renamed ? external.path : relative ? folder.path_to_file(renamed->get()) : renamed->get());
	}
	tables.put_32(steps->internal_resources.size());
	Vector<int> offset_positions;
	for (const ResourceInteractiveLoaderBinary::InternalResource &internal : steps->internal_resources) {
		tables.put_string(internal.path);
		// Remembers where the offset goes; the zero below holds its 8 bytes until the shift is
		// known.
		offset_positions.push_back(tables.size());
		tables.put(uint64_t(0));
	}
	// Checked before patching: once bytes were dropped, the noted positions could lie beyond what
	// is stored.
	FAIL_IF_V(tables.is_full(), ERR_OUT_OF_MEMORY);
	const int64_t size_diff = tables.size() - int64_t(steps->tables_end - steps->tables_begin);
	for (int i = 0; i < offset_positions.size(); ++i) {
		// When the tables grow from 100 to 112 bytes, a resource at 500 moves to 512. When they
		// shrink, the negative difference wraps around in unsigned arithmetic and still gives the
		// right sum.
		tables.patch_64(offset_positions[i], steps->internal_resources[i].offset + size_diff);
	}

	Error err;
	FileAccessRef out;
	if (steps->head.is_compressed) {
		FileAccessCompressed *compressed = memnew(FileAccessCompressed);
		out.reset(compressed);
		compressed->setup_format(COMPRESSED_MAGIC, Compression::MODE_ZSTD);
		err = compressed->_open(p_path, FileAccess::WRITE);
	} else {
		out.reset(FileAccess::open_to_replace(p_path, &err));
	}
	FAIL_IF_V(err != OK, ERR_CANT_CREATE, "Cannot create file '" + p_path + "'.");

	BinaryInput &input = steps->input;
	// Copies from where the input stands up to the given position, in blocks, the last one cut to
	// what is left.
	const auto copy_until = [&](uint64_t p_end) {
		uint8_t block[16384];
		while (input.get_position() < p_end && !input.is_damaged()) {
			const int size = int(MIN<uint64_t>(sizeof(block), p_end - input.get_position()));
			input.read(block, size);
			out->store_buffer(block, size);
		}
	};
	// Starts at the very beginning, so a plain file's first 4 bytes are copied along.
	input.seek(0);
	copy_until(steps->tables_begin);
	out->store_buffer(tables.ptr(), tables.size());
	// Passes over the old tables, in whose place the new ones were just stored.
	input.seek(steps->tables_end);
	copy_until(input.get_position() + input.get_left());
	// What couldn't be read was stored as zeros, so the new file is given up.
	if (input.is_damaged()) {
		out->abandon();
		return ERR_FILE_CORRUPT;
	}
	// Both have the same path, so reading has to end before the new file takes its place.
	input.close();
	out->close();
	// Asked after closing, so that an error while the last bytes are written counts too.
	return out->get_error() == OK ? OK : ERR_CANT_CREATE;
}
