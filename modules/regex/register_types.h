/*
 * Declares the calls that set the regex module up and down.
 */
#pragma once

void register_regex_types();
void unregister_regex_types();
