#include "servers/visual/companion_memory.h"

#include "core/engine/os.h"
#include "core/text/print_string.h"
#include "core/variant/variant.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

TanoruSharedMemory::~TanoruSharedMemory() {
	if (view) {
		munmap(view, sizeof(*view));
	}
}

TanoruSharedMemory *TanoruSharedMemory::get_singleton() {
	static TanoruSharedMemory singleton;
	return &singleton;
}

bool TanoruSharedMemory::open_view() {
	if (view) {
		return true;
	}
	const int file = shm_open("/Tanoru_2023", O_RDWR, 0);
	if (file == -1) {
		return false;
	}
	// Touching what lies behind the end of a smaller block would end the program.
	struct stat status;
	if (fstat(file, &status) == 0 && status.st_size >= off_t(sizeof(*view))) {
		void *address = mmap(nullptr, sizeof(*view), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
		view = address == MAP_FAILED ? nullptr : static_cast<TanoruSharedBlock *>(address);
	}
	close(file);
	return view;
}

void TanoruSharedMemory::_write(const std::function<void(TanoruSharedBlock &r_block)> &p_write) {
	constexpr int TIMEOUT_MSEC = 5000;
	// The mutex is a lock on a file, which ends with the program that holds it.
	const int mutex = shm_open("/Tanoru_2023_Mutex", O_RDWR | O_CREAT, 0600);
	if (mutex == -1) {
		print_line(vformat("CreateMutexW failed with error %d: %s", errno, strerror(errno)));
		return;
	}
	int waited_msec = 0;
	while (flock(mutex, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK && waited_msec < TIMEOUT_MSEC) {
		OS::get_singleton()->delay_usec(1000);
		++waited_msec;
	}
	if (waited_msec == TIMEOUT_MSEC) {
		print_line("Mutex wait timed out!");
	} else {
		p_write(*view);
	}
	close(mutex);
}

bool TanoruSharedMemory::update_header() {
	if (!open_view()) {
		return false;
	}
	if (view->header.state == 0) {
		_write([](TanoruSharedBlock &r_block) { r_block.header.state = 1; });
	}
	header = view->header;
	return true;
}

void TanoruSharedMemory::write_capture(const String &p_name, const uint8_t *p_pixels, size_t p_size) {
	if (!open_view()) {
		return;
	}
	_write([&](TanoruSharedBlock &r_block) {
		constexpr int MAX_LENGTH = std::extent_v<decltype(r_block.capture_name)> - 1;
		const int length = MIN(p_name.length(), MAX_LENGTH);
		std::copy_n(p_name.ptr(), length, r_block.capture_name);
		r_block.capture_name[length] = 0;
		memcpy(r_block.capture_pixels, p_pixels, MIN(p_size, sizeof(r_block.capture_pixels)));
		r_block.header.state = 2;
	});
	header.state = 2;
}

void TanoruSharedMemory::write_closed_status() {
	if (open_view()) {
		_write([](TanoruSharedBlock &r_block) { r_block.header.active = 0; });
	}
}
