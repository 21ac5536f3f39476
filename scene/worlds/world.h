// What viewports of one 3D world share: the scenario that its instances are drawn in with its environment, the space in which its
// physics happens, and the index that tells which cameras see what.
#pragma once

#include "core/object/resource.h"
#include "scene/worlds/spatial_indexer.h"

class Environment;
class PhysicsDirectSpaceState;

class World : public Resource {
	OBJECT_CLASS(World, Resource);
	RESOURCE_EXTENSION("world");

	// Empty only without the servers.
	RID space;
	RID scenario;
	Ref<Environment> environment;
	Ref<Environment> fallback_environment;
	SpatialIndexer indexer;

protected:
	static void _bind_methods();

public:
	// Reads the project's defaults for the space.
	World();
	~World() override;

	RID get_space() const { return space; }
	RID get_scenario() const { return scenario; }
	void set_environment(const Ref<Environment> &p_environment);
	Ref<Environment> get_environment() const;
	// For views that have no other.
	void set_fallback_environment(const Ref<Environment> &p_environment);
	Ref<Environment> get_fallback_environment() const;
	// Null while the space is not accessible.
	PhysicsDirectSpaceState *get_direct_space_state() const;
	SpatialIndexer &get_indexer() { return indexer; }
};
