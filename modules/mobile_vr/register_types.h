/*
 * Declares the module's two registration hooks; the second does nothing.
 */
#pragma once

void register_mobile_vr_types();
void unregister_mobile_vr_types();
