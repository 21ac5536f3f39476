/*
 * Connects signals of objects to methods of others and calls these when a signal is emitted. A
 * connection is kept twice, as a slot in the source's `signal_map` and as an entry in the target's
 * `connections`, and both change under one `SharedListsLock`. An emission walks a copy of the
 * slots, so handlers may connect, disconnect or free objects meanwhile, and it looks targets up by
 * id when they may be gone. One-shot connections are marked before their call and cut when the
 * outermost emission of the signal has finished its calls.
 */
#include "core/containers/local_vector.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_freeing.h"
#include "core/object/object_guard.h"
#include "core/object/shared_lists_lock.h"
#include "core/script/script.h"
#include "core/variant/argument_pointers.h"

#include <optional>

// Stands for the `reference_count` of a one-shot connection that was called. It is there until the emission ends, but no other emission
// calls it, and connecting again replaces it.
static constexpr int USED_UP = -1;

Object::Connection::operator Variant() const {
	Dictionary dict;
	dict["signal"] = signal;
	dict["method"] = method;
	dict["source"] = source;
	dict["target"] = target;
	dict["binds"] = binds;
	dict["flags"] = flags;
	return dict;
}

// Binds and flags aren't compared: connections that differ in nothing else count as equal.
bool Object::Connection::operator<(const Connection &p_connection) const {
	if (source != p_connection.source) {
		return source < p_connection.source;
	}
	if (!(signal == p_connection.signal)) {
		return signal < p_connection.signal;
	}
	return target == p_connection.target ? method < p_connection.method : target < p_connection.target;
}

// The slots of one target lie side by side, numbered from 0, so the search starts at number 0 and
// stops at the next target. Removed slots have no target and are skipped; used-up ones are still
// found.
int Object::Signal::find_slot(ObjectID p_target, const StringName &p_method) const {
	const int first = slot_map.find({ p_target, 0 });
	for (int i = first; i >= 0 && i < slot_map.size() && slot_map.getk(i).target == p_target; ++i) {
		const Connection &c = slot_map.getv(i).conn;
		if (c.target && c.method == p_method) {
			return i;
		}
	}
	return -1;
}

void Object::Signal::add_slot(ObjectID p_target, const Slot &p_slot) {
	const int first = slot_map.find({ p_target, 0 });
	int end = first;
	while (end >= 0 && end < slot_map.size() && slot_map.getk(end).target == p_target) {
		++end;
	}
	// Only the target's last slot is taken over when it is a removed one. Filling an earlier gap
	// would call the new connection before older ones of the same target. Without any slot `first`
	// and `end` are both -1, and the new one gets number 0.
	if (end > first && !std::as_const(slot_map).getv(end - 1).conn.target) {
		slot_map.getv(end - 1) = p_slot;
		--gone_slots;
	} else {
		slot_map.insert({ p_target, end - first }, p_slot);
	}
}

// Blanks the slot and rebuilds the map once at least half of it is blank. Of 5 slots, the first
// two removals leave blanks (2 and 4 are less than 5), the third rebuilds the map with the 2 that
// are left. Removing the last connection thus always empties the map, which `_disconnect` relies
// on. Positions found earlier don't hold after this.
void Object::Signal::remove_slot(int p_position) {
	// Emissions read the signal's name in the first slot.
	Slot gone;
	gone.conn.signal = slot_map.getv(p_position).conn.signal;
	slot_map.getv(p_position) = gone;
	if (++gone_slots * 2 < slot_map.size()) {
		return;
	}
	// Entering the slots anew numbers those of each target from 0 without gaps, as `find_slot`
	// needs it.
	const VMap<Place, Slot> former = std::exchange(slot_map, {});
	gone_slots = 0;
	for (const auto &[place, slot] : former) {
		if (slot.conn.target) {
			add_slot(place.target, slot);
		}
	}
}

// Knows nothing of signals made by `add_user_signal`: these are found in `signal_map` only.
bool Object::_is_signal_known(const StringName &p_signal) const {
	if (ClassDB::has_signal(get_class_name(), p_signal)) {
		return true;
	}
	const Ref<Script> attached(get_script());
	return attached.is_valid() && attached->has_script_signal(p_signal);
}

