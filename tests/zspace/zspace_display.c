// Plays a zSpace display with one pen. It notes each call as text, which the test takes through `take_log`, and does what a test says
// through `play`.
#include <stdint.h>
#include <stdio.h>
#include <string.h>

// Answers numbered operations through one entry point, `zsbbEntry`, mostly with fixed values that
// a test can compare. A call first adds its number to the log, then reads its arguments from a raw
// block and either writes results through pointers found there or notes arguments in brackets, as
// in `178(1)`. Handlers registered by operation 194 go into a shared table, from which
// `send_event` calls them, directly or within operation 1. The state is static and stays until a
// call changes it.
typedef void (*EventHandler)(void *p_target, const void *p_event, void *p_userdata);

struct Pose {
	double timestamp;
	float matrix[16];
};

struct Event {
	int64_t type;
	struct Pose pose;
	int32_t button_id;
};

static struct {
	int32_t type;
	EventHandler function;
	void *userdata;
} handlers[64];
static int handler_count;
static int context_count;
static int32_t failing_operation = -1;
static int32_t failure;
static int32_t event_in_update;
static char call_log[4096];

// The next call of the operation gives this result and fills nothing.
void fail_at(int32_t p_operation, int32_t p_result) {
	failing_operation = p_operation;
	failure = p_result;
}

// Events of that type come with each update; 0 for none.
void set_event_in_update(int32_t p_type) { event_in_update = p_type; }

void send_event(int32_t p_type) {
	// The event's own type is 99 whatever was asked for, so a receiver can only tell the type by
	// which handler or userdata it got. Every fourth matrix value is 99 too, and stands out if it
	// slips into a result.
	const struct Event event = { 99, { 12.5, { 0, 1, 2, 99, 4, 5, 6, 99, 8, 9, 10, 99, 0.5f, 0.25f, 3, 99 } }, 2 };
	for (int i = 0; i < handler_count; ++i) {
		if (handlers[i].type == p_type) {
			handlers[i].function(NULL, &event, handlers[i].userdata);
		}
	}
}

const char *take_log(void) {
	// The next call overwrites this copy, so a caller that compares two logs has to copy the
	// first.
	static char taken[sizeof(call_log)];
	memcpy(taken, call_log, sizeof(call_log));
	call_log[0] = 0;
	return taken;
}

// Text that no longer fits is cut off, with the last byte kept for the terminator.
static void note(const char *p_text) { strncat(call_log, p_text, sizeof(call_log) - strlen(call_log) - 1); }

// Arguments by where they lie: the first is a handle, and each at the next multiple of its size.
enum { HANDLE = sizeof(void *) };
#define AT(m_type, m_offset) (*(m_type *)((char *)p_block + (m_offset)))

int32_t zsbbEntry(int32_t p_version, int32_t p_operation, void *p_block) {
	static char context[4], target[2], display, derived[2];
	char text[128];
	snprintf(text, sizeof(text), "%s%d", call_log[0] ? " " : "", p_operation);
	// Noted before the work is done, so that calls which a handler makes during operation 1 come
	// after it in the log.
	note(text);
	if (p_version != 2) {
		return 7;
	}
	// Cleared before returning, so the failure strikes once. A call with a wrong version returns
	// earlier and leaves it pending.
	if (p_operation == failing_operation) {
		failing_operation = -1;
		return failure;
	}
	text[0] = 0;
	switch (p_operation) {
		case 0: AT(void **, 0)[0] = &context[context_count++ % 4]; break;
		case 1:
			if (event_in_update) {
				send_event(event_in_update);
			}
			break;
		// Handlers stay while another context is left; the last one to go takes them along.
		case 2: handler_count = --context_count ? handler_count : 0; break;
		case 21: *AT(void **, HANDLE + 8) = AT(int32_t, HANDLE) == 1 && AT(int32_t, HANDLE + 4) == 0 ? &display : NULL; break;
		case 27: *AT(float *, HANDLE) = 0.5f, *AT(float *, 2 * HANDLE) = 0.25f; break;
		case 30: *AT(float *, HANDLE) = 1, *AT(float *, 2 * HANDLE) = 2, *AT(float *, 3 * HANDLE) = 3; break;
		case 64: *AT(void **, HANDLE) = &derived[0]; break;
		case 96: *AT(void **, HANDLE) = AT(void *, 0) == &derived[0] ? &derived[1] : NULL; break;
		case 148: *AT(void **, HANDLE + 8) = &target[AT(int32_t, HANDLE)]; break;
		case 155: {
			struct Pose *pose = AT(struct Pose *, HANDLE);
			// The second target, the pen, gets 100 to 115 and the other 0 to 15, which tells their
			// poses apart. The timestamp is left as it was.
			for (int i = 0; i < 16; ++i) {
				pose->matrix[i] = (float)(AT(void *, 0) == &target[1] ? 100 + i : i);
			}
		} break;
		case 176: *AT(int32_t *, HANDLE) = 3; break;
		case 177: *AT(char *, 2 * HANDLE) = AT(int32_t, HANDLE) == 2 ? 64 : 0; break;
		case 179: *AT(char *, HANDLE) = 1; break;
		case 182: *AT(float *, HANDLE) = 0.25f, *AT(float *, 2 * HANDLE) = 0.5f, *AT(float *, 3 * HANDLE) = 0.75f; break;
		case 184:
		case 185:
		case 189:
		case 209: *AT(char *, HANDLE) = 1; break;
		case 191:
		case 215: *AT(float *, HANDLE) = 1.5f; break;
		case 213: *AT(int32_t *, HANDLE) = 1; break;
		case 217: *AT(int32_t *, 2 * HANDLE) = AT(int32_t, HANDLE) + 1; break;
		case 178:
		case 183:
		case 208: snprintf(text, sizeof(text), "(%d)", AT(char, HANDLE)); break;
		case 181: snprintf(text, sizeof(text), "(%g,%g,%g)", AT(float, HANDLE), AT(float, HANDLE + 4), AT(float, HANDLE + 8)); break;
		case 186:
			snprintf(text, sizeof(text), "(%g,%g,%d,%g)", AT(float, HANDLE), AT(float, HANDLE + 4), AT(int32_t, HANDLE + 8),
					AT(float, HANDLE + 12));
			break;
		case 190:
		case 214: snprintf(text, sizeof(text), "(%g)", AT(float, HANDLE)); break;
		case 194:
			handlers[handler_count].type = AT(int32_t, HANDLE);
			handlers[handler_count].function = AT(EventHandler, 2 * HANDLE);
			handlers[handler_count++].userdata = AT(void *, 3 * HANDLE);
			break;
		case 210: snprintf(text, sizeof(text), "(%s)", AT(void *, HANDLE) == &target[1] ? "pen" : "?"); break;
		case 212: snprintf(text, sizeof(text), "(%d)", AT(int32_t, HANDLE)); break;
		case 216: snprintf(text, sizeof(text), "(%d,%d)", AT(int32_t, HANDLE), AT(int32_t, HANDLE + 4)); break;
		default: break;
	}
	note(text);
	return 0;
}
