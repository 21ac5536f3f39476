// From Windows' virtual keys to the engine's key codes.
#pragma once

class KeyMappingWindows {
public:
	// `KEY_UNKNOWN` for a key without a code.
	static unsigned get_keysym(int p_virtual_key);
};
