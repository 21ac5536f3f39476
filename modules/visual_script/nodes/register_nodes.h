/*
 * Entry points that register the visual script nodes; unregistering does nothing.
 */
#pragma once

void register_visual_script_nodes();
void unregister_visual_script_nodes();
