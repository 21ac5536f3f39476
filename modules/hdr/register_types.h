/*
 * Declares the calls that add the HDR loader and remove it.
 */
#pragma once

void register_hdr_types();
void unregister_hdr_types();