const Object::Signal *Object::_find_signal(const StringName &p_signal) const {
	const Extras *made = extras.load(std::memory_order_acquire);
	return made ? made->signal_map.getptr(p_signal) : nullptr;
}

Error Object::connect(
		const StringName &p_signal, Object *p_to_object, const StringName &p_to_method, const Vector<Variant> &p_binds, uint32_t p_flags) {
	FAIL_NULL_V(p_to_object, ERR_INVALID_PARAMETER);
	const bool is_shared = is_reference || p_to_object->is_reference;
	// `_disconnect` erases the entries of class signals alone, so true also fits an entry that is
	// found now but gone at the second lock.
	bool is_class_signal = true;
	bool is_used;
	{
		const SharedListsLock lock(is_shared);
		is_used = _find_signal(p_signal) != nullptr;
	}
	if (!is_used) {
		const bool signal_is_valid = _is_signal_known(p_signal);
		FAIL_IF_V(!signal_is_valid, ERR_INVALID_PARAMETER,
				"In Object of type '" + get_class() + "': Attempt to connect nonexistent signal '" + p_signal + "' to method '" +
						p_to_object->get_class() + "." + p_to_method + "'.");
		is_class_signal = ClassDB::has_signal(get_class_name(), p_signal);
	}

	// Ends after the lock, with what it binds.
	Signal::Slot used_up;
	Signal::Slot slot;
	slot.reference_count = p_flags & CONNECT_REFERENCE_COUNTED ? 1 : 0;
	slot.conn = Connection{ this, p_signal, p_to_object, p_to_method, p_flags, p_binds };
	slot.is_target_counted = p_to_object->is_reference;
	{
		const SharedListsLock lock(is_shared);
		// Looked up again, as the lock was free while the name was checked and another thread may
		// have made or erased the entry.
		Signal *s = _find_signal(p_signal);
		if (!s) {
			s = &_use_extras().signal_map[p_signal];
			s->is_class_signal = is_class_signal;
		}
		int position = s->find_slot(p_to_object->instance_id, p_to_method);
		if (position >= 0 && std::as_const(s->slot_map).getv(position).reference_count == USED_UP) {
			used_up = std::as_const(s->slot_map).getv(position);
			// The used-up connection goes from both sides before the new one is made, so that the
			// new one gets its own flags, binds and count.
			p_to_object->_use_extras().connections.erase(used_up.incoming_entry);
			s->remove_slot(position);
			position = -1;
		}
		if (position < 0) {
			// The slot remembers its entry in the target's list, so that whoever removes the slot
			// can erase the entry without a search.
			slot.incoming_entry = p_to_object->_use_extras().connections.push_back(slot.conn);
			s->add_slot(p_to_object->instance_id, slot);
			return OK;
		}
		// Connecting again only counts; the new binds and flags are dropped. Three counted
		// connects give 1, 2, 3, and it takes three disconnects to remove the connection: 3 to 2,
		// 2 to 1, then gone.
		if (p_flags & CONNECT_REFERENCE_COUNTED) {
			++s->slot_map.getv(position).reference_count;
		}
	}
	FAIL_IF_V(!(p_flags & CONNECT_REFERENCE_COUNTED), ERR_INVALID_PARAMETER,
			"Signal '" + p_signal + "' is already connected to given method '" + p_to_method + "' in that object.");
	return OK;
}

void Object::disconnect(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method) {
	_disconnect(p_signal, p_to_object, p_to_method, false);
}

