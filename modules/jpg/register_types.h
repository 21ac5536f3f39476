/*
 * Declares the calls that add and remove the JPEG loader.
 */
#pragma once

void register_jpg_types();
void unregister_jpg_types();
