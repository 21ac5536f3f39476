// The memory through which the engine talks to a companion viewer, as the viewer makes it. Its name is the same for all programs, so
// tests that run side by side take turns.
#pragma once

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

class CompanionBlock {
	const int _turn = shm_open("/Tanoru_2023_Tests", O_RDWR | O_CREAT, 0600);
	int _file = -1;

public:
	explicit CompanionBlock(off_t p_size) {
		flock(_turn, LOCK_EX);
		_file = shm_open("/Tanoru_2023", O_RDWR | O_CREAT, 0600);
		resize(p_size);
	}
	~CompanionBlock() {
		close(_file);
		shm_unlink("/Tanoru_2023");
		shm_unlink("/Tanoru_2023_Mutex");
		close(_turn);
	}
	CompanionBlock(const CompanionBlock &) = delete;
	CompanionBlock &operator=(const CompanionBlock &) = delete;

	int get_file() const { return _file; }
	bool resize(off_t p_size) { return ftruncate(_file, p_size) == 0; }
};
