/*
 * Brings the script module into the engine and takes it out again. The static handles carry what
 * registration made over to unregistration, so the two functions are called as a pair.
 */
#include "modules/zbscript/register_types.h"

#include "core/object/class_db.h"
#include "modules/zbscript/zbscript_language.h"
#include "modules/zbscript/zbscript_loader.h"

static ZBScriptLanguage *language = nullptr;
static Ref<ResourceFormatLoaderZBScript> loader;
static Ref<ResourceFormatSaverZBScript> saver;

void register_zbscript_types() {
	ClassDB::register_class<QNRScript>();
	ClassDB::register_virtual_class<ZBScriptFunctionState>();
	language = memnew(ZBScriptLanguage);
	ScriptServer::register_language(language);
	loader.instance();
	ResourceLoader::add_resource_format_loader(loader);
	saver.instance();
	ResourceSaver::add_resource_format_saver(saver);
}

void unregister_zbscript_types() {
	// The server has to let go of the pointer before the object behind it is deleted.
	ScriptServer::unregister_language(language);
	memdelete(language);
	language = nullptr;
	ResourceLoader::remove_resource_format_loader(loader);
	loader.unref();
	ResourceSaver::remove_resource_format_saver(saver);
	saver.unref();
}
