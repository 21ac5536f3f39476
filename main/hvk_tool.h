// What the program does without a project when it is started as "player hvk-tool ...": it converts projects that were made for the
// older file names.
//
//	player hvk-tool --t2q /old/project [/new/project]
#pragma once

#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/text/ustring.h"

// The values of each option.
using HvkToolOptions = Map<String, List<String>>;
HvkToolOptions parse_hvk_tool_options(int p_count, char **p_arguments);

// False when nothing was done, or not all of it. What went wrong has been printed.
bool run_hvk_tool(const HvkToolOptions &p_options);
