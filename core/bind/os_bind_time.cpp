// What scripts ask of clocks and calendars.
#include "core/base/main_thread.h"
#include "core/bind/os_bind.h"

namespace {

constexpr int64_t DAY_SECONDS = 86400;
constexpr int64_t CYCLE_YEARS = 400;
// The calendar repeats after so many days.
constexpr int64_t CYCLE_DAYS = 146097;

// 2000 is a leap year, 1900 isn't.
bool is_leap_year(int64_t p_year) { return p_year % 4 == 0 && (p_year % 100 != 0 || p_year % 400 == 0); }

// The month has to be from 1 to 12, as it becomes an index without a check.
unsigned get_month_days(int64_t p_year, int p_month) {
	static constexpr uint8_t DAYS[] = { 31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31 };
	return DAYS[p_month - 1] + (p_month == 2 && is_leap_year(p_year));
}

// From the start of year 0 to the start of the given year, which is no earlier.
constexpr int64_t get_days_before_year(int64_t p_year) {
	// The divisions round up, because year 0 is itself a leap year. For year 1 this gives 365 + 1
	// - 1 + 1 = 366, for 1970 it gives 719528.
	return p_year * 365 + (p_year + 3) / 4 - (p_year + 99) / 100 + (p_year + 399) / 400;
}

constexpr int64_t EPOCH_DAYS = get_days_before_year(1970);

// Division that rounds down, so that the remainder is never negative.
int64_t split(int64_t p_value, int64_t p_divisor, int64_t &r_remainder) {
	// In C++ the remainder takes the sign of the dividend. For -1 second and 86400 it is -1, which
	// becomes 86399 on day -1.
	r_remainder = p_value % p_divisor;
	if (r_remainder >= 0) {
		return p_value / p_divisor;
	}
	r_remainder += p_divisor;
	return p_value / p_divisor - 1;
}

// A project that loops over delays on the main thread may be waiting for another one, which in turn needs an answer from there.
void delay(uint64_t p_usec) {
	const OS *os = OS::get_singleton();
	// Fixed before any answering, so that the time spent on it counts as part of the delay.
	const uint64_t end = os->get_ticks_usec() + p_usec;
	if (Thread::is_main_thread()) {
		MainThread::answer_others_for(p_usec);
	}
	// Longer delays don't fit the number of microseconds.
	constexpr uint64_t LONGEST_USEC = 1000000000;
	for (uint64_t now = os->get_ticks_usec(); now < end; now = os->get_ticks_usec()) {
		// 5000 seconds take at least five rounds, since one round sleeps for 1000 at most.
		os->delay_usec(uint32_t(MIN(end - now, LONGEST_USEC)));
	}
}

} // namespace

Dictionary _OS::get_date(bool p_utc) const {
	const OS::Date date = OS::get_singleton()->get_date(p_utc);
	Dictionary result;
	result["year"] = date.year;
	result["month"] = int(date.month);
	result["day"] = date.day;
	result["weekday"] = int(date.weekday);
	result["dst"] = date.dst;
	return result;
}

Dictionary _OS::get_time(bool p_utc) const {
	const OS::Time time = OS::get_singleton()->get_time(p_utc);
	Dictionary result;
	result["hour"] = time.hour;
	result["minute"] = time.min;
	result["second"] = time.sec;
	return result;
}

Dictionary _OS::get_datetime(bool p_utc) const {
	Dictionary result = get_date(p_utc);
	Dictionary time = get_time(p_utc);
	// Midnight may have passed in between.
	if (get_date(p_utc)["day"] != result["day"]) {
		// The time might belong to either day, so everything is read again.
		return get_datetime(p_utc);
	}
	for (const char *key : { "hour", "minute", "second" }) {
		result[key] = time[key];
	}
	return result;
}

Dictionary _OS::get_time_zone_info() const {
	const OS::TimeZoneInfo info = OS::get_singleton()->get_time_zone_info();
	Dictionary result;
	result["bias"] = info.bias;
	result["name"] = info.name;
	return result;
}

