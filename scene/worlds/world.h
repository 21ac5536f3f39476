// What viewports of one 3D world share: the scenario that its instances are drawn in, and the space in which its physics happens.
#pragma once

#include "core/object/resource.h"

class PhysicsDirectSpaceState;

class World : public Resource {
	OBJECT_CLASS(World, Resource);
	RESOURCE_EXTENSION("world");

	// Empty only without the servers.
	RID space;
	RID scenario;

protected:
	static void _bind_methods();

public:
	// Reads the project's defaults for the space.
	World();
	~World() override;

	RID get_space() const { return space; }
	RID get_scenario() const { return scenario; }
	// Null while the space is not accessible.
	PhysicsDirectSpaceState *get_direct_space_state() const;
};
