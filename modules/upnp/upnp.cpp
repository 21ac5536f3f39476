/*
 * Finds UPnP devices on the local network and manages port mappings on a gateway among them.
 * `discover` refills `devices` from a `DeviceSearch` and has each device read its description; the
 * list can also be edited by hand. The mapping and address calls look up the gateway in that list
 * each time, so they need a search or an added device first. `upnp_result` turns foreign codes
 * into the results of this class, and `_bind_methods` opens the class to scripts.
 */
#include "modules/upnp/upnp.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "modules/upnp/device_search.h"

#include <miniupnpc/miniupnpc.h>
#include <miniupnpc/upnpcommands.h>

// Other versions of the library declare some of its calls in another way.
static_assert(MINIUPNPC_API_VERSION == 17);

// Takes the library's codes as well as the numbers a device sends, since `command_device` may
// return either. Different codes may share a result: 403 and 606 both mean not authorized. A
// number that isn't listed leaves the switch and becomes `UPNP_RESULT_UNKNOWN_ERROR`.
int UPNP::upnp_result(int p_code) {
	switch (p_code) {
		case UPNPCOMMAND_SUCCESS: return UPNP_RESULT_SUCCESS;
		case UPNPCOMMAND_UNKNOWN_ERROR: return UPNP_RESULT_UNKNOWN_ERROR;
		case UPNPCOMMAND_INVALID_ARGS: return UPNP_RESULT_INVALID_ARGS;
		case UPNPCOMMAND_HTTP_ERROR: return UPNP_RESULT_HTTP_ERROR;
		case UPNPCOMMAND_INVALID_RESPONSE: return UPNP_RESULT_INVALID_RESPONSE;
		case UPNPCOMMAND_MEM_ALLOC_ERROR: return UPNP_RESULT_MEM_ALLOC_ERROR;
		// From here on the numbers are those of UPnP itself: the ones below 700 are common to its
		// services, while the 7xx belong to the single action, here port mapping.
		case 402: return UPNP_RESULT_INVALID_ARGS;
		case 403: return UPNP_RESULT_NOT_AUTHORIZED;
		case 501: return UPNP_RESULT_ACTION_FAILED;
		case 606: return UPNP_RESULT_NOT_AUTHORIZED;
		case 714: return UPNP_RESULT_NO_SUCH_ENTRY_IN_ARRAY;
		case 715: return UPNP_RESULT_SRC_IP_WILDCARD_NOT_PERMITTED;
		case 716: return UPNP_RESULT_EXT_PORT_WILDCARD_NOT_PERMITTED;
		case 718: return UPNP_RESULT_CONFLICT_WITH_OTHER_MAPPING;
		case 724: return UPNP_RESULT_SAME_PORT_VALUES_REQUIRED;
		case 725: return UPNP_RESULT_ONLY_PERMANENT_LEASE_SUPPORTED;
		case 726: return UPNP_RESULT_REMOTE_HOST_MUST_BE_WILDCARD;
		case 727: return UPNP_RESULT_EXT_PORT_MUST_BE_WILDCARD;
		case 728: return UPNP_RESULT_NO_PORT_MAPS_AVAILABLE;
		case 729: return UPNP_RESULT_CONFLICT_WITH_OTHER_MECHANISM;
		case 732: return UPNP_RESULT_INT_PORT_WILDCARD_NOT_PERMITTED;
		case 733: return UPNP_RESULT_INCONSISTENT_PARAMETERS;
	}
	return UPNP_RESULT_UNKNOWN_ERROR;
}

// Discovery.

// For all devices together: whoever answers may be slow on purpose.
static constexpr uint64_t MAX_READING_MSEC = 30000;

// Whether the filter asks for a kind of gateway, or for one of its services.
static bool is_standard_filter(const String &p_filter) {
	// No filter counts as a standard one: the search then asks for gateways and root devices, not
	// for everything.
	if (p_filter.empty()) {
		return true;
	}
	for (const char *word : { "InternetGatewayDevice", "WANIPConnection", "WANPPPConnection", "rootdevice" }) {
		// Part of the text is enough, so a full type such as
		// `urn:schemas-upnp-org:service:WANIPConnection:1` matches as well.
		if (p_filter.find(word) >= 0) {
			return true;
		}
	}
	return false;
}

static Vector<String> get_types(bool p_gateways_only) {
	// With any other filter all devices are asked to answer, and the filter picks from what they
	// send.
	if (!p_gateways_only) {
		return { "ssdp:all" };
	}
	const String kind = "urn:schemas-upnp-org:";
	// The order counts, because `DeviceSearch::run` stops after the first type that gets an
	// answer. The broad `upnp:rootdevice` is therefore the last resort.
	return { kind + "device:InternetGatewayDevice:1", kind + "service:WANIPConnection:1", kind + "service:WANPPPConnection:1",
		"upnp:rootdevice" };
}

