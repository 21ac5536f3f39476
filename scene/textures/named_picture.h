// For pictures that a text names which may be anybody's; see `NamedResource`.
#pragma once

#include "scene/textures/texture.h"

// From outside of the project only the files of pictures themselves are read. Null after a report.
Ref<Texture> load_named_picture(const String &p_path, const String &p_type_hint = "");
