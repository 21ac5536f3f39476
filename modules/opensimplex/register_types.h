/*
 * Entry points that set up and take down the OpenSimplex module.
 */
#pragma once

void register_opensimplex_types();
void unregister_opensimplex_types();
