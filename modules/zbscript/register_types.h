/*
 * Entry points that set the script module up and tear it down.
 */
#pragma once

void register_zbscript_types();
void unregister_zbscript_types();
