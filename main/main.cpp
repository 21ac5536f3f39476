// The program: `player --no-window -s /path/to/script.qs` runs a script that extends `MainLoop` until it ends itself.
#include "core/class_db.h"
#include "core/engine.h"
#include "core/input_map.h"
#include "core/io/resource_loader.h"
#include "core/message_queue.h"
#include "core/os/dir_access.h"
#include "core/os/input.h"
#include "core/os/main_loop.h"
#include "core/project_settings.h"
#include "core/register_core_types.h"
#include "core/translation.h"
#include "drivers/register_driver_types.h"
#include "drivers/unix/ip_unix.h"
#include "drivers/unix/net_socket_posix.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "main/console_os.h"
#include "modules/regex/register_types.h"
#include "modules/squish/register_types.h"
#include "modules/zbscript/register_types.h"
#include "scene/register_scene_types.h"

namespace {

// The main loop that the script's native base asks for, or null after a report.
MainLoop *create_main_loop(const String &p_script_path) {
	const Ref<Script> script = ResourceLoader::load(p_script_path);
	FAIL_IF_V(script.is_null(), nullptr, "Can't load script: " + p_script_path);
	if (!script->can_instance()) {
		return nullptr;
	}
	const StringName base = script->get_instance_base_type();
	Object *object = ClassDB::instance(base);
	MainLoop *main_loop = Object::cast_to<MainLoop>(object);
	if (!main_loop) {
		memdelete(object);
		FAIL_NOW_V(nullptr, "Can't load script '" + p_script_path + "', it does not inherit from a MainLoop type.");
	}
	main_loop->set_init_script(script);
	return main_loop;
}

void run(OS *p_os, MainLoop *p_main_loop) {
	p_os->set_main_loop(p_main_loop);
	p_main_loop->init();
	MessageQueue::get_singleton()->flush();
	uint64_t last_ticks = p_os->get_ticks_usec();
	bool is_over = false;
	while (!is_over) {
		const uint64_t ticks = p_os->get_ticks_usec();
		is_over = p_main_loop->iteration(1.0 / Engine::get_singleton()->get_iterations_per_second());
		MessageQueue::get_singleton()->flush();
		is_over |= p_main_loop->idle((ticks - std::exchange(last_ticks, ticks)) / 1000000.0);
		MessageQueue::get_singleton()->flush();
		for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
			ScriptServer::get_language(i)->frame();
		}
		if (!is_over) {
			p_os->add_frame_delay(false);
		}
	}
	p_main_loop->finish();
	p_os->delete_main_loop();
}

} // namespace

int main(int p_argc, char **p_argv) {
	OS *os = memnew(ConsoleOS);
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	NetSocketPosix::make_default();
	IP_Unix::make_default();
	register_core_types();
	register_core_driver_types();
	Engine *engine = memnew(Engine);
	ProjectSettings *settings = memnew(ProjectSettings);
	register_core_settings();
	TranslationServer *translations = memnew(TranslationServer);
	InputMap *input_map = memnew(InputMap);
	MessageQueue *message_queue = memnew(MessageQueue);
	register_core_singletons();
	register_scene_types();
	register_regex_types();
	register_squish_types();
	register_zbscript_types();
	ScriptServer::init_languages();

	String script_path;
	List<String> arguments;
	for (int i = 1; i < p_argc; ++i) {
		const String argument = String::utf8(p_argv[i]);
		arguments.push_back(argument);
		if (argument == "--no-window") {
			os->set_no_window(true);
		} else if ((argument == "-s" || argument == "--script") && i + 1 < p_argc) {
			script_path = String::utf8(p_argv[++i]);
			arguments.push_back(script_path);
		}
	}
	os->set_cmdline(p_argv[0], arguments);
	if (script_path.empty()) {
		os->print("Usage: player --no-window -s /path/to/script.qs\n");
	} else if (MainLoop *main_loop = create_main_loop(script_path)) {
		run(os, main_loop);
	} else {
		os->set_exit_code(1);
	}
	const int exit_code = os->get_exit_code();

	ScriptServer::finish_languages();
	unregister_zbscript_types();
	unregister_squish_types();
	unregister_regex_types();
	unregister_scene_types();
	memdelete(message_queue);
	memdelete(input_map);
	memdelete(translations);
	memdelete(settings);
	memdelete(engine);
	unregister_core_driver_types();
	unregister_core_types();
	memdelete(os);
	return exit_code;
}
