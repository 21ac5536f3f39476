/*
 * Pins a sample of the global constants to their index, name and value, so that an entry put into
 * or taken out of the table shifts the later ones and fails here.
 */
#include "core/object/global_constants.h"

#include <gtest/gtest.h>

// Saved resources hold these indices.
TEST(GlobalConstants, KeepTheirPlaces) {
	const struct {
		int index;
		const char *name;
		int value;
	} cases[] = {
		{ 0, "MARGIN_LEFT", 0 },
		{ 8, "VERTICAL", 1 },
		{ 16, "SPKEY", 1 << 24 },
		{ 17, "KEY_ESCAPE", (1 << 24) + 1 },
		{ 258, "KEY_YDIAERESIS", 255 },
		{ 260, "KEY_MODIFIER_MASK", -16777216 },
		{ 281, "BUTTON_MASK_XBUTTON2", 256 },
		{ 282, "JOY_INVALID_OPTION", -1 },
		{ 370, "MIDI_MESSAGE_PITCH_BEND", 14 },
		{ 419, "ERR_PRINTER_ON_FIRE", 48 },
		{ 466, "METHOD_FLAGS_DEFAULT", 1 },
		{ 487, "TYPE_RAW_ARRAY", 20 },
		{ 520, "OP_MAX", 25 },
	};
	EXPECT_EQ(GlobalConstants::get_global_constant_count(), 521);
	for (const auto &[index, name, value] : cases) {
		EXPECT_STREQ(GlobalConstants::get_global_constant_name(index), name);
		EXPECT_EQ(GlobalConstants::get_global_constant_value(index), value) << name;
	}
	// The last index is 520, so 521 is one too far and -1 one too early: there the name is null
	// and the value 0.
	EXPECT_EQ(GlobalConstants::get_global_constant_name(521), nullptr);
	EXPECT_EQ(GlobalConstants::get_global_constant_value(-1), 0);
}
