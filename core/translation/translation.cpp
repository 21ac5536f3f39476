/*
 * Decides which text is shown for a message: a Translation maps source texts to translated ones,
 * and the server chooses which translations are asked and in what order. The locale, the fallback
 * and the list of translations sit behind one lock; a lookup copies all three and works on the
 * copy. Setting a locale reduces it to one that the program knows, stores it, and only then tells
 * the listeners. At start-up apply_locale_settings has to run before load_project_translations,
 * which picks files by the current locale. The engine's own texts go through tr, which asks the
 * tool translation first.
 */
#include "core/translation/translation.h"

#include "core/base/thread.h"
#include "core/engine/main_loop.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/resources/resource_loader.h"
#include "core/text/print_string.h"
#include "core/translation/locales.h"

// The main loop hears of it on the main thread; translations are also made on threads that load.
static void notify_translation_changed() {
	MainLoop *main_loop = OS::get_singleton() ? OS::get_singleton()->get_main_loop() : nullptr;
	if (!main_loop) {
		return;
	}
	// Without a message queue the loop is told at once, on whatever thread this is.
	if (!Thread::is_main_thread() && MessageQueue::get_singleton()) {
		MessageQueue::get_singleton()->push_notification(main_loop, MainLoop::NOTIFICATION_TRANSLATION_CHANGED);
	} else {
		main_loop->notification(MainLoop::NOTIFICATION_TRANSLATION_CHANGED);
	}
}

void Translation::set_locale(const String &p_locale) {
	String new_locale = TranslationServer::normalize_locale(p_locale);
	if (!TranslationServer::is_locale_valid(new_locale)) {
		new_locale = TranslationServer::get_language_code(new_locale);
		// Set before the check, because a failed check returns from here. "zh" is not in LOCALES,
		// so it leaves `locale` as it was and "zh" here, where translate_for finds it; nobody is
		// notified then.
		unknown_language = new_locale;
		FAIL_IF(!TranslationServer::is_locale_valid(new_locale), "Invalid locale: " + new_locale + ".");
	}
	locale = new_locale;
	// "en_US" is cut to "en", which is known, so the language noted above must go again.
	unknown_language = String();
	notify_translation_changed();
}

void Translation::add_message(const StringName &p_src_text, const StringName &p_xlated_text) { messages[p_src_text] = p_xlated_text; }

void Translation::erase_message(const StringName &p_src_text) { messages.erase(p_src_text); }

const StringName *Translation::_find_message(const String &p_text) const {
	// A text that is nobody's name can't be a key.
	const StringName name = StringName::search(p_text);
	return name ? messages.getptr(name) : nullptr;
}

// The exact key wins. Otherwise the text is split at spaces, then at underscores, and the words
// are rejoined with upper, then lower first letters. "hello_world" leads to "Hello World",
// "Hello_World", "hello world" and "hello_world" once it is split at "_".
StringName Translation::get_message(const StringName &p_src_text) const {
	if (const StringName *found = messages.getptr(p_src_text)) {
		return *found;
	}
	const String text = p_src_text;
	for (const char *separator : { " ", "_" }) {
		const char *other_separator = *separator == ' ' ? "_" : " ";
		const Vector<String> words = text.split(separator, false);
		for (const bool upper : { true, false }) {
			Vector<String> changed;
			for (const String &word : words) {
				const String first = word.left(1);
				// `right(1)` is the rest of the word after its first character, so only that
				// character changes case.
				changed.push_back((upper ? first.to_upper() : first.to_lower()) + word.right(1));
			}
			for (const char *joint : { other_separator, separator }) {
				if (const StringName *found = _find_message(String(joint).join(changed))) {
					return *found;
				}
			}
		}
	}
	return StringName();
}

PoolStringArray Translation::get_message_list() const {
	PoolStringArray list;
	list.resize(messages.size());
	PoolStringArray::Write write = list.write();
	int count = 0;
	for (const auto &message : messages) {
		write[count++] = message.key;
	}
	return list;
}

PoolStringArray Translation::_get_messages() const {
	PoolStringArray list;
	// Keys and values alternate, the layout that _set_messages reads back.
	list.resize(messages.size() * 2);
	PoolStringArray::Write write = list.write();
	int count = 0;
	for (const auto &message : messages) {
		write[count++] = message.key;
		write[count++] = message.value;
	}
	return list;
}

void Translation::_set_messages(const PoolStringArray &p_messages) {
	// Checked before anything is added, so a list with a key that lacks its value changes nothing.
	// Messages that are already there stay unless the list has the same key.
	FAIL_IF(p_messages.size() % 2);
	const PoolStringArray::Read read = p_messages.read();
	for (int i = 0; i < p_messages.size(); i += 2) {
		add_message(read[i], read[i + 1]);
	}
}

