// Asks a device of the local network over HTTP, and waits for the answer.
//
// Whoever is there may answer a search and send what it likes, for as long as it likes: what doesn't come within some seconds, or goes
// beyond a limit, isn't read.
#pragma once

#include "core/network/ip_address.h"
#include "core/variant/variant.h"

struct UPNPAnswer {
	// Of HTTP; 0 when there is no answer.
	int code = 0;
	PoolByteArray body;
	IP_Address device_address;
};

UPNPAnswer fetch_from_device(const String &p_url);
// The arguments are written into XML as they are: "<NewProtocol>UDP</NewProtocol>". Returns a code of the library's or the device's;
// success is only what names the action, or has the element that is asked for.
int command_device(const String &p_url, const String &p_service_type, const String &p_action, const String &p_arguments = String(),
		const char *p_wanted = nullptr, String *r_wanted = nullptr);
