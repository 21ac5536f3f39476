// Keeps the log readable, whatever other machines send.
//
// While an object of this class lives, what its thread reports counts as caused by a peer: each place in the code tells the first fifty
// reports of a second, and later how many were left out. Where that goes on, seconds become minutes, and an hour at last.
#pragma once

#include "core/base/typedefs.h"

class PeerReports {
	const bool was_counted;

public:
	PeerReports();
	~PeerReports();
	PeerReports(const PeerReports &) = delete;
	PeerReports &operator=(const PeerReports &) = delete;

	// Asked before each report, from any thread. Always true while no peer is to blame. `r_left_out` gets the number of those that this
	// place has kept back before.
	static bool may_tell(const char *p_file, int p_line, int64_t &r_left_out);
};
