#include "modules/native/native_module.h"

static constexpr NativeNames NAMES[] = {
	{ "zbnative", "ZBNative", "ZBNativeLibrary", "zbnlib", "zbnative_", "quenra_" },
	{ "qnrnative", "QNRNative", "QNRNativeLibrary", "qrnlib", "native_", "qnr_" },
};

const NativeNames &get_native_names(NativeTwin p_twin) { return NAMES[int(p_twin)]; }

NativeModule *NativeModule::_modules[2];

// Calls the function with the array of arguments alone.
static quenra_variant call_with_array(void *p_procedure, quenra_array *p_args) {
	return reinterpret_cast<quenra_variant (*)(quenra_array *)>(p_procedure)(p_args);
}

NativeModule::NativeModule(NativeTwin p_twin) : _twin(p_twin) {
	_modules[int(p_twin)] = this;
	register_call_type("standard_varcall", call_with_array);
}

NativeModule::~NativeModule() { _modules[int(_twin)] = nullptr; }

quenra_native_call_handler NativeModule::get_call_type(const StringName &p_name) const {
	const quenra_native_call_handler *handler = _call_types.getptr(p_name);
	return handler ? *handler : nullptr;
}
