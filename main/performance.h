// What the engine counts and measures, for scripts that watch it. `Main` makes the one object, tells it the times once a second,
// and frees it; every other value is read from its owner when it is asked for. For the main thread.
#pragma once

#include "core/object/object.h"

class Performance : public Object {
	OBJECT_CLASS(Performance, Object);

	static Performance *singleton;

	// In seconds.
	float process_time = 0;
	float physics_process_time = 0;

protected:
	static void _bind_methods();

public:
	// Times are in seconds, memory is in bytes.
	enum Monitor : int {
		TIME_FPS,
		TIME_PROCESS,
		TIME_PHYSICS_PROCESS,
		MEMORY_STATIC,
		MEMORY_DYNAMIC,
		MEMORY_STATIC_MAX,
		MEMORY_DYNAMIC_MAX,
		MEMORY_MESSAGE_BUFFER_MAX,
		OBJECT_COUNT,
		OBJECT_RESOURCE_COUNT,
		OBJECT_NODE_COUNT,
		OBJECT_ORPHAN_NODE_COUNT,
		RENDER_OBJECTS_IN_FRAME,
		RENDER_VERTICES_IN_FRAME,
		RENDER_MATERIAL_CHANGES_IN_FRAME,
		RENDER_SHADER_CHANGES_IN_FRAME,
		RENDER_SURFACE_CHANGES_IN_FRAME,
		RENDER_DRAW_CALLS_IN_FRAME,
		RENDER_2D_ITEMS_IN_FRAME,
		RENDER_2D_DRAW_CALLS_IN_FRAME,
		RENDER_VIDEO_MEM_USED,
		RENDER_TEXTURE_MEM_USED,
		RENDER_VERTEX_MEM_USED,
		RENDER_USAGE_VIDEO_MEM_TOTAL,
		PHYSICS_2D_ACTIVE_OBJECTS,
		PHYSICS_2D_COLLISION_PAIRS,
		PHYSICS_2D_ISLAND_COUNT,
		PHYSICS_3D_ACTIVE_OBJECTS,
		PHYSICS_3D_COLLISION_PAIRS,
		PHYSICS_3D_ISLAND_COUNT,
		AUDIO_OUTPUT_LATENCY,
		MONITOR_MAX,
	};

	static Performance *get_singleton() { return singleton; }

	Performance() {
		if (!singleton) { // Scripts can make others.
			singleton = this;
		}
	}
	~Performance() override {
		if (singleton == this) {
			singleton = nullptr;
		}
	}

	// 0 for what nobody measures.
	float get_monitor(Monitor p_monitor) const;

	// The longest idle part of a frame and the longest physics step of the last second.
	void set_process_time(float p_time) { process_time = p_time; }
	void set_physics_process_time(float p_time) { physics_process_time = p_time; }
};
