// Name lookups and network interfaces by the system's own calls.
#pragma once

#include "core/network/ip.h"

class IP_Unix : public IP {
	OBJECT_CLASS(IP_Unix, IP);

	static IP *_create_unix() { return memnew(IP_Unix); }

protected:
	IP_Address _resolve_hostname(const String &p_hostname, Type p_type) override;

public:
	void get_local_interfaces(Map<String, Interface_Info> *r_interfaces) const override;

	// Before the core registers its types.
	static void make_default() { _create = _create_unix; }
};
