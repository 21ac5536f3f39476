/*
 * Builds the core up from its lowest tables to the objects that scripts reach by name, and takes
 * it down again. Memory pool and names come first, then the resource formats, the classes and the
 * objects behind the script names; settings and the names themselves follow in calls of their own.
 * Three static pointers carry the state from start to end: `formats`, `ip` and
 * `script_singletons`. Taking down first deletes what they hold and only then empties the tables
 * on which those objects rest.
 */
#include "core/register_core_types.h"

#include "core/algorithms/a_star.h"
#include "core/algorithms/expression.h"
#include "core/algorithms/random_number_generator.h"
#include "core/algorithms/triangle_mesh.h"
#include "core/base/scoped_ptr.h"
#include "core/bind/class_db_bind.h"
#include "core/bind/directory_bind.h"
#include "core/bind/engine_bind.h"
#include "core/bind/file_bind.h"
#include "core/bind/geometry_bind.h"
#include "core/bind/json_bind.h"
#include "core/bind/marshalls_bind.h"
#include "core/bind/os_bind.h"
#include "core/bind/resource_bind.h"
#include "core/bind/thread_bind.h"
#include "core/crypto/crypto.h"
#include "core/crypto/hashing_context.h"
#include "core/engine/engine.h"
#include "core/engine/main_loop.h"
#include "core/engine/project_settings.h"
#include "core/files/pck_packer.h"
#include "core/formats/config_file.h"
#include "core/formats/packed_data_container.h"
#include "core/formats/xml_parser.h"
#include "core/input/input.h"
#include "core/input/input_event.h"
#include "core/input/input_map.h"
#include "core/network/dtls_server.h"
#include "core/network/http_client.h"
#include "core/network/ip.h"
#include "core/network/networked_multiplayer_peer.h"
#include "core/network/packet_peer_udp.h"
#include "core/network/stream_peer_ssl.h"
#include "core/network/tcp_server.h"
#include "core/network/udp_server.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/encoded_object_as_id.h"
#include "core/object/func_ref.h"
#include "core/object/undo_redo.h"
#include "core/resources/image_loader.h"
#include "core/resources/resource_format_binary.h"
#include "core/resources/resource_importer.h"
#include "core/script/script.h"
#include "core/text/parsed_paths.h"
#include "core/translation/compressed_translation.h"
#include "core/translation/translation_loader_po.h"

// What the core itself adds to the resource formats.
struct CoreFormats {
	// The references are kept so that unregister_core_types() can hand the very same objects to
	// the remove functions. Deleting the struct drops them. A new format needs a field here, a
	// pair of lines in register_core_types() and a removal.
	Ref<TranslationLoaderPO> translation_loader;
	Ref<ResourceFormatSaverBinary> binary_saver;
	Ref<ResourceFormatLoaderBinary> binary_loader;
	Ref<ResourceFormatImporter> importer;
	Ref<ResourceFormatLoaderImage> image_loader;
	Ref<ResourceFormatSaverCrypto> crypto_saver;
	Ref<ResourceFormatLoaderCrypto> crypto_loader;
};
// Set only between register_core_types() and unregister_core_types(), which uses it without a
// check.
static CoreFormats *formats = nullptr;
// Null when the platform has none.
static IP *ip = nullptr;
// What scripts reach by name, beside the engine's own objects.
struct ScriptSingletons {
	// The objects are made in the order of these fields and deleted in the reverse order, as C++
	// does with members. Their owner is this struct; what the engine gets later are plain
	// pointers.
	ScopedPtr<_Geometry> geometry = memnew(_Geometry);
	ScopedPtr<_ResourceLoader> resource_loader = memnew(_ResourceLoader);
	ScopedPtr<_ResourceSaver> resource_saver = memnew(_ResourceSaver);
	ScopedPtr<_OS> os = memnew(_OS);
	ScopedPtr<_Engine> engine = memnew(_Engine);
	ScopedPtr<_ClassDB> class_db = memnew(_ClassDB);
	ScopedPtr<_Marshalls> marshalls = memnew(_Marshalls);
	ScopedPtr<_JSON> json = memnew(_JSON);
};
// register_core_singletons() reads this without a check, so it has to run after
// register_core_types() and before unregister_core_types().
static ScriptSingletons *script_singletons = nullptr;

