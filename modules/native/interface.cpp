/*
 * Builds the tables of C functions, one set for each `NativeTwin`, and checks while compiling that
 * their layout is the one libraries expect. `fill_headers` chains the versions of each table and
 * lists the extensions; `fill` then lets each family of functions write its slots.
 * `get_native_interface` starts this at the first request and later returns the same static
 * tables. The addresses inside point into the tables themselves, so a set must stay where it was
 * filled.
 */
#include "modules/native/interface.h"

#include "core/variant/variant.h"

#include <cstddef>
#include <iterator>

// Libraries are compiled against these places and sizes.
#define SLOT(m_table, m_slot, m_name)                                                                                                      \
	static_assert(offsetof(quenra_##m_table, quenra_##m_name) ==                                                                           \
			sizeof(quenra_api_header) + (std::is_same_v<quenra_##m_table, quenra_core_api_1_0> ? 2 * sizeof(void *) : 0) +                 \
					(m_slot) * sizeof(void *))
// Catches slots added or dropped at the end, which no `SLOT` would notice. Only the first core
// table has `num_extensions` and `extensions` between header and slots, each taking the room of a
// pointer. With pointers of eight bytes, its size is 24 + 16 + 744 * 8 = 5992.
#define SLOT_COUNT(m_table, m_count)                                                                                                       \
	static_assert(sizeof(quenra_##m_table) ==                                                                                              \
			sizeof(quenra_api_header) + (std::is_same_v<quenra_##m_table, quenra_core_api_1_0> ? 2 * sizeof(void *) : 0) +                 \
					(m_count) * sizeof(void *))

// Three numbers of four bytes and a pointer: 12 bytes, 4 of padding and 8 make 24, while with
// small pointers 12 and 4 make 16.
static_assert(sizeof(quenra_api_header) == (sizeof(void *) == 8 ? 24 : 16));
SLOT_COUNT(core_api_1_0, 744);
// The checked slots are landmarks: one inserted or removed between two of them shifts the next and
// stops the build. `vector2_new`, at 24, has to lie at byte 24 + 16 + 24 * 8 = 232 with large
// pointers. Between landmarks the order has to be kept by hand.
SLOT(core_api_1_0, 0, color_new_rgba);
SLOT(core_api_1_0, 24, vector2_new);
SLOT(core_api_1_0, 61, quat_new);
SLOT(core_api_1_0, 88, basis_new_with_rows);
SLOT(core_api_1_0, 118, vector3_new);
SLOT(core_api_1_0, 155, pool_byte_array_new);
SLOT(core_api_1_0, 267, pool_byte_array_read_access_copy);
SLOT(core_api_1_0, 295, pool_byte_array_write_access_copy);
SLOT(core_api_1_0, 323, array_new);
SLOT(core_api_1_0, 362, dictionary_new);
SLOT(core_api_1_0, 381, node_path_new);
SLOT(core_api_1_0, 393, plane_new_with_reals);
SLOT(core_api_1_0, 413, rect2_new_with_position_and_size);
SLOT(core_api_1_0, 430, aabb_new);
SLOT(core_api_1_0, 457, rid_new);
SLOT(core_api_1_0, 462, transform_new_with_axis_origin);
SLOT(core_api_1_0, 485, transform2d_new);
SLOT(core_api_1_0, 507, variant_get_type);
SLOT(core_api_1_0, 571, char_string_length);
SLOT(core_api_1_0, 574, string_new);
SLOT(core_api_1_0, 722, string_name_new);
SLOT(core_api_1_0, 730, object_destroy);
SLOT_COUNT(core_api_1_1, 35);
SLOT(core_api_1_1, 7, array_duplicate);
SLOT(core_api_1_1, 19, string_dedent);
SLOT(core_api_1_1, 29, is_instance_valid);
SLOT(core_api_1_1, 33, variant_get_operator_name);
SLOT_COUNT(core_api_1_2, 18);
SLOT(core_api_1_2, 8, pool_byte_array_empty);
SLOT(core_api_1_2, 15, get_class_tag);
SLOT_COUNT(ext_nativescript_api_1_0, 6);
SLOT_COUNT(ext_nativescript_api_1_1, 13);
SLOT_COUNT(ext_pluginscript_api_1_0, 1);
SLOT_COUNT(ext_type3_api_1_1, 4);
SLOT_COUNT(ext_arvr_api_1_1, 17);
SLOT_COUNT(ext_arvr_api_1_2, 2);
SLOT_COUNT(ext_videodecoder_api_0_1, 3);
SLOT_COUNT(ext_net_api_3_1, 3);
SLOT_COUNT(ext_net_api_3_2, 3);

// They know types, operators and errors of calls by these numbers.
static_assert(int(QUENRA_VARIANT_TYPE_POOL_COLOR_ARRAY) == int(Variant::POOL_COLOR_ARRAY));
// A single value is checked for each enumeration. One that is added or dropped before it changes
// its number, and the build stops.
static_assert(int(QUENRA_VARIANT_OP_IN) == int(Variant::OP_IN));
static_assert(int(QUENRA_CALL_ERROR_INSTANCE_IS_NULL) == int(Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL));

// Places and sizes are written down for pointers of eight bytes. On other platforms the first
// condition is true, and nothing is compared.
#define PLACE(m_record, m_offset, m_field) static_assert(sizeof(void *) != 8 || offsetof(quenra_##m_record, m_field) == (m_offset))
#define SIZE(m_record, m_size) static_assert(sizeof(void *) != 8 || sizeof(quenra_##m_record) == (m_size))

SIZE(library_init_info, 72);
PLACE(library_init_info, 48, library_object);
SIZE(library_terminate_info, 1);
SIZE(variant_call_error, 12);
SIZE(instance_create_func, 24);
SIZE(instance_method, 24);
SIZE(method_attributes, 4);
SIZE(property_attributes, 48);
PLACE(property_attributes, 12, hint_string);
PLACE(property_attributes, 24, default_value);
// 52 is no multiple of 8, so no member may need the alignment of a pointer; otherwise padding
// would make the record 56 bytes long.
SIZE(signal_argument, 52);
PLACE(signal_argument, 28, default_value);
SIZE(signal, 40);
PLACE(signal, 24, num_default_args);
SIZE(method_arg, 24);
SIZE(instance_binding_functions, 48);
SIZE(pluginscript_language_desc, 360);
PLACE(pluginscript_language_desc, 80, get_template_source_code);
PLACE(pluginscript_language_desc, 128, add_global_constant);
PLACE(pluginscript_language_desc, 264, script_desc);
SIZE(pluginscript_script_desc, 96);
SIZE(pluginscript_instance_desc, 80);
SIZE(pluginscript_profiling_data, 20);
SIZE(pluginscript_script_manifest, 64);
// An odd place is possible only for a type whose alignment is 1. A member aligned like a pointer
// would move from 17 to 24.
PLACE(pluginscript_script_manifest, 17, base);
PLACE(pluginscript_script_manifest, 49, properties);
SIZE(arvr_interface, 160);
PLACE(arvr_interface, 128, get_external_texture_for_eye);
SIZE(videodecoder_interface, 136);
SIZE(net_stream_peer_interface, 56);
SIZE(net_packet_peer_interface, 48);
SIZE(net_multiplayer_peer_interface, 128);
SIZE(net_webrtc_data_channel, 152);
SIZE(net_webrtc_peer_connection, 96);
SIZE(net_webrtc_library, 24);

static void fill_headers(NativeInterface &r_interface) {
	NativeInterface &tables = r_interface;
	// Each header leads to the next version of its table, and null ends the chain. A new version
	// has to be linked to the one before, or libraries cannot reach it from there.
	tables.core.header = { QUENRA_API_CORE, { 1, 0 }, &tables.core_1_1.header };
	tables.core_1_1.header = { QUENRA_API_CORE, { 1, 1 }, &tables.core_1_2.header };
	tables.core_1_2.header = { QUENRA_API_CORE, { 1, 2 }, nullptr };
	tables.native_scripts.header = { QUENRA_EXT_NATIVESCRIPT, { 1, 0 }, &tables.native_scripts_1_1.header };
	tables.native_scripts_1_1.header = { QUENRA_EXT_NATIVESCRIPT, { 1, 1 }, nullptr };
	tables.plugin_scripts.header = { QUENRA_EXT_PLUGINSCRIPT, { 1, 0 }, nullptr };
	tables.type3.header = { QUENRA_EXT_TYPE3, { 1, 1 }, nullptr };
	tables.arvr.header = { QUENRA_EXT_ARVR, { 1, 1 }, &tables.arvr_1_2.header };
	tables.arvr_1_2.header = { QUENRA_EXT_ARVR, { 1, 2 }, nullptr };
	tables.video_decoders.header = { QUENRA_EXT_VIDEODECODER, { 0, 1 }, nullptr };
	tables.net.header = { QUENRA_EXT_NET, { 3, 1 }, &tables.net_3_2.header };
	tables.net_3_2.header = { QUENRA_EXT_NET, { 3, 2 }, nullptr };

	const quenra_api_header *extensions[] = { &tables.native_scripts.header, &tables.plugin_scripts.header, &tables.type3.header,
		&tables.arvr.header, &tables.video_decoders.header, &tables.net.header };
	// Both lists must be equally long, or the copy below would overrun the array or leave places
	// empty. A new family needs an entry here and a larger `extensions` in the header.
	static_assert(std::size(extensions) == std::size(decltype(tables.extensions){}));
	std::copy(std::begin(extensions), std::end(extensions), tables.extensions);
	tables.core.num_extensions = uint32_t(std::size(extensions));
	// Doubles as the mark by which `get_native_interface` knows that a set has been filled.
	tables.core.extensions = tables.extensions;
}

static void fill(NativeInterface &r_interface, NativeTwin p_twin) {
	fill_headers(r_interface);
	fill_colors(r_interface);
	fill_vectors(r_interface);
	fill_bases(r_interface);
	fill_transforms(r_interface);
	fill_shapes(r_interface);
	fill_pool_arrays(r_interface);
	fill_arrays(r_interface);
	fill_dictionaries(r_interface);
	fill_paths(r_interface);
	fill_variants(r_interface, p_twin);
	fill_strings(r_interface);
	fill_objects(r_interface, p_twin);
	fill_native_scripts(r_interface, p_twin);
	fill_plugin_scripts(r_interface, p_twin);
	fill_arvr(r_interface, p_twin);
	fill_video_decoders(r_interface, p_twin);
	fill_net(r_interface, p_twin);
	// These slots have nothing behind them and answer null or false, so a library that calls them
	// does not jump to a null address. The return type is spelled out because `nullptr` alone
	// would give the lambda another one.
	r_interface.type3.quenra_type3_0 = r_interface.type3.quenra_type3_1 =
			r_interface.type3.quenra_type3_2 = []() -> void * { return nullptr; };
	r_interface.type3.quenra_type3_3 = [] { return false; };
}

const NativeInterface &get_native_interface(NativeTwin p_twin) {
	// Static storage starts as zeros, so `extensions` is null until the first request. The twin's
	// number is the index, 0 or 1; a third twin would need a third place.
	static NativeInterface interfaces[2];
	NativeInterface &tables = interfaces[int(p_twin)];
	if (!tables.core.extensions) {
		fill(tables, p_twin);
	}
	return tables;
}
