// Carries method calls from any thread to the one thread that a server runs on:
//
//	queue.push(server, &Server::set_size, size);                  returns at once
//	queue.push_and_sync(server, &Server::draw);                   returns when the call has run
//	queue.push_and_ret(server, &Server::get_count, &count);       the same, with its result
//
// Calls run in the order in which they were pushed, without any lock held, so that they may push further ones. Arguments are
// copied into a ring that is allocated once; a full ring makes callers wait. The thread that flushes must not push more than
// the ring holds, and never wait for its own calls.
//
// All threads but the main one also wait while the calls take more than their share of the flushing thread's time, or hold more memory
// than a few large pictures.
#pragma once

#include "core/base/flush_pace.h"
#include "core/base/memory.h"
#include "core/base/semaphore.h"

#include <condition_variable>
#include <mutex>
#include <tuple>

class CommandQueueMT {
	// In front of each command; commands are aligned to 8 bytes, and sizes are rounded up to that.
	struct Header {
		// With the header; the rest of the ring when `is_filler` is set.
		uint32_t size;
		bool is_filler;
		bool is_done;
	};
	static constexpr uint32_t ALIGNMENT = 8;
	static_assert(sizeof(Header) == ALIGNMENT);

	struct Command {
		// Tells the thread that waits for this command.
		const Semaphore *answered = nullptr;
		// Bytes that the arguments hold elsewhere.
		uint64_t load = 0;
		virtual void call() = 0;
		virtual ~Command() = default;
	};

	template <typename M>
	struct MethodTraits;
	template <typename T, typename R, typename... P>
	struct MethodTraits<R (T::*)(P...)> {
		using Result = R;
		using Arguments = std::tuple<std::decay_t<P>...>;
	};
	template <typename T, typename R, typename... P>
	struct MethodTraits<R (T::*)(P...) const> : MethodTraits<R (T::*)(P...)> {};

	template <typename T, typename M>
	struct MethodCommand final : Command {
		using Result = std::decay_t<typename MethodTraits<M>::Result>;

		T *instance;
		M method;
		Result *result = nullptr;
		typename MethodTraits<M>::Arguments arguments;

		template <typename... A>
		MethodCommand(T *p_instance, M p_method, A &&...p_args) :
				instance(p_instance), method(p_method), arguments(std::forward<A>(p_args)...) {}

		void call() override {
			std::apply(
					[this](auto &...p_args) {
						if constexpr (std::is_void_v<Result>) {
							(instance->*method)(p_args...);
						} else if (result) {
							*result = (instance->*method)(p_args...);
						} else {
							(instance->*method)(p_args...);
						}
					},
					arguments);
		}
	};

	// Whatever the setting says, the ring holds several commands of the largest size.
	static constexpr uint32_t MAX_COMMAND_SIZE = 4096;
	static constexpr uint32_t MIN_MEMORY = 4 * MAX_COMMAND_SIZE;
	static constexpr uint64_t MAX_LOAD = 8 << 20;

	uint8_t *command_mem;
	uint32_t command_mem_size;
	// Positions only grow; what they stand for is their remainder by the ring's size. Everything from `dealloc_pos` to `write_pos` is
	// taken, everything from `read_pos` on still has to run.
	uint64_t dealloc_pos = 0;
	uint64_t read_pos = 0;
	uint64_t write_pos = 0;
	std::mutex mutex;
	std::condition_variable room_made;
	FlushPace pace{ true };
	FlushPace::Stall load_stall = 0;
	// Of all commands that wait.
	std::atomic<uint64_t> load = 0;
	// Counts the waiting commands; only when a thread sleeps between them.
	Semaphore *sync = nullptr;

	Header *_header(uint64_t p_pos) { return reinterpret_cast<Header *>(command_mem + p_pos % command_mem_size); }
	// Waits for room; called with the lock held.
	void *_allocate(uint32_t p_size, std::unique_lock<std::mutex> &p_lock);

	void _wait_for_turn();
	// Runs the oldest command if it lies before `p_end`.
	bool _flush_one(uint64_t p_end);

	template <typename T, typename M, typename... A>
	void _push(typename MethodCommand<T, M>::Result *r_ret, const Semaphore *p_answered, uint64_t p_load, T *p_instance, M p_method,
			A &&...p_args) {
		using Type = MethodCommand<T, M>;
		static_assert(sizeof(Type) <= MAX_COMMAND_SIZE && alignof(Type) <= ALIGNMENT);
		_wait_for_turn();
		{
			std::unique_lock lock(mutex);
			Type *command = new (_allocate(sizeof(Type), lock)) Type(p_instance, p_method, std::forward<A>(p_args)...);
			command->answered = p_answered;
			command->result = r_ret;
			command->load = p_load;
			load += p_load;
		}
		if (sync) {
			sync->post();
		}
	}

	// Each thread waits for one answer at a time.
	static const Semaphore &_get_answer_semaphore();

public:
	// With `p_sync` a thread of its own takes the commands out by `wait_and_flush_one`.
	explicit CommandQueueMT(bool p_sync);
	~CommandQueueMT();
	CommandQueueMT(const CommandQueueMT &) = delete;
	CommandQueueMT &operator=(const CommandQueueMT &) = delete;

	template <typename T, typename M, typename... A>
	void push(T *p_instance, M p_method, A &&...p_args) {
		_push(nullptr, nullptr, 0, p_instance, p_method, std::forward<A>(p_args)...);
	}
	// For a call whose arguments hold `p_load` bytes of memory elsewhere.
	template <typename T, typename M, typename... A>
	void push_load(uint64_t p_load, T *p_instance, M p_method, A &&...p_args) {
		_push(nullptr, nullptr, p_load, p_instance, p_method, std::forward<A>(p_args)...);
	}
	template <typename T, typename M, typename... A>
	void push_and_sync(T *p_instance, M p_method, A &&...p_args) {
		const Semaphore &answered = _get_answer_semaphore();
		_push(nullptr, &answered, 0, p_instance, p_method, std::forward<A>(p_args)...);
		answered.wait();
	}
	template <typename T, typename M, typename R, typename... A>
	void push_and_ret(T *p_instance, M p_method, R *r_ret, A &&...p_args) {
		const Semaphore &answered = _get_answer_semaphore();
		_push(r_ret, &answered, 0, p_instance, p_method, std::forward<A>(p_args)...);
		answered.wait();
	}

	// Runs the oldest command; false when there is none.
	bool flush_one() { return _flush_one(UINT64_MAX); }
	// Runs all that was pushed before.
	void flush_all();
	void wait_and_flush_one();
};
