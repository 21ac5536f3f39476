// What VRPN's servers have: trackers, buttons and analog channels, whose reports go to a handler each; and a device of our own that
// sends texts. Handlers are called inside `mainloop` and may close the device.
#pragma once

#include "modules/hvk_vrpn/vrpn_remote.h"

#include <array>
#include <tuple>

// By the server's clock.
struct vrpn_Time {
	int32_t tv_sec = 0;
	int32_t tv_usec = 0;
};

struct vrpn_TRACKERCB {
	vrpn_Time msg_time;
	int32_t sensor;
	std::array<double, 3> pos;
	std::array<double, 4> quat;
};

struct vrpn_TRACKERVELCB {
	vrpn_Time msg_time;
	int32_t sensor;
	std::array<double, 3> vel;
	std::array<double, 4> vel_quat;
};

struct vrpn_TRACKERACCCB {
	vrpn_Time msg_time;
	int32_t sensor;
	std::array<double, 3> acc;
	std::array<double, 4> acc_quat;
};

struct vrpn_TRACKERTRACKER2ROOMCB {
	vrpn_Time msg_time;
	std::array<double, 3> tracker2room;
	std::array<double, 4> tracker2room_quat;
};

struct vrpn_TRACKERUNIT2SENSORCB {
	vrpn_Time msg_time;
	int32_t sensor;
	std::array<double, 3> unit2sensor;
	std::array<double, 4> unit2sensor_quat;
};

struct vrpn_TRACKERWORKSPACECB {
	vrpn_Time msg_time;
	std::array<double, 3> workspace_min;
	std::array<double, 3> workspace_max;
};

struct vrpn_BUTTONCB {
	vrpn_Time msg_time;
	int32_t button;
	int32_t state;
};

struct vrpn_ANALOGCB {
	vrpn_Time msg_time;
	int32_t num_channel;
	std::vector<double> channel;
};

enum vrpn_TEXT_SEVERITY : int {
	vrpn_TEXT_NORMAL,
	vrpn_TEXT_WARNING,
	vrpn_TEXT_ERROR,
};

template <typename Report>
struct vrpn_Handler {
	void *userdata = nullptr;
	void (*function)(void *p_userdata, const Report &p_report) = nullptr;

	void call(const Report &p_report) const {
		if (function) {
			function(userdata, p_report);
		}
	}
};

class vrpn_Tracker_Remote : public vrpn_Remote {
	std::tuple<vrpn_Handler<vrpn_TRACKERCB>, vrpn_Handler<vrpn_TRACKERVELCB>, vrpn_Handler<vrpn_TRACKERACCCB>,
			vrpn_Handler<vrpn_TRACKERTRACKER2ROOMCB>, vrpn_Handler<vrpn_TRACKERUNIT2SENSORCB>, vrpn_Handler<vrpn_TRACKERWORKSPACECB>>
			handlers;

	template <typename Report>
	void _report_pose(const vrpn::Message &p_message);

protected:
	void _receive(int p_type, const vrpn::Message &p_message) override;

public:
	vrpn_Tracker_Remote();

	template <typename Report>
	void register_change_handler(void *p_userdata, void (*p_handler)(void *, const Report &)) {
		std::get<vrpn_Handler<Report>>(handlers) = { p_userdata, p_handler };
	}
	// 0, or -1 when the request can't be sent. The server answers with a report.
	int request_t2r_xform();
	int request_u2s_xform();
	int request_workspace();
};

class vrpn_Button_Remote : public vrpn_Remote {
	vrpn_Handler<vrpn_BUTTONCB> handler;

protected:
	void _receive(int p_type, const vrpn::Message &p_message) override;

public:
	vrpn_Button_Remote();
	void register_change_handler(void *p_userdata, void (*p_handler)(void *, const vrpn_BUTTONCB &)) {
		handler = { p_userdata, p_handler };
	}
};

class vrpn_Analog_Remote : public vrpn_Remote {
	vrpn_Handler<vrpn_ANALOGCB> handler;

protected:
	void _receive(int p_type, const vrpn::Message &p_message) override;

public:
	vrpn_Analog_Remote();
	void register_change_handler(void *p_userdata, void (*p_handler)(void *, const vrpn_ANALOGCB &)) {
		handler = { p_userdata, p_handler };
	}
};

class vrpn_Text_Sender : public vrpn_Remote {
public:
	vrpn_Text_Sender();
	// 0, or -1 when the text is too long or can't be sent.
	int send_message(const char *p_text, vrpn_TEXT_SEVERITY p_severity, uint32_t p_level);
};
