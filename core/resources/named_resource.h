// For what a text names that may be anybody's, like a line of chat, a font file or a message of another player: it gets resources of the
// project and nothing else. Whatever lies elsewhere may bring scripts.
#pragma once

#include "core/object/resource.h"

namespace NamedResource {

// Whether a path leads into the project, or to the assets that it has fetched.
bool is_in_project(const String &p_path);
// Null, after a report, when the project has no such file. Only what was named by the project itself is worth a box.
Ref<Resource> load(const String &p_path, const String &p_type_hint = "");

}
