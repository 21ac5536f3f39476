#include "modules/zbnative/register_types.h"

#include "modules/zbnative/zbnative.h"

static NativeModule *module = nullptr;

void register_zbnative_types() {
	ClassDB::register_class<ZBNativeLibrary>();
	ClassDB::register_class<ZBNative>();
	module = memnew(NativeModule(NativeTwin::ZBNATIVE, memnew(ZBNativeLibraryResourceLoader), memnew(ZBNativeLibraryResourceSaver)));
	ClassDB::register_class<NativeScript>();
	ClassDB::register_class<PluginScript>();
	module->start_singletons();
}

void unregister_zbnative_types() {
	module->stop_singletons();
	memdelete(module);
	module = nullptr;
}
