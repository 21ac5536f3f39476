// Where the script stands that runs on the calling thread, so that a report of what it has called can name it.
#pragma once

#include "core/script/script_language.h"

// False when none runs. Set by the language that can tell; null without one.
inline bool (*find_script_place)(ScriptLanguage::StackInfo &r_place) = nullptr;