void Translation::_bind_methods() {
	ClassDB::bind_method({ "set_locale", "locale" }, &Translation::set_locale);
	ClassDB::bind_method({ "get_locale" }, &Translation::get_locale);
	ClassDB::bind_method({ "add_message", "src_message", "xlated_message" }, &Translation::add_message);
	ClassDB::bind_method({ "get_message", "src_message" }, &Translation::get_message);
	ClassDB::bind_method({ "erase_message", "src_message" }, &Translation::erase_message);
	ClassDB::bind_method({ "get_message_list" }, &Translation::get_message_list);
	ClassDB::bind_method({ "get_message_count" }, &Translation::get_message_count);
	ClassDB::bind_method({ "_set_messages" }, &Translation::_set_messages);
	ClassDB::bind_method({ "_get_messages" }, &Translation::_get_messages);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_STRING_ARRAY, "messages", PROPERTY_HINT_NONE, "",
						  PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_messages", "_get_messages");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "locale"), "set_locale", "get_locale");
}

TranslationServer *TranslationServer::singleton = nullptr;

TranslationServer::TranslationServer() {
	if (!singleton) { // Scripts can make others.
		singleton = this;
	}
}

TranslationServer::~TranslationServer() {
	// A further server that a script made must not unregister the first one when it ends.
	if (singleton == this) {
		singleton = nullptr;
	}
}

String TranslationServer::normalize_locale(const String &p_locale) {
	// The separator is unified first, as LOCALES is written with "_". Renaming compares whole
	// codes: "iw" becomes "he", while "iw-IL" only becomes "iw_IL".
	const String locale = p_locale.replace("-", "_");
	for (const auto &[old_code, new_code] : RENAMED_LOCALES) {
		if (locale == old_code) {
			return new_code;
		}
	}
	return locale;
}

bool TranslationServer::is_locale_valid(const String &p_locale) {
	for (const LocaleInfo &info : LOCALES) {
		if (p_locale == info.code) {
			return true;
		}
	}
	return false;
}

// "zh_CN" gives "zh", and "en" stays "en". A code shorter than two characters is reported and
// comes back unchanged.
String TranslationServer::get_language_code(const String &p_locale) {
	FAIL_IF_V(p_locale.length() < 2, p_locale, "Invalid locale '" + p_locale + "'.");
	int end = p_locale.find_char('_');
	if (end < 0) {
		end = p_locale.find_char('-');
	}
	return end < 0 ? p_locale : p_locale.left(end);
}

// The result is an entry of LOCALES: "en_US" becomes "en", while "zh_TW" is cut to "zh", which is
// not listed either, and ends as "en" with an error.
String TranslationServer::_choose_locale(const String &p_locale) {
	const String locale = normalize_locale(p_locale);
	if (is_locale_valid(locale)) {
		return locale;
	}
	const String language = get_language_code(locale);
	print_verbose("Unsupported locale '" + p_locale + "', falling back to '" + language + "'.");
	if (is_locale_valid(language)) {
		return language;
	}
	PRINT_ERROR("Unsupported locale '" + language + "', falling back to 'en'.");
	return "en";
}

TranslationServer::Sources TranslationServer::_get_sources() const {
	const RWLockRead read(lock);
	return sources;
}

String TranslationServer::get_locale() const {
	const RWLockRead read(lock);
	return sources.locale;
}

void TranslationServer::set_locale(const String &p_locale) {
	const String locale = _choose_locale(p_locale);
	{
		// The lock ends with this block, before anyone is told: listeners will ask for the locale,
		// which takes the lock again.
		const RWLockWrite write(lock);
		sources.locale = locale;
	}
	// Counted after the new locale is stored, so whoever sees the new count also reads the new
	// locale or a later one. Setting the same locale again counts and notifies too.
	++locale_changes;
	notify_translation_changed();
	ResourceLoader::reload_translation_remaps();
}

String TranslationServer::get_locale_name(const String &p_locale) const {
	for (const LocaleInfo &info : LOCALES) {
		if (p_locale == info.code) {
			return String::utf8(info.name);
		}
	}
	return String();
}

Array TranslationServer::get_loaded_locales() const {
	Array locales;
	const Vector<Ref<Translation>> translations = _get_sources().translations;
	for (const Ref<Translation> &translation : translations) {
		// One entry for each translation, so a locale can occur several times.
		locales.push_back(translation->get_locale());
	}
	return locales;
}

void TranslationServer::add_translation(const Ref<Translation> &p_translation) {
	// Lookups call each listed translation without a test for null, so null must not get in.
	FAIL_IF(p_translation.is_null());
	const RWLockWrite write(lock);
	if (!sources.translations.has(p_translation)) {
		sources.translations.push_back(p_translation);
	}
}

void TranslationServer::remove_translation(const Ref<Translation> &p_translation) {
	const RWLockWrite write(lock);
	sources.translations.erase(p_translation);
}

void TranslationServer::clear() {
	// Declared before the lock and therefore destroyed after it is released. Translations that end
	// here can call the server without waiting for a lock that this thread holds.
	Vector<Ref<Translation>> old;
	const RWLockWrite write(lock);
	std::swap(old, sources.translations);
}