// The order of classes shows in lists that scripts get.
void register_core_types() {
	// Memory pool and names are set up before everything else and cleaned up after everything
	// else. The core names and the classes below are built from StringNames, so they can't come
	// earlier.
	MemoryPool::setup();
	StringName::setup();
	register_builtin_methods();
	CoreNames::create();

	formats = memnew(CoreFormats);
	// A Ref starts out null, so instance() has to make the object before it is added. The same two
	// steps follow for each format: five loaders and two savers in all.
	formats->translation_loader.instance();
	ResourceLoader::add_resource_format_loader(formats->translation_loader);
	formats->binary_saver.instance();
	ResourceSaver::add_resource_format_saver(formats->binary_saver);
	formats->binary_loader.instance();
	ResourceLoader::add_resource_format_loader(formats->binary_loader);
	formats->importer.instance();
	ResourceLoader::add_resource_format_loader(formats->importer);
	formats->image_loader.instance();
	ResourceLoader::add_resource_format_loader(formats->image_loader);
	formats->crypto_saver.instance();
	ResourceSaver::add_resource_format_saver(formats->crypto_saver);
	formats->crypto_loader.instance();
	ResourceLoader::add_resource_format_loader(formats->crypto_loader);

	// A base need not stand before the classes derived from it: Script comes ahead of Reference,
	// though ForeignLoad treats it as one. So a new class can go where it should show in the
	// lists, without regard to its ancestors.
	ClassDB::register_class<Object>();
	ClassDB::register_virtual_class<Script>();
	ClassDB::register_class<Reference>();
	ClassDB::register_class<WeakRef>();
	ClassDB::register_class<Resource>();
	ClassDB::register_class<Image>();
	ClassDB::register_virtual_class<InputEvent>();
	ClassDB::register_virtual_class<InputEventWithModifiers>();
	ClassDB::register_class<InputEventKey>();
	ClassDB::register_virtual_class<InputEventMouse>();
	ClassDB::register_class<InputEventMouseButton>();
	ClassDB::register_class<InputEventMouseMotion>();
	ClassDB::register_class<InputTrackerMotion>();
	ClassDB::register_class<InputEventJoypadButton>();
	ClassDB::register_class<InputEventJoypadMotion>();
	ClassDB::register_class<InputEventScreenDrag>();
	ClassDB::register_class<InputEventScreenTouch>();
	ClassDB::register_class<InputEventAction>();
	ClassDB::register_virtual_class<InputEventGesture>();
	ClassDB::register_class<InputEventMagnifyGesture>();
	ClassDB::register_class<InputEventPanGesture>();
	ClassDB::register_class<InputEventMIDI>();
	ClassDB::register_class<FuncRef>();
	ClassDB::register_virtual_class<StreamPeer>();
	ClassDB::register_class<StreamPeerBuffer>();
	ClassDB::register_class<StreamPeerTCP>();
	ClassDB::register_class<TCP_Server>();
	ClassDB::register_class<PacketPeerUDP>();
	ClassDB::register_class<UDPServer>();
	// For classes whose objects come from a creation function of their own rather than from the
	// plain constructor. The certificate, key, crypto and SSL classes below are registered the
	// same way.
	ClassDB::register_custom_instance_class<PacketPeerDTLS>();
	ClassDB::register_custom_instance_class<DTLSServer>();
	ClassDB::register_class<HashingContext>();
	ClassDB::register_custom_instance_class<X509Certificate>();
	ClassDB::register_custom_instance_class<CryptoKey>();
	ClassDB::register_custom_instance_class<Crypto>();
	ClassDB::register_custom_instance_class<StreamPeerSSL>();
	ClassDB::register_virtual_class<IP>();
	ClassDB::register_virtual_class<PacketPeer>();
	ClassDB::register_class<PacketPeerStream>();
	ClassDB::register_virtual_class<NetworkedMultiplayerPeer>();
	ClassDB::register_class<MainLoop>();
	ClassDB::register_class<Translation>();
	ClassDB::register_class<PHashTranslation>();
	ClassDB::register_class<UndoRedo>();
	ClassDB::register_class<HTTPClient>();
	ClassDB::register_class<TriangleMesh>();
	ClassDB::register_virtual_class<ResourceInteractiveLoader>();
	ClassDB::register_class<ResourceFormatLoader>();
	ClassDB::register_class<ResourceFormatSaver>();
	ClassDB::register_class<_File>();
	ClassDB::register_class<_Directory>();
	ClassDB::register_class<_Thread>();
	ClassDB::register_class<_Mutex>();
	ClassDB::register_class<_Semaphore>();
	ClassDB::register_class<XMLParser>();
	ClassDB::register_class<ConfigFile>();
	ClassDB::register_class<PCKPacker>();
	ClassDB::register_class<PackedDataContainer>();
	ClassDB::register_virtual_class<PackedDataContainerRef>();
	ClassDB::register_class<AStar>();
	ClassDB::register_class<AStar2D>();
	ClassDB::register_class<EncodedObjectAsID>();
	ClassDB::register_class<RandomNumberGenerator>();
	ClassDB::register_class<JSONParseResult>();
	ClassDB::register_virtual_class<ResourceImporter>();

	// May give null, which unregister_core_types() checks for.
	ip = IP::create();
	// Made here although the classes of these eight objects are registered only in
	// register_core_singletons(). The objects exist from now on, but scripts get no name for them
	// until then.
	script_singletons = memnew(ScriptSingletons);
}

