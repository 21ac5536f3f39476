/*
 * Fills the slot through which libraries register script languages, with the twin fixed at compile
 * time so that each registration reaches its own twin.
 */
#include "modules/native/interface.h"
#include "modules/native/scripts/plugin_script_language.h"

template <NativeTwin TWIN>
static void fill(NativeInterface &r_interface) {
	r_interface.plugin_scripts.quenra_pluginscript_register_language = [](const quenra_pluginscript_language_desc *p_desc) {
		PluginScriptLanguage::register_language(TWIN, p_desc);
	};
}

void fill_plugin_scripts(NativeInterface &r_interface, NativeTwin p_twin) { FILL_FOR_TWIN(fill, r_interface, p_twin); }
