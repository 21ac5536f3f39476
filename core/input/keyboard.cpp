/*
 * Translates between key codes and their names by means of one table of runs, in which a name's
 * position is its distance from the run's first code. Both lookups walk the table from the front,
 * and the text for a key combination is put together from the code-to-name lookup. The table is
 * constant, so the functions keep no state between calls.
 */
#include "core/input/keyboard.h"

#include "core/text/ustring.h"

// Names of keys whose codes follow one another.
struct KeyNameRun {
	// Code of `names[0]`; the name at position i belongs to `first_code + i`.
	int32_t first_code;
	std::initializer_list<const char *> names;
};

// Inserting or dropping a name shifts the code of every later name in its run, so a gap in the
// codes needs a new run. "A", for example, is at position 33 after `KEY_SPACE`.
static const KeyNameRun KEY_NAMES[] = {
	{ KEY_ESCAPE,
			{ "Escape", "Tab", "BackTab", "BackSpace", "Enter", "Kp Enter", "Insert", "Delete", "Pause", "Print", "SysReq", "Clear", "Home",
					"End", "Left", "Up", "Right", "Down", "PageUp", "PageDown", "Shift", "Control", "Meta", "Alt", "CapsLock", "NumLock",
					"ScrollLock", "F1", "F2", "F3", "F4", "F5", "F6", "F7", "F8", "F9", "F10", "F11", "F12", "F13", "F14", "F15", "F16" } },
	{ KEY_KP_MULTIPLY,
			{ "Kp Multiply", "Kp Divide", "Kp Subtract", "Kp Period", "Kp Add", "Kp 0", "Kp 1", "Kp 2", "Kp 3", "Kp 4", "Kp 5", "Kp 6",
					"Kp 7", "Kp 8", "Kp 9" } },
	{ KEY_SUPER_L, { "Super L", "Super R", "Menu", "Hyper L", "Hyper R", "Help", "Direction L", "Direction R" } },
	{ KEY_BACK,
			{ "Back", "Forward", "Stop", "Refresh", "VolumeDown", "VolumeMute", "VolumeUp", "BassBoost", "BassUp", "BassDown", "TrebleUp",
					"TrebleDown", "MediaPlay", "MediaStop", "MediaPrevious", "MediaNext", "MediaRecord", "HomePage", "Favorites", "Search",
					"StandBy" } },
	{ KEY_LAUNCHMAIL,
			{ "LaunchMail", "LaunchMedia", "Launch0", "Launch1", "Launch2", "Launch3", "Launch4", "Launch5", "Launch6", "Launch7",
					"Launch8", "Launch9", "LaunchA", "LaunchB", "LaunchC", "LaunchD", "LaunchE", "LaunchF" } },
	{ KEY_UNKNOWN, { "Unknown" } },
	{ KEY_SPACE,
			{ "Space", "Exclam", "QuoteDbl", "NumberSign", "Dollar", "Percent", "Ampersand", "Apostrophe", "ParenLeft", "ParenRight",
					"Asterisk", "Plus", "Comma", "Minus", "Period", "Slash", "0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "Colon",
					"Semicolon", "Less", "Equal", "Greater", "Question", "At", "A", "B", "C", "D", "E", "F", "G", "H", "I", "J", "K", "L",
					"M", "N", "O", "P", "Q", "R", "S", "T", "U", "V", "W", "X", "Y", "Z", "BracketLeft", "BackSlash", "BracketRight",
					"AsciiCircum", "UnderScore", "QuoteLeft" } },
	{ KEY_BRACELEFT, { "BraceLeft", "Bar", "BraceRight", "AsciiTilde" } },
	{ KEY_NOBREAKSPACE,
			{ "NoBreakSpace", "ExclamDown", "Cent", "Sterling", "Currency", "Yen", "BrokenBar", "Section", "Diaeresis", "Copyright",
					"Ordfeminine", "GuillemotLeft", "NotSign", "Hyphen", "Registered", "Macron", "Degree", "PlusMinus", "TwoSuperior",
					"ThreeSuperior", "Acute", "Mu", "Paragraph", "PeriodCentered", "Cedilla", "OneSuperior", "Masculine", "GuillemotRight",
					"OneQuarter", "OneHalf", "ThreeQuarters", "QuestionDown", "Agrave", "Aacute", "AcircumFlex", "Atilde", "Adiaeresis",
					"Aring", "Ae", "Ccedilla", "Egrave", "Eacute", "Ecircumflex", "Ediaeresis", "Igrave", "Iacute", "Icircumflex",
					"Idiaeresis", "Eth", "Ntilde", "Ograve", "Oacute", "Ocircumflex", "Otilde", "Odiaeresis", "Multiply", "Ooblique",
					"Ugrave", "Uacute", "Ucircumflex", "Udiaeresis", "Yacute", "Thorn", "Ssharp" } },
	{ KEY_DIVISION, { "Division" } },
	{ KEY_YDIAERESIS, { "Ydiaeresis" } },
};

// Returns an empty text, not null, for a code outside all runs; `scancode_get_string` reads the
// first character without a null check.
const char *find_scancode_name(int32_t p_code) {
	for (const KeyNameRun &run : KEY_NAMES) {
		if (p_code >= run.first_code && p_code - run.first_code < int32_t(run.names.size())) {
			return run.names.begin()[p_code - run.first_code];
		}
	}
	return "";
}

// Ignores case and gives 0 for an unknown name. Combinations such as "Shift+A" are not taken
// apart, so they give 0 too.
int32_t find_scancode(const String &p_name) {
	for (const KeyNameRun &run : KEY_NAMES) {
		// Taken by reference because the position is worked out from the element's address; a copy
		// would have an address outside the list.
		for (const char *const &name : run.names) {
			if (p_name.nocasecmp_to(name) == 0) {
				return run.first_code + int32_t(&name - run.names.begin());
			}
		}
	}
	return 0;
}

// Modifiers are written in the order of the table, whatever the combination: Control and Shift
// with A give "Shift+Control+A".
String scancode_get_string(int32_t p_code) {
	static constexpr struct {
		int32_t mask;
		int32_t key;
	} MODIFIERS[] = { { KEY_MASK_SHIFT, KEY_SHIFT }, { KEY_MASK_ALT, KEY_ALT }, { KEY_MASK_CTRL, KEY_CONTROL },
		{ KEY_MASK_META, KEY_META } };

	String text;
	for (const auto &modifier : MODIFIERS) {
		if (p_code & modifier.mask) {
			text += find_scancode_name(modifier.key);
			text += "+";
		}
	}
	// The modifier bits must go before the lookup, which compares whole codes.
	const int32_t key = p_code & KEY_CODE_MASK;
	const char *name = find_scancode_name(key);
	// A key without a name is shown as the character that its code stands for.
	return text + (*name ? String(name) : String::chr(CharType(key)));
}

// Refuses two closed ranges of codes and accepts every other, named or not. Modifier bits are not
// masked off, so they take part in the comparison.
bool scancode_has_character(uint32_t p_code) {
	return !(p_code >= KEY_ESCAPE && p_code <= KEY_DIRECTION_R) && !(p_code >= KEY_BACK && p_code <= KEY_LAUNCHF);
}
