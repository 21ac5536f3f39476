// The run state of the engine: the rates it aims at, the frames it has counted, and the singletons that scripts reach by name.
//
// Made at the start of set-up, before the project's settings. The main loop advances the counters; the singletons belong to
// whoever registered them.
#pragma once

#include "core/containers/list.h"
#include "core/containers/map.h"
#include "core/variant/variant.h"

class Engine {
public:
	struct Singleton {
		StringName name;
		Object *ptr = nullptr;

		Singleton(const StringName &p_name = StringName(), Object *p_ptr = nullptr);
	};

private:
	static Engine *singleton;

	friend class Main;

	uint64_t frames_drawn = 0;
	// In milliseconds.
	int _frame_delay = 0;
	bool gpu_pixel_snap = false;
	int ips = 60;
	float physics_jitter_fix = 0.5;
	float fps = 1;
	// 0 for no limit.
	int target_fps = 0;
	float time_scale = 1;
	uint64_t _physics_frames = 0;
	uint64_t _idle_frames = 0;
	uint64_t frame_ticks = 0;
	bool _in_physics = false;
	// Length of the current idle step, in seconds of game time.
	float frame_step = 0;
	// How much of the next physics step has passed already.
	float physics_interpolation_fraction = 0;
	// In the order of registration.
	List<Singleton> singletons;
	Map<StringName, Object *> singleton_ptrs;

public:
	static Engine *get_singleton() { return singleton; }

	Engine() { singleton = this; }
	virtual ~Engine() { singleton = nullptr; }
	Engine(const Engine &) = delete;
	Engine &operator=(const Engine &) = delete;

	// Physics steps in a second of game time.
	virtual void set_iterations_per_second(int p_ips);
	virtual int get_iterations_per_second() const { return ips; }
	virtual void set_target_fps(int p_fps) { target_fps = MAX(p_fps, 0); }
	virtual int get_target_fps() const { return target_fps; }
	// As measured.
	virtual float get_frames_per_second() const { return fps; }

	void set_physics_jitter_fix(float p_threshold) { physics_jitter_fix = MAX(p_threshold, 0.0f); }
	float get_physics_jitter_fix() const { return physics_jitter_fix; }
	void set_time_scale(float p_scale) { time_scale = p_scale; }
	float get_time_scale() const { return time_scale; }
	int get_frame_delay() const { return _frame_delay; }
	// Whether the renderers place 2D items on whole pixels.
	bool get_use_gpu_pixel_snap() const { return gpu_pixel_snap; }

	uint64_t get_frames_drawn() const { return frames_drawn; }
	uint64_t get_physics_frames() const { return _physics_frames; }
	uint64_t get_idle_frames() const { return _idle_frames; }
	// When the current frame began, in microseconds.
	uint64_t get_frame_ticks() const { return frame_ticks; }
	float get_frame_step() const { return frame_step; }
	float get_physics_interpolation_fraction() const { return physics_interpolation_fraction; }
	bool is_in_physics_frame() const { return _in_physics; }

	bool is_editor_hint() const { return false; }
	void set_editor_hint(bool p_enabled) {}

	// A name registered again stands for the new object.
	void add_singleton(const Singleton &p_singleton);
	bool has_singleton(const String &p_name) const { return singleton_ptrs.has(p_name); }
	Object *get_singleton_object(const String &p_name) const;
	void get_singletons(List<Singleton> *p_singletons) const;

	Dictionary get_version_info() const;
	Dictionary get_author_info() const;
	Dictionary get_donor_info() const;
	// Each component with its files, copyright and licence, and the texts of these licences by name.
	Array get_copyright_info() const;
	Dictionary get_license_info() const;
	String get_license_text() const;
};
