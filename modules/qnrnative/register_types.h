/*
 * Declares the calls that set this module up and down.
 */
#pragma once

void register_qnrnative_types();
void unregister_qnrnative_types();