int UPNP::discover(int timeout, int ttl, const String &device_filter) {
	// A timeout of 0 is allowed; `DeviceSearch` raises it to a second.
	FAIL_IF_V(timeout < 0, UPNP_RESULT_INVALID_PARAM);
	FAIL_IF_V(ttl < 0, UPNP_RESULT_INVALID_PARAM);
	FAIL_IF_V(ttl > 255, UPNP_RESULT_INVALID_PARAM);
	// A bad argument leaves the old list as it was, but a search that fails or finds nobody leaves
	// it empty.
	devices.clear();

	DeviceSearch search;
	search.timeout_msec = timeout;
	search.hops = ttl;
	search.interface_name = discover_multicast_if;
	search.local_port = discover_local_port;
	search.use_ipv6 = discover_ipv6;
	// Answers are compared byte by byte.
	search.filter = device_filter.utf8().get_data();
	if (!search.run(get_types(is_standard_filter(device_filter)))) {
		return UPNP_RESULT_SOCKET_ERROR;
	}
	// Looks at whether anybody replied, not at what was kept. If the filter drops every reply, the
	// result is success with an empty list.
	if (!search.is_answered) {
		return UPNP_RESULT_NO_DEVICES;
	}
	const OS &os = *OS::get_singleton();
	const uint64_t end = os.get_ticks_msec() + MAX_READING_MSEC;
	for (const DeviceSearch::Answer &answer : search.answers) {
		const Ref<UPNPDevice> answered(memnew(UPNPDevice));
		answered->set_description_url(answer.url);
		answered->set_service_type(answer.type);
		// After 30 seconds the remaining devices are still listed, but marked with an HTTP error
		// instead of being read. The time is looked at before each read, so one that has begun may
		// go beyond it.
		if (os.get_ticks_msec() < end) {
			answered->read_description();
		} else {
			answered->set_igd_status(UPNPDevice::IGD_STATUS_HTTP_ERROR);
		}
		// The last to answer is the first in the list.
		devices.insert(0, answered);
	}
	return UPNP_RESULT_SUCCESS;
}

// The devices.

Ref<UPNPDevice> UPNP::get_device(int index) const {
	FAIL_INDEX_V(index, devices.size(), nullptr);
	return devices[index];
}

// Null is refused here and in `set_device`, because `get_gateway` calls each entry without
// checking it.
void UPNP::add_device(const Ref<UPNPDevice> &device) {
	FAIL_IF(device == 0);
	devices.push_back(device);
}

void UPNP::set_device(int index, const Ref<UPNPDevice> &device) {
	FAIL_INDEX(index, devices.size());
	FAIL_IF(device == 0);
	devices.write[index] = device;
}

void UPNP::remove_device(int index) {
	FAIL_INDEX(index, devices.size());
	// The devices behind it move up one place, so indices that a caller holds for them no longer
	// fit.
	devices.remove(index);
}

// The first valid gateway in the list wins. After `discover` that is the one that answered last,
// as later answers are put in front. An empty list counts as a failed check, a list without a
// gateway doesn't, but both give null, which callers have to test for.
Ref<UPNPDevice> UPNP::get_gateway() const {
	FAIL_IF_V(devices.size() < 1, nullptr);
	for (const Ref<UPNPDevice> &device : devices) {
		if (device->is_valid_gateway()) {
			return device;
		}
	}
	return nullptr;
}

int UPNP::add_port_mapping(int port, int port_internal, const String &desc, const String &proto, int duration) const {
	const Ref<UPNPDevice> gateway = get_gateway();
	if (gateway.is_null()) {
		return UPNP_RESULT_NO_GATEWAY;
	}
	// Clears an earlier mapping of the same port and protocol out of the way. The result is
	// ignored, since usually there is none to delete. If adding fails afterwards, the earlier
	// mapping may be gone all the same.
	gateway->delete_port_mapping(port, proto);
	return gateway->add_port_mapping(port, port_internal, desc, proto, duration);
}

// Port and protocol together name a mapping, so a port that is open for both UDP and TCP takes two
// calls.
int UPNP::delete_port_mapping(int port, const String &proto) const {
	const Ref<UPNPDevice> gateway = get_gateway();
	return gateway.is_valid() ? gateway->delete_port_mapping(port, proto) : UPNP_RESULT_NO_GATEWAY;
}

// There is no result code here: a missing gateway shows as an empty string.
String UPNP::query_external_address() const {
	const Ref<UPNPDevice> gateway = get_gateway();
	return gateway.is_valid() ? gateway->query_external_address() : String();
}

