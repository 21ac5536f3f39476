/*
 * Follows a path from the request to the resource: through remaps, import files and locales to a
 * registered format, and for saving through the list of savers. DreamLoader and DreamSaver need no
 * disk, so a test decides the outcome by path or by a counter; other tests write small files into
 * a temporary directory. The last test runs project settings, the PO format and the translation
 * server together. Formats, settings and remaps are shared by the whole process, so the tests take
 * back what they registered or set. Remaps are read from the settings on request, so a setting has
 * to be in place before the matching load call.
 */
#include "core/engine/project_settings.h"
#include "core/resources/resource_importer.h"
#include "core/resources/resource_saver.h"
#include "core/translation/translation.h"
#include "core/translation/translation_loader_po.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

// A format without files: the path says what happens.
class DreamLoader : public ResourceFormatLoader {
	OBJECT_CLASS(DreamLoader, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path, Error *r_error) override {
		// Asks for the same path while its first load is still running, which the loader must
		// detect. Other paths give a new, empty resource whose path is left for the caller to set.
		if (p_path.ends_with("cycle.dream")) {
			return ResourceLoader::load(p_path);
		}
		return memnew(Resource);
	}
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("dream"); }
};

TEST(ResourceLoader, GivesOneResourceForOnePath) {
	const Ref<ResourceFormatLoader> loader(memnew(DreamLoader));
	ResourceLoader::add_resource_format_loader(loader);
	Error error = FAILED;
	// The extension matches in capitals too, while the path keeps its spelling.
	const Ref<Resource> first = ResourceLoader::load("/a.DREAM", "", false, &error);
	ASSERT_TRUE(first.is_valid());
	EXPECT_TRUE(first->get_path() == "/a.DREAM");
	EXPECT_TRUE(ResourceLoader::load("/a.DREAM") == first);
	// With the cache bypassed, a second resource is made although the first still holds the path.
	EXPECT_FALSE(ResourceLoader::load("/a.DREAM", "", true) == first);

	Reports reports;
	const Silence silence;
	// The inner request is refused with null, which the format passes on, so the outer load fails
	// as well.
	EXPECT_TRUE(ResourceLoader::load("/cycle.dream").is_null());
	EXPECT_NE(reports.take().find("'/cycle.dream' is already being loaded. Cyclic reference?"), std::string::npos);
	ResourceLoader::remove_resource_format_loader(loader);
	EXPECT_TRUE(ResourceLoader::load("/b.dream").is_null());
	EXPECT_NE(reports.take().find("No loader found for resource: /b.dream."), std::string::npos);
	ResourceLoader::finalize();
	// A refused circle and a missing format leave nothing behind for finalize to report.
	EXPECT_EQ(reports.take(), "");
}

// A game may try again in every frame, and each box has to be closed.
TEST(ResourceLoader, TellsPlayersOnceWhatIsMissing) {
	// Error printing is turned off so that only the alert can reach the output; it is global and
	// has to be turned on again.
	print_error_enabled = false;
	testing::internal::CaptureStdout();
	for (int i = 0; i < 3; ++i) {
		EXPECT_TRUE(ResourceLoader::load("/lost.dream").is_null());
	}
	const std::string printed = testing::internal::GetCapturedStdout();
	print_error_enabled = true;
	EXPECT_NE(printed.find("ALERT"), std::string::npos);
	// The first and the last occurrence are the same only if there is just one; the line above
	// rules out that both searches found nothing.
	EXPECT_EQ(printed.find("ALERT"), printed.rfind("ALERT"));
}

TEST(ResourceLoader, AFormatWithoutAnyWayToLoadGivesNothing) {
	const Ref<ResourceFormatLoader> empty(memnew(ResourceFormatLoader));
	// The base class defines no way to load, and both calls have to end with null rather than lean
	// on each other forever.
	EXPECT_TRUE(empty->load("/a").is_null());
	EXPECT_TRUE(empty->load_interactive("/a").is_null());
	EXPECT_FALSE(empty->recognize_path("/a.b"));

	const Ref<ResourceInteractiveLoader> steps = Ref<ResourceFormatLoader>(memnew(DreamLoader))->load_interactive("/a.dream");
	ASSERT_TRUE(steps.is_valid());
	// DreamLoader defines only the plain load, so the stepwise loader is finished from the start.
	// End of file is its sign of success here.
	EXPECT_EQ(steps->wait(), ERR_FILE_EOF);
	EXPECT_TRUE(steps->get_resource().is_valid());
}

