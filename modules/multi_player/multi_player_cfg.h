// The settings of the player models: named texts in one file of the user's players folder, and among them an id of this device.
// `MultiPlayer` owns the one in use. Main thread only.
#pragma once

#include "core/object/reference.h"

class MultiPlayerCfg : public Reference {
	OBJECT_CLASS(MultiPlayerCfg, Reference);

	Dictionary config;
	// Empty until `parse_json`; then nothing can be saved.
	String config_path;

protected:
	static void _bind_methods() {}

public:
	// Finds the file, makes it when there is none, and reads it.
	Error parse_json();
	Error save() const;

	// Empty when there is none.
	String get_value(const String &p_key) const;
	// Only `save` writes it.
	void set_value(const String &p_key, const String &p_value) { config[p_key] = p_value; }
	// Made and saved by the first call.
	String get_device_id();
};