// Each row gives one setting its default and the hint that describes which values it takes. A
// further setting needs only a further row.
void register_core_settings() {
	const struct {
		const char *name;
		// The default also decides the type of the property, by way of get_type() below: 30 makes
		// it an integer, whereas 30.0 would make it a real number.
		Variant value;
		bool needs_restart;
		PropertyHint hint;
		const char *hint_string;
	} settings[] = {
		{ "network/limits/tcp/connect_timeout_seconds", 30, false, PROPERTY_HINT_RANGE, "1,1800,1" },
		{ "network/limits/packet_peer_stream/max_buffer_po2", 16, true, PROPERTY_HINT_RANGE, "0,64,1,or_greater" },
		{ "network/ssl/certificates", "", false, PROPERTY_HINT_FILE, "*.crt" },
	};
	for (const auto &s : settings) {
		// Defines the setting before the next line describes it, since the description is attached
		// by name to a setting that is there.
		global_def(s.name, s.value, s.needs_restart);
		ProjectSettings::get_singleton()->set_custom_property_info(s.name, PropertyInfo(s.value.get_type(), s.name, s.hint, s.hint_string));
	}
}

// First registers the classes of the script objects and a few others, then gives the objects their
// names. The classes with a leading underscore are the ones behind the names without it: `_OS` is
// the class of what scripts call "OS".
void register_core_singletons() {
	ClassDB::register_class<ProjectSettings>();
	ClassDB::register_class<_Geometry>();
	ClassDB::register_class<_ResourceLoader>();
	ClassDB::register_class<_ResourceSaver>();
	ClassDB::register_class<_OS>();
	ClassDB::register_class<_Engine>();
	ClassDB::register_class<_ClassDB>();
	ClassDB::register_class<_Marshalls>();
	ClassDB::register_class<TranslationServer>();
	ClassDB::register_virtual_class<Input>();
	ClassDB::register_class<InputMap>();
	ClassDB::register_class<_JSON>();
	ClassDB::register_class<Expression>();

	// The pointers are read once, while this table is built, so every singleton named in it has to
	// exist by now; one made later would not be noticed. Eight come from `script_singletons`, the
	// other five from their own classes.
	const struct {
		const char *name;
		Object *object;
	} singletons[] = {
		{ "ProjectSettings", ProjectSettings::get_singleton() },
		{ "IP", IP::get_singleton() },
		{ "Geometry", script_singletons->geometry.ptr() },
		{ "ResourceLoader", script_singletons->resource_loader.ptr() },
		{ "ResourceSaver", script_singletons->resource_saver.ptr() },
		{ "OS", script_singletons->os.ptr() },
		{ "Engine", script_singletons->engine.ptr() },
		{ "ClassDB", script_singletons->class_db.ptr() },
		{ "Marshalls", script_singletons->marshalls.ptr() },
		{ "TranslationServer", TranslationServer::get_singleton() },
		{ "Input", Input::get_singleton() },
		{ "InputMap", InputMap::get_singleton() },
		{ "JSON", script_singletons->json.ptr() },
	};
	for (const auto &s : singletons) {
		// Only the pointer is passed on. The objects still belong to whoever made them, as the
		// deletion in unregister_core_types() shows for the eight of `script_singletons`.
		Engine::get_singleton()->add_singleton({ s.name, s.object });
	}
}

void unregister_core_types() {
	// The engine was given plain pointers to these objects, so from here on nobody may reach for
	// them by name.
	memdelete(script_singletons);
	script_singletons = nullptr;
	// Each format is taken out of the loader's or saver's list while `formats` still holds it.
	// Deleting the struct first would leave no reference to name it by.
	ResourceSaver::remove_resource_format_saver(formats->crypto_saver);
	ResourceLoader::remove_resource_format_loader(formats->crypto_loader);
	ResourceLoader::remove_resource_format_loader(formats->image_loader);
	ResourceSaver::remove_resource_format_saver(formats->binary_saver);
	ResourceLoader::remove_resource_format_loader(formats->binary_loader);
	ResourceLoader::remove_resource_format_loader(formats->importer);
	ResourceLoader::remove_resource_format_loader(formats->translation_loader);
	memdelete(formats);
	formats = nullptr;
	if (ip) {
		memdelete(ip);
		ip = nullptr;
	}

	// Only shared tables are left to empty now. Those of methods, classes and core names go before
	// the StringNames that they are built from, and the memory pool goes last, as it was the first
	// to be set up.
	ResourceLoader::finalize();
	ClassDB::clear_property_defaults();
	ObjectDB::cleanup();
	unregister_builtin_methods();
	ClassDB::cleanup();
	ResourceCache::clear();
	CoreNames::release();
	ParsedPaths::clear();
	StringName::cleanup();
	MemoryPool::cleanup();
}
