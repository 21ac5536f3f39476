/*
 * Declares the start and stop hooks of the SVG module.
 */
#pragma once

void register_svg_types();
void unregister_svg_types();
