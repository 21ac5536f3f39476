/*
 * Turns the payloads of messages that `vrpn_Remote` has matched to this device into typed reports
 * and hands each to the registered handler. Requests and texts go the other way, through `_send`.
 * A name's position in its type table is the number that `_receive` gets and `_send` takes, so
 * tables, switch and request numbers must change together. A handler is called only after
 * `is_complete` has confirmed that the payload held all that was read.
 */
#include "modules/hvk_vrpn/vrpn_devices.h"

#include <chrono>

// In the order of the handlers, then the requests.
static constexpr const char *TRACKER_TYPES[] = { "vrpn_Tracker Pos_Quat", "vrpn_Tracker Velocity", "vrpn_Tracker Acceleration",
	"vrpn_Tracker To_Room", "vrpn_Tracker Unit_To_Sensor", "vrpn_Tracker Workspace", "vrpn_Tracker Request_Tracker_To_Room",
	"vrpn_Tracker Request_Unit_To_Sensor", "vrpn_Tracker Request_Tracker_Workspace" };
static constexpr const char *BUTTON_TYPES[] = { "vrpn_Button Change" };
static constexpr const char *ANALOG_TYPES[] = { "vrpn_Analog Channel" };
static constexpr const char *TEXT_TYPES[] = { "vrpn_Base text_message" };

static vrpn_Time get_time(const vrpn::Message &p_message) { return { p_message.seconds, p_message.microseconds }; }

template <size_t Size>
static void take(vrpn::PayloadReader &p_reader, std::array<double, Size> &r_numbers) {
	// A payload that is too short isn't noticed here; callers check `is_complete` once, after the
	// last number.
	for (double &number : r_numbers) {
		number = p_reader.take_double();
	}
}

vrpn_Tracker_Remote::vrpn_Tracker_Remote() : vrpn_Remote(TRACKER_TYPES) {}

// Of a sensor, whose number is followed by a word that says nothing. Speeds end with the time that they are for.
template <typename Report>
void vrpn_Tracker_Remote::_report_pose(const vrpn::Message &p_message) {
	vrpn::PayloadReader reader(p_message.payload);
	Report report;
	// Binds by position: a report needs exactly these four members in this order, whatever their
	// names.
	auto &[time, sensor, place, turn] = report;
	time = get_time(p_message);
	sensor = reader.take_int();
	reader.take_int();
	take(reader, place);
	take(reader, turn);
	if (reader.is_complete()) {
		std::get<vrpn_Handler<Report>>(handlers).call(report);
	}
}

void vrpn_Tracker_Remote::_receive(int p_type, const vrpn::Message &p_message) {
	// Only cases 3 and 5 use this reader; `_report_pose` starts its own at the beginning of the
	// payload.
	vrpn::PayloadReader reader(p_message.payload);
	switch (p_type) {
		case 0: _report_pose<vrpn_TRACKERCB>(p_message); break;
		case 1: _report_pose<vrpn_TRACKERVELCB>(p_message); break;
		case 2: _report_pose<vrpn_TRACKERACCCB>(p_message); break;
		case 3: {
			// Has no sensor, so seven doubles start at the first byte and `_report_pose` doesn't
			// fit.
			vrpn_TRACKERTRACKER2ROOMCB report = { get_time(p_message), {}, {} };
			take(reader, report.tracker2room);
			take(reader, report.tracker2room_quat);
			if (reader.is_complete()) {
				std::get<3>(handlers).call(report);
			}
		} break;
		case 4: _report_pose<vrpn_TRACKERUNIT2SENSORCB>(p_message); break;
		case 5: {
			vrpn_TRACKERWORKSPACECB report = { get_time(p_message), {}, {} };
			take(reader, report.workspace_min);
			take(reader, report.workspace_max);
			if (reader.is_complete()) {
				std::get<5>(handlers).call(report);
			}
		} break;
		default: break;
	}
}

// Reports have the indices 0 to 5 in `TRACKER_TYPES`, so the requests begin at 6.
int vrpn_Tracker_Remote::request_t2r_xform() { return _send(6, ""); }
int vrpn_Tracker_Remote::request_u2s_xform() { return _send(7, ""); }
int vrpn_Tracker_Remote::request_workspace() { return _send(8, ""); }

vrpn_Button_Remote::vrpn_Button_Remote() : vrpn_Remote(BUTTON_TYPES) {}

void vrpn_Button_Remote::_receive(int p_type, const vrpn::Message &p_message) {
	vrpn::PayloadReader reader(p_message.payload);
	vrpn_BUTTONCB report = { get_time(p_message), 0, 0 };
	report.button = reader.take_int();
	report.state = reader.take_int();
	if (reader.is_complete()) {
		handler.call(report);
	}
}

vrpn_Analog_Remote::vrpn_Analog_Remote() : vrpn_Remote(ANALOG_TYPES) {}

void vrpn_Analog_Remote::_receive(int p_type, const vrpn::Message &p_message) {
	vrpn::PayloadReader reader(p_message.payload);
	const double count = reader.take_double();
	// NaN fails both comparisons.
	if (!reader.is_complete() || !(count >= INT32_MIN && count <= double(reader.get_size_left() / sizeof(double)))) {
		return;
	}
	// The check above keeps the cast in range and the loop inside the payload: with 24 bytes left,
	// a count of 3 passes and 4 is dropped.
	vrpn_ANALOGCB report = { get_time(p_message), int32_t(count), {} };
	for (int i = 0; i < report.num_channel; ++i) {
		report.channel.push_back(reader.take_double());
	}
	handler.call(report);
}

vrpn_Text_Sender::vrpn_Text_Sender() : vrpn_Remote(TEXT_TYPES) {}

int vrpn_Text_Sender::send_message(const char *p_text, vrpn_TEXT_SEVERITY p_severity, uint32_t p_level) {
	const std::string_view text(p_text);
	// The longest text that passes has `TEXT_SIZE` - 1 bytes.
	if (text.size() >= vrpn::TEXT_SIZE) {
		return -1;
	}
	vrpn::PayloadWriter payload;
	payload.add_int(p_severity).add_int(int32_t(p_level)).add_text(text, vrpn::TEXT_SIZE);
	const auto now = std::chrono::system_clock::now().time_since_epoch();
	const int64_t usec = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
	// Splits the time into seconds and the rest: 1700000000250000 becomes 1700000000 and 250000.
	return _send(0, payload.get_bytes(), int32_t(usec / 1000000), int32_t(usec % 1000000));
}
