/*
 * Registers the deck class and adds its loader and saver. The static references hold the objects
 * that were added, because the same ones must be named again to remove them.
 */
#include "modules/ppt/register_types.h"

#include "core/object/class_db.h"
#include "modules/ppt/ppt.h"

static Ref<ResourceFormatLoaderPPT> resource_loader_ppt;
static Ref<ResourceFormatSaverPPT> resource_saver_ppt;

void register_ppt_types() {
	ClassDB::register_class<PPT>();
	resource_loader_ppt.instance();
	ResourceLoader::add_resource_format_loader(resource_loader_ppt);
	resource_saver_ppt.instance();
	ResourceSaver::add_resource_format_saver(resource_saver_ppt);
}

void unregister_ppt_types() {
	ResourceLoader::remove_resource_format_loader(resource_loader_ppt);
	resource_loader_ppt.unref();
	ResourceSaver::remove_resource_format_saver(resource_saver_ppt);
	resource_saver_ppt.unref();
}
