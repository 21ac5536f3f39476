// Translated texts. A `Translation` is a resource that holds the messages of one locale; the `TranslationServer` knows the
// current locale, keeps the translations that are loaded, and looks messages up in them.
//
// Locale codes are "en" or "zh_CN": a language, then optionally "_" and a country. Any thread may use the server. A `Translation` may be
// filled on the thread that loads it, and belongs to the main thread once it is in use; others only ask it for messages.
#pragma once

#include "core/base/rw_lock.h"
#include "core/containers/hash_map.h"
#include "core/object/resource.h"

#include <atomic>

class Translation : public Resource {
	OBJECT_CLASS(Translation, Resource);
	RESOURCE_EXTENSION("translation");

	String locale = "en";
	String unknown_language;
	HashMap<StringName, StringName> messages;

	const StringName *_find_message(const String &p_text) const;
	PoolStringArray _get_messages() const;
	void _set_messages(const PoolStringArray &p_messages);

protected:
	static void _bind_methods();

public:
	// A code that is not known is cut to its language; when that is not known either, the old one stays.
	void set_locale(const String &p_locale);
	String get_locale() const { return locale; }
	// The language of the messages when it is not a known locale, whatever `get_locale` says; else empty.
	const String &get_unknown_language() const { return unknown_language; }

	void add_message(const StringName &p_src_text, const StringName &p_xlated_text);
	void erase_message(const StringName &p_src_text);
	// Empty when there is none. Also finds messages whose words begin in the other case, or are joined by spaces instead of
	// underscores and the other way round.
	virtual StringName get_message(const StringName &p_src_text) const;
	PoolStringArray get_message_list() const;
	int get_message_count() const { return messages.size(); }
};

class TranslationServer : public Object {
	OBJECT_CLASS(TranslationServer, Object);

	static TranslationServer *singleton;
	static inline std::atomic<uint32_t> locale_changes = 0;

	struct Sources {
		String locale = "en";
		// Asked when no translation of the locale has a message.
		String fallback;
		// In the order in which they were added; none is null.
		Vector<Ref<Translation>> translations;
	};

	// Held only to copy or to change the sources: translations that end, and listeners, may run scripts.
	RWLock lock;
	Sources sources;
	String tool_locale;
	Ref<Translation> tool_translation;

	static String _choose_locale(const String &p_locale);
	Sources _get_sources() const;

protected:
	static void _bind_methods();

public:
	static TranslationServer *get_singleton() { return singleton; }
	TranslationServer();
	~TranslationServer();

	// Codes: "-" becomes "_", and a code that was renamed its new form.
	static String normalize_locale(const String &p_locale);
	static bool is_locale_valid(const String &p_locale);
	static String get_language_code(const String &p_locale);

	// Falls back to the code's language, then to "en", and tells the main loop and the translated resources.
	void set_locale(const String &p_locale);
	String get_locale() const;
	// How often the locale was set, for those that are out of reach when the main loop is told.
	static uint32_t get_locale_changes() { return locale_changes; }
	void hvk_set_tool_locale(const String &p_locale) { tool_locale = _choose_locale(p_locale); }
	String get_locale_name(const String &p_locale) const;
	Array get_loaded_locales() const;

	void add_translation(const Ref<Translation> &p_translation);
	void remove_translation(const Ref<Translation> &p_translation);
	void clear();

	// The message itself when nobody can translate it.
	StringName translate(const StringName &p_message) const;
	StringName translate_tool_message(const StringName &p_message) const;

	// At start-up: the project's locale and its fallback, then the translations it lists for that locale.
	void apply_locale_settings();
	void load_project_translations();
	// Loads the files that a project setting lists; false when there is no such setting.
	bool load_translations_from_setting(const String &p_setting);
};

// For the engine's own texts.
String tr(const String &p_text);