TEST(ResourceLoader, StepsLeaveThePathToOthers) {
	const Ref<ResourceFormatLoader> loader(memnew(DreamLoader));
	ResourceLoader::add_resource_format_loader(loader, true);
	const Ref<ResourceInteractiveLoader> steps = ResourceLoader::load_interactive("/a.dream");
	ASSERT_TRUE(steps.is_valid());
	// The stepwise load of this path is still open, but must not make this look like a cyclic one.
	const Ref<Resource> resource = ResourceLoader::load("/a.dream");
	EXPECT_TRUE(resource.is_valid());
	// No such file exists: this path counts because its resource is held in the cache, and
	// "/b.dream" has neither.
	EXPECT_TRUE(ResourceLoader::exists("/a.dream"));
	EXPECT_FALSE(ResourceLoader::exists("/b.dream"));
	const Ref<ResourceInteractiveLoader> cached = ResourceLoader::load_interactive("/a.dream");
	EXPECT_TRUE(cached->get_resource() == resource);
	ResourceLoader::remove_resource_format_loader(loader);
}

TEST(ResourceLoader, PathsLeadToOtherFiles) {
	TemporaryDir dir;
	dir.write("beside.x.remap", "[remap]\n\npath=\"/found.x\"\n");
	// The path stands in another section than [remap], so this file must change nothing.
	dir.write("other_tag.x.remap", "[params]\npath=\"/found.x\"\n");
	ProjectSettings *settings = ProjectSettings::get_singleton();
	TranslationServer *server = memnew(TranslationServer);
	Dictionary variants;
	// Entries are "path:locale". For zh_CN the exact match wins over the earlier "zh", and the
	// spaces around it don't matter. For "en" the first locale of that language wins, "/a-us.x".
	// The entry without a colon is skipped.
	variants["/a.x"] = Array{ "/a-us.x:en_US", "/a-gb.x:en_GB", "/a-zh.x:zh", "/a-cn.x: zh_CN ", "no locale" };
	// Offers only German, so "en" keeps "/b.x" itself.
	variants["/b.x"] = Array{ "/b-de.x:de" };
	settings->set("locale/translation_remaps", variants);
	// A flat list of pairs, source and then target. It applies after the choice of locale: with
	// "en", "/a.x" becomes "/a-us.x" and then "/packed.x".
	settings->set("path_remap/remapped_paths", PoolStringArray({ "/a-us.x", "/packed.x", "/plain.x", "/packed.x" }));
	ResourceLoader::load_translation_remaps();
	ResourceLoader::load_path_remaps();

	const struct {
		const char *locale;
		String path;
		String expected;
	} cases[] = {
		{ "zh_CN", "/a.x", "/a-cn.x" },
		{ "en", "/a.x", "/packed.x" },
		{ "en", "/b.x", "/b.x" },
		{ "en", "/plain.x", "/packed.x" },
		{ "en", dir.path("beside.x"), "/found.x" },
		{ "en", dir.path("other_tag.x"), dir.path("other_tag.x") },
	};
	for (const auto &c : cases) {
		server->set_locale(c.locale);
		EXPECT_TRUE(ResourceLoader::path_remap(c.path) == c.expected) << c.locale << " " << c.expected.utf8().get_data();
	}

	ResourceLoader::clear_path_remaps();
	ResourceLoader::clear_translation_remaps();
	Reports reports;
	const Silence silence;
	// Three entries can't form pairs, so the whole list is refused and even the complete first
	// pair has no effect.
	settings->set("path_remap/remapped_paths", PoolStringArray({ "/a.x", "/b.x", "/c.x" }));
	ResourceLoader::load_path_remaps();
	EXPECT_TRUE(reports.has("rc & 1"));
	EXPECT_TRUE(ResourceLoader::path_remap("/a.x") == "/a.x");
	settings->set("path_remap/remapped_paths", Variant());
	settings->set("locale/translation_remaps", Variant());
	memdelete(server);
}

