/*
 * Packs calls, property sets and notifications as records of varying length into one raw byte
 * buffer, and walks them again in a flush. The push methods build a `Message` header and end in
 * `_push`, which copies it with its values into the buffer under `queue_lock`, or into the
 * thread's own list while a `HeldMessages` is active. `flush` takes the records in order, unlocks
 * for each delivery and destroys the record afterwards. Calls from other threads first pass
 * `_wait_for_main_thread`, which slows them down before the buffer is full.
 */
#include "core/object/message_queue.h"

#include "core/base/thread.h"
#include "core/containers/map.h"
#include "core/engine/project_settings.h"
#include "core/object/call_up_to_null.h"
#include "core/object/held_messages.h"
#include "core/object/object_freeing.h"
#include "core/text/print_string.h"

MessageQueue *MessageQueue::singleton = nullptr;

// A message's values follow it in the buffer.
struct MessageQueue::Message {
	enum Type : uint8_t {
		CALL,
		NOTIFICATION,
		SET,
	};

	ObjectID target_id;
	// The method or property; empty for a notification.
	StringName member;
	// The notification's code; else how many values follow.
	int32_t number;
	Type type;
	bool show_error = false;
	bool is_up_to_null = false;

	// A set carries `number` 1, so its single value is counted like a call's argument.
	int get_value_count() const { return type == NOTIFICATION ? 0 : number; }
	// Also the distance to the next message: a call with 3 arguments takes `sizeof(Message)` plus
	// 3 times `sizeof(Variant)`.
	uint64_t get_room() const { return sizeof(Message) + get_value_count() * uint64_t(sizeof(Variant)); }
	Variant *get_values() { return reinterpret_cast<Variant *>(this + 1); }

	// The buffer is plain bytes, so no destructor runs unless this is called, once per message.
	// The values go first, because their count is read from the header.
	void destroy() {
		for (int i = 0; i < get_value_count(); ++i) {
			get_values()[i].~Variant();
		}
		this->~Message();
	}

	String describe() const {
		const ObjectHolder target(target_id);
		const String text = type == NOTIFICATION ? itos(number) : (target ? target->get_class() : String()) + ":" + member;
		return text + " target ID: " + uitos(target_id);
	}
};

namespace {

struct HeldMessage {
	ObjectID target_id;
	StringName member;
	// As in a message; -1 for a property.
	int number;
	bool show_error;
	bool is_up_to_null;
	Vector<Variant> values;
};

// Non-null makes `_push` collect instead of queueing. Being thread-local, the list needs no lock.
thread_local List<HeldMessage> *held_messages = nullptr;

} // namespace

HeldMessages::HeldMessages() : is_first(!held_messages && !Thread::is_main_thread()) {
	if (is_first) {
		held_messages = memnew(List<HeldMessage>);
	}
}

HeldMessages::~HeldMessages() {
	if (is_first) {
		hand_over();
		memdelete(std::exchange(held_messages, nullptr));
	}
}

void HeldMessages::hand_over() {
	if (!held_messages) {
		return;
	}
	// The list is detached while it is replayed; otherwise `_push` would append each message to
	// the very list this loop walks.
	List<HeldMessage> *const held = std::exchange(held_messages, nullptr);
	MessageQueue *queue = MessageQueue::get_singleton();
	for (const HeldMessage &message : *held) {
		if (message.member == StringName()) {
			queue->push_notification(message.target_id, message.number);
		} else if (message.number < 0) {
			queue->push_set(message.target_id, message.member, message.values[0]);
		} else {
			ArgumentPointers args(message.number);
			for (int i = 0; i < message.number; ++i) {
				// Pointers into the held values are enough, since `_push` copies them before it
				// returns.
				args[i] = &message.values[i];
			}
			if (message.is_up_to_null) {
				queue->push_call_up_to_null(message.target_id, message.member, args, message.number);
			} else {
				queue->push_call(message.target_id, message.member, args, message.number, message.show_error);
			}
		}
	}
	held->clear();
	// Put back empty, so that a hand-over in the middle of the scope goes on holding what comes
	// later.
	held_messages = held;
}

MessageQueue::MessageQueue(uint32_t p_buffer_size) {
	FAIL_IF(singleton, "A MessageQueue singleton already exists.");
	singleton = this;
	buffer = memnew_arr(uint8_t, p_buffer_size);
	// With size 0 after a failed allocation, the check in `_push` refuses every message before
	// anything is written.
	buffer_size = buffer ? p_buffer_size : 0;
}

