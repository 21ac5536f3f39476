/*
 * Declares the calls that set up the VRPN client module.
 */
#pragma once

void register_hvk_vrpn_types();
void unregister_hvk_vrpn_types();