// With `p_force` the connection goes whatever its count is. Otherwise a count above 1 is only
// lowered.
void Object::_disconnect(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method, bool p_force) {
	FAIL_NULL(p_to_object);
	const Signal *s;
	int position = -1;
	// Goes after the lock: what was bound may run anything when it ends.
	Vector<Variant> binds;
	{
		// Whoever forces it holds the lock already.
		std::optional<SharedListsLock> lock;
		if (!p_force) {
			lock.emplace(is_reference || p_to_object->is_reference);
		}
		Signal *found = _find_signal(p_signal);
		s = found;
		position = found ? found->find_slot(p_to_object->instance_id, p_to_method) : -1;
		if (position >= 0) {
			if (!p_force && std::as_const(found->slot_map).getv(position).reference_count > 1) {
				--found->slot_map.getv(position).reference_count;
				return;
			}
			const Signal::Slot &slot = std::as_const(found->slot_map).getv(position);
			// Copied while the slot still has them: `slot` refers into the map, which
			// `remove_slot` overwrites or rebuilds.
			binds = slot.conn.binds;
			p_to_object->_use_extras().connections.erase(slot.incoming_entry);
			found->remove_slot(position);
			Extras &own = _use_extras();
			// Tells running emissions of this object that a plain target may have gone since they
			// copied the slots, so that they look for targets by id from then on.
			++own.lost_connections;
			// A class signal is still known to `ClassDB` without its entry. For a user signal the
			// entry is all there is, so it stays.
			if (found->slot_map.empty() && found->is_class_signal) {
				own.signal_map.erase(p_signal);
			}
			return;
		}
	}
	if (!s) {
		const bool signal_is_valid = _is_signal_known(p_signal);
		FAIL_IF(signal_is_valid,
				"Attempt to disconnect a nonexistent connection to signal '" + p_signal + "' in " + to_string() + ", with target '" +
						p_to_method + "' in " + p_to_object->to_string() + ".");
		FAIL_IF(!s, "Disconnecting nonexistent signal '" + p_signal + "' in " + to_string() + ".");
	}
	FAIL_IF(position < 0,
			"Disconnecting nonexistent signal '" + p_signal + "', slot: " + uitos(p_to_object->instance_id) + ":" + p_to_method + ".");
}

void Object::_disconnect_all() {
	Extras &own = _use_extras();
	HashMap<StringName, Signal> signals;
	{
		const SharedListsLock lock;
		// Swapped out so that the slots and what they bind end with the function, after the lock.
		// A connection of the object to itself loses its incoming entry here, and the loop below
		// doesn't meet it again.
		signals.swap(own.signal_map);
		for (const auto &[name, signal] : signals) {
			for (const auto &[place, slot] : signal.slot_map) {
				if (slot.conn.target) {
					slot.conn.target->_use_extras().connections.erase(slot.incoming_entry);
				}
			}
		}
	}
	while (true) {
		// Ends after the lock, with what it binds.
		Connection c;
		// The source may be about to go on another thread, but not before it has had the lock.
		const SharedListsLock lock;
		if (own.connections.empty()) {
			return;
		}
		// A copy, because `_disconnect` gets references to its names and erases the list entry
		// they come from. Each round removes one entry, which brings the loop to its end.
		c = own.connections.front()->get();
		c.source->_disconnect(c.signal, c.target, c.method, true);
	}
}

// Also true for a one-shot connection that was called and not yet cut; the end of `emit_signal`
// relies on that.
bool Object::is_connected(const StringName &p_signal, Object *p_to_object, const StringName &p_to_method) const {
	FAIL_NULL_V(p_to_object, false);
	{
		const SharedListsLock lock(is_reference);
		if (const Signal *s = _find_signal(p_signal)) {
			return s->find_slot(p_to_object->instance_id, p_to_method) >= 0;
		}
	}
	FAIL_IF_V(!_is_signal_known(p_signal), false, "Nonexistent signal: " + p_signal + ".");
	return false;
}

