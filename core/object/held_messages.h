// Holds back what a thread pushes to the `MessageQueue`, and hands it over at its end: the main thread, which delivers at any time,
// must not come upon objects that another one is still putting together. On the main thread, and within another one, it does nothing.
#pragma once

class HeldMessages {
	const bool is_first;

public:
	HeldMessages();
	~HeldMessages();
	// Before this thread waits: for what it has asked of the main thread, perhaps.
	static void hand_over();
	HeldMessages(const HeldMessages &) = delete;
	HeldMessages &operator=(const HeldMessages &) = delete;
};
