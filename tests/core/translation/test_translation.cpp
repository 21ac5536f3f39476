/*
 * Checks the way of a message from catalogue to screen: locale codes are normalised, translations
 * hold messages and tell the main loop of changes, and the server picks among translations by
 * locale. The packed form and the PO loader are fed good and broken input, as both read data from
 * outside. Several tests set up objects the rest of the program reaches globally, such as the
 * server behind tr, and take them down again at the end.
 */
#include "core/base/thread.h"
#include "core/engine/main_loop.h"
#include "core/files/file_access_memory.h"
#include "core/object/message_queue.h"
#include "core/translation/compressed_translation.h"
#include "core/translation/translation.h"
#include "core/translation/translation_loader_po.h"
#include "libraries/misc/smaz/smaz.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

// The locale goes through the setter, so a code that cannot be chosen is already replaced: "fr"
// and "ru" both end as "en" in the tests below.
static Ref<Translation> make_translation(const char *p_locale, const char *p_from, const char *p_to) {
	Ref<Translation> translation;
	translation.instance();
	translation->set_locale(p_locale);
	translation->add_message(p_from, p_to);
	return translation;
}

TEST(Locale, CodesAreNormalisedAndCut) {
	const struct {
		const char *code;
		const char *normal;
		// Judged on the whole code: "zh_CN" is valid, "zh" alone is not.
		bool valid;
		const char *language;
	} cases[] = {
		{ "zh-CN", "zh_CN", true, "zh" },
		{ "en-US", "en_US", false, "en" },
		{ "iw", "he", false, "he" },
		{ "in-ID", "in_ID", false, "in" },
		{ "zh", "zh", false, "zh" },
		{ "EN", "EN", false, "EN" },
		{ "_x", "_x", false, "" },
		{ "e", "e", false, "e" },
	};
	for (const auto &c : cases) {
		// An old code is replaced only when it stands alone: "iw" becomes "he", but "in-ID" merely
		// gets its underscore.
		const String normal = TranslationServer::normalize_locale(c.code);
		EXPECT_TRUE(normal == c.normal) << c.code;
		EXPECT_EQ(TranslationServer::is_locale_valid(normal), c.valid) << c.code;
		EXPECT_TRUE(TranslationServer::get_language_code(normal) == c.language) << c.code;
	}
	// The language is cut off at a hyphen too, so the code need not be normalised first.
	EXPECT_TRUE(TranslationServer::get_language_code("pt-BR") == "pt");
}

TEST(Translation, FindsMessagesWrittenInOtherWays) {
	const Ref<Translation> translation = make_translation("en", "Open_File", "X");
	// Lookup ignores case and treats underscores and runs of spaces alike. A gap must still be a
	// gap, so "openfile" finds nothing.
	for (const char *text : { "Open_File", "open file", "Open File", "open_file", "open  file" }) {
		EXPECT_TRUE(translation->get_message(text) == "X") << text;
	}
	EXPECT_TRUE(translation->get_message("openfile").empty());
	// Added after the lookups above, so whatever they prepared must not hide a later message.
	translation->add_message("close file", "Y");
	EXPECT_TRUE(translation->get_message("Close_File") == "Y");
}

TEST(Translation, KeepsItsMessagesAsPairs) {
	const Ref<Translation> translation = make_translation("fr", "a", "1");
	EXPECT_TRUE(translation->get_locale() == "en");
	// Keys and texts alternate. The new list replaces the old one entirely: "a" was "1" and is now
	// "3".
	translation->set("messages", PoolStringArray({ "b", "2", "a", "3" }));
	// A list of odd length has a key without a text; it is refused as a whole and the four entries
	// stay.
	translation->set("messages", PoolStringArray({ "odd" }));
	const PoolStringArray messages = translation->get("messages");
	// Must stop here on a wrong size, as the next line reads up to index 3.
	ASSERT_EQ(messages.size(), 4);
	EXPECT_TRUE(messages[0] == "a" && messages[1] == "3" && messages[2] == "b" && messages[3] == "2");
	translation->erase_message("a");
	EXPECT_EQ(translation->get_message_count(), 1);
}

