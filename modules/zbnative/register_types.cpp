#include "modules/zbnative/register_types.h"

#include "modules/native/native_module.h"

static NativeModule *module = nullptr;

void register_zbnative_types() { module = memnew(NativeModule(NativeTwin::ZBNATIVE)); }

void unregister_zbnative_types() {
	memdelete(module);
	module = nullptr;
}
