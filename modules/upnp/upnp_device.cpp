#include "modules/upnp/upnp_device.h"

#include "core/object/class_db.h"
#include "modules/upnp/upnp.h"

#include <miniupnpc/upnpcommands.h>

String UPNPDevice::query_external_address() const {
	FAIL_IF_V(!is_valid_gateway(), "");
	char address[16] = "";
	const int i = UPNP_GetExternalIPAddress(igd_control_url.utf8().get_data(), igd_service_type.utf8().get_data(), address);
	FAIL_IF_V(i != (0), "");
	return address;
}

int UPNPDevice::add_port_mapping(int port, int port_internal, const String &desc, const String &proto, int duration) const {
	FAIL_IF_V(!is_valid_gateway(), UPNP::UPNP_RESULT_INVALID_GATEWAY);
	FAIL_IF_V(port < 1 || port > 65535, UPNP::UPNP_RESULT_INVALID_PORT);
	FAIL_IF_V(port_internal < 0 || port_internal > 65535, UPNP::UPNP_RESULT_INVALID_PORT);
	FAIL_IF_V(proto != "UDP" && proto != "TCP", UPNP::UPNP_RESULT_INVALID_PROTOCOL);
	FAIL_IF_V(duration < 0, UPNP::UPNP_RESULT_INVALID_DURATION);
	// The library writes its arguments into XML as they are.
	const CharString description = desc.xml_escape().utf8();
	const CharString seconds = itos(duration).utf8();
	const int i = UPNP_AddPortMapping(igd_control_url.utf8().get_data(), igd_service_type.utf8().get_data(), itos(port).utf8().get_data(),
			itos(port_internal ? port_internal : port).utf8().get_data(), igd_our_addr.utf8().get_data(),
			desc.empty() ? nullptr : description.get_data(), proto.utf8().get_data(), nullptr, duration ? seconds.get_data() : nullptr);
	FAIL_IF_V(i != (0), UPNP::upnp_result(i));
	return UPNP::UPNP_RESULT_SUCCESS;
}

int UPNPDevice::delete_port_mapping(int port, const String &proto) const {
	FAIL_IF_V(port < 1 || port > 65535, UPNP::UPNP_RESULT_INVALID_PORT);
	FAIL_IF_V(proto != "UDP" && proto != "TCP", UPNP::UPNP_RESULT_INVALID_PROTOCOL);
	const int i = UPNP_DeletePortMapping(igd_control_url.utf8().get_data(), igd_service_type.utf8().get_data(),
			itos(port).utf8().get_data(), proto.utf8().get_data(), nullptr);
	FAIL_IF_V(i != (0), UPNP::upnp_result(i));
	return UPNP::UPNP_RESULT_SUCCESS;
}

void UPNPDevice::_bind_methods() {
	ClassDB::bind_method({ "is_valid_gateway" }, &UPNPDevice::is_valid_gateway);
	ClassDB::bind_method({ "query_external_address" }, &UPNPDevice::query_external_address);
	ClassDB::bind_method(
			{ "add_port_mapping", "port", "port_internal", "desc", "proto", "duration" }, &UPNPDevice::add_port_mapping, 0, "", "UDP", 0);
	ClassDB::bind_method({ "delete_port_mapping", "port", "proto" }, &UPNPDevice::delete_port_mapping, "UDP");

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
