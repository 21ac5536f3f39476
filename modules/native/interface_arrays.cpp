#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_arrays(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_array_new = constructor([] { return Array(); });
	core.quenra_array_new_copy = constructor([](const Array &p_array) { return p_array; });
	core.quenra_array_destroy = destructor<Array>;
	core.quenra_array_size = method<&Array::size>;
	core.quenra_array_get = from([](const Array &p_array, int p_index) {
		FAIL_INDEX_V(p_index, p_array.size(), Variant());
		return p_array.get(p_index);
	});
	core.quenra_array_append = core.quenra_array_push_back = method<&Array::push_back>;
}
