/*
 * Turns the address of a device's description into a usable gateway, then sends that gateway its
 * orders. `read_description()` fetches and parses the description, tries the two connection
 * services that it can name, and stores the control URL, the service type and this machine's
 * address for the first that is online with a public address. Only then does it set the status to
 * OK, which the query for the external address and new mappings check first. Orders go out through
 * `command_device`, where 0 is success; the mapping calls translate other codes with
 * `UPNP::upnp_result`.
 */
#include "modules/upnp/upnp_device.h"

#include "core/object/class_db.h"
#include "drivers/unix/ip_unix.h"
#include "modules/upnp/device_link.h"
#include "modules/upnp/upnp.h"

#include <cstring>
#include <miniupnpc/miniupnpc.h>

// Whether others can connect to an address from anywhere. A router that has none stands behind another one.
static bool is_public(const String &p_address) {
	static constexpr struct {
		uint8_t begin[4];
		// At least 1, because 0 would make the shift below one by 32, which is undefined for a
		// 32-bit number.
		int bits;
	} reserved[] = {
		{ { 0, 0, 0, 0 }, 8 },
		{ { 10, 0, 0, 0 }, 8 },
		{ { 100, 64, 0, 0 }, 10 },
		{ { 127, 0, 0, 0 }, 8 },
		{ { 169, 254, 0, 0 }, 16 },
		{ { 172, 16, 0, 0 }, 12 },
		{ { 192, 0, 0, 0 }, 24 },
		{ { 192, 168, 0, 0 }, 16 },
		{ { 224, 0, 0, 0 }, 3 },
	};
	// Only IPv4 goes on, since the table and the comparison work on four bytes.
	if (!p_address.is_valid_ip_address() || p_address.find(":") >= 0) {
		return false;
	}
	// The first byte goes to the top, so the leading bits of a network are the leading bits of the
	// number. It is cast before the shift, as a byte of 128 or more would overflow an int.
	const auto to_number = [](const uint8_t *p_bytes) {
		return uint32_t(p_bytes[0]) << 24 | p_bytes[1] << 16 | p_bytes[2] << 8 | p_bytes[3];
	};
	const IP_Address address(p_address);
	return std::none_of(std::begin(reserved), std::end(reserved),
			[&](const auto &range) { return (to_number(address.get_ipv4()) ^ to_number(range.begin)) >> (32 - range.bits) == 0; });
}

static bool leads_to_the_internet(const String &p_control_url, const String &p_service_type) {
	String state;
	String address;
	return command_device(p_control_url, p_service_type, "GetStatusInfo", "", "NewConnectionStatus", &state) == 0 &&
			(state == "Connected" || state == "Up") &&
			command_device(p_control_url, p_service_type, "GetExternalIPAddress", "", "NewExternalIPAddress", &address) == 0 &&
			is_public(address);
}

// Each early return leaves its reason in `igd_status` and doesn't touch the other gateway fields.
// They may still hold the values of an earlier call, so they mean something only while
// `is_valid_gateway()` is true.
void UPNPDevice::read_description() {
	const UPNPAnswer answer = fetch_from_device(description_url);
	if (answer.code != 200) {
		igd_status = IGD_STATUS_HTTP_ERROR;
		return;
	}
	if (answer.body.size() == 0) {
		igd_status = IGD_STATUS_HTTP_EMPTY;
		return;
	}
	IGDdatas data = {};
	parserootdesc(reinterpret_cast<const char *>(answer.body.read().ptr()), answer.body.size(), &data);
	// The version follows the last colon and is left out of the comparison, so each version of the
	// service is accepted.
	if (!strstr(data.CIF.servicetype, ":WANCommonInterfaceConfig:")) {
		igd_status = IGD_STATUS_UNKNOWN_DEVICE;
		return;
	}

	// A router may have two ways out, one of them unused.
	igd_status = IGD_STATUS_DISCONNECTED;
	// The braces copy both services before the loop begins, so writing to `data.first` below can't
	// change what comes next.
	for (const IGDdatas_service &service : { data.first, data.second }) {
		// `GetUPNPUrls` builds the control URL from `data.first`, so the service to be tried has
		// to stand there.
		data.first = service;
		UPNPUrls urls = {};
		GetUPNPUrls(&urls, &data, description_url.utf8().get_data(), 0);
		// Copied before the library's own text is freed on the next line.
		const String control_url = urls.controlURL;
		FreeUPNPUrls(&urls);
		// An empty type means that the description has no such service; it is passed over without
		// a request.
		if (*service.servicetype && leads_to_the_internet(control_url, service.servicetype)) {
			igd_control_url = control_url;
			igd_service_type = service.servicetype;
			// A machine in several networks has an address in each. The router must forward to the
			// one on its own side, hence the device's address as the argument.
			igd_our_addr = IP_Unix::get_address_towards(answer.device_address);
			igd_status = IGD_STATUS_OK;
			return;
		}
	}
}

String UPNPDevice::query_external_address() const {
	FAIL_IF_V(!is_valid_gateway(), "");
	String address;
	const int i = command_device(igd_control_url, igd_service_type, "GetExternalIPAddress", "", "NewExternalIPAddress", &address);
	FAIL_IF_V(i != (0), "");
	// The longest that an address can be.
	return address.left(15);
}

