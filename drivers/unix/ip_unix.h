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

	// This machine's own address on the way to another one; not valid when there is no way.
	static IP_Address get_address_towards(const IP_Address &p_peer);

	// Before the core registers its types.
	static void make_default() { _create = _create_unix; }
};
