/*
 * Turns host names into addresses, either while the caller waits or through a fixed table of
 * places that one thread works off. try_to_queue_hostname takes a free place and wakes that
 * thread; _resolve_queue copies the item, looks the name up by way of resolve_hostname and writes
 * the answer back; the caller watches the status, fetches the address and erases the item. Both
 * ways share the cache. The mutex guards table and cache and is released before a lookup starts,
 * so asking for a status doesn't wait for the network.
 */
#include "core/network/ip.h"

#include "core/object/class_db.h"

IP *IP::create() {
	FAIL_IF_V(singleton, nullptr, "IP singleton already exist.");
	return _create ? _create() : nullptr;
}

IP::IP() {
	// A second instance leaves the first in place, and the destructor clears only its own entry.
	if (!singleton) {
		singleton = this;
	}
}

IP::~IP() {
	// Set before the post, so that the woken thread sees it and leaves. A lookup under way is
	// waited for.
	thread_abort = true;
	if (thread.is_started()) {
		semaphore.post();
		thread.wait_to_finish();
	}
	if (singleton == this) {
		singleton = nullptr;
	}
}

// The caller holds the mutex. r_address keeps its value when nothing is found.
bool IP::_find_cached(const String &p_hostname, Type p_type, IP_Address &r_address) const {
	const IP_Address *address = cache.getptr(_get_cache_key(p_hostname, p_type));
	if (address) {
		r_address = *address;
	}
	return address;
}

IP_Address IP::resolve_hostname(const String &p_hostname, Type p_type) {
	if (p_hostname.begins_with("[") && p_hostname.ends_with("]")) {
		// As URLs write addresses with colons.
		const String address = p_hostname.substr(1, p_hostname.length() - 2);
		// "[::1]" is answered as "::1" without a lookup; when TYPE_IPV4 is asked for, it goes on
		// as a name.
		if (p_type != TYPE_IPV4 && address.find_char(':') >= 0 && address.is_valid_ip_address()) {
			return IP_Address(address);
		}
	}
	IP_Address address;
	{
		const MutexLock lock(mutex);
		if (_find_cached(p_hostname, p_type, address)) {
			return address;
		}
	}
	address = _resolve_hostname(p_hostname, p_type);
	// Failures aren't cached, so the next call asks the system again.
	if (address.is_valid()) {
		const MutexLock lock(mutex);
		cache[_get_cache_key(p_hostname, p_type)] = address;
	}
	return address;
}

int IP::try_to_queue_hostname(const String &p_hostname, Type p_type) {
	const MutexLock lock(mutex);
	for (int i = 0; i < RESOLVER_MAX_QUERIES; ++i) {
		QueueItem &item = queue[i];
		if (item.status != RESOLVER_STATUS_NONE) {
			continue;
		}
		item = { RESOLVER_STATUS_WAITING, IP_Address(), p_hostname, p_type, ++request_count };
		// A cached name is done at once and needs no thread.
		if (_find_cached(p_hostname, p_type, item.response)) {
			item.status = RESOLVER_STATUS_DONE;
			return i;
		}
		// Tested under the mutex, so two callers can't both start the thread.
		if (!thread.is_started()) {
			thread.start([](void *p_ip) { static_cast<IP *>(p_ip)->_resolve_queue(); }, this);
		}
		semaphore.post();
		return i;
	}
	return RESOLVER_INVALID_ID;
}

int IP::resolve_hostname_queue_item(const String &p_hostname, Type p_type) {
	const int id = try_to_queue_hostname(p_hostname, p_type);
	if (id == RESOLVER_INVALID_ID) {
		PRINT_WARNING("Out of resolver queries");
	}
	return id;
}

// The resolver thread.
void IP::_resolve_queue() {
	// One pass serves all names that wait, yet each has posted once. If three are queued before a
	// pass begins, two more passes may find nothing to do.
	for (semaphore.wait(); !thread_abort; semaphore.wait()) {
		for (QueueItem &item : queue) {
			mutex.lock();
			const QueueItem asked = item;
			mutex.unlock();
			if (asked.status != RESOLVER_STATUS_WAITING || thread_abort) {
				continue;
			}
			const IP_Address response = resolve_hostname(asked.hostname, asked.type);
			const MutexLock lock(mutex);
			// The query may have been erased meanwhile, and its place taken for another name.
			if (item.status == RESOLVER_STATUS_WAITING && item.request == asked.request) {
				item.response = response;
				item.status = response.is_valid() ? RESOLVER_STATUS_DONE : RESOLVER_STATUS_ERROR;
			}
		}
	}
}

