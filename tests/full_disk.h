// Lets the process write only small files while it lives, as a full disk does.
#pragma once

#include <csignal>
#include <sys/resource.h>

class FullDisk {
	rlimit _limit;
	void (*_handler)(int);

public:
	explicit FullDisk(rlim_t p_bytes) : _handler(signal(SIGXFSZ, SIG_IGN)) {
		getrlimit(RLIMIT_FSIZE, &_limit);
		const rlimit limit = { p_bytes, _limit.rlim_max };
		setrlimit(RLIMIT_FSIZE, &limit);
	}
	~FullDisk() {
		setrlimit(RLIMIT_FSIZE, &_limit);
		signal(SIGXFSZ, _handler);
	}
};
