/*
 * Declares the pair that adds and removes the WebM loader.
 */
#pragma once

void register_webm_types();
void unregister_webm_types();