Error Object::emit_signal(const StringName &p_name, const Variant **p_args, int p_argcount) {
	if (signals_blocked) {
		return ERR_CANT_ACQUIRE_RESOURCE;
	}
	// Shares the connections as they are now; targets may connect and disconnect meanwhile.
	VMap<Signal::Place, Signal::Slot> slots;
	const Signal *s;
	uint32_t lost_before = 0;
	{
		const SharedListsLock lock(is_reference);
		s = _find_signal(p_name);
		if (s) {
			slots = s->slot_map;
			// Read under the same lock as the slots, so that no disconnection can fall between the
			// two unnoticed.
			lost_before = _use_extras().lost_connections;
		}
	}
	// Without an entry nobody is connected. That is reported as an error only if the object has a
	// script and the signal is unknown, but the result is `ERR_UNAVAILABLE` either way. An entry
	// without slots gives `OK` instead.
	if (!s) {
		FAIL_IF_V((script_instance || !script.is_null()) && !_is_signal_known(p_name), ERR_UNAVAILABLE,
				"Can't emit non-existing signal \"" + p_name + "\".");
		return ERR_UNAVAILABLE;
	}

	if (slots.empty()) {
		return OK;
	}

	struct Emission : CallLock {
		const StringName &signal;
		// Emissions inside of others of the same signal leave it to the outermost one to cut what they have used up.
		bool has_used_up = false;

		Emission(Object *p_source, const StringName &p_signal) : CallLock(p_source, true), signal(p_signal) {}
	};
	// Takes the name from the copied slots, which live as long as this function; the caller's
	// `p_name` is a reference to something a handler might free.
	Emission running(this, slots.begin()->value.conn.signal);
	// Returns whether this emission may call a one-shot connection, and counts the call before it
	// happens, so that a handler that emits the signal again isn't called twice. A connection
	// counted 2 goes to 1 at the first emission and to `USED_UP` at the second; a third one that
	// comes before the cut gets false.
	const auto use_up = [&](ObjectID p_target, const StringName &p_method, bool p_is_target_counted) {
		{
			const SharedListsLock lock(is_reference || p_is_target_counted);
			Signal *present = _find_signal(running.signal);
			const int position = present ? present->find_slot(p_target, p_method) : -1;
			// Whoever was disconnected meanwhile still hears this emission.
			if (position < 0 || !(std::as_const(present->slot_map).getv(position).conn.flags & CONNECT_ONESHOT)) {
				return true;
			}
			const int count = std::as_const(present->slot_map).getv(position).reference_count;
			if (count == USED_UP) {
				return false;
			}
			present->slot_map.getv(position).reference_count = count > 1 ? count - 1 : USED_UP;
		}
		Emission *outermost = &running;
		// Goes on to the last match, the outermost emission. If an inner one cut the connection,
		// an outer one that has it in its copy would no longer find it, take it for disconnected
		// meanwhile and call it once more. The cast needs `is_emission` to be set by `Emission`
		// alone.
		for (ObjectGuard *guard = running.outer; guard; guard = guard->outer) {
			if (guard->is_emission && guard->_object == this && static_cast<Emission *>(guard)->signal == running.signal) {
				outermost = static_cast<Emission *>(guard);
			}
		}
		outermost->has_used_up = true;
		return true;
	};
	Error result = OK;
	const uint32_t &lost_connections = _use_extras().lost_connections;

	for (const auto &[place, slot] : slots) {
		const Connection &c = slot.conn;
		if (!c.target) {
			continue;
		}
		// A plain target is alive as long as no connection has gone, and no other thread may free it; a reference may lose its last
		// holder on any thread.
		const bool is_known_alive = !slot.is_target_counted && !SharedListsLock::are_threads_expected() && lost_connections == lost_before;
		// Holds the target until this round ends. It is found by the id in the slot's key, as the
		// pointer `c.target` may lead to an object that is gone.
		std::optional<CallTarget> holder;
		Object *target = c.target;
		if (!is_known_alive) {
			target = holder.emplace(place.target).get();
		}
		if (!target) {
			continue;
		}
		if (c.flags & CONNECT_ONESHOT && !use_up(place.target, c.method, slot.is_target_counted)) {
			continue;
		}

		// Bound values follow the emitted ones: with 2 arguments and 1 bind, `args[2]` is the
		// bind. The pointers lead into the copied slots, so they stay good even if the handler
		// disconnects itself. Without binds the caller's array is passed on as it is.
		const int bind_count = c.binds.size();
		const int count = p_argcount + bind_count;
		ArgumentPointers joined(bind_count ? count : 0);
		const Variant **args = p_args;
		if (bind_count) {
			args = joined;
			std::copy(p_args, p_args + p_argcount, args);
			for (int i = 0; i < bind_count; ++i) {
				args[p_argcount + i] = &c.binds[i];
			}
		}

		// A one-shot connection is used up already at this point, not when the queue gets to the
		// call.
		if (c.flags & CONNECT_DEFERRED) {
			MessageQueue::get_singleton()->push_call(place.target, c.method, args, count, true);
			continue;
		}
		Variant::CallError error;
		target->call(c.method, args, count, error);
		if (unlikely(error.error != Variant::CallError::CALL_OK)) {
			// A missing method is passed over in silence if `ClassDB` doesn't know the target's
			// class. Other errors are printed and set the result, but the remaining targets are
			// still called.
			const bool is_target_set_up =
					error.error != Variant::CallError::CALL_ERROR_INVALID_METHOD || ClassDB::class_exists(target->get_class_name());
			if (is_target_set_up) {
				PRINT_ERROR("Error calling method from signal '" + c.signal +
						"': " + Variant::get_call_error_text(target, c.method, args, count, error) + ".");
				result = ERR_METHOD_NOT_FOUND;
			}
		}
		// The handler freed this object. Neither its members nor `lost_connections`, which refers
		// into its extras, may be read from here on.
		if (unlikely(!running)) {
			return result;
		}
	}

	// Repeated because the end of bound values in `_disconnect` may run code that emits this
	// signal again and uses up more connections.
	while (std::exchange(running.has_used_up, false)) {
		// Collected first and cut after the lock: `_disconnect` takes the lock itself and changes
		// the map that is walked here.
		LocalVector<Pair<ObjectID, StringName>> used_up;
		{
			const SharedListsLock lock(is_reference);
			if (const Signal *present = std::as_const(*this)._find_signal(running.signal)) {
				for (const auto &[place, slot] : present->slot_map) {
					if (slot.reference_count == USED_UP) {
						used_up.push_back({ place.target, slot.conn.method });
					}
				}
			}
		}
		for (const auto &[id, method] : used_up) {
			const ObjectHolder target(id);
			// A target may have left by itself.
			if (target && is_connected(running.signal, target.get(), method)) {
				// Needs no force, since `USED_UP` is not above 1 and the connection goes at once.
				_disconnect(running.signal, target.get(), method, false);
			}
		}
	}
	return result;
}

