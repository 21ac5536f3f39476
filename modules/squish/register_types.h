/*
 * Declares the calls that set the squish module up and down.
 */
#pragma once

void register_squish_types();
void unregister_squish_types();
