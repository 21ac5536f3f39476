#include "core/resources/resource_format_binary.h"

#include "tests/fuzz/input_file.h"

static Ref<Resource> make(const Variant &p_content) {
	const Ref<Resource> resource(memnew(Resource));
	resource->set_meta("content", p_content);
	return resource;
}

void make_seeds() {
	Dictionary entries;
	entries["key"] = Array{ 1, int64_t(1) << 40, 0.1, 0.5, true, Variant(), "text" };
	entries[Vector2(1, 2)] = Array{ Rect2(), Vector3(), Transform2D(), Plane(), Quat(), AABB(), Basis(), Transform(), Color() };
	entries[NodePath("/a/b:c")] = Array{ PoolByteArray({ 1, 2, 3 }), PoolIntArray({ 1 }), PoolRealArray({ 1 }), PoolStringArray({ "a" }),
		PoolVector2Array({ Vector2() }), PoolVector3Array({ Vector3() }), PoolColorArray({ Color() }) };
	const Ref<Resource> other = make(1);
	// InputFile has nothing at this path, so an input that refers to it meets a missing file.
	other->set_path("res://other.resource");
	// Three contents with three flag values make nine seeds. The last content nests a resource
	// within a resource, beside the one that has a path.
	for (const Variant &content : Array{ 1, entries, Array{ make(make("inner")), other } }) {
		for (const uint32_t flags : { 0, int(ResourceSaver::FLAG_BUNDLE_RESOURCES), int(ResourceSaver::FLAG_SAVE_BIG_ENDIAN) }) {
			add_written_seed([&](const String &p_path) {
				Ref<ResourceFormatSaverBinary> saver;
				saver.instance();
				saver->save(p_path, make(content), flags);
			});
		}
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	InputFile::set(p_data, p_size);
	Ref<ResourceFormatLoaderBinary> loader;
	loader.instance();
	List<String> dependencies;
	loader->get_dependencies("res://input", &dependencies, true);
	loader->get_resource_type("res://input");
	const Ref<Resource> resource = loader->load("res://input", "res://input");
}