class ListeningLoop : public MainLoop {
	OBJECT_CLASS(ListeningLoop, MainLoop);

protected:
	// The comparison adds 1 or 0, so other notifications leave the count alone.
	void _notification(int p_what) { changes += p_what == NOTIFICATION_TRANSLATION_CHANGED; }

public:
	int changes = 0;
};

TEST(Translation, TellsTheMainLoopOnItsOwnThread) {
	MessageQueue queue;
	ListeningLoop *loop = memnew(ListeningLoop);
	HeadlessOS::get()->main_loop = loop;
	make_translation("en", "a", "b");
	// On the main thread the notification arrives at once. Setting the locale and adding the
	// message bring one between them.
	EXPECT_EQ(loop->changes, 1);

	Thread loading;
	loading.start([](void *) { make_translation("en", "a", "b"); }, nullptr);
	// The thread must be done before the count is read; otherwise an unchanged count would prove
	// nothing about the queue.
	loading.wait_to_finish();
	EXPECT_EQ(loop->changes, 1);
	// What the other thread left in the queue reaches the loop only now, on this thread.
	queue.flush();
	EXPECT_EQ(loop->changes, 2);

	// Cleared before the loop is deleted, so that HeadlessOS never points to a dead loop.
	HeadlessOS::get()->main_loop = nullptr;
	memdelete(loop);
}

TEST(TranslationServer, AsksTheLocaleThenTheFallback) {
	TranslationServer *server = memnew(TranslationServer);
	server->set_locale("zh-CN");
	EXPECT_TRUE(server->get_locale() == "zh_CN");
	EXPECT_TRUE(server->get_locale_name("zh_CN") == "Chinese (China)");
	server->add_translation(make_translation("zh_CN", "yes", "shi"));
	// Comes after all others, as nobody can choose its language.
	const Ref<Translation> russian = make_translation("ru", "no", "Nyet");
	russian->add_message("perhaps", "Mozhet byt");
	server->add_translation(russian);
	EXPECT_TRUE(russian->get_locale() == "en");
	const Ref<Translation> english = make_translation("en", "no", "No!");
	server->add_translation(english);
	// The same object again and a null are both ignored. The count of 3 is one for each
	// translation, with "en" in it twice.
	server->add_translation(english);
	server->add_translation(nullptr);
	EXPECT_EQ(server->get_loaded_locales().size(), 3);

	EXPECT_TRUE(server->translate("yes") == "shi" && tr("yes") == "shi");
	// "en" has this message, but it is not asked while "zh_CN" is chosen; the message comes back
	// as it was.
	EXPECT_TRUE(server->translate("no") == "no");
	// Nobody can choose "zh" either, but who reads "zh_CN" reads that, rather than another language.
	server->add_translation(make_translation("zh", "no", "bu"));
	EXPECT_TRUE(server->translate("no") == "bu");
	server->set_locale("fr");
	// An unknown locale turns into "en". Both "en" translations know "no", and the English one
	// wins although the Russian one was added first; "perhaps" then falls through to the Russian
	// one.
	EXPECT_TRUE(server->get_locale() == "en" && server->translate("no") == "No!");
	EXPECT_TRUE(server->translate("perhaps") == "Mozhet byt");
	memdelete(server);
	// Without a server, tr gives the message back untouched.
	EXPECT_TRUE(tr("no") == "no");
}

TEST(Smaz, Unpacks) {
	const struct {
		// A plain byte is an index into a fixed word list, 0 being a space. Byte fe is followed by
		// one literal character; ff by a length less one and then the characters, so 2 announces
		// "ABC". An escape cut short ends the text: with ff, 9 and "x", ten characters are
		// promised and one is there, so only "e" remains.
		std::string packed;
		std::string text;
	} cases[] = {
		{ { 1, 0, 2 }, "the e" },
		{ { '\xfe', 'A', '\xff', 2, 'A', 'B', 'C' }, "AABC" },
		{ { 67 }, "http://" },
		{ { 2, '\xfe' }, "e" },
		{ { 2, '\xff' }, "e" },
		{ { 2, '\xff', 9, 'x' }, "e" },
	};
	for (const auto &c : cases) {
		char text[16];
		const int size = decompress_smaz(c.packed.data(), int(c.packed.size()), text, sizeof(text));
		EXPECT_EQ(std::string(text, size), c.text);
	}
	char small[2];
	// "the" needs three characters and the buffer has two. A result above the buffer size says
	// that it did not fit, so callers must check it before using it as a length.
	EXPECT_EQ(decompress_smaz("\x01", 1, small, 2), 3);
}

