/*
 * Collects benchmarks that register themselves as static objects and runs those whose name
 * contains the first argument, one after another, each in a forked child. Registration prepends to
 * a list, so the benchmarks of one source file run in the reverse of their order there.
 */
#include "benchmarks/benchmark.h"

#include <cstdio>
#include <cstring>
#include <sys/wait.h>
#include <unistd.h>

// Set before the constructor of a static object in any file runs, so the order in which files
// initialize doesn't matter.
static Benchmark *_first = nullptr;

Benchmark::Benchmark(const char *p_name, void (*p_run)()) : name(p_name), run(p_run), next(_first) { _first = this; }

void print_ratio(const char *p_name, double p_seconds, double p_yardstick_seconds, double p_limit) {
	const double ratio = p_seconds / p_yardstick_seconds;
	printf("  %-44s %9.3f ms  against %9.3f ms  ratio %.2f", p_name, p_seconds * 1e3, p_yardstick_seconds * 1e3, ratio);
	if (p_limit > 0) {
		printf("  (at most %.2f%s)", p_limit, ratio > p_limit ? ": MISSED" : "");
	}
	printf("\n");
}

int main(int p_argc, char **p_argv) {
	// strstr finds an empty text in every name, so without an argument all benchmarks run.
	const char *filter = p_argc > 1 ? p_argv[1] : "";
	for (const Benchmark *benchmark = _first; benchmark; benchmark = benchmark->next) {
		if (strstr(benchmark->name, filter)) {
			printf("%s\n", benchmark->name);
			// Without the flush, the child would inherit the buffered name and print it a second
			// time.
			fflush(stdout);
			// Each in a process of its own, as the engine's classes can be registered only once in each.
			if (fork() == 0) {
				benchmark->run();
				return 0;
			}
			wait(nullptr);
		}
	}
}
