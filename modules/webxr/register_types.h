/*
 * Declares what sets the WebXR types up and takes them down.
 */
#pragma once

void register_webxr_types();
void unregister_webxr_types();
