/*
 * Entry points that register the CSG classes with ClassDB.
 */
#pragma once

void register_csg_types();
void unregister_csg_types();