TEST(ResourceLoader, ImportedFilesStandForTheirSources) {
	TemporaryDir dir;
	const Ref<Resource> converted(memnew(Resource));
	converted->set_name("converted");
	ASSERT_EQ(ResourceSaver::save(dir.path("converted.resource"), converted), OK);
	// A complete line of the import file; substr(5) below cuts off "path=" to reuse the quoted
	// value under another key.
	const std::string path = "path=\"" + dir.native("converted.resource") + "\"\n";
	// The entry for "pc" has to win over the unknown "nowhere" before it and over the plain path
	// after it; both of those lead to a file that doesn't exist. Reading must stop at [deps], or
	// its type would replace the right one.
	dir.write("a.png.import",
			"[remap]\nimporter=\"x\"\ntype=\"Resource\"\npath.nowhere=\"/no\"\npath.pc=" + path.substr(5) +
					"path=\"/no\"\nmetadata=7\ngroup_file=\"g\"\n[deps]\ntype=\"Other\"\n");
	const Ref<Resource> loaded = ResourceLoader::load(dir.path("a.png"));
	ASSERT_TRUE(loaded.is_valid());
	EXPECT_TRUE(loaded->get_name() == "converted");
	// The resource goes by the path of its source, not by that of the converted file.
	EXPECT_TRUE(loaded->get_path() == dir.path("a.png"));

	const ResourceFormatImporter *importer = ResourceFormatImporter::get_singleton();
	EXPECT_TRUE(importer->get_resource_type(dir.path("a.png")) == "Resource");
	EXPECT_EQ(int(importer->get_resource_metadata(dir.path("a.png"))), 7);
	EXPECT_TRUE(importer->get_import_group_file(dir.path("a.png")) == "g");
	EXPECT_TRUE(ResourceLoader::import_remap(dir.path("a.png")) == dir.path("converted.resource"));
	EXPECT_TRUE(ResourceLoader::import_remap("/b.png") == "/b.png");
	EXPECT_FALSE(importer->is_import_valid(dir.path("b.png")));

	dir.write("b.png.import", "[remap]\nvalid=false\n[deps]\n");
	// The first leads to itself and the next two to each other. The alias leads to a.png, which
	// has an import file of its own: a chain that ends is allowed.
	const std::pair<const char *, const char *> imports[] = {
		{ "itself.png", "itself.png" },
		{ "one.png", "other.png" },
		{ "other.png", "one.png" },
		{ "alias.png", "a.png" },
	};
	for (const auto &[name, target] : imports) {
		dir.write(std::string(name) + ".import", "[remap]\ntype=\"Resource\"\npath=\"" + dir.native(target) + "\"\n");
	}
	EXPECT_TRUE(ResourceLoader::load(dir.path("alias.png")).is_valid());
	Reports reports;
	const Silence silence;
	EXPECT_FALSE(importer->is_import_valid(dir.path("b.png")));
	EXPECT_TRUE(ResourceLoader::load(dir.path("b.png")).is_null());
	for (const char *name : { "itself.png", "one.png" }) {
		// Following the circle has to stop with null here, and with an empty list for the
		// dependencies.
		EXPECT_TRUE(ResourceLoader::load(dir.path(name)).is_null());
		List<String> dependencies;
		ResourceLoader::get_dependencies(dir.path(name), &dependencies);
		EXPECT_TRUE(dependencies.empty());
	}
}

// Assets that players download, and those that a delivered project carries.
TEST(ResourceLoader, ContentIsFoundWhereItLies) {
	const Ref<ResourceFormatLoader> loader(memnew(DreamLoader));
	ResourceLoader::add_resource_format_loader(loader);
	const struct {
		const char *path, *expected;
	} cases[] = {
		{ "/x/data/assets/a.dream", "res://data/assets/a.dream" },
		{ "res://x/data/assets/b.dream", "res://data/assets/b.dream" },
		// Only beside a pack.
		{ "/x/data/resource/a.dream", "/x/data/resource/a.dream" },
	};
	for (const auto &c : cases) {
		const Ref<Resource> resource = ResourceLoader::load(c.path);
		ASSERT_TRUE(resource.is_valid());
		EXPECT_STREQ(resource->get_path().utf8().get_data(), c.expected);
	}
	ResourceLoader::remove_resource_format_loader(loader);
}