MessageQueue::~MessageQueue() {
	// Messages that no flush has reached still own their names and values.
	for (uint32_t position = 0; position < buffer_used;) {
		Message *message = reinterpret_cast<Message *>(buffer + position);
		position += message->get_room();
		message->destroy();
	}
	memdelete_arr(buffer);
	if (singleton == this) {
		singleton = nullptr;
	}
}

uint32_t MessageQueue::_get_size_in_settings() {
	const String setting = "memory/limits/message_queue/max_size_kb";
	const int64_t kilobytes = global_def(setting, 8192, true);
	ProjectSettings::get_singleton()->set_custom_property_info(
			setting, PropertyInfo(Variant::INT, setting, PROPERTY_HINT_RANGE, "1024,4096,1,or_greater"));
	// The upper bound of 2097152 KB gives 2147483648 bytes, which still fits 32 bits; the default
	// of 8192 KB gives 8388608.
	return uint32_t(CLAMP<int64_t>(kilobytes, 1, 1 << 21) * 1024);
}

Error MessageQueue::_push(const Message &p_message, const Variant *const *p_values) {
	if (unlikely(held_messages)) {
		Vector<Variant> values;
		for (int i = 0; i < p_message.get_value_count(); ++i) {
			values.push_back(*p_values[i]);
		}
		// A held message has no type: -1 marks a set, and an empty member a notification.
		const int number = p_message.type == Message::SET ? -1 : p_message.number;
		held_messages->push_back({ p_message.target_id, p_message.member, number, p_message.show_error, p_message.is_up_to_null, values });
		return OK;
	}
	const MutexLock lock(queue_lock);
	const uint64_t room = p_message.get_room();
	// A message that would fill the buffer exactly is refused too: with 1000 bytes and 900 in use,
	// 99 more fit but 100 do not.
	if (unlikely(buffer_used + room >= buffer_size)) {
		// Indexed by `Message::Type`, so both must keep the same order.
		static const char *const KINDS[] = { "method", "notification", "set" };
		print_line("Failed " + String(KINDS[p_message.type]) + ": " + p_message.describe());
		// Going through a full queue takes a while, and tells the same for each that is lost until the next flush.
		if (!std::exchange(has_lost_messages, true)) {
			// Locks `queue_lock` a second time on this thread, so the mutex has to allow that.
			print_statistics();
		}
		FAIL_NOW_V(ERR_OUT_OF_MEMORY,
				"Message queue out of memory. Try increasing 'memory/limits/message_queue/max_size_kb' in project settings.");
	}
	Message *message = new (buffer + buffer_used) Message(p_message);
	for (int i = 0; i < message->get_value_count(); ++i) {
		new (message->get_values() + i) Variant(*p_values[i]);
	}
	// Grows only once header and values are constructed, as everything below it counts as a
	// complete message.
	buffer_used += room;
	return OK;
}

void MessageQueue::_wait_for_main_thread(uint64_t p_room) {
	// What is only a short wait of the main thread for some server is no reason to lose calls.
	static constexpr uint64_t MAX_MAIN_THREAD_WAIT_USEC = 100000;
	// The other half stays free for sets, notifications and the main thread's own calls, none of
	// which wait.
	const uint64_t half = buffer_size / 2;
	// A call that needs half the buffer by itself would wait for ever.
	if (p_room < half) {
		pace.wait_for_flush();
		const auto is_half_full = [=, this] {
			// Read without the lock, so several threads may pass at once and overshoot the half.
			// `_push` makes the binding check.
			return buffer_used + p_room >= half && Thread::get_main_thread_wait_usec() < MAX_MAIN_THREAD_WAIT_USEC;
		};
		pace.wait_while(is_half_full, std::chrono::seconds(5), room_stall);
	}
}

Error MessageQueue::_push_call(const Message &p_message, const Variant *const *p_args) {
	if (!Thread::is_main_thread()) {
		// Must come before `_push` locks, since the flush needs the same lock to make room.
		_wait_for_main_thread(p_message.get_room());
	}
	return _push(p_message, p_args);
}

Error MessageQueue::push_call(ObjectID p_target_id, const StringName &p_method, const Variant **p_args, int p_argcount, bool p_show_error) {
	return _push_call(Message{ p_target_id, p_method, p_argcount, Message::CALL, p_show_error }, p_args);
}

Error MessageQueue::push_call_up_to_null(ObjectID p_target_id, const StringName &p_method, const Variant **p_args, int p_argcount) {
	return _push_call(Message{ p_target_id, p_method, p_argcount, Message::CALL, false, true }, p_args);
}

Error MessageQueue::push_call(Object *p_target, const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3,
		const Variant &p4, const Variant &p5) {
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	// A nil in the middle cuts off the rest: 1, nil, 3 sends only the 1. The overload with an
	// argument array can send nil.
	return push_call(p_target->get_instance_id(), p_method, args, count_arguments(args, 5));
}

