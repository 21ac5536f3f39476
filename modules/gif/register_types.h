/*
 * Start-up and shutdown of the module, called in this order.
 */
#pragma once

void register_gif_types();
void unregister_gif_types();
