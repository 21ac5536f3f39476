// Lets players outside the local network connect to this machine, by asking the router to forward ports.
//
//	upnp->discover();                      waits for answers, so better on a thread of its own
//	upnp->add_port_mapping(4242);          through the first usable gateway that was found
//	upnp->query_external_address();        where others may connect to
//	upnp->delete_port_mapping(4242);
//
// From one thread at a time.
#pragma once

#include "core/containers/vector.h"
#include "modules/upnp/upnp_device.h"

class UPNP : public Reference {
	OBJECT_CLASS(UPNP, Reference);

public:
	enum UPNPResult : int {
		UPNP_RESULT_SUCCESS,
		UPNP_RESULT_NOT_AUTHORIZED,
		UPNP_RESULT_PORT_MAPPING_NOT_FOUND,
		UPNP_RESULT_INCONSISTENT_PARAMETERS,
		UPNP_RESULT_NO_SUCH_ENTRY_IN_ARRAY,
		UPNP_RESULT_ACTION_FAILED,
		UPNP_RESULT_SRC_IP_WILDCARD_NOT_PERMITTED,
		UPNP_RESULT_EXT_PORT_WILDCARD_NOT_PERMITTED,
		UPNP_RESULT_INT_PORT_WILDCARD_NOT_PERMITTED,
		UPNP_RESULT_REMOTE_HOST_MUST_BE_WILDCARD,
		UPNP_RESULT_EXT_PORT_MUST_BE_WILDCARD,
		UPNP_RESULT_NO_PORT_MAPS_AVAILABLE,
		UPNP_RESULT_CONFLICT_WITH_OTHER_MECHANISM,
		UPNP_RESULT_CONFLICT_WITH_OTHER_MAPPING,
		UPNP_RESULT_SAME_PORT_VALUES_REQUIRED,
		UPNP_RESULT_ONLY_PERMANENT_LEASE_SUPPORTED,
		UPNP_RESULT_INVALID_GATEWAY,
		UPNP_RESULT_INVALID_PORT,
		UPNP_RESULT_INVALID_PROTOCOL,
		UPNP_RESULT_INVALID_DURATION,
		UPNP_RESULT_INVALID_ARGS,
		UPNP_RESULT_INVALID_RESPONSE,
		UPNP_RESULT_INVALID_PARAM,
		UPNP_RESULT_HTTP_ERROR,
		UPNP_RESULT_SOCKET_ERROR,
		UPNP_RESULT_MEM_ALLOC_ERROR,
		UPNP_RESULT_NO_GATEWAY,
		UPNP_RESULT_NO_DEVICES,
		UPNP_RESULT_UNKNOWN_ERROR,
	};

private:
	String discover_multicast_if;
	int discover_local_port = 0;
	bool discover_ipv6 = false;
	// Never null.
	Vector<Ref<UPNPDevice>> devices;

protected:
	static void _bind_methods();

public:
	// Of a code of the library's or the gateway's.
	static int upnp_result(int p_code);

	// Replaces the devices. The time is in milliseconds; each device that is taken is asked about itself afterwards. An empty filter
	// takes all gateways that answer. Returns a `UPNPResult`, as the calls below do.
	int discover(int timeout = 2000, int ttl = 2, const String &device_filter = "InternetGatewayDevice");

	int get_device_count() const { return devices.size(); }
	Ref<UPNPDevice> get_device(int index) const;
	void add_device(const Ref<UPNPDevice> &device);
	void set_device(int index, const Ref<UPNPDevice> &device);
	void remove_device(int index);
	void clear_devices() { devices.clear(); }
	// The first valid one; null when there is none.
	Ref<UPNPDevice> get_gateway() const;

	// As `UPNPDevice` does it, through the gateway. A mapping of the same port is replaced.
	int add_port_mapping(int port, int port_internal = 0, const String &desc = "", const String &proto = "UDP", int duration = 0) const;
	int delete_port_mapping(int port, const String &proto = "UDP") const;
	String query_external_address() const;

	// The network to search, by its name or by this machine's address in it; empty is the system's choice.
	void set_discover_multicast_if(const String &p_if) { discover_multicast_if = p_if; }
	String get_discover_multicast_if() const { return discover_multicast_if; }
	// 0 is any.
	void set_discover_local_port(int p_port) { discover_local_port = p_port; }
	int get_discover_local_port() const { return discover_local_port; }
	void set_discover_ipv6(bool p_ipv6) { discover_ipv6 = p_ipv6; }
	bool is_discover_ipv6() const { return discover_ipv6; }
};
