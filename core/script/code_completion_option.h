// What a script language offers to put in at the cursor.
#pragma once

#include "core/text/ustring.h"

struct ScriptCodeCompletionOption {
	enum Kind : int {
		KIND_PLAIN_TEXT = 9,
	};

	Kind kind = KIND_PLAIN_TEXT;
	String display;
	String insert_text;
};
