/*
 * Runs text through its escaped forms and back, then checks digests, block encryption and Base64
 * against known results. The String methods are called through small tables of input and expected
 * text, and where an escape has an inverse, some texts make the round trip. The CryptoCore tests
 * work on raw buffers with explicit lengths and check the returned error codes as well as the
 * bytes.
 */
#include "core/crypto/crypto_core.h"
#include "tests/core/text/text_cases.h"

TEST(StringEscape, Backslashes) {
	expect_texts(
			{ { "\t\"?'", "\\t\\\"\\?\\'" }, { "a\\n", "a\\\\n" }, { "plain", "plain" } }, [](const String &t) { return t.c_escape(); });
	// An escaped backslash is taken as a pair, so the n after it stays a letter and does not
	// become a line break. Unknown escapes and a lone backslash at the end are kept.
	expect_texts({ { "\\\\n", "\\n" }, { "\\n\\", "\n\\" }, { "\\q\\a", "\\q\a" } }, [](const String &t) { return t.c_unescape(); });
	// Line breaks stay as they are here; only quotes and backslashes are escaped.
	expect_texts({ { "a\"\n\\", "a\\\"\n\\\\" } }, [](const String &t) { return t.c_escape_multiline(); });
	expect_texts({ { "\v\t\x01\"é/", "\\u000b\\t\\u0001\\\"é/" } }, [](const String &t) { return t.json_escape(); });

	String every;
	for (CharType c = 1; c < 0x180; ++c) {
		every += c;
		// A backslash between all units puts one in front of letters such as n and t, where
		// unescaping in the wrong order would make a control character.
		every += u'\\';
	}
	EXPECT_TRUE(every.c_escape().c_unescape() == every);
}

TEST(StringEscape, Xml) {
	// One pass only: "&amp;lt;" gives "&lt;" and not "<". At the end of the text a numeric
	// reference may lack its semicolon, a named one may not.
	expect_texts({ { "&amp;lt;", "&lt;" }, { "&#65;&#x41;", "AA" }, { "&#65", "A" }, { "&foo; &", "&foo; &" }, { "&gt", "&gt" },
						 { "&quot;&apos;&gt;", "\"'>" } },
			[](const String &t) { return t.xml_unescape(); });
	expect_texts({ { "<a'&\">", "&lt;a'&amp;\"&gt;" } }, [](const String &t) { return t.xml_escape(); });
	// Quotes are escaped only when the argument is true, as the row above shows.
	const String text = "<a b='1' c=\"&\">";
	EXPECT_TRUE(text.xml_escape(true).xml_unescape() == text);
}

TEST(StringEscape, Urls) {
	expect_texts({ { "a é~", "a%20%C3%A9~" } }, [](const String &t) { return t.http_escape(); });
	// Lower-case hex digits, unlike http_escape().
	expect_texts({ { "a é~", "a%20%c3%a9~" } }, [](const String &t) { return t.percent_encode(); });
	// Only upper-case hex digits are decoded, so the output of percent_encode() needs
	// percent_decode(), which takes both. Bytes that are not valid UTF-8 when put together give an
	// empty text.
	expect_texts({ { "%41", "A" }, { "%C3%A9 中文", "é 中文" }, { "%c3%a9", "%c3%a9" }, { "x%4", "x%4" }, { "%4z", "4z" }, { "%C3x", "" } },
			[](const String &t) { return t.http_unescape(); });
	// A decoded zero byte ends the text.
	expect_texts({ { "%c3%A9中", "é中" }, { "%zz", "zz" }, { "a%", "a%" }, { "%ff", "" }, { "a%00b", "a" } },
			[](const String &t) { return t.percent_decode(); });
}

TEST(StringEscape, Quotes) {
	expect_texts(
			{ { "\"", "" }, { "'a'", "a" }, { "'a\"", "'a\"" }, { "", "" }, { "\"\"", "" } }, [](const String &t) { return t.unquote(); });
	// A bracket forces quotes at the start of a name but not inside it. Units outside ASCII force
	// them too.
	expect_texts({ { "a b", "\"a b\"" }, { "ab", "ab" }, { "a=\"", "\"a=\\\"\"" }, { "é", "\"é\"" }, { "", "" }, { "a;b", "\"a;b\"" },
						 { "[a]", "\"[a]\"" }, { "a[0]", "a[0]" } },
			[](const String &t) { return t.property_name_encode(); });
	expect_texts({ { "a\nb", "ab" }, { "\n", "" }, { "ab", "ab" } }, [](const String &t) { return t.strip_escapes(); });
}

