/*
 * Checks that a text resource decodes UTF-8 without its byte order mark and keeps the last good
 * text when a later load fails.
 */
#include "drivers/register_driver_types.h"
#include "scene/worlds/text_file.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

TEST(TextFile, KeepsWhatItHasAfterErrors) {
	const TemporaryDir dir;
	dir.write("a.txt", "\xEF\xBB\xBFgr\xC3\xBC\xC3\x9F");
	dir.write("broken.txt", "\xFF\xFE\x41");
	const Ref<TextFile> file(memnew(TextFile));
	EXPECT_FALSE(file->has_text());
	EXPECT_EQ(file->load_text(dir.path("a.txt")), OK);
	EXPECT_EQ(file->get_text(), String(u"grüß"));

	const Silence silence;
	Reports reports;
	EXPECT_EQ(file->load_text(dir.path("broken.txt")), ERR_INVALID_DATA);
	EXPECT_TRUE(reports.has("contains invalid unicode"));
	EXPECT_NE(file->load_text(dir.path("none.txt")), OK);
	EXPECT_TRUE(reports.has("Cannot open TextFile '"));
	// Still the four characters of a.txt, which take nine bytes there with the mark.
	EXPECT_EQ(file->get_text().length(), 4);

	dir.write("a.txt", "");
	// Reads a.txt again, although none.txt was asked for last: failed loads don't change the path.
	file->reload_from_path();
	EXPECT_FALSE(file->has_text());
}
