/*
 * Declares the start and stop hooks of the UPnP module.
 */
#pragma once

void register_upnp_types();
void unregister_upnp_types();