TEST(StringEscape, Digests) {
	expect_texts({ { "", "d41d8cd98f00b204e9800998ecf8427e" }, { "abc", "900150983cd24fb0d6963f7d28e17f72" } },
			[](const String &t) { return t.md5_text(); });
	expect_texts({ { "abc", "a9993e364706816aba3e25717850c26c9cd0d89d" } }, [](const String &t) { return t.sha1_text(); });
	expect_texts({ { "abc", "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad" } },
			[](const String &t) { return t.sha256_text(); });
	// Digests are taken over the UTF-8 bytes, so hashing those bytes directly and hashing the text
	// must agree.
	const Vector<uint8_t> digest = String::utf8("é").md5_buffer();
	EXPECT_TRUE(String::md5(digest.ptr()) == String("%C3%A9").http_unescape().md5_text());
	EXPECT_EQ(String("abc").sha256_buffer().size(), 32);
}

TEST(CryptoCore, DigestsInPieces) {
	const uint8_t *abc = reinterpret_cast<const uint8_t *>("abc");
	uint8_t digest[32], expected[32];
	CryptoCore::SHA256Context sha256;
	ASSERT_EQ(sha256.start(), OK);
	sha256.update(abc, 1);
	// How the input is divided must not matter: one byte and then two give the digest of "abc" in
	// a single call.
	sha256.update(abc + 1, 2);
	ASSERT_EQ(sha256.finish(digest), OK);
	CryptoCore::sha256(abc, 3, expected);
	EXPECT_EQ(memcmp(digest, expected, 32), 0);
	EXPECT_EQ(CryptoCore::md5(abc, -1, digest), FAILED);
}

// The example of the cipher's standard.
TEST(CryptoCore, EncryptsBlocks) {
	uint8_t key[32], source[16], block[16], back[16];
	for (int i = 0; i < 32; ++i) {
		key[i] = uint8_t(i);
		// Runs through the 16 bytes twice with the same values, 0x00, 0x11 and so on up to 0xFF.
		source[i % 16] = uint8_t(i % 16 * 0x11);
	}
	CryptoCore::AESContext encryption, decryption;
	// AES keys have 128, 192 or 256 bits, so 100 must be refused.
	EXPECT_EQ(encryption.set_encryption_key(key, 100), FAILED);
	ASSERT_EQ(encryption.set_encryption_key(key, 256), OK);
	// Decryption uses its own key schedule, hence a second context.
	ASSERT_EQ(decryption.set_decryption_key(key, 256), OK);
	ASSERT_EQ(encryption.encrypt_block(source, block), OK);
	EXPECT_EQ(plain(String::hex_encode_buffer(block, 16)), "8ea2b7ca516745bfeafc49904b496089");
	ASSERT_EQ(decryption.decrypt_block(block, back), OK);
	EXPECT_EQ(memcmp(back, source, 16), 0);
}

TEST(CryptoCore, Base64) {
	// The first entry names std::pair so that the braced ones can take its type. The last pair of
	// bytes brings in both '+' and '/'.
	for (const auto &[bytes, text] : { std::pair("", ""), { "a", "YQ==" }, { "ab", "YWI=" }, { "abc", "YWJj" }, { "\xFB\xFF", "+/8=" } }) {
		EXPECT_EQ(plain(CryptoCore::b64_encode_string(reinterpret_cast<const uint8_t *>(bytes), int(strlen(bytes)))), text);
		uint8_t decoded[4] = {};
		size_t length = 0;
		EXPECT_EQ(CryptoCore::b64_decode(decoded, 4, &length, reinterpret_cast<const uint8_t *>(text), int(strlen(text))), OK);
		EXPECT_EQ(std::string(reinterpret_cast<char *>(decoded), length), bytes);
	}
	uint8_t decoded[4];
	size_t length = 0;
	// All three decode to four bytes and fill the buffer exactly. Line breaks are skipped, as are
	// spaces before one or at the end.
	for (const char *text : { "YWJjYQ==", "YWJj\r\nYQ==", "YW\nJj  \nYQ== " }) {
		EXPECT_EQ(CryptoCore::b64_decode(decoded, 4, &length, reinterpret_cast<const uint8_t *>(text), int(strlen(text))), OK) << text;
		EXPECT_EQ(std::string(reinterpret_cast<char *>(decoded), length), "abca") << text;
	}
	// Refused for a wrong character, padding in the wrong place, six bytes for a buffer of four, a
	// wrong character after a good group, and a space inside a line.
	for (const char *bad : { "Y?==", "Y=Q=", "YWJjYWJj", "YWJjY?==", "YWJj YQ==" }) {
		EXPECT_EQ(CryptoCore::b64_decode(decoded, 4, &length, reinterpret_cast<const uint8_t *>(bad), int(strlen(bad))), FAILED) << bad;
	}
}
