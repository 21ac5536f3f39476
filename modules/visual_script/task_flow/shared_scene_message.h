// Reads the values of a message one after the other. Whoever sent it may have put anything there.
#pragma once

#include "modules/visual_script/task_flow/shared_scene.h"

class HVKVisualScriptNodeInstanceCustomMultiPlayer::MessageReader {
	const Array message;
	int position = 0;

public:
	explicit MessageReader(const Array &p_message) : message(p_message) {}
	bool is_at_end() const { return position >= message.size(); }
	// False for a value of another type, which is passed over.
	template <typename T>
	bool read(Variant::Type p_type, T &r_value) {
		if (is_at_end()) {
			return false;
		}
		const Variant value = message[position++];
		if (value.get_type() != p_type) {
			return false;
		}
		r_value = value.operator T();
		return true;
	}
	int64_t read_number(int64_t p_default) {
		int64_t number = p_default;
		read(Variant::INT, number);
		return number;
	}
};
