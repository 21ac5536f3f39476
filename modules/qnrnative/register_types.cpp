#include "modules/qnrnative/register_types.h"

#include "modules/native/native_module.h"

static NativeModule *module = nullptr;

void register_qnrnative_types() { module = memnew(NativeModule(NativeTwin::QNRNATIVE)); }

void unregister_qnrnative_types() {
	memdelete(module);
	module = nullptr;
}
