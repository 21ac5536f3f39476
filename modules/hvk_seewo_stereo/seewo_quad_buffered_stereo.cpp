/*
 * Lets scripts call the SeeWo switch; the first string names the method, the second its argument.
 */
#include "modules/hvk_seewo_stereo/seewo_quad_buffered_stereo.h"

#include "core/object/class_db.h"

void HVKSeeWoQuadBufferedStereo::_bind_methods() {
	ClassDB::bind_method(
			{ "set_use_seewo_quad_buffer", "new_use_seewo_quad_buffer" }, &HVKSeeWoQuadBufferedStereo::set_use_seewo_quad_buffer);
}