Dictionary _OS::get_datetime_from_unix_time(int64_t p_unix_time) const {
	int64_t second;
	const int64_t days = split(p_unix_time, DAY_SECONDS, second);
	int64_t weekday;
	// Day 0 was a Thursday, so the count is shifted by 4 before the division by 7.
	split(days + DAY_THURSDAY, 7, weekday);

	int64_t day;
	const int64_t cycle = split(days + EPOCH_DAYS, CYCLE_DAYS, day);
	// No year has more than 366 days, so this guess is never too late and the loop only has to go
	// forward. Time 0 is day 135140 of its cycle: the guess is 369, and one step leads to 370.
	int64_t year = day / 366;
	while (get_days_before_year(year + 1) <= day) {
		++year;
	}
	day -= get_days_before_year(year);
	int month = MONTH_JANUARY;
	// The year within the cycle is enough here, as leap years repeat with it.
	while (day >= get_month_days(year, month)) {
		day -= get_month_days(year, month++);
	}

	Dictionary result;
	result["hour"] = second / 3600;
	result["minute"] = second % 3600 / 60;
	result["second"] = second % 60;
	// For time 0 this is 4 * 400 + 370 = 1970.
	result["year"] = cycle * CYCLE_YEARS + year;
	result["month"] = month;
	result["day"] = day + 1;
	result["weekday"] = weekday;
	return result;
}

int64_t _OS::get_unix_time_from_datetime(const Dictionary &p_datetime) const {
	FAIL_IF_V(p_datetime.empty(), 0, "Invalid datetime Dictionary: Dictionary is empty");
	// A negative number becomes a large one, which the checks refuse.
	const auto get_field = [&](const char *p_name, int p_default) { return uint32_t(int64_t(p_datetime.get(p_name, p_default))); };
	const uint32_t second = get_field("second", 0);
	const uint32_t minute = get_field("minute", 0);
	const uint32_t hour = get_field("hour", 0);
	const uint32_t day = get_field("day", 1);
	const uint32_t month = get_field("month", MONTH_JANUARY);
	const uint32_t year = get_field("year", 0);

	FAIL_IF_V(second > 59, 0, "Invalid second value of: " + itos(second) + ".");
	FAIL_IF_V(minute > 59, 0, "Invalid minute value of: " + itos(minute) + ".");
	FAIL_IF_V(hour > 23, 0, "Invalid hour value of: " + itos(hour) + ".");
	FAIL_IF_V(month > 12 || month == 0, 0, "Invalid month value of: " + itos(month) + ".");
	// Only after the month has been checked, because it serves as an index.
	const uint32_t month_days = get_month_days(year, month);
	FAIL_IF_V(day > month_days || day == 0, 0,
			"Invalid day value of '" + itos(day) + "' which is larger than '" + itos(month_days) + "' or 0.");

	// For 1 March 2000 this is 730485 - 719528 + 1 - 1 = 10957. January and February add 31 and
	// 29, and 11017 days make 951868800 seconds.
	int64_t days = get_days_before_year(year) - EPOCH_DAYS + day - 1;
	for (uint32_t earlier = MONTH_JANUARY; earlier < month; ++earlier) {
		days += get_month_days(year, earlier);
	}
	return days * DAY_SECONDS + hour * 3600 + minute * 60 + second;
}

void _OS::delay_usec(int p_usec) const {
	FAIL_IF(p_usec < 0,
			vformat("Can't sleep for %d microseconds. The delay provided must be greater than or equal to 0 microseconds.", p_usec));
	delay(uint64_t(p_usec));
}

void _OS::delay_msec(int p_msec) const {
	FAIL_IF(p_msec < 0,
			vformat("Can't sleep for %d milliseconds. The delay provided must be greater than or equal to 0 milliseconds.", p_msec));
	// Widened before the multiplication: 3000000 milliseconds are 3000000000 microseconds, too
	// many for an `int`.
	delay(uint64_t(p_msec) * 1000);
}
