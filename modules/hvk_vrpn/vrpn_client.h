// What the classes that scripts use have in common: they own a device, which they get by a name and give up for another one.
#pragma once

#include "core/object/reference.h"
#include "modules/hvk_vrpn/vrpn_devices.h"

#include <memory>

namespace hvk {

// Leaves null when the name names no host.
template <typename Device>
void vrpn_replace(std::shared_ptr<Device> &r_device, const String &p_name) {
	if (r_device) {
		r_device->close();
	}
	r_device = std::make_shared<Device>();
	if (!r_device->open(p_name)) {
		r_device.reset();
	}
}

// Holds both: whoever gets a signal may drop the client, or have it connect to another device.
inline void vrpn_run(const Ref<Reference> &p_client, const std::shared_ptr<vrpn_Remote> p_device) { p_device->mainloop(); }

} // namespace hvk