int UPNPDevice::add_port_mapping(int port, int port_internal, const String &desc, const String &proto, int duration) const {
	FAIL_IF_V(!is_valid_gateway(), UPNP::UPNP_RESULT_INVALID_GATEWAY);
	FAIL_IF_V(port < 1 || port > 65535, UPNP::UPNP_RESULT_INVALID_PORT);
	FAIL_IF_V(port_internal < 0 || port_internal > 65535, UPNP::UPNP_RESULT_INVALID_PORT);
	// Just these two spellings pass, so the protocol can go into the XML without escaping. The
	// description is free text and has to be escaped.
	FAIL_IF_V(proto != "UDP" && proto != "TCP", UPNP::UPNP_RESULT_INVALID_PROTOCOL);
	FAIL_IF_V(duration < 0, UPNP::UPNP_RESULT_INVALID_DURATION);
	// The empty remote host admits connections from any address. Port 4242 with an internal port
	// of 0 is forwarded to 4242 here, with 5000 to 5000.
	const int i = command_device(igd_control_url, igd_service_type, "AddPortMapping",
			"<NewRemoteHost></NewRemoteHost><NewExternalPort>" + itos(port) + "</NewExternalPort><NewProtocol>" + proto +
					"</NewProtocol><NewInternalPort>" + itos(port_internal ? port_internal : port) +
					"</NewInternalPort><NewInternalClient>" + igd_our_addr.xml_escape() +
					"</NewInternalClient><NewEnabled>1</NewEnabled><NewPortMappingDescription>" +
					(desc.empty() ? String("libminiupnpc") : desc.xml_escape()) + "</NewPortMappingDescription><NewLeaseDuration>" +
					itos(duration) + "</NewLeaseDuration>");
	FAIL_IF_V(i != (0), UPNP::upnp_result(i));
	return UPNP::UPNP_RESULT_SUCCESS;
}

// A mapping is known by its external port and protocol, so these must be the ones with which it
// was added; the internal port plays no part.
int UPNPDevice::delete_port_mapping(int port, const String &proto) const {
	FAIL_IF_V(port < 1 || port > 65535, UPNP::UPNP_RESULT_INVALID_PORT);
	FAIL_IF_V(proto != "UDP" && proto != "TCP", UPNP::UPNP_RESULT_INVALID_PROTOCOL);
	const int i = command_device(igd_control_url, igd_service_type, "DeletePortMapping",
			"<NewRemoteHost></NewRemoteHost><NewExternalPort>" + itos(port) + "</NewExternalPort><NewProtocol>" + proto + "</NewProtocol>");
	FAIL_IF_V(i != (0), UPNP::upnp_result(i));
	return UPNP::UPNP_RESULT_SUCCESS;
}

void UPNPDevice::_bind_methods() {
	ClassDB::bind_method({ "is_valid_gateway" }, &UPNPDevice::is_valid_gateway);
	ClassDB::bind_method({ "query_external_address" }, &UPNPDevice::query_external_address);
	// The default values belong to the last four parameters, and `port` has to be given. They
	// repeat those in the header and must change together with them.
	ClassDB::bind_method(
			{ "add_port_mapping", "port", "port_internal", "desc", "proto", "duration" }, &UPNPDevice::add_port_mapping, 0, "", "UDP", 0);
	ClassDB::bind_method({ "delete_port_mapping", "port", "proto" }, &UPNPDevice::delete_port_mapping, "UDP");

	// The setters below only store. A new description URL leaves the status and the control URL as
	// they were.
	ClassDB::bind_method({ "set_description_url", "url" }, &UPNPDevice::set_description_url);
	ClassDB::bind_method({ "get_description_url" }, &UPNPDevice::get_description_url);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "description_url"), "set_description_url", "get_description_url");
	ClassDB::bind_method({ "set_service_type", "type" }, &UPNPDevice::set_service_type);
	ClassDB::bind_method({ "get_service_type" }, &UPNPDevice::get_service_type);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "service_type"), "set_service_type", "get_service_type");
	ClassDB::bind_method({ "set_igd_control_url", "url" }, &UPNPDevice::set_igd_control_url);
	ClassDB::bind_method({ "get_igd_control_url" }, &UPNPDevice::get_igd_control_url);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "igd_control_url"), "set_igd_control_url", "get_igd_control_url");
	ClassDB::bind_method({ "set_igd_service_type", "type" }, &UPNPDevice::set_igd_service_type);
	ClassDB::bind_method({ "get_igd_service_type" }, &UPNPDevice::get_igd_service_type);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "igd_service_type"), "set_igd_service_type", "get_igd_service_type");
	ClassDB::bind_method({ "set_igd_our_addr", "addr" }, &UPNPDevice::set_igd_our_addr);
	ClassDB::bind_method({ "get_igd_our_addr" }, &UPNPDevice::get_igd_our_addr);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "igd_our_addr"), "set_igd_our_addr", "get_igd_our_addr");
	ClassDB::bind_method({ "set_igd_status", "status" }, &UPNPDevice::set_igd_status);
	ClassDB::bind_method({ "get_igd_status" }, &UPNPDevice::get_igd_status);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "igd_status", PROPERTY_HINT_ENUM), "set_igd_status", "get_igd_status");

	BIND_ENUM_CONSTANT(IGD_STATUS_OK);
	BIND_ENUM_CONSTANT(IGD_STATUS_HTTP_ERROR);
	BIND_ENUM_CONSTANT(IGD_STATUS_HTTP_EMPTY);
	BIND_ENUM_CONSTANT(IGD_STATUS_NO_URLS);
	BIND_ENUM_CONSTANT(IGD_STATUS_NO_IGD);
	BIND_ENUM_CONSTANT(IGD_STATUS_DISCONNECTED);
	BIND_ENUM_CONSTANT(IGD_STATUS_UNKNOWN_DEVICE);
	BIND_ENUM_CONSTANT(IGD_STATUS_INVALID_CONTROL);
	BIND_ENUM_CONSTANT(IGD_STATUS_MALLOC_ERROR);
	BIND_ENUM_CONSTANT(IGD_STATUS_UNKNOWN_ERROR);
}
