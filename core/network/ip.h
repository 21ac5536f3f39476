// Looks up the addresses of host names, and the machine's own. One instance; the platform supplies the lookups.
//
// `resolve_hostname` waits for the answer. A frame loop queues the name instead and asks for the status now and then:
//
//	const int id = IP::get_singleton()->resolve_hostname_queue_item("example.org");
//	... get_resolve_item_status(id) == IP::RESOLVER_STATUS_DONE ... get_resolve_item_address(id) ...
//	IP::get_singleton()->erase_resolve_item(id);
//
// Answers are kept until `clear_cache`. Any thread may call; only `resolve_hostname` ever waits for the network.
#pragma once

#include "core/base/mutex.h"
#include "core/base/semaphore.h"
#include "core/base/thread.h"
#include "core/containers/hash_map.h"
#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/network/ip_address.h"
#include "core/object/object.h"

class IP : public Object {
	OBJECT_CLASS(IP, Object);

public:
	enum ResolverStatus : int {
		RESOLVER_STATUS_NONE,
		RESOLVER_STATUS_WAITING,
		RESOLVER_STATUS_DONE,
		RESOLVER_STATUS_ERROR,
	};

	enum Type : int {
		TYPE_NONE,
		TYPE_IPV4,
		TYPE_IPV6,
		TYPE_ANY,
	};

	enum {
		RESOLVER_MAX_QUERIES = 32,
		RESOLVER_INVALID_ID = -1,
	};

	struct Interface_Info {
		String name;
		String friendly;
		// The system's number, as text.
		String index;
		List<IP_Address> addresses;
	};

private:
	static inline IP *singleton = nullptr;

	struct QueueItem {
		ResolverStatus status = RESOLVER_STATUS_NONE;
		IP_Address response;
		String hostname;
		Type type = TYPE_NONE;
		// Tells a late answer from the one that the item waits for.
		uint32_t request = 0;
	};

	// Guards the queue and the cache, never a lookup.
	Mutex mutex;
	QueueItem queue[RESOLVER_MAX_QUERIES];
	uint32_t request_count = 0;
	// The answers by type and name.
	HashMap<String, IP_Address> cache;
	Semaphore semaphore;
	std::atomic<bool> thread_abort = false;
	// Started by the first name that is queued.
	Thread thread;

	static String _get_cache_key(const String &p_hostname, Type p_type) { return itos(p_type) + p_hostname; }
	bool _find_cached(const String &p_hostname, Type p_type, IP_Address &r_address) const;
	void _resolve_queue();

	String _resolve_hostname_bind(const String &p_hostname, Type p_type) { return resolve_hostname(p_hostname, p_type); }
	String _get_resolve_item_address_bind(int p_id) const { return get_resolve_item_address(p_id); }
	Array _get_local_addresses_bind() const;
	Array _get_local_interfaces_bind() const;

protected:
	static inline IP *(*_create)() = nullptr;

	static void _bind_methods();

	// Waits for the system's answer, which isn't valid when there is none. Runs on any thread.
	virtual IP_Address _resolve_hostname(const String &p_hostname, Type p_type) = 0;

public:
	static IP *get_singleton() { return singleton; }
	// Null when the platform has none.
	static IP *create();

	IP();
	~IP() override;

	IP_Address resolve_hostname(const String &p_hostname, Type p_type = TYPE_ANY);
	// The item stays taken until it is erased; RESOLVER_INVALID_ID when all are.
	int resolve_hostname_queue_item(const String &p_hostname, Type p_type = TYPE_ANY);
	// The same without a warning, for those who come again when all are taken.
	int try_to_queue_hostname(const String &p_hostname, Type p_type = TYPE_ANY);
	ResolverStatus get_resolve_item_status(int p_id) const;
	IP_Address get_resolve_item_address(int p_id) const;
	void erase_resolve_item(int p_id);
	// Of one name, or all.
	void clear_cache(const String &p_hostname = "");

	virtual void get_local_addresses(List<IP_Address> *r_addresses) const;
	// By name; those without an address are left out.
	virtual void get_local_interfaces(Map<String, Interface_Info> *r_interfaces) const = 0;
};