// One slot, one bucket with the messages "a" and "b", one text packed and one plain; then everything that can be wrong.
TEST(CompressedTranslation, FindsMessagesAndSurvivesBadTables) {
	// The keys are hashed with 7 because the bucket below names 7 as its seed; change one and the
	// other must follow.
	const int key_a = int(PHashTranslation::hash(7, "a")), key_b = int(PHashTranslation::hash(7, "b"));
	const PoolByteArray strings = { 1, 0, 2, 'B' };
	const auto look_up = [&strings](const PoolIntArray &p_hash_table, const PoolIntArray &p_buckets, const char *p_message) {
		Ref<PHashTranslation> translation;
		translation.instance();
		translation->set("hash_table", p_hash_table);
		translation->set("bucket_table", p_buckets);
		translation->set("strings", strings);
		return String(translation->get_message(p_message));
	};
	// Two messages and the seed 7, then four numbers for each: key, offset into strings, packed
	// size and full size. "a" takes 3 bytes from 0 and unpacks to 5 characters; "b" has equal
	// sizes, so its byte at 3 is plain text.
	const PoolIntArray good = { 2, 7, key_a, 0, 3, 5, key_b, 3, 1, 1 };
	EXPECT_TRUE(look_up({ 0 }, good, "a") == "the e");
	EXPECT_TRUE(look_up({ 0 }, good, "b") == "B");
	// With a single slot every message lands in this bucket, so only comparing the keys keeps "c"
	// out.
	EXPECT_TRUE(look_up({ 0 }, good, "c") == "");

	// The bucket table has 10 numbers: 10 is just past the end, and at 9 a count is left but no
	// seed behind it.
	for (const int slot : { -1, -5, 9, 10, INT32_MAX }) {
		EXPECT_TRUE(look_up({ slot }, good, "a") == "") << slot;
	}
	// In turn: counts that are zero, negative or larger than the table, offsets outside the
	// strings, an offset and size that overflow when added, negative sizes, a huge full size, and
	// no table at all. In the fifth row, 2 + 3 goes beyond the 4 bytes of strings.
	const PoolIntArray bad[] = {
		{ 0, 7, key_a, 0, 3, 5 },
		{ -1, 7, key_a, 0, 3, 5 },
		{ INT32_MAX, 7, key_b, 0, 3, 5, key_a },
		{ 1, 7, key_a, -1, 3, 5 },
		{ 1, 7, key_a, 2, 3, 5 },
		{ 1, 7, key_a, INT32_MAX, INT32_MAX, 5 },
		{ 1, 7, key_a, 0, -3, -3 },
		{ 1, 7, key_a, 0, 3, INT32_MAX },
		{},
	};
	for (const PoolIntArray &buckets : bad) {
		EXPECT_TRUE(look_up({ 0 }, buckets, "a") == "");
	}
	// Unpacks to more than it says.
	EXPECT_TRUE(look_up({ 0 }, { 1, 7, key_a, 0, 3, 4 }, "a") == "the ");
}

static Ref<Translation> read_po(const std::string &p_text, Error *r_error = nullptr) {
	FileAccessMemory *file = memnew(FileAccessMemory);
	// The file gets a pointer to the caller's text, which outlives the loading done in this
	// function.
	file->open_custom(reinterpret_cast<const uint8_t *>(p_text.data()), int(p_text.size()));
	return TranslationLoaderPO::load_translation(file, r_error);
}

