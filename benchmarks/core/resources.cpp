/*
 * Times loading and saving a file of 10,000 small resources inside one outer resource, against
 * building the same objects in memory. The operating system, file access, engine and settings
 * objects are made first and taken down after the measurement.
 */
#include "benchmarks/benchmark.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/register_core_types.h"
#include "core/resources/resource_format_binary.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "tests/headless_os.h"

static constexpr int COUNT = 10000;

static Ref<Resource> _make(const Variant &p_content) {
	const Ref<Resource> resource(memnew(Resource));
	resource->set_name("name");
	resource->set_meta("content", p_content);
	return resource;
}

static Ref<Resource> _make_all() {
	Array resources;
	for (int i = 0; i < COUNT; ++i) {
		// Each number becomes the metadata of its own resource. The array of them all then becomes
		// the metadata of the outer one.
		resources.push_back(_make(i));
	}
	return _make(resources);
}

// The yardstick makes the same objects without a file.
static void _measure() {
	const String path = "/tmp/quenra-benchmark.resource";
	const Ref<Resource> all = _make_all();
	Ref<ResourceFormatSaverBinary> saver;
	saver.instance();
	Ref<ResourceFormatLoaderBinary> loader;
	loader.instance();
	// The file must exist before the first timed load.
	saver->save(path, all);
	// The yardstick's time includes destroying the objects, as the temporary dies at the end of
	// the statement.
	compare(
			"load 10,000 resources from one file", 0, [&] { keep(loader->load(path, path)); }, [] { keep(_make_all()); });
	compare(
			"save 10,000 resources into one file", 0, [&] { saver->save(path, all); }, [] { keep(_make_all()); });
	remove(path.utf8().get_data());
}

BENCHMARK(resources) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);
	// A function of its own, so that its references are gone before the singletons are deleted.
	_measure();
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
