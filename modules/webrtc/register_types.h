/*
 * Declares the module's setup and teardown, of which only setup does anything.
 */
#pragma once

void register_webrtc_types();
void unregister_webrtc_types();