TEST(TranslationLoaderPO, ReadsACatalogue) {
	Error error = FAILED;
	// The catalogue mixes both kinds of line end and has none after its last line. The header
	// counts although marked fuzzy, while a fuzzy message is left out; the word "fuzzy" in a "#."
	// comment marks nothing. Neighbouring strings join, and what follows a closing quote is
	// ignored.
	const Ref<Translation> translation = read_po("# made by hand\r\n"
												 "#, fuzzy\r\n"
												 "msgid \"\"\r\n"
												 "msgstr \"\"\r\n"
												 "\"Language: zh-CN\\n\"\r\n"
												 "\r\n"
												 "#. Name of the fuzzy bear\nmsgid \"a\" ignored\n\"b\"\nmsgstr \"c\"\n\"d\"\n"
												 "#, fuzzy\nmsgid \"left out\"\nmsgstr \"x\"\n"
												 "msgid \"C:\\\\\"\nmsgstr \"say \\\"hi\\\"\\n\"",
			&error);
	ASSERT_TRUE(translation.is_valid());
	EXPECT_EQ(error, OK);
	EXPECT_TRUE(translation->get_locale() == "zh_CN");
	EXPECT_EQ(translation->get_message_count(), 2);
	EXPECT_TRUE(translation->get_message("ab") == "cd");
	EXPECT_TRUE(translation->get_message("C:\\") == "say \"hi\"\n");
}

TEST(TranslationLoaderPO, TakesContextsAndPluralsForPlainMessages) {
	const Ref<Translation> translation = read_po("msgid \"\"\nmsgstr \"Language: en\\n\"\n"
												 "msgid \"File\"\nmsgstr \"Akte\"\n"
												 "msgctxt \"menu\"\nmsgid \"File\"\nmsgstr \"Datei\"\n"
												 "#, fuzzy\nmsgctxt \"menu\"\nmsgid \"Edit\"\nmsgstr \"x\"\n"
												 "msgctxt \"menu\"\nmsgid \"Open\"\nmsgstr \"Auf\"\n"
												 "msgid \"%d apple\"\nmsgid_plural \"%d \"\n\"apples\"\n"
												 "msgstr[0] \"%d Apfel\"\nmsgstr[1] \"%d \"\n\"Aepfel\"\n"
												 "msgid \"%d sheep\"\nmsgid_plural \"%d sheep\"\nmsgstr[0] \"%d Schaf\"\n");
	ASSERT_TRUE(translation.is_valid());
	// "File" in a context does not replace the plain one, "Open" exists only in a context and is
	// taken, and the fuzzy "Edit" is not. Apples give a message for each form; sheep, alike in
	// both, give one.
	EXPECT_EQ(translation->get_message_count(), 5);
	const char *const messages[][2] = { { "File", "Akte" }, { "Open", "Auf" }, { "%d apple", "%d Apfel" }, { "%d apples", "%d Aepfel" },
		{ "%d sheep", "%d Schaf" } };
	for (const auto &[text, translated] : messages) {
		EXPECT_TRUE(translation->get_message(text) == translated) << text;
	}
}

TEST(TranslationLoaderPO, SaysWhereACatalogueIsBroken) {
	const std::string header = "msgid \"\"\nmsgstr \"Language: en\"\n";
	const struct {
		std::string text;
		// The file in memory has no path, so nothing stands before the colon and the line number.
		const char *message;
	} cases[] = {
		{ "msgid \"Hello\"\nmsgstr \"x\"\n", "No config found in file: ." },
		{ header + "msgctxt \"x\"\n", "Unexpected EOF while reading 'msgid' at: :4" },
		{ header + "msgid \"a\"\nmsgid_plural \"b\"\nmsgid \"c\"\n", "Unexpected 'msgid', was expecting 'msgstr' while parsing: :5" },
		{ header + "msgid \"a\"\nmsgstr[0] \"b\"\n", "Invalid line '[0] \"b\"' while parsing: :4" },
		{ header + "msgstr \"a\"\n", "Unexpected 'msgstr', was expecting 'msgid' while parsing: :3" },
		{ header + "msgid \"a\\\"\n", "Expected '\"' at end of message while parsing: :3" },
		{ header + "msgid \"a\"\n", "Unexpected EOF while reading 'msgid' at: :4" },
		{ "\"text\"\n", "Invalid line '\"text\"' while parsing: :1" },
	};
	for (const auto &c : cases) {
		Reports reports;
		Error error = OK;
		EXPECT_TRUE(read_po(c.text, &error).is_null()) << c.text;
		EXPECT_EQ(error, ERR_FILE_CORRUPT);
		// Only the end is compared, as the report may begin with more than the message.
		EXPECT_TRUE(reports.take().ends_with(c.message)) << c.text;
	}
}
