/*
 * Answers a script's question for one number by reading it from the part of the engine that keeps
 * it. `get_monitor` maps the monitor's constant to a getter or a counter at the moment of the
 * call; the two times alone are stored in this object, by setters that the main loop's owner
 * calls. `_bind_methods` makes the getter and the constants known to scripts. The servers and
 * other singletons are used without a check, so they must exist while monitors are being read.
 */
#include "main/performance.h"

#include "core/containers/pool_vector.h"
#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/resource.h"
#include "scene/tree/scene_tree.h"
#include "servers/audio/audio_server.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/visual/visual_server.h"

// Null until the first object is constructed, and null again once that object is destroyed.
// Objects made in between leave it alone.
Performance *Performance::singleton = nullptr;

// Everything becomes a float, which holds all whole numbers exactly just up to 16,777,216. A count
// of 16,777,217 comes back as 16,777,216, so large memory figures are rounded and small changes in
// them may not show.
float Performance::get_monitor(Monitor p_monitor) const {
	switch (p_monitor) {
		case TIME_FPS: return Engine::get_singleton()->get_frames_per_second();
		// Not measured by this call: this and the next value stay the same until the setters are
		// called again.
		case TIME_PROCESS: return process_time;
		case TIME_PHYSICS_PROCESS: return physics_process_time;
		case MEMORY_STATIC: return Memory::get_mem_usage();
		case MEMORY_DYNAMIC: return MemoryPool::total_memory;
		case MEMORY_STATIC_MAX: return Memory::get_mem_max_usage();
		case MEMORY_DYNAMIC_MAX: return MemoryPool::max_memory;
		case MEMORY_MESSAGE_BUFFER_MAX: return MessageQueue::get_singleton()->get_peak_usage();
		case OBJECT_COUNT: return ObjectDB::get_object_count();
		case OBJECT_RESOURCE_COUNT: return ResourceCache::get_cached_resource_count();
		// A project may run a main loop that is no `SceneTree`. The cast then gives null and the
		// count is 0. The braces are there for the local variable, which the later cases must not
		// jump over.
		case OBJECT_NODE_COUNT: {
			const SceneTree *tree = cast_to<SceneTree>(OS::get_singleton()->get_main_loop());
			return tree ? tree->get_node_count() : 0;
		}
		// A static counter of `Node`, so it needs no scene tree.
		case OBJECT_ORPHAN_NODE_COUNT: return Node::orphan_node_count;
		case RENDER_OBJECTS_IN_FRAME: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_OBJECTS_IN_FRAME);
		case RENDER_VERTICES_IN_FRAME: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_VERTICES_IN_FRAME);
		case RENDER_MATERIAL_CHANGES_IN_FRAME:
			return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_MATERIAL_CHANGES_IN_FRAME);
		case RENDER_SHADER_CHANGES_IN_FRAME:
			return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_SHADER_CHANGES_IN_FRAME);
		case RENDER_SURFACE_CHANGES_IN_FRAME:
			return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_SURFACE_CHANGES_IN_FRAME);
		case RENDER_DRAW_CALLS_IN_FRAME: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_DRAW_CALLS_IN_FRAME);
		case RENDER_2D_ITEMS_IN_FRAME: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_2D_ITEMS_IN_FRAME);
		case RENDER_2D_DRAW_CALLS_IN_FRAME:
			return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_2D_DRAW_CALLS_IN_FRAME);
		case RENDER_VIDEO_MEM_USED: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_VIDEO_MEM_USED);
		case RENDER_TEXTURE_MEM_USED: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_TEXTURE_MEM_USED);
		case RENDER_VERTEX_MEM_USED: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_VERTEX_MEM_USED);
		case RENDER_USAGE_VIDEO_MEM_TOTAL: return VisualServer::get_singleton()->get_render_info(VisualServer::INFO_USAGE_VIDEO_MEM_TOTAL);
		case PHYSICS_2D_ACTIVE_OBJECTS: return Physics2DServer::get_singleton()->get_process_info(Physics2DServer::INFO_ACTIVE_OBJECTS);
		case PHYSICS_2D_COLLISION_PAIRS: return Physics2DServer::get_singleton()->get_process_info(Physics2DServer::INFO_COLLISION_PAIRS);
		case PHYSICS_2D_ISLAND_COUNT: return Physics2DServer::get_singleton()->get_process_info(Physics2DServer::INFO_ISLAND_COUNT);
		case PHYSICS_3D_ACTIVE_OBJECTS: return PhysicsServer::get_singleton()->get_process_info(PhysicsServer::INFO_ACTIVE_OBJECTS);
		case PHYSICS_3D_COLLISION_PAIRS: return PhysicsServer::get_singleton()->get_process_info(PhysicsServer::INFO_COLLISION_PAIRS);
		case PHYSICS_3D_ISLAND_COUNT: return PhysicsServer::get_singleton()->get_process_info(PhysicsServer::INFO_ISLAND_COUNT);
		case AUDIO_OUTPUT_LATENCY: return AudioServer::get_singleton()->get_output_latency();
		// Reached by `MONITOR_MAX` and by numbers outside the list. The enum is based on int, so a
		// script can pass any integer.
		default: return 0;
	}
}

