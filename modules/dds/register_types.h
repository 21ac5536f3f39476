/*
 * Entry points that add the DDS loader and remove it.
 */
#pragma once

void register_dds_types();
void unregister_dds_types();
