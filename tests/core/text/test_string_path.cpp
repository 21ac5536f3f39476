// Paths, and the tests of what text may stand for.
#include "tests/core/text/text_cases.h"

TEST(StringPath, TakesApart) {
	struct {
		// The basename keeps its directory and loses only the extension. A dot counts only in the
		// last part, so "a.b/c" has no extension, while ".hidden" is all extension. The directory
		// of something at a root keeps the slash: "/a" gives "/".
		const char *path, *base_dir, *file, *basename, *extension;
		bool absolute;
	} const cases[] = {
		{ "res://a/b.png", "res://a", "b.png", "res://a/b", "png", true },
		{ "res://x", "res://", "x", "res://x", "", true },
		{ "/a/b", "/a", "b", "/a/b", "", true },
		{ "/a", "/", "a", "/a", "", true },
		{ "file", "", "file", "file", "", false },
		{ "C:/dir/file", "C:/dir", "file", "C:/dir/file", "", true },
		{ "C:\\dir\\a.tar.gz", "C:\\dir", "a.tar.gz", "C:\\dir\\a.tar", "gz", true },
		{ "C:/abc", "C:/", "abc", "C:/abc", "", true },
		{ "a.b/c", "a.b", "c", "a.b/c", "", false },
		{ "/x/.hidden", "/x", ".hidden", "/x/", "hidden", true },
		{ "\\x", "", "x", "\\x", "", true },
		{ "", "", "", "", "", false },
	};
	for (const auto &c : cases) {
		const String path = c.path;
		EXPECT_EQ(plain(path.get_base_dir()), c.base_dir) << c.path;
		EXPECT_EQ(plain(path.get_file()), c.file) << c.path;
		EXPECT_EQ(plain(path.get_basename()), c.basename) << c.path;
		EXPECT_EQ(plain(path.get_extension()), c.extension) << c.path;
		EXPECT_EQ(path.is_abs_path(), c.absolute) << c.path;
		// The two tests are exact opposites, so the empty text, not being absolute, counts as
		// relative.
		EXPECT_EQ(path.is_rel_path(), !c.absolute) << c.path;
	}
	expect_told_apart({ "res://a.tscn" }, { "res://a.tscn::1", "user://a" }, [](const String &t) { return t.is_resource_file(); });
}

TEST(StringPath, PutsTogether) {
	// The first entry names the type that the braced ones after it take. A slash is added unless
	// the directory is empty or already ends with one, and none is ever removed: "a/" and "/b"
	// make "a//b".
	for (const auto &[dir, file, joined] : { std::tuple("res://a", "b", "res://a/b"), { "res://", "b", "res://b" }, { "", "b", "b" },
				 { "a/", "/b", "a//b" }, { "a", "", "a/" } }) {
		EXPECT_EQ(plain(String(dir).plus_file(file)), joined);
	}
	expect_texts({ { "res://a//b/./c/../d/", "res://a/b/d" }, { "../a/./b", "a/b" }, { "res://..", "res://" },
						 { "user://a/../../b", "user://b" }, { "C:/x/../y", "C:/y" }, { "//a", "/a" }, { "\\a\\b", "\\a/b" } },
			[](const String &t) { return t.simplify_path(); });
}

TEST(StringPath, FindsTheWay) {
	for (const auto &[from, to, way] :
			{ std::tuple("res://a/b", "res://a/c/d", "../c/d/"), { "res://a", "res://a", "./" }, { "/a/b/c", "/a", "../../" },
					{ "res://a", "user://a", "user://a" }, { "C:/x/y", "D:/x", "D:/x" }, { "C:\\x\\y", "C:/x", "../" } }) {
		EXPECT_EQ(plain(String(from).path_to(to)), way);
	}
	EXPECT_EQ(plain(String("res://a/b").path_to_file("res://a/c/d.png")), "../c/d.png");
	// A file in the starting directory itself gets "./" in front.
	EXPECT_EQ(plain(String("res://a").path_to_file("res://a/x.png")), "./x.png");
	EXPECT_EQ(plain(String("res://a").path_to_file("user://a/x.png")), "user://a/x.png");
}

TEST(StringValidate, TellsFormsApart) {
	expect_told_apart({ "_a1", "名前" }, { "1a", "a-b", "", "é" }, [](const String &t) { return t.is_valid_identifier(); });
	expect_told_apart({ "-12", "+5", "007" }, { "+", "1 ", "", "--1", "1.0" }, [](const String &t) { return t.is_valid_integer(); });
	// Only a lower-case "e" introduces an exponent, and a digit must come before it.
	expect_told_apart({ "1.5", ".5", "5.", "-1e10", "1e+3", "1e" }, { ".", "e5", "1E5", "1.2.3", "1e5e", "+-1", "", "-" },
			[](const String &t) { return t.is_valid_float(); });
	expect_told_apart({ "ff", "-1A" }, { "0x1f", "", "g" }, [](const String &t) { return t.is_valid_hex_number(); });
	expect_told_apart({ "0x1f", "+0x" }, { "0X1f", "0x", "ff", "+0" }, [](const String &t) { return t.is_valid_hex_number(true); });
	// The twenty-digit part must fail as too large and not wrap round into 0 to 255. Host names
	// are not looked up, so "localhost" fails.
	expect_told_apart({ "192.168.0.1", "::1", "::ffff:192.168.0.1", "1:2:3:4:5:6:7:8:9", "-0.1.1.1" },
			{ "256.1.1.1", "1.2.3", "1..2.3", "fffff::", "-1.1.1.1", "", "99999999999999999999.1.1.1", "::g", "localhost" },
			[](const String &t) { return t.is_valid_ip_address(); });
	expect_told_apart({ "a.txt", "é" }, { " a.txt", "a?.txt", "50%", "", "a/b" }, [](const String &t) { return t.is_valid_filename(); });
	expect_told_apart({ "-", "007" }, { "1.5", "", "+1" }, [](const String &t) { return t.is_numeric(); });
	expect_told_apart({ "#ff0000", "00ff00ff" }, { "ff00", "#gg0000" }, [](const String &t) { return t.is_valid_html_color(); });
	// The characters . : @ / and the double quote are taken out, not replaced, and the space
	// stays.
	expect_texts({ { "a.b:c@d/e\"f g", "abcdef g" } }, [](const String &t) { return t.validate_node_name(); });
	// The underscore belongs to words, so it is no symbol.
	EXPECT_TRUE(is_symbol('$') && is_symbol('\t') && is_symbol('`') && !is_symbol('_') && !is_symbol('\n') && !is_symbol(0xE9));
}
