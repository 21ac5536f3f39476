/*
 * Loads resources through formats registered with ResourceLoader, first with a format that touches
 * no files and then with real translation catalogues. The formats, the settings and the
 * translation server are reached from anywhere in the process, so a test that registers a format
 * removes it again, and the translation test also resets the settings it wrote. A removal left out
 * would show up as a wrong result in some later test.
 */
#include "core/io/translation_loader_po.h"
#include "core/project_settings.h"
#include "core/translation.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

// A format without files: the path says what happens.
class DreamLoader : public ResourceFormatLoader {
	OBJECT_CLASS(DreamLoader, ResourceFormatLoader);

public:
	// For a path ending in "cycle.dream" this calls back into ResourceLoader with the path whose
	// load is still running. The inner call is refused with null, and the outer load hands that
	// null on.
	Ref<Resource> load(const String &p_path, const String &p_original_path, Error *r_error) override {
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
	// The format announces "dream" in lower case, so this load also needs extensions to match
	// regardless of case.
	const Ref<Resource> first = ResourceLoader::load("/a.DREAM", "", false, &error);
	ASSERT_TRUE(first.is_valid());
	// DreamLoader returns a bare Resource, so the path must have been set by ResourceLoader.
	EXPECT_TRUE(first->get_path() == "/a.DREAM");
	EXPECT_TRUE(ResourceLoader::load("/a.DREAM") == first);
	EXPECT_FALSE(ResourceLoader::load("/a.DREAM", "", true) == first);

	Reports reports;
	EXPECT_TRUE(ResourceLoader::load("/cycle.dream").is_null());
	EXPECT_NE(reports.take().find("'/cycle.dream' is already being loaded. Cyclic reference?"), std::string::npos);
	ResourceLoader::remove_resource_format_loader(loader);
	// A path not loaded before, so that no earlier result can answer for the removed format.
	EXPECT_TRUE(ResourceLoader::load("/b.dream").is_null());
	EXPECT_NE(reports.take().find("No loader found for resource: /b.dream."), std::string::npos);
	ResourceLoader::finalize();
	EXPECT_EQ(reports.take(), "");
}

TEST(ResourceLoader, AFormatWithoutAnyWayToLoadGivesNothing) {
	const Ref<ResourceFormatLoader> empty(memnew(ResourceFormatLoader));
	EXPECT_TRUE(empty->load("/a").is_null());
	EXPECT_TRUE(empty->load_interactive("/a").is_null());
	EXPECT_FALSE(empty->recognize_path("/a.b"));

	// DreamLoader overrides only load(), so these steps come from the base class. The Ref to the
	// loader is a temporary that ends with this statement, and the steps must still work
	// afterwards. Success shows as ERR_FILE_EOF, not OK.
	const Ref<ResourceInteractiveLoader> steps = Ref<ResourceFormatLoader>(memnew(DreamLoader))->load_interactive("/a.dream");
	ASSERT_TRUE(steps.is_valid());
	EXPECT_EQ(steps->wait(), ERR_FILE_EOF);
	EXPECT_TRUE(steps->get_resource().is_valid());
}

// Settings, catalogue, server and text: the whole road.
TEST(TranslationServer, LoadsWhatTheProjectLists) {
	TemporaryDir temp;
	// The quote stays open here; each catalogue closes it after its own language code.
	const std::string header = "msgid \"\"\nmsgstr \"Language: ";
	temp.write("all.po", header + "en\"\nmsgid \"hello\"\nmsgstr \"Hello!\"\n");
	temp.write("zh.po", header + "zh_CN\"\nmsgid \"hello\"\nmsgstr \"\xe4\xbd\xa0\xe5\xa5\xbd\"\n");
	const Ref<ResourceFormatLoader> loader(memnew(TranslationLoaderPO));
	ResourceLoader::add_resource_format_loader(loader);
	ProjectSettings *settings = ProjectSettings::get_singleton();
	// Written with a hyphen, while the setting's key and the catalogue say zh_CN: the server has
	// to bring them to one form.
	settings->set("locale/test", "zh-CN");
	settings->set("locale/translations", PoolStringArray({ temp.path() + "/all.po" }));
	settings->set("locale/translations_zh_CN", PoolStringArray({ temp.path() + "/zh.po" }));

	TranslationServer *server = memnew(TranslationServer);
	server->apply_locale_settings();
	server->load_project_translations();
	EXPECT_TRUE(tr("hello") == String::utf8("\xe4\xbd\xa0\xe5\xa5\xbd"));
	// Nothing is loaded between the two lookups, so both catalogues must already be in memory.
	server->set_locale("en");
	EXPECT_TRUE(tr("hello") == "Hello!");

	memdelete(server);
	ResourceLoader::remove_resource_format_loader(loader);
	for (const char *name : { "locale/test", "locale/translations", "locale/translations_zh_CN" }) {
		settings->set(name, Variant());
	}
}
