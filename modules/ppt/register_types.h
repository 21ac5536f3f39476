/*
 * Entry points that set up and take down the slide deck module.
 */
#pragma once

void register_ppt_types();
void unregister_ppt_types();
