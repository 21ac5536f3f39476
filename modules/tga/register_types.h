/*
 * Declares the start and stop hooks of the TGA module.
 */
#pragma once

void register_tga_types();
void unregister_tga_types();
