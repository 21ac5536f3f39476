// Writes down signals with what they carry, as in "pressed(1, True)", and does what a test wants to happen then.
#pragma once

#include "core/object/object.h"

#include <functional>
#include <string>

class HeardSignals : public Object {
	std::string text;

public:
	std::function<void()> then;

	using Object::call;
	Variant call(const StringName &p_signal, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		r_error.error = Variant::CallError::CALL_OK;
		text += (text.empty() ? "" : " ") + std::string(String(p_signal).utf8().get_data()) + "(";
		for (int i = 0; i < p_argcount; ++i) {
			text += (i ? ", " : "") + std::string(String(*p_args[i]).utf8().get_data());
		}
		text += ")";
		if (then) {
			then();
		}
		return Variant();
	}
	void listen(Object *p_from, const char *p_signal) { p_from->connect(p_signal, this, p_signal); }
	std::string take() { return std::exchange(text, std::string()); }
};
