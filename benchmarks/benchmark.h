// Speed as ratios of two things measured in the same run, so that the figures mean the same on every machine.
//
//	BENCHMARK(sorting) {
//		compare("sort 1000 integers", 1.2, [] { ours(); }, [] { the_yardstick(); });
//	}
//
// Build and run: cmake --preset release -DQUENRA_BENCHMARKS=ON && ninja -C build/release benchmark_core
// && build/release/bin/benchmark_core [part of a topic's name]
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <vector>

struct Benchmark {
	const char *name;
	void (*run)();
	Benchmark *next;

	Benchmark(const char *p_name, void (*p_run)());
};

#define BENCHMARK(m_name)                                                                                                                  \
	static void _benchmark_##m_name();                                                                                                     \
	static Benchmark _registered_##m_name(#m_name, _benchmark_##m_name);                                                                   \
	static void _benchmark_##m_name()

// Keeps the compiler from dropping the work that made this value.
template <typename T>
void keep(const T &p_value) {
	asm volatile("" : : "r,m"(p_value) : "memory");
}

void print_ratio(const char *p_name, double p_seconds, double p_yardstick_seconds, double p_limit);

// Runs both by turns and compares their best times. A limit of 0 stands for none.
template <typename F, typename G>
void compare(const char *p_name, double p_limit, F p_ours, G p_yardstick) {
	const auto time = [](auto &p_work) {
		const auto start = std::chrono::steady_clock::now();
		p_work();
		return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
	};
	double ours = 1e9;
	double yardstick = 1e9;
	double spent = 0;
	for (int round = 0; round < 5 || (spent < 0.3 && round < 1000); ++round) {
		const double a = time(p_ours);
		const double b = time(p_yardstick);
		ours = std::min(ours, a);
		yardstick = std::min(yardstick, b);
		spent += a + b;
	}
	print_ratio(p_name, ours, yardstick, p_limit);
}
