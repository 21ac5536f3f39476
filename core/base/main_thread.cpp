#include "core/base/main_thread.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <vector>

namespace {

struct Entry {
	MainThread::Duty duty;
	void *userdata;
	bool operator==(const Entry &p_entry) const = default;
};

std::vector<Entry> duties;
std::atomic<uint64_t> wake_count = 0;
std::atomic<bool> is_asleep = false;
std::mutex mutex;
std::condition_variable woken;

} // namespace

void MainThread::add_duty(Duty p_duty, void *p_userdata) { duties.push_back({ p_duty, p_userdata }); }

void MainThread::remove_duty(Duty p_duty, void *p_userdata) { std::erase(duties, Entry{ p_duty, p_userdata }); }

// A duty may run scripts, which may add others.
void MainThread::_do_duties() {
	for (size_t i = 0; i < duties.size(); ++i) {
		duties[i].duty(duties[i].userdata);
	}
}

void MainThread::answer_others_for(uint64_t p_usec) {
	using Clock = std::chrono::steady_clock;
	// A wait may last so much too long.
	constexpr uint64_t LAST_USEC = 1000;
	const Clock::time_point end = Clock::now() + std::chrono::microseconds(p_usec);
	const Thread::MainThreadWait waits;
	_do_duties();
	wait_until([=] { return Clock::now() + std::chrono::microseconds(LAST_USEC) >= end; });
}

uint64_t MainThread::_get_wake_count() { return wake_count; }

void MainThread::_sleep(uint64_t p_wake_count) {
	std::unique_lock lock(mutex);
	is_asleep = true;
	// Not for ever: not everybody knows whom they wake.
	woken.wait_for(lock, std::chrono::milliseconds(1), [=] { return wake_count != p_wake_count; });
	is_asleep = false;
}

void MainThread::wake() {
	++wake_count;
	if (is_asleep) {
		// The lock makes it either see the count or hear the call.
		const std::lock_guard lock(mutex);
		woken.notify_one();
	}
}
