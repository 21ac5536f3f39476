// What the project runs: its main loop, or the script named on the command line, with the project's autoloads and main scene in it.
#pragma once

class MainLoop;
struct StartupOptions;

// The caller owns the loop. Null after a report, or when the script was only to be checked.
MainLoop *create_project_loop(const StartupOptions &p_options);