Error Object::emit_signal(
		const StringName &p_name, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	return emit_signal(p_name, args, count_arguments(args, 5));
}

// The `Error` of the emission is dropped; the caller gets an empty `Variant` in any case.
Variant Object::_emit_signal(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	FAIL_IF_V(!_take_name(p_args, p_argcount, r_error), Variant(), "The first argument must be the signal's name.");
	emit_signal(*p_args[0], p_args + 1, p_argcount - 1);
	return Variant();
}

void Object::add_user_signal(const MethodInfo &p_signal) {
	FAIL_IF(p_signal.name.empty(), "Signal name cannot be empty.");
	FAIL_IF(ClassDB::has_signal(get_class_name(), p_signal.name),
			"User signal's name conflicts with a built-in signal of '" + get_class_name() + "'.");
	// Any entry counts, so a script's signal that has been connected is refused, too.
	FAIL_IF(_find_signal(p_signal.name), "Trying to add already existing signal '" + p_signal.name + "'.");
	_use_extras().signal_map[p_signal.name].user = p_signal;
}

// Each argument is a dictionary of which only `name` and `type` are read. A key that isn't there
// leaves the default of `PropertyInfo`.
void Object::_add_user_signal(const String &p_signal, const Array &p_arguments) {
	MethodInfo signal(p_signal);
	for (const Variant &argument : p_arguments) {
		const Dictionary description = argument;
		PropertyInfo info;
		if (const Variant *name = description.getptr("name")) {
			info.name = *name;
		}
		if (const Variant *type = description.getptr("type")) {
			info.type = Variant::Type(int(*type));
		}
		signal.args.push_back(info);
	}
	add_user_signal(signal);
}