void UPNP::_bind_methods() {
	ClassDB::bind_method({ "get_device_count" }, &UPNP::get_device_count);
	ClassDB::bind_method({ "get_device", "index" }, &UPNP::get_device);
	ClassDB::bind_method({ "add_device", "device" }, &UPNP::add_device);
	ClassDB::bind_method({ "set_device", "index", "device" }, &UPNP::set_device);
	ClassDB::bind_method({ "remove_device", "index" }, &UPNP::remove_device);
	ClassDB::bind_method({ "clear_devices" }, &UPNP::clear_devices);
	ClassDB::bind_method({ "get_gateway" }, &UPNP::get_gateway);
	// Called without arguments, it waits 2000 ms for each answer, goes two hops at most and keeps
	// the answers with `InternetGatewayDevice` in their type.
	ClassDB::bind_method({ "discover", "timeout", "ttl", "device_filter" }, &UPNP::discover, 2000, 2, "InternetGatewayDevice");
	ClassDB::bind_method({ "query_external_address" }, &UPNP::query_external_address);
	// The defaults belong to the last four arguments. A script that gives only port 7000 passes
	// internal port 0, no description, UDP and duration 0 to the gateway.
	ClassDB::bind_method(
			{ "add_port_mapping", "port", "port_internal", "desc", "proto", "duration" }, &UPNP::add_port_mapping, 0, "", "UDP", 0);
	ClassDB::bind_method({ "delete_port_mapping", "port", "proto" }, &UPNP::delete_port_mapping, "UDP");

	ClassDB::bind_method({ "set_discover_multicast_if", "m_if" }, &UPNP::set_discover_multicast_if);
	ClassDB::bind_method({ "get_discover_multicast_if" }, &UPNP::get_discover_multicast_if);
	// The property finds its setter and getter by name, so these strings must match the methods
	// bound just above.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "discover_multicast_if"), "set_discover_multicast_if", "get_discover_multicast_if");
	ClassDB::bind_method({ "set_discover_local_port", "port" }, &UPNP::set_discover_local_port);
	ClassDB::bind_method({ "get_discover_local_port" }, &UPNP::get_discover_local_port);
	// The range is a hint for editors and doesn't by itself limit what a script may set.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "discover_local_port", PROPERTY_HINT_RANGE, "0,65535"), "set_discover_local_port",
			"get_discover_local_port");
	ClassDB::bind_method({ "set_discover_ipv6", "ipv6" }, &UPNP::set_discover_ipv6);
	ClassDB::bind_method({ "is_discover_ipv6" }, &UPNP::is_discover_ipv6);
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "discover_ipv6"), "set_discover_ipv6", "is_discover_ipv6");

	// Scripts know the results only by the constants bound here, so a new value of the enum needs
	// its own line.
	BIND_ENUM_CONSTANT(UPNP_RESULT_SUCCESS);
	BIND_ENUM_CONSTANT(UPNP_RESULT_NOT_AUTHORIZED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_PORT_MAPPING_NOT_FOUND);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INCONSISTENT_PARAMETERS);
	BIND_ENUM_CONSTANT(UPNP_RESULT_NO_SUCH_ENTRY_IN_ARRAY);
	BIND_ENUM_CONSTANT(UPNP_RESULT_ACTION_FAILED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_SRC_IP_WILDCARD_NOT_PERMITTED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_EXT_PORT_WILDCARD_NOT_PERMITTED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INT_PORT_WILDCARD_NOT_PERMITTED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_REMOTE_HOST_MUST_BE_WILDCARD);
	BIND_ENUM_CONSTANT(UPNP_RESULT_EXT_PORT_MUST_BE_WILDCARD);
	BIND_ENUM_CONSTANT(UPNP_RESULT_NO_PORT_MAPS_AVAILABLE);
	BIND_ENUM_CONSTANT(UPNP_RESULT_CONFLICT_WITH_OTHER_MECHANISM);
	BIND_ENUM_CONSTANT(UPNP_RESULT_CONFLICT_WITH_OTHER_MAPPING);
	BIND_ENUM_CONSTANT(UPNP_RESULT_SAME_PORT_VALUES_REQUIRED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_ONLY_PERMANENT_LEASE_SUPPORTED);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_GATEWAY);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_PORT);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_PROTOCOL);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_DURATION);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_ARGS);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_RESPONSE);
	BIND_ENUM_CONSTANT(UPNP_RESULT_INVALID_PARAM);
	BIND_ENUM_CONSTANT(UPNP_RESULT_HTTP_ERROR);
	BIND_ENUM_CONSTANT(UPNP_RESULT_SOCKET_ERROR);
	BIND_ENUM_CONSTANT(UPNP_RESULT_MEM_ALLOC_ERROR);
	BIND_ENUM_CONSTANT(UPNP_RESULT_NO_GATEWAY);
	BIND_ENUM_CONSTANT(UPNP_RESULT_NO_DEVICES);
	BIND_ENUM_CONSTANT(UPNP_RESULT_UNKNOWN_ERROR);
}