// A translation of exactly this locale goes before the first one that only shares its language.
static StringName translate_for(
		const Vector<Ref<Translation>> &p_translations, bool p_unknown_locales, const String &p_locale, const StringName &p_message) {
	const String language = TranslationServer::get_language_code(p_locale);
	StringName near_match;
	for (const Ref<Translation> &translation : p_translations) {
		// "zh" is for who reads "zh_CN".
		const String &unknown_language = translation->get_unknown_language();
		// Such a translation takes part in both passes of `translate`, under its unknown language
		// instead of what get_locale says.
		const bool is_near = unknown_language == language;
		// The first pass skips translations that have an unknown language, the second skips those
		// that have none.
		if (!is_near && unknown_language.empty() == p_unknown_locales) {
			continue;
		}
		const String its_locale = is_near ? unknown_language : translation->get_locale();
		const bool exact = its_locale == p_locale;
		// Once there is a near match, only exact locales are still asked, so among near ones the
		// first added that has the message wins.
		if (!exact && (near_match || TranslationServer::get_language_code(its_locale) != language)) {
			continue;
		}
		const StringName translated = translation->get_message(p_message);
		// An exact translation that lacks the message does not end the search; a later one may
		// have it.
		if (exact && translated) {
			return translated;
		}
		if (translated) {
			near_match = translated;
		}
	}
	return near_match;
}

StringName TranslationServer::translate(const StringName &p_message) const {
	// The copied references keep the translations alive during the lookup, even if another thread
	// clears the list meanwhile.
	const auto [locale, fallback, translations] = _get_sources();
	FAIL_IF_V(locale.length() < 2, p_message, "Could not translate message as configured locale '" + locale + "' is invalid.");
	if (translations.empty()) {
		return p_message;
	}
	// A translation into a language that nobody can choose is better than none.
	for (const bool unknown_locales : { false, true }) {
		// The fallback is asked for each message separately. With "zh_CN" and fallback "en" the
		// order is: known locales for "zh_CN", then for "en", then the unknown ones for "zh_CN",
		// then for "en".
		StringName translated = translate_for(translations, unknown_locales, locale, p_message);
		if (!translated && fallback.length() >= 2) {
			translated = translate_for(translations, unknown_locales, fallback, p_message);
		}
		if (translated) {
			return translated;
		}
	}
	return p_message;
}

StringName TranslationServer::translate_tool_message(const StringName &p_message) const {
	const StringName translated = tool_translation.is_valid() ? tool_translation->get_message(p_message) : StringName();
	return translated ? translated : p_message;
}

void TranslationServer::apply_locale_settings() {
	// A test locale that is not blank replaces the one of the system.
	const String test_locale = String(global_def("locale/test", "")).strip_edges();
	set_locale(test_locale.empty() ? OS::get_singleton()->get_locale() : test_locale);
	const String fallback = global_def("locale/fallback", "en");
	const RWLockWrite write(lock);
	// Stored as it is set, without going through _choose_locale; `translate` passes over a
	// fallback shorter than two characters.
	sources.fallback = fallback;
}

bool TranslationServer::load_translations_from_setting(const String &p_setting) {
	if (!ProjectSettings::get_singleton()->has_setting(p_setting)) {
		return false;
	}
	const PoolStringArray paths = ProjectSettings::get_singleton()->get(p_setting);
	for (const String &path : paths.read()) {
		const Ref<Translation> translation = ResourceLoader::load(path);
		// A file that can't be loaded is passed over and the others still count; the result only
		// tells whether the setting exists.
		if (translation.is_valid()) {
			add_translation(translation);
		}
	}
	return true;
}

void TranslationServer::load_project_translations() {
	const String locale = get_locale();
	// For "zh_CN" the lists are "locale/translations", "locale/translations_zh" and
	// "locale/translations_zh_CN", in this order, which is also the order in which near matches
	// are tried.
	const String language = locale.substr(0, 2);
	load_translations_from_setting("locale/translations");
	load_translations_from_setting("locale/translations_" + language);
	// For "en" both names are the same, and its list would be loaded twice.
	if (language != locale) {
		load_translations_from_setting("locale/translations_" + locale);
	}
}

void TranslationServer::_bind_methods() {
	ClassDB::bind_method({ "set_locale", "locale" }, &TranslationServer::set_locale);
	ClassDB::bind_method({ "get_locale" }, &TranslationServer::get_locale);
	ClassDB::bind_method({ "get_locale_name", "locale" }, &TranslationServer::get_locale_name);
	ClassDB::bind_method({ "translate", "message" }, &TranslationServer::translate);
	ClassDB::bind_method({ "add_translation", "translation" }, &TranslationServer::add_translation);
	ClassDB::bind_method({ "remove_translation", "translation" }, &TranslationServer::remove_translation);
	ClassDB::bind_method({ "clear" }, &TranslationServer::clear);
	ClassDB::bind_method({ "get_loaded_locales" }, &TranslationServer::get_loaded_locales);
}

String tr(const String &p_text) {
	const TranslationServer *server = TranslationServer::get_singleton();
	// Texts can be asked for before there is a server or after it is gone.
	if (!server) {
		return p_text;
	}
	const StringName text = p_text;
	const StringName translated = server->translate_tool_message(text);
	// translate_tool_message gives the text itself back when it finds nothing, so an unchanged
	// text means that the loaded translations are asked next.
	return translated && translated != text ? translated : server->translate(text);
}