// The setters are left out, so scripts can read the times through `get_monitor` but not change
// them.
void Performance::_bind_methods() {
	ClassDB::bind_method({ "get_monitor", "monitor" }, &Performance::get_monitor);

	// A new monitor needs an entry in the enum, a case above and a line here. Without the case it
	// reads as 0, and without the line scripts don't know its name. The values count up from 0, so
	// an entry put in the middle shifts the numbers of those after it.
	BIND_ENUM_CONSTANT(TIME_FPS);
	BIND_ENUM_CONSTANT(TIME_PROCESS);
	BIND_ENUM_CONSTANT(TIME_PHYSICS_PROCESS);
	BIND_ENUM_CONSTANT(MEMORY_STATIC);
	BIND_ENUM_CONSTANT(MEMORY_DYNAMIC);
	BIND_ENUM_CONSTANT(MEMORY_STATIC_MAX);
	BIND_ENUM_CONSTANT(MEMORY_DYNAMIC_MAX);
	BIND_ENUM_CONSTANT(MEMORY_MESSAGE_BUFFER_MAX);
	BIND_ENUM_CONSTANT(OBJECT_COUNT);
	BIND_ENUM_CONSTANT(OBJECT_RESOURCE_COUNT);
	BIND_ENUM_CONSTANT(OBJECT_NODE_COUNT);
	BIND_ENUM_CONSTANT(OBJECT_ORPHAN_NODE_COUNT);
	BIND_ENUM_CONSTANT(RENDER_OBJECTS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_VERTICES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_MATERIAL_CHANGES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_SHADER_CHANGES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_SURFACE_CHANGES_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_DRAW_CALLS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_2D_ITEMS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_2D_DRAW_CALLS_IN_FRAME);
	BIND_ENUM_CONSTANT(RENDER_VIDEO_MEM_USED);
	BIND_ENUM_CONSTANT(RENDER_TEXTURE_MEM_USED);
	BIND_ENUM_CONSTANT(RENDER_VERTEX_MEM_USED);
	BIND_ENUM_CONSTANT(RENDER_USAGE_VIDEO_MEM_TOTAL);
	BIND_ENUM_CONSTANT(PHYSICS_2D_ACTIVE_OBJECTS);
	BIND_ENUM_CONSTANT(PHYSICS_2D_COLLISION_PAIRS);
	BIND_ENUM_CONSTANT(PHYSICS_2D_ISLAND_COUNT);
	BIND_ENUM_CONSTANT(PHYSICS_3D_ACTIVE_OBJECTS);
	BIND_ENUM_CONSTANT(PHYSICS_3D_COLLISION_PAIRS);
	BIND_ENUM_CONSTANT(PHYSICS_3D_ISLAND_COUNT);
	BIND_ENUM_CONSTANT(AUDIO_OUTPUT_LATENCY);
	// Not a monitor but their number, 31, so that a script can go through them from 0 to 30.
	BIND_ENUM_CONSTANT(MONITOR_MAX);
}
