/*
 * Turns a virtual key of Windows into a key code of the engine by walking a constant table of
 * ranges. One row covers a run of neighbouring keys and gives the code of the first; the others
 * follow by their distance from it. Rows are tried from the top and the first match decides, so a
 * row that overlaps an earlier one would be partly hidden.
 */
#include "platform/windows/key_mapping_windows.h"

#include "core/input/keyboard.h"
#include "platform/winapi/winapi.h"

// Each row stands for keys that follow each other in both lists.
static constexpr struct {
	int first_virtual_key;
	// The order must agree in both lists for the whole run: 4 from `VK_LEFT` covers left, up,
	// right and down. A key whose neighbours differ needs a row with 1.
	int count;
	int first_key;
} KEYS[] = {
	{ '0', 10, KEY_0 },
	{ 'A', 26, KEY_A },
	{ VK_NUMPAD0, 10, KEY_KP_0 },
	{ VK_F1, 16, KEY_F1 },
	{ VK_BACK, 1, KEY_BACKSPACE },
	{ VK_TAB, 1, KEY_TAB },
	{ VK_RETURN, 1, KEY_ENTER },
	{ VK_SHIFT, 1, KEY_SHIFT },
	{ VK_CONTROL, 1, KEY_CONTROL },
	{ VK_MENU, 1, KEY_ALT },
	{ VK_PAUSE, 1, KEY_PAUSE },
	{ VK_CAPITAL, 1, KEY_CAPSLOCK },
	{ VK_ESCAPE, 1, KEY_ESCAPE },
	{ VK_SPACE, 1, KEY_SPACE },
	{ VK_PRIOR, 2, KEY_PAGEUP },
	{ VK_END, 1, KEY_END },
	{ VK_HOME, 1, KEY_HOME },
	{ VK_LEFT, 4, KEY_LEFT },
	{ 0x2A, 1, KEY_PRINT },
	{ VK_SNAPSHOT, 1, KEY_PRINT },
	{ VK_INSERT, 2, KEY_INSERT },
	{ VK_HELP, 1, KEY_HELP },
	// The modifier, not a key: what projects have stored for these.
	{ VK_LWIN, 1, int(KEY_MASK_META) },
	{ VK_RWIN, 1, int(KEY_MASK_META) },
	{ VK_APPS, 1, KEY_MENU },
	{ VK_SLEEP, 1, KEY_STANDBY },
	{ VK_MULTIPLY, 1, KEY_KP_MULTIPLY },
	{ VK_ADD, 1, KEY_KP_ADD },
	{ VK_SUBTRACT, 1, KEY_KP_SUBTRACT },
	{ VK_DECIMAL, 1, KEY_KP_PERIOD },
	{ VK_DIVIDE, 1, KEY_KP_DIVIDE },
	{ VK_NUMLOCK, 2, KEY_NUMLOCK },
	// Left and right ones of the modifiers.
	{ 0xA0, 1, KEY_SHIFT },
	{ 0xA1, 1, KEY_SHIFT },
	{ 0xA2, 1, KEY_CONTROL },
	{ 0xA3, 1, KEY_CONTROL },
	{ 0xA4, 1, KEY_MENU },
	{ 0xA5, 1, KEY_MENU },
	{ VK_BROWSER_BACK, 2, KEY_BACK },
	{ VK_BROWSER_REFRESH, 1, KEY_REFRESH },
	{ VK_BROWSER_STOP, 1, KEY_STOP },
	{ VK_BROWSER_SEARCH, 1, KEY_SEARCH },
	{ VK_BROWSER_FAVORITES, 1, KEY_FAVORITES },
	{ VK_BROWSER_HOME, 1, KEY_HOMEPAGE },
	{ VK_VOLUME_MUTE, 1, KEY_VOLUMEMUTE },
	{ VK_VOLUME_DOWN, 1, KEY_VOLUMEDOWN },
	{ VK_VOLUME_UP, 1, KEY_VOLUMEUP },
	{ VK_MEDIA_NEXT_TRACK, 1, KEY_MEDIANEXT },
	{ VK_MEDIA_PREV_TRACK, 1, KEY_MEDIAPREVIOUS },
	{ VK_MEDIA_STOP, 1, KEY_MEDIASTOP },
	{ VK_LAUNCH_MAIL, 4, KEY_LAUNCHMAIL },
	{ VK_OEM_1, 1, KEY_SEMICOLON },
	{ VK_OEM_PLUS, 1, KEY_EQUAL },
	{ VK_OEM_COMMA, 4, KEY_COMMA },
	{ VK_OEM_3, 1, KEY_QUOTELEFT },
	{ VK_OEM_4, 1, KEY_BRACELEFT },
	{ VK_OEM_5, 1, KEY_BACKSLASH },
	{ VK_OEM_6, 1, KEY_BRACERIGHT },
	{ VK_OEM_7, 1, KEY_APOSTROPHE },
};

unsigned KeyMappingWindows::get_keysym(int p_virtual_key) {
	for (const auto &keys : KEYS) {
		// The end is exclusive: 16 keys from `VK_F1` (0x70) reach up to 0x7F.
		if (p_virtual_key >= keys.first_virtual_key && p_virtual_key < keys.first_virtual_key + keys.count) {
			// F5 is 0x74, so it gives `KEY_F1` + 4.
			return keys.first_key + p_virtual_key - keys.first_virtual_key;
		}
	}
	// Zero, negative numbers and gaps between the rows end here.
	return KEY_UNKNOWN;
}
