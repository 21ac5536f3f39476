// Writes down signals and what they carry, and does what a test wants to happen then.
#pragma once

#include "core/object/class_db.h"
#include "scene/tree/node.h"

#include <functional>
#include <string>

class SignalLog : public Node {
	OBJECT_CLASS(SignalLog, Node);

	void _told(const String &p_signal) {
		text += (text.empty() ? "" : " ") + std::string(p_signal.utf8().get_data());
		if (on_signal) {
			// The handler may take itself away.
			const std::function<void(const String &)> call = on_signal;
			call(p_signal);
		}
	}
	// What a signal carries comes before its name.
	void _told_name(const Variant &p_name_or_value, const Variant &p_name) {
		_told(p_name.get_type() == Variant::NIL ? p_name_or_value : p_name);
	}
	void _told_value(const Variant &p_value, const String &p_signal) { _told(p_signal + ":" + String(p_value)); }
	void _told_pair(const Variant &p_first, const Variant &p_second, const String &p_signal) {
		_told(p_signal + ":" + String(p_first) + "," + String(p_second));
	}

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "_told", "signal", "more" }, &SignalLog::_told_name, Variant());
		ClassDB::bind_method({ "_told_value", "value", "signal" }, &SignalLog::_told_value);
		ClassDB::bind_method({ "_told_pair", "first", "second", "signal" }, &SignalLog::_told_pair);
	}

public:
	std::string text;
	std::function<void(const String &)> on_signal;

	// `p_shown` tells who it was.
	void listen(Object *p_from, const char *p_signal, bool p_has_value = false, const char *p_shown = nullptr) {
		Vector<Variant> binds;
		binds.push_back(String(p_shown ? p_shown : p_signal));
		p_from->connect(p_signal, this, p_has_value ? "_told_value" : "_told", binds);
	}
	void listen_pair(Object *p_from, const char *p_signal) {
		Vector<Variant> binds;
		binds.push_back(String(p_signal));
		p_from->connect(p_signal, this, "_told_pair", binds);
	}
	std::string take() { return std::exchange(text, std::string()); }
};
