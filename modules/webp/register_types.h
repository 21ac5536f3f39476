/*
 * Declares the pair that puts the WebP loader in place and takes it away.
 */
#pragma once

void register_webp_types();
void unregister_webp_types();
