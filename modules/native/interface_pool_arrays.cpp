#include "modules/native/adapters.h"
#include "modules/native/interface.h"

void fill_pool_arrays(NativeInterface &r_interface) {
	quenra_core_api_1_0 &core = r_interface.core;
	core.quenra_pool_byte_array_destroy = destructor<PoolByteArray>;
	core.quenra_pool_int_array_destroy = destructor<PoolIntArray>;
	core.quenra_pool_real_array_destroy = destructor<PoolRealArray>;
	core.quenra_pool_string_array_destroy = destructor<PoolStringArray>;
	core.quenra_pool_vector2_array_destroy = destructor<PoolVector2Array>;
	core.quenra_pool_vector3_array_destroy = destructor<PoolVector3Array>;
	core.quenra_pool_color_array_destroy = destructor<PoolColorArray>;
}
