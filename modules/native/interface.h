// The tables of C functions that a module hands its libraries, as `quenra_native.h` declares them.
//
// Each family of functions has a source file of its own, which fills its slots. Functions get no context: those that need their
// module are made once for each, as templates over `NativeTwin`:
//
//	template <NativeTwin TWIN>
//	static void fill(NativeInterface &r_interface) {
//		r_interface.core.quenra_register_native_call_type = from([](const char *p_name, quenra_native_call_handler p_handler) {
//			if (NativeModule *module = NativeModule::get(TWIN)) {
//				...
//			}
//		});
//	}
//
//	void fill_objects(NativeInterface &r_interface, NativeTwin p_twin) { FILL_FOR_TWIN(fill, r_interface, p_twin); }
#pragma once

#include "modules/native/quenra_native.h"

// The two modules: one design, and nothing that they share changes.
enum class NativeTwin { ZBNATIVE, QNRNATIVE };

#define FILL_FOR_TWIN(m_fill, m_interface, m_twin)                                                                                         \
	((m_twin) == NativeTwin::ZBNATIVE ? m_fill<NativeTwin::ZBNATIVE>(m_interface) : m_fill<NativeTwin::QNRNATIVE>(m_interface))

struct NativeInterface {
	quenra_core_api_1_0 core;
	quenra_core_api_1_1 core_1_1;
	quenra_core_api_1_2 core_1_2;
	quenra_ext_nativescript_api_1_0 native_scripts;
	quenra_ext_nativescript_api_1_1 native_scripts_1_1;
	quenra_ext_pluginscript_api_1_0 plugin_scripts;
	quenra_ext_type3_api_1_1 type3;
	quenra_ext_arvr_api_1_1 arvr;
	quenra_ext_arvr_api_1_2 arvr_1_2;
	quenra_ext_videodecoder_api_0_1 video_decoders;
	quenra_ext_net_api_3_1 net;
	quenra_ext_net_api_3_2 net_3_2;
	const quenra_api_header *extensions[6];
};

// Filled when it is first asked for. It stays until the process ends: libraries that were never closed may still call it then.
const NativeInterface &get_native_interface(NativeTwin p_twin);

// What libraries have not removed, when the servers are gone.
void free_native_trackers();

void fill_colors(NativeInterface &r_interface);
void fill_vectors(NativeInterface &r_interface);
void fill_bases(NativeInterface &r_interface);
void fill_transforms(NativeInterface &r_interface);
void fill_shapes(NativeInterface &r_interface);
void fill_pool_arrays(NativeInterface &r_interface);
void fill_arrays(NativeInterface &r_interface);
void fill_dictionaries(NativeInterface &r_interface);
void fill_paths(NativeInterface &r_interface);
void fill_variants(NativeInterface &r_interface, NativeTwin p_twin);
void fill_strings(NativeInterface &r_interface);
void fill_objects(NativeInterface &r_interface, NativeTwin p_twin);
void fill_native_scripts(NativeInterface &r_interface, NativeTwin p_twin);
void fill_plugin_scripts(NativeInterface &r_interface, NativeTwin p_twin);
void fill_arvr(NativeInterface &r_interface, NativeTwin p_twin);
void fill_video_decoders(NativeInterface &r_interface, NativeTwin p_twin);
void fill_net(NativeInterface &r_interface, NativeTwin p_twin);
