// What the project's settings and the command line say about the window, its pictures and the pointer.
#pragma once

#include "core/engine/os.h"
#include "main/startup_options.h"

// Defines the settings too. Those for which there is an option give way to it.
OS::VideoMode read_video_mode(const StartupOptions &p_options);
// What concerns the screen rather than the window.
void apply_display_settings();
void choose_tablet_driver(const StartupOptions &p_options);
// Needs the window.
void apply_window_state(const StartupOptions &p_options);
// True for the project's own picture.
bool show_boot_splash();
void apply_input_settings();
void set_project_cursor();
void define_icon_settings();
void set_project_icon();