Error MessageQueue::push_set(ObjectID p_target_id, const StringName &p_property, const Variant &p_value) {
	const Variant *value = &p_value;
	return _push(Message{ p_target_id, p_property, 1, Message::SET }, &value);
}

Error MessageQueue::push_set(Object *p_target, const StringName &p_property, const Variant &p_value) {
	return push_set(p_target->get_instance_id(), p_property, p_value);
}

Error MessageQueue::push_notification(ObjectID p_target_id, int p_notification) {
	FAIL_IF_V(p_notification < 0, ERR_INVALID_PARAMETER);
	// No values are read for a notification, so null will do.
	return _push(Message{ p_target_id, StringName(), p_notification, Message::NOTIFICATION }, nullptr);
}

Error MessageQueue::push_notification(Object *p_target, int p_notification) {
	return push_notification(p_target->get_instance_id(), p_notification);
}

void MessageQueue::_call_function(Object *p_target, Message &r_message) {
	ArgumentPointers args(r_message.number);
	for (int i = 0; i < r_message.number; ++i) {
		// The arguments are used in place. That holds even if the call pushes more, because the
		// buffer never moves and the message is destroyed only after the call.
		args[i] = &r_message.get_values()[i];
	}
	Variant::CallError error;
	if (r_message.is_up_to_null) {
		call_up_to_null(p_target, r_message.member, args, r_message.number, error);
	} else {
		p_target->call(r_message.member, args, r_message.number, error);
	}
	if (r_message.show_error && error.error != Variant::CallError::CALL_OK) {
		const String text = Variant::get_call_error_text(p_target, r_message.member, args, r_message.number, error);
		PRINT_ERROR("Error calling deferred method: " + text + ".");
	}
}

void MessageQueue::flush() {
	ObjectFreeing::free_postponed();
	queue_lock.lock();
	// A delivered method may ask for a flush itself. It is turned away, as the outer loop delivers
	// the rest anyway; the unlock comes first because `FAIL_IF` returns.
	if (flushing) {
		queue_lock.unlock();
		FAIL_IF(flushing);
	}
	flushing = true;
	const FlushPace::Flush flush(pace);
	buffer_peak = MAX(buffer_peak.load(), buffer_used.load());

	// The end is read anew each round, under the lock. A method that queues itself again thus runs
	// on within this flush until the buffer is full: at 100 bytes a message and 1000 in all, the
	// tenth is refused.
	while (read_position < buffer_used) {
		Message *message = reinterpret_cast<Message *>(buffer + read_position);
		// Moved on before the unlock, so that `print_statistics`, which starts from here, never
		// reads a message that is being destroyed.
		read_position += message->get_room();
		queue_lock.unlock();
		if (const CallTarget target{ message->target_id }) {
			switch (message->type) {
				case Message::CALL: _call_function(target.get(), *message); break;
				case Message::NOTIFICATION: target->notification(message->number); break;
				case Message::SET: target->set(message->member, message->get_values()[0]); break;
			}
		}
		// Needed for a dead target as well, since the message still owns its values.
		message->destroy();
		pace.advance();
		queue_lock.lock();
	}
	// The lock is held since the last test of the loop, so no push can slip in between and be
	// wiped out.
	buffer_used = read_position = 0;
	has_lost_messages = false;
	flushing = false;
	++flush_count;
	queue_lock.unlock();
}

void MessageQueue::print_statistics() {
	const MutexLock lock(queue_lock);
	HashMap<StringName, int> calls;
	HashMap<StringName, int> sets;
	Map<int, int> notifications;
	int null_count = 0;
	for (uint32_t position = read_position; position < buffer_used;) {
		const Message *message = reinterpret_cast<const Message *>(buffer + position);
		position += message->get_room();
		if (!ObjectDB::get_instance(message->target_id)) {
			print_line("Object was deleted while awaiting a callback");
			++null_count;
		} else if (message->type == Message::NOTIFICATION) {
			++notifications[message->number];
		} else {
			++(message->type == Message::CALL ? calls : sets)[message->member];
		}
	}
	// Measured from the start of the buffer, so during a flush it includes messages already
	// delivered, which the counts below leave out.
	print_line("TOTAL BYTES: " + itos(buffer_used));
	print_line("NULL count: " + itos(null_count));
	for (const auto &[name, count] : sets) {
		print_line("SET " + name + ": " + itos(count));
	}
	for (const auto &[name, count] : calls) {
		print_line("CALL " + name + ": " + itos(count));
	}
	for (const auto &[code, count] : notifications) {
		print_line("NOTIFY " + itos(code) + ": " + itos(count));
	}
}
