/*
 * Declares the two hooks through which the Bullet module is registered and unregistered.
 */
#pragma once

void register_bullet_types();
void unregister_bullet_types();
