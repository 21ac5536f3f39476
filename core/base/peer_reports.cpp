#include "core/base/peer_reports.h"

#include "core/script/script_place.h"

#include <chrono>
#include <mutex>
#include <string_view>
#include <utility>

using std::chrono::seconds;
using std::chrono::steady_clock;

namespace {

struct Place {
	int told = 0;
	int64_t left_out = 0;
	// When it is counted anew, and for how long it has been counted then.
	steady_clock::time_point end;
	seconds period{ 1 };
};

// In one period.
constexpr int MAX_TOLD = 50;
constexpr seconds LONGEST_PERIOD{ 3600 };

std::mutex places_mutex;
// By hash: places that meet here share what they may tell.
Place places[1024];
thread_local bool is_counted = false;

// What scripts report themselves all comes from one line of the engine, so theirs counts as well.
Place &find_place(const char *p_file, int p_line) {
	size_t hash = std::hash<std::string_view>()(p_file) + size_t(p_line);
	ScriptLanguage::StackInfo script;
	if (find_script_place && find_script_place(script)) {
		hash = hash * 33 + script.file.hash() + uint32_t(script.line);
	}
	return places[hash % std::size(places)];
}

}

PeerReports::PeerReports() : was_counted(std::exchange(is_counted, true)) {}

PeerReports::~PeerReports() { is_counted = was_counted; }

bool PeerReports::may_tell(const char *p_file, int p_line, int64_t &r_left_out) {
	r_left_out = 0;
	if (!is_counted) {
		return true;
	}
	const steady_clock::time_point now = steady_clock::now();
	Place &place = find_place(p_file, p_line);
	const std::lock_guard lock(places_mutex);
	if (now >= place.end) {
		const bool goes_on = place.left_out > 0 && now < place.end + place.period;
		place.period = goes_on ? MIN(place.period * 2, LONGEST_PERIOD) : seconds(1);
		place.end = now + place.period;
		place.told = 0;
		r_left_out = std::exchange(place.left_out, 0);
	}
	if (place.told < MAX_TOLD) {
		++place.told;
		return true;
	}
	++place.left_out;
	return false;
}