bool Object::has_user_signal(const StringName &p_name) const {
	const Signal *s = _find_signal(p_name);
	// Connecting to a class or script signal makes an entry as well, but with an empty
	// `user.name`, which `add_user_signal` never accepts.
	return s && !s->user.name.empty();
}

bool Object::has_signal(const StringName &p_name) const { return _is_signal_known(p_name) || has_user_signal(p_name); }

void Object::get_signal_list(List<MethodInfo> *p_signals) const {
	const Ref<Script> attached(get_script());
	if (attached.is_valid()) {
		attached->get_script_signal_list(p_signals);
	}
	ClassDB::get_signal_list(get_class_name(), p_signals);
	if (const Extras *made = extras.load(std::memory_order_acquire)) {
		for (const auto &[name, signal] : made->signal_map) {
			if (!signal.user.name.empty()) {
				p_signals->push_back(signal.user);
			}
		}
	}
}

Array Object::_get_signal_list() const {
	List<MethodInfo> signals;
	get_signal_list(&signals);
	Array list;
	for (const MethodInfo &signal : signals) {
		list.push_back(Dictionary(signal));
	}
	return list;
}

void Object::get_signal_connection_list(const StringName &p_signal, List<Connection> *p_connections) const {
	VMap<Signal::Place, Signal::Slot> slots;
	{
		const SharedListsLock lock(is_reference);
		if (const Signal *s = _find_signal(p_signal)) {
			slots = s->slot_map;
		}
	}
	for (const auto &[place, slot] : slots) {
		// Removed slots stay in the map until it is rebuilt, so whoever lists connections must
		// skip those without a target.
		if (slot.conn.target) {
			p_connections->push_back(slot.conn);
		}
	}
}

void Object::get_all_signal_connections(List<Connection> *p_connections) const {
	// Held to the end, as this walks the maps themselves and not a copy.
	const SharedListsLock lock(is_reference);
	if (const Extras *made = extras.load(std::memory_order_acquire)) {
		for (const auto &[name, signal] : made->signal_map) {
			for (const auto &[place, slot] : signal.slot_map) {
				if (slot.conn.target) {
					p_connections->push_back(slot.conn);
				}
			}
		}
	}
}

// Leaves out whom another thread lets go of meanwhile.
Array Object::_get_signal_connection_list(const String &p_signal) const {
	VMap<Signal::Place, Signal::Slot> slots;
	{
		const SharedListsLock lock(is_reference);
		if (const Signal *s = _find_signal(p_signal)) {
			slots = s->slot_map;
		}
	}
	Array list;
	for (const auto &[place, slot] : slots) {
		// Holds the target while its pointer goes into the list. Ids start at 2, so the 0 of a
		// removed slot finds nothing.
		if (const ObjectHolder target{ slot.conn.target ? place.target : 0 }) {
			list.push_back(slot.conn);
		}
	}
	return list;
}

void Object::list_incoming_connections(List<Connection> *p_connections) const {
	const SharedListsLock lock(is_reference);
	if (const Extras *made = extras.load(std::memory_order_acquire)) {
		for (const Connection &c : made->connections) {
			p_connections->push_back(c);
		}
	}
}

Array Object::_get_incoming_connections() const {
	List<Connection> incoming;
	LocalVector<ObjectID> sources;
	{
		const SharedListsLock lock(is_reference);
		if (const Extras *made = extras.load(std::memory_order_acquire)) {
			for (const Connection &c : made->connections) {
				incoming.push_back(c);
				// The source can't go before it has had the lock, so its id is read here; later
				// the pointer might be stale.
				sources.push_back(c.source->instance_id);
			}
		}
	}
	Array list;
	uint32_t position = 0;
	for (const Connection &c : incoming) {
		// The position moves on even if the source is gone; otherwise the ids and connections
		// after it would no longer match.
		if (const ObjectHolder source{ sources[position++] }) {
			Dictionary dict;
			dict["source"] = source.get();
			dict["signal_name"] = c.signal;
			dict["method_name"] = c.method;
			list.push_back(dict);
		}
	}
	return list;
}
