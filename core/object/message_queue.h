// Work for later: method calls, property sets and notifications that any thread addresses to objects by their ids. The main
// thread delivers them, oldest first, when it flushes the queue at fixed points of every frame. What was addressed to an object
// that has died meanwhile is dropped.
//
// Messages lie back to back in one buffer of fixed size, which a flush empties only at its end. The lock is free while a message
// is delivered, so that it and other threads may push more; the same flush delivers those as well.
#pragma once

#include "core/base/flush_pace.h"
#include "core/base/mutex.h"
#include "core/object/object.h"

class MessageQueue {
	static MessageQueue *singleton;

	struct Message;

	Mutex queue_lock;
	uint8_t *buffer = nullptr;
	// In bytes.
	uint32_t buffer_size = 0;
	std::atomic<uint32_t> buffer_used = 0;
	std::atomic<uint32_t> buffer_peak = 0;
	// Where the flush that is under way goes on; the messages before it are gone.
	uint32_t read_position = 0;
	bool flushing = false;
	// Since the last flush has ended.
	bool has_lost_messages = false;
	std::atomic<uint32_t> flush_count = 0;
	FlushPace pace{ false };
	FlushPace::Stall room_stall = 0;

	static uint32_t _get_size_in_settings();
	void _wait_for_main_thread(uint64_t p_room);
	Error _push(const Message &p_message, const Variant *const *p_values);
	Error _push_call(const Message &p_message, const Variant *const *p_args);
	static void _call_function(Object *p_target, Message &r_message);

public:
	static MessageQueue *get_singleton() { return singleton; }

	// A thread other than the main one waits here while the buffer is half full, unless the main thread waits for another one itself or
	// flushes nothing for seconds.
	Error push_call(ObjectID p_target_id, const StringName &p_method, const Variant **p_args, int p_argcount, bool p_show_error = false);
	// As `call_up_to_null` does it.
	Error push_call_up_to_null(ObjectID p_target_id, const StringName &p_method, const Variant **p_args, int p_argcount);
	// Passes the arguments up to the first nil one.
	Error push_call(Object *p_target, const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	Error push_set(ObjectID p_target_id, const StringName &p_property, const Variant &p_value);
	Error push_set(Object *p_target, const StringName &p_property, const Variant &p_value);
	Error push_notification(ObjectID p_target_id, int p_notification);
	Error push_notification(Object *p_target, int p_notification);

	// Main thread only.
	void flush();
	// How many flushes have ended, from any thread.
	uint32_t get_flush_count() const { return flush_count; }

	// The most bytes that were waiting when a flush began.
	int get_peak_usage() const { return int(buffer_peak); }
	// Prints how much of what is waiting.
	void print_statistics();

	// On the main thread.
	explicit MessageQueue(uint32_t p_buffer_size = _get_size_in_settings());
	~MessageQueue();
	MessageQueue(const MessageQueue &) = delete;
	MessageQueue &operator=(const MessageQueue &) = delete;
};
