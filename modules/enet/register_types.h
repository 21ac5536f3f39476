/*
 * Entry points that start and stop the ENet module.
 */
#pragma once

void register_enet_types();
void unregister_enet_types();
