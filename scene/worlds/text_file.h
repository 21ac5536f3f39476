// The text of a file in UTF-8, for native code: scripts see nothing of it.
#pragma once

#include "core/object/resource.h"

class TextFile : public Resource {
	OBJECT_CLASS(TextFile, Resource);

	String text;
	// Where it was read.
	String path;

public:
	virtual bool has_text() const { return !text.empty(); }
	virtual String get_text() const { return text; }
	virtual void set_text(const String &p_text) { text = p_text; }
	// After an error everything is as before.
	Error load_text(const String &p_path);
	void reload_from_path() override { load_text(path); }
};
