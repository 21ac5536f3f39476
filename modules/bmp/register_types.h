/*
 * Declares the BMP module's start and end functions, without parameters.
 */
#pragma once

void register_bmp_types();
void unregister_bmp_types();
