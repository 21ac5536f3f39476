/*
 * Declares what sets the native module up and takes it down.
 */
#pragma once

void register_zbnative_types();
void unregister_zbnative_types();
