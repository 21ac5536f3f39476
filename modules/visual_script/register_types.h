/*
 * Declares the module's setup and the teardown that undoes it.
 */
#pragma once

void register_visual_script_types();
void unregister_visual_script_types();
