// Loads gettext catalogues (".po") as translations: `msgid` and `msgstr` with their continuation lines, and comments. Entries
// marked as fuzzy are left out. The header, the entry with an empty id, must be there and names the language.
#pragma once

#include "core/resources/resource_loader.h"

class FileAccess;

class TranslationLoaderPO : public ResourceFormatLoader {
	OBJECT_CLASS(TranslationLoaderPO, ResourceFormatLoader);

public:
	// Takes the file over.
	static Ref<Resource> load_translation(FileAccess *p_file, Error *r_error = nullptr);

	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("po"); }
	bool handles_type(const String &p_type) const override { return p_type == "Translation"; }
	String get_resource_type(const String &p_path) const override;
};
