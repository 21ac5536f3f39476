/*
 * Connects the fuzzer to the one program that is linked in. The fuzzer calls LLVMFuzzerInitialize
 * once, which sets up the core on a headless OS and lets make_seeds write into the corpus folder,
 * if there is one; after that it calls LLVMFuzzerTestOneInput for each input. The engine objects
 * live on from input to input.
 */
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "core/register_core_types.h"
#include "core/text/print_string.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "tests/fuzz/fuzz.h"
#include "tests/headless_os.h"

#include <filesystem>
#include <fstream>

static std::filesystem::path corpus;
static int seed_count = 0;

void add_seed(std::string_view p_input) { std::ofstream(corpus / ("seed" + std::to_string(seed_count++)), std::ios::binary) << p_input; }

void add_seed(const Vector<uint8_t> &p_input) { add_seed(std::string_view(reinterpret_cast<const char *>(p_input.ptr()), p_input.size())); }

// One more character is reserved for the closing zero: 3 bytes give a size of 4. Empty input stays
// an unallocated string.
String widen_input(const uint8_t *p_data, int p_size) {
	String text;
	if (p_size > 0) {
		text.resize(p_size + 1);
		std::copy_n(p_data, p_size, text.ptrw());
		text.set(p_size, 0);
	}
	return text;
}

// Undoes the setup from its end, except that the OS goes last.
static void tear_down() {
	memdelete(ProjectSettings::get_singleton());
	memdelete(Engine::get_singleton());
	unregister_core_types();
	memdelete(OS::get_singleton());
}

// The first folder among the arguments is where the fuzzer keeps its inputs.
extern "C" int LLVMFuzzerInitialize(int *p_argc, char ***p_argv) {
	register_core_types();
	memnew(HeadlessOS);
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	memnew(Engine);
	memnew(ProjectSettings);
	// Reports are expected by the thousand.
	print_line_enabled = false;
	print_error_enabled = false;

	// Else everything that was set up here would count as leaked.
	std::atexit(tear_down);

	for (int i = 1; i < *p_argc; ++i) {
		if (std::filesystem::is_directory((*p_argv)[i])) {
			corpus = (*p_argv)[i];
			make_seeds();
			break;
		}
	}
	return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *p_data, size_t p_size) {
	read_input(p_data, int(p_size));
	return 0;
}