// Remembers where the resource was while it was saved, and fails as often as it is told to.
class DreamSaver : public ResourceFormatSaver {
	OBJECT_CLASS(DreamSaver, ResourceFormatSaver);

public:
	String path_while_saving;
	// Counts down with every save, even below zero: with 2, two saves fail and all later ones
	// succeed.
	int failures = 0;

	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) override {
		path_while_saving = p_resource->get_path();
		return failures-- > 0 ? ERR_BUSY : OK;
	}
	// Accepts every resource, so the extension alone decides whether this format is asked.
	bool recognize(const Ref<Resource> &p_resource) const override { return true; }
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override {
		p_extensions->push_back("dream");
	}
};

TEST(ResourceSaver, TheFirstFormatThatSucceedsIsEnough) {
	const Ref<DreamSaver> first(memnew(DreamSaver));
	const Ref<DreamSaver> second(memnew(DreamSaver));
	ResourceSaver::add_resource_format_saver(second);
	// The flag puts it ahead of the saver that was added before it.
	ResourceSaver::add_resource_format_saver(first, true);
	const Ref<Resource> resource(memnew(Resource));
	resource->set_path("/old.dream");
	// Enough for both saves below. In the first one the other saver steps in; in the second that
	// one fails too, and its error is returned.
	first->failures = 2;
	EXPECT_EQ(ResourceSaver::save("/new.DREAM", resource, ResourceSaver::FLAG_CHANGE_PATH), OK);
	EXPECT_TRUE(second->path_while_saving == "/new.DREAM");
	// The new path applies only while the savers run. The resource gets its old one back, after
	// success as after failure.
	EXPECT_TRUE(resource->get_path() == "/old.dream");
	second->failures = 1;
	EXPECT_EQ(ResourceSaver::save("/new.dream", resource, ResourceSaver::FLAG_CHANGE_PATH), ERR_BUSY);
	EXPECT_TRUE(resource->get_path() == "/old.dream");
	EXPECT_EQ(ResourceSaver::save("/new.nightmare", resource), ERR_FILE_UNRECOGNIZED);
	ResourceSaver::remove_resource_format_saver(first);
	ResourceSaver::remove_resource_format_saver(second);
}

// Settings, catalogue, server and text: the whole road.
TEST(TranslationServer, LoadsWhatTheProjectLists) {
	TemporaryDir temp;
	// A PO file begins with an empty msgid whose text holds the header. The string is left open
	// here, and each file completes it with its own locale.
	const std::string header = "msgid \"\"\nmsgstr \"Language: ";
	temp.write("all.po", header + "en\"\nmsgid \"hello\"\nmsgstr \"Hello!\"\n");
	temp.write("zh.po", header + "zh_CN\"\nmsgid \"hello\"\nmsgstr \"\xe4\xbd\xa0\xe5\xa5\xbd\"\n");
	const Ref<ResourceFormatLoader> loader(memnew(TranslationLoaderPO));
	ResourceLoader::add_resource_format_loader(loader);
	ProjectSettings *settings = ProjectSettings::get_singleton();
	// Written with a hyphen, while the list for this locale is named with an underscore; applying
	// the settings has to bring the two together.
	settings->set("locale/test", "zh-CN");
	settings->set("locale/translations", PoolStringArray({ temp.path() + "/all.po" }));
	settings->set("locale/translations_zh_CN", PoolStringArray({ temp.path() + "/zh.po" }));

	TranslationServer *server = memnew(TranslationServer);
	// Must come before loading, because the name of the second list depends on the current locale.
	server->apply_locale_settings();
	server->load_project_translations();
	EXPECT_TRUE(tr("hello") == String::utf8("\xe4\xbd\xa0\xe5\xa5\xbd"));
	// Both files are loaded by now, so changing the locale is enough.
	server->set_locale("en");
	EXPECT_TRUE(tr("hello") == "Hello!");

	memdelete(server);
	ResourceLoader::remove_resource_format_loader(loader);
	for (const char *name : { "locale/test", "locale/translations", "locale/translations_zh_CN" }) {
		settings->set(name, Variant());
	}
}
