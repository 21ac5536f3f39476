// A device that answered a search of `UPNP`. A router that can be asked to let others in is a valid gateway: it forwards ports to this
// machine and tells the address under which the world sees it.
//
// Each call waits for the device's answer, up to some seconds. From one thread at a time.
#pragma once

#include "core/object/reference.h"

class UPNPDevice : public Reference {
	OBJECT_CLASS(UPNPDevice, Reference);

public:
	// What became of the attempt to use it as a gateway.
	enum IGDStatus : int {
		IGD_STATUS_OK,
		IGD_STATUS_HTTP_ERROR,
		IGD_STATUS_HTTP_EMPTY,
		IGD_STATUS_NO_URLS,
		IGD_STATUS_NO_IGD,
		IGD_STATUS_DISCONNECTED,
		IGD_STATUS_UNKNOWN_DEVICE,
		IGD_STATUS_INVALID_CONTROL,
		IGD_STATUS_MALLOC_ERROR,
		IGD_STATUS_UNKNOWN_ERROR,
	};

private:
	String description_url;
	// The kind of device as which it answered.
	String service_type;
	// Of the service that does the work.
	String igd_control_url;
	String igd_service_type;
	// This machine's address, as the gateway sees it.
	String igd_our_addr;
	IGDStatus igd_status = IGD_STATUS_UNKNOWN_ERROR;

protected:
	static void _bind_methods();

public:
	// Asks the device at `description_url` what it is, and fills in the rest.
	void read_description();
	bool is_valid_gateway() const { return igd_status == IGD_STATUS_OK; }
	// Empty when it can't be had.
	String query_external_address() const;
	// Whatever changes mappings returns a `UPNP::UPNPResult`. The protocol is "UDP" or "TCP", the duration is in seconds. An internal port
	// of 0 is the same as the external one; a duration of 0 lasts until the mapping is deleted.
	int add_port_mapping(int port, int port_internal = 0, const String &desc = "", const String &proto = "UDP", int duration = 0) const;
	int delete_port_mapping(int port, const String &proto = "UDP") const;

	void set_description_url(const String &p_url) { description_url = p_url; }
	String get_description_url() const { return description_url; }
	void set_service_type(const String &p_type) { service_type = p_type; }
	String get_service_type() const { return service_type; }
	void set_igd_control_url(const String &p_url) { igd_control_url = p_url; }
	String get_igd_control_url() const { return igd_control_url; }
	void set_igd_service_type(const String &p_type) { igd_service_type = p_type; }
	String get_igd_service_type() const { return igd_service_type; }
	void set_igd_our_addr(const String &p_addr) { igd_our_addr = p_addr; }
	String get_igd_our_addr() const { return igd_our_addr; }
	void set_igd_status(IGDStatus p_status) { igd_status = p_status; }
	IGDStatus get_igd_status() const { return igd_status; }
};
