/*
 * Checks the texts made from key codes with their modifiers, and the way back from a name to its
 * code.
 */
#include "core/input/keyboard.h"
#include "core/text/ustring.h"

#include <gtest/gtest.h>

TEST(Keyboard, NamesKeysAndFindsThem) {
	// Modifiers are named in a fixed order, and one without a key keeps its plus sign.
	const struct {
		int32_t code;
		const char *text;
	} cases[] = {
		{ KEY_A, "A" },
		{ KEY_MASK_SHIFT | KEY_MASK_CTRL | KEY_S, "Shift+Control+S" },
		{ KEY_MASK_META | KEY_MASK_ALT | KEY_SHIFT, "Alt+Meta+Shift" },
		{ KEY_MASK_CTRL, "Control+" },
		{ KEY_UNKNOWN, "Unknown" },
		{ 0x61, "a" },
		{ 0, "" },
	};
	for (const auto &c : cases) {
		EXPECT_TRUE(scancode_get_string(c.code) == c.text) << c.text;
	}
	// One key of each run of codes.
	for (int32_t code : { KEY_F16, KEY_KP_9, KEY_DIRECTION_R, KEY_STANDBY, KEY_LAUNCHF, KEY_UNKNOWN, KEY_QUOTELEFT, KEY_ASCIITILDE,
				 KEY_SSHARP, KEY_DIVISION, KEY_YDIAERESIS }) {
		EXPECT_EQ(find_scancode(find_scancode_name(code)), code) << find_scancode_name(code);
	}
	// Case does not matter but the blank does, and 0 stands for a name not found.
	EXPECT_EQ(find_scancode("kp enter"), KEY_KP_ENTER);
	EXPECT_EQ(find_scancode("KpEnter"), 0);
	EXPECT_EQ(find_scancode(""), 0);
}
