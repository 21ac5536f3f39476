/*
 * Moves commands through a ring of memory from the threads that push to the one that flushes. A
 * push waits for its turn, takes room by `_allocate` and builds the command there under the same
 * lock, so no half-built one is ever run. `_flush_one` takes the oldest command, runs it unlocked
 * and then gives its room back. The three positions and the headers are shared and guarded by
 * `mutex`.
 */
#include "core/base/command_queue_mt.h"

#include "core/base/thread.h"
#include "core/engine/project_settings.h"

CommandQueueMT::CommandQueueMT(bool p_sync) {
	const String setting = "memory/limits/command_queue/multithreading_queue_size_kb";
	const int64_t kilobytes = global_def(setting, 256, true);
	ProjectSettings::get_singleton()->set_custom_property_info(
			setting, PropertyInfo(Variant::INT, setting, PROPERTY_HINT_RANGE, "1,4096,1,or_greater"));
	// From 16 KiB to 1 GiB, so that the product fits into 32 bits.
	command_mem_size = uint32_t(CLAMP<int64_t>(kilobytes, MIN_MEMORY / 1024, 1 << 20) * 1024);
	command_mem = static_cast<uint8_t *>(Memory::alloc_static(command_mem_size));
	CRASH_IF(!command_mem);
	if (p_sync) {
		sync = memnew(Semaphore);
	}
}

CommandQueueMT::~CommandQueueMT() {
	// What never ran still holds its arguments.
	for (; read_pos != write_pos; read_pos += _header(read_pos)->size) {
		// A filler is a header with no command behind it. Commands are destroyed here but not
		// called.
		if (!_header(read_pos)->is_filler) {
			reinterpret_cast<Command *>(_header(read_pos) + 1)->~Command();
		}
	}
	memdelete(sync);
	Memory::free_static(command_mem);
}

const Semaphore &CommandQueueMT::_get_answer_semaphore() {
	static thread_local Semaphore answered;
	return answered;
}

void *CommandQueueMT::_allocate(uint32_t p_size, std::unique_lock<std::mutex> &p_lock) {
	const uint32_t size = sizeof(Header) + (p_size + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
	while (true) {
		// A command lies in one piece: what is left at the end of the ring may have to be passed over.
		const uint32_t to_end = command_mem_size - uint32_t(write_pos % command_mem_size);
		// With 24 bytes left and 32 needed, a filler takes the 24 and the command starts at the
		// ring's beginning. Sizes are multiples of 8, so a filler's header always fits.
		const uint32_t filler = to_end < size ? to_end : 0;
		if (write_pos - dealloc_pos + filler + size <= command_mem_size) {
			if (filler) {
				*_header(write_pos) = { filler, true, true };
				write_pos += filler;
			}
			Header *header = _header(write_pos);
			*header = { size, false, false };
			write_pos += size;
			return header + 1;
		}
		room_made.wait(p_lock);
	}
}

void CommandQueueMT::_wait_for_turn() {
	if (!Thread::is_main_thread()) {
		pace.wait_for_flush();
		// Compared before the caller's own load is added, so a single command above `MAX_LOAD` can
		// still get in.
		pace.wait_while([this] { return load > MAX_LOAD; }, std::chrono::milliseconds(500), load_stall);
	}
}

bool CommandQueueMT::_flush_one(uint64_t p_end) {
	std::unique_lock lock(mutex);
	const uint64_t end = MIN(p_end, write_pos);
	while (read_pos < end && _header(read_pos)->is_filler) {
		read_pos += _header(read_pos)->size;
	}
	if (read_pos >= end) {
		return false;
	}
	Header *header = _header(read_pos);
	Command *command = reinterpret_cast<Command *>(header + 1);
	// Moved on before the call, so that a command which flushes gets the next one and not itself.
	// The room stays taken until `is_done` is set.
	read_pos += header->size;
	lock.unlock();

	command->call();
	// Read before the destructor ends the command. The post comes after it, so a waiting caller
	// finds the result written and the arguments released.
	const Semaphore *answered = command->answered;
	load -= command->load;
	command->~Command();
	pace.advance();
	if (answered) {
		answered->post();
	}

	lock.lock();
	header->is_done = true;
	// A command may flush others, so they can end out of order.
	while (dealloc_pos != read_pos && _header(dealloc_pos)->is_done) {
		dealloc_pos += _header(dealloc_pos)->size;
	}
	lock.unlock();
	room_made.notify_all();
	return true;
}

void CommandQueueMT::flush_all() {
	std::unique_lock lock(mutex);
	// Fixed at the start: commands that push further ones could otherwise keep the loop running
	// forever.
	const uint64_t end = write_pos;
	lock.unlock();
	const FlushPace::Flush flush(pace);
	while (_flush_one(end)) {
	}
}

void CommandQueueMT::wait_and_flush_one() {
	FAIL_IF(!sync);
	// `flush_all` runs commands without lowering this count, so a wake-up may find the queue
	// empty; `flush_one` then does nothing.
	sync->wait();
	flush_one();
}
