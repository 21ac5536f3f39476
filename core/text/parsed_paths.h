// The paths that texts stand for, kept for callers that pass the same few texts again and again, as scripts do in each frame.
//
// Any thread may ask. `clear` runs before `StringName::cleanup`, as paths hold names.
#pragma once

#include "core/text/node_path.h"

class ParsedPaths {
public:
	static NodePath get(const String &p_text);
	static void clear();
};
