/*
 * Declares the start and stop hooks of the TIFF module.
 */
#pragma once

void register_tiff_types();
void unregister_tiff_types();
