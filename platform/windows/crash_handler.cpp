// Everything here runs while the program is broken: until the main loop is told it takes no lock of ours and no memory from the heap.
#include "platform/windows/crash_handler.h"

#include "core/base/thread.h"
#include "core/engine/main_loop.h"
#include "core/engine/os.h"

#include <backtrace.h>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <iterator>
#include <ucontext.h>
#include <unistd.h>

// The system's own `basename` will do.
#define HAVE_DECL_BASENAME 1
#include <libiberty/demangle.h>

namespace {

constexpr int MAX_FRAMES = 256;
constexpr int SIGNALS[] = { SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT };

const CrashGuard *guard = nullptr;
backtrace_state *symbols = nullptr;
struct sigaction previous_actions[std::size(SIGNALS)];
int crash_signal = 0;
// For when the ordinary one is used up.
alignas(16) char stack[1 << 18];

void print(const char *p_format, ...) __attribute__((format(printf, 1, 2)));
void print(const char *p_format, ...) {
	char text[1024];
	va_list args;
	va_start(args, p_format);
	const int length = vsnprintf(text, sizeof(text), p_format, args);
	va_end(args);
	[[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, CLAMP(length, 0, int(sizeof(text)) - 1));
}

void ignore_error(void *, const char *, int) {}

bool is_debugger_present() {
	char text[2048] = {};
	const int file = open("/proc/self/status", O_RDONLY | O_CLOEXEC);
	const ssize_t size = read(file, text, sizeof(text) - 1);
	close(file);
	const char *tracer = size > 0 ? strstr(text, "TracerPid:\t") : nullptr;
	return tracer && tracer[strlen("TracerPid:\t")] != '0';
}

// Where the thread stood; the unwinder looks there, too.
struct Registers {
#if defined(__x86_64__) || defined(__i386__)
#ifdef __x86_64__
	static constexpr int PROGRAM_COUNTER = REG_RIP, STACK_POINTER = REG_RSP;
#else
	static constexpr int PROGRAM_COUNTER = REG_EIP, STACK_POINTER = REG_ESP;
#endif
	using Value = greg_t;
	Value &program_counter;
	Value &stack_pointer;

	explicit Registers(mcontext_t &p_context) :
			program_counter(p_context.gregs[PROGRAM_COUNTER]), stack_pointer(p_context.gregs[STACK_POINTER]) {}
#else
	using Value = unsigned long long;
	Value &program_counter;
	Value &stack_pointer;

	explicit Registers(mcontext_t &p_context) : program_counter(p_context.pc), stack_pointer(p_context.sp) {}
#endif
};

// The calls that led to the crash, from the last.
struct Stack {
	uintptr_t frames[MAX_FRAMES + 32];
	int count = 0;
	int first = 0;

	explicit Stack(uintptr_t p_program_counter) {
		const auto add_frame = [](void *r_calls, uintptr_t p_address) {
			Stack &calls = *static_cast<Stack *>(r_calls);
			// The outermost call has no caller.
			if (p_address != UINTPTR_MAX) {
				calls.frames[calls.count++] = p_address;
			}
			return int(calls.count == int(std::size(calls.frames)));
		};
		backtrace_simple(symbols, 0, add_frame, ignore_error, this);
		// What comes before is the handler.
		while (first < count && frames[first] != p_program_counter) {
			++first;
		}
	}
};

// A call that the compiler has put in place of its function has a line of its own, too.
int print_frame(void *p_number, uintptr_t p_address, const char *p_file, int p_line, const char *p_function) {
	int &number = *static_cast<int *>(p_number);
	if (number == MAX_FRAMES) {
		return 1;
	}
	// The linker knows the whole names, but only of real functions.
	const char *name = nullptr;
	const auto take_name = [](void *r_name, uintptr_t, const char *p_name, uintptr_t, uintptr_t) {
		*static_cast<const char **>(r_name) = p_name;
	};
	backtrace_syminfo(symbols, p_address, take_name, ignore_error, &name);
	if (p_function && !(name && strstr(name, p_function))) {
		name = p_function;
	}
	print("[%d] ", number++);
	const auto write_part = [](const char *p_text, size_t p_length, void *) { print("%.*s", int(p_length), p_text); };
	if (!name) {
		print("%s", p_address ? "<couldn't map PC to fn name>" : "???");
	} else if (!cplus_demangle_v3_callback(name, DMGL_PARAMS | DMGL_ANSI, write_part, nullptr)) {
		print("%s", name);
	}
	if (p_file) {
		// The compiler has seen it from the build folder.
		while (const char *parent = strstr(p_file, "../")) {
			p_file = parent + strlen("../");
		}
		print(" (%s:%d)", p_file, p_line);
	}
	print("\n");
	return 0;
}

void CrashHandlerException(Registers p_registers) {
	print("%s: Program crashed\n", __func__);
	print("Dumping the backtrace. %s\n", guard->get_message());

	int number = 0;
	const Registers::Value program_counter = p_registers.program_counter;
	const Registers::Value stack_pointer = p_registers.stack_pointer;
#if defined(__x86_64__) || defined(__i386__)
	if (Dl_info module; !dladdr(reinterpret_cast<const void *>(program_counter), &module)) {
		// A call to where no code is, from which the unwinder can't start. The caller's address lies on top of the stack.
		print_frame(&number, program_counter, nullptr, 0, nullptr);
		p_registers.program_counter = *reinterpret_cast<const Registers::Value *>(stack_pointer) - 1;
		p_registers.stack_pointer += sizeof(Registers::Value);
	}
#endif
	const Stack calls(p_registers.program_counter);
	p_registers.program_counter = program_counter;
	p_registers.stack_pointer = stack_pointer;
	for (int i = calls.first; i < calls.count && number < MAX_FRAMES; ++i) {
		backtrace_pcinfo(symbols, calls.frames[i], print_frame, ignore_error, &number);
	}
	print("-- END OF BACKTRACE --\n");
}

// On the ordinary stack, below what is in use: scripts run on no other.
void notify_main_loop(uintptr_t p_stack_pointer) {
	constexpr size_t SIZE = 1 << 20;
	constexpr size_t DISTANCE = 1 << 10;
	ucontext_t here;
	ucontext_t there;
	getcontext(&there);
	there.uc_stack.ss_sp = reinterpret_cast<void *>(p_stack_pointer - DISTANCE - SIZE);
	there.uc_stack.ss_size = SIZE;
	there.uc_link = &here;
	const auto notify = [] { OS::get_singleton()->get_main_loop()->notification(MainLoop::NOTIFICATION_CRASH); };
	makecontext(&there, notify, 0);
	swapcontext(&here, &there);
}

void restore_handlers() {
	for (size_t i = 0; i < std::size(SIGNALS); ++i) {
		sigaction(SIGNALS[i], &previous_actions[i], nullptr);
	}
}

void end_program(int) {
	restore_handlers();
	raise(crash_signal);
}

void handle_signal(int p_signal, siginfo_t *p_info, void *p_context) {
	// A second crash, in here or in what the main loop does, ends the program at once.
	crash_signal = p_signal;
	for (const int number : SIGNALS) {
		signal(number, end_program);
	}
	const OS *os = OS::get_singleton();
	if (os && !guard->is_disabled() && !is_debugger_present()) {
		// What the crash has left locked is not waited for without end.
		constexpr int PATIENCE_SECONDS = 20;
		signal(SIGALRM, end_program);
		alarm(PATIENCE_SECONDS);
		const Registers registers(static_cast<ucontext_t *>(p_context)->uc_mcontext);
		CrashHandlerException(registers);
		if (Thread::is_main_thread() && os->get_main_loop()) {
			notify_main_loop(registers.stack_pointer);
		}
		alarm(0);
	}
	restore_handlers();
	// The instruction that failed will do so again, now unhandled; what somebody has sent must be sent again.
	if (p_info->si_code <= 0) {
		raise(p_signal);
	}
}

} // namespace

void CrashGuard::install() const {
	guard = this;
	symbols = backtrace_create_state(nullptr, true, ignore_error, nullptr);
	const stack_t signal_stack = { stack, 0, sizeof(stack) };
	sigaltstack(&signal_stack, nullptr);
	struct sigaction action = {};
	action.sa_sigaction = handle_signal;
	action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
	for (size_t i = 0; i < std::size(SIGNALS); ++i) {
		sigaction(SIGNALS[i], &action, &previous_actions[i]);
	}
}