IP::ResolverStatus IP::get_resolve_item_status(int p_id) const {
	FAIL_INDEX_V(p_id, IP::RESOLVER_MAX_QUERIES, IP::RESOLVER_STATUS_NONE);
	mutex.lock();
	const ResolverStatus status = queue[p_id].status;
	mutex.unlock();
	if (status == RESOLVER_STATUS_NONE) {
		PRINT_ERROR("Condition status == IP::RESOLVER_STATUS_NONE");
	}
	return status;
}

IP_Address IP::get_resolve_item_address(int p_id) const {
	FAIL_INDEX_V(p_id, IP::RESOLVER_MAX_QUERIES, IP_Address());
	mutex.lock();
	const QueueItem item = queue[p_id];
	mutex.unlock();
	// A failed query ends here too, not only one that still waits.
	if (item.status != RESOLVER_STATUS_DONE) {
		PRINT_ERROR("Resolve of '" + item.hostname + "'' didn't complete yet.");
		return IP_Address();
	}
	return item.response;
}

void IP::erase_resolve_item(int p_id) {
	FAIL_INDEX(p_id, IP::RESOLVER_MAX_QUERIES);
	const MutexLock lock(mutex);
	// Enough to free the place: an answer under way finds the status changed, or another request
	// number, and is dropped.
	queue[p_id].status = RESOLVER_STATUS_NONE;
}

void IP::clear_cache(const String &p_hostname) {
	const MutexLock lock(mutex);
	if (p_hostname.empty()) {
		cache.clear();
		return;
	}
	// Each type has a key of its own, such as "1example.org" for TYPE_IPV4. A lookup under way may
	// still add its answer afterwards.
	for (const Type type : { TYPE_NONE, TYPE_IPV4, TYPE_IPV6, TYPE_ANY }) {
		cache.erase(_get_cache_key(p_hostname, type));
	}
}

void IP::get_local_addresses(List<IP_Address> *r_addresses) const {
	Map<String, Interface_Info> interfaces;
	get_local_interfaces(&interfaces);
	for (const auto &[name, info] : interfaces) {
		for (const IP_Address &address : info.addresses) {
			// push_front turns the order round: the last address of the last interface comes
			// first.
			r_addresses->push_front(address);
		}
	}
}

Array IP::_get_local_addresses_bind() const {
	List<IP_Address> addresses;
	get_local_addresses(&addresses);
	Array texts;
	for (const IP_Address &address : addresses) {
		texts.push_back(address);
	}
	return texts;
}

Array IP::_get_local_interfaces_bind() const {
	Map<String, Interface_Info> interfaces;
	get_local_interfaces(&interfaces);
	Array result;
	for (const auto &[name, info] : interfaces) {
		Array addresses;
		for (const IP_Address &address : info.addresses) {
			addresses.push_front(address);
		}
		Dictionary entry;
		entry["name"] = info.name;
		entry["friendly"] = info.friendly;
		entry["index"] = info.index;
		entry["addresses"] = addresses;
		result.push_front(entry);
	}
	return result;
}

void IP::_bind_methods() {
	// The variants with _bind give scripts addresses as text.
	ClassDB::bind_method({ "resolve_hostname", "host", "ip_type" }, &IP::_resolve_hostname_bind, TYPE_ANY);
	ClassDB::bind_method({ "resolve_hostname_queue_item", "host", "ip_type" }, &IP::resolve_hostname_queue_item, TYPE_ANY);
	ClassDB::bind_method({ "get_resolve_item_status", "id" }, &IP::get_resolve_item_status);
	ClassDB::bind_method({ "get_resolve_item_address", "id" }, &IP::_get_resolve_item_address_bind);
	ClassDB::bind_method({ "erase_resolve_item", "id" }, &IP::erase_resolve_item);
	ClassDB::bind_method({ "get_local_addresses" }, &IP::_get_local_addresses_bind);
	ClassDB::bind_method({ "get_local_interfaces" }, &IP::_get_local_interfaces_bind);
	ClassDB::bind_method({ "clear_cache", "hostname" }, &IP::clear_cache, "");

	BIND_ENUM_CONSTANT(RESOLVER_STATUS_NONE);
	BIND_ENUM_CONSTANT(RESOLVER_STATUS_WAITING);
	BIND_ENUM_CONSTANT(RESOLVER_STATUS_DONE);
	BIND_ENUM_CONSTANT(RESOLVER_STATUS_ERROR);
	BIND_CONSTANT(RESOLVER_MAX_QUERIES);
	BIND_CONSTANT(RESOLVER_INVALID_ID);
	BIND_ENUM_CONSTANT(TYPE_NONE);
	BIND_ENUM_CONSTANT(TYPE_IPV4);
	BIND_ENUM_CONSTANT(TYPE_IPV6);
	BIND_ENUM_CONSTANT(TYPE_ANY);
}
