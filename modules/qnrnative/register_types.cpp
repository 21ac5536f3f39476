#include "modules/qnrnative/register_types.h"

#include "modules/qnrnative/qnrnative.h"

static NativeModule *module = nullptr;

void register_qnrnative_types() {
	ClassDB::register_class<QNRNativeLibrary>();
	ClassDB::register_class<QNRNative>();
	module = memnew(NativeModule(NativeTwin::QNRNATIVE, memnew(QNRNativeLibraryResourceLoader), memnew(QNRNativeLibraryResourceSaver)));
	ClassDB::register_class<QNRNativeScript>();
	ClassDB::register_class<QNRPluginScript>();
	module->start_singletons();
}

void unregister_qnrnative_types() {
	module->stop_singletons();
	memdelete(module);
	module = nullptr;
}
