// Gives the world that its viewport shows an environment, for as long as the node is in the tree. The last one to come wins.
#pragma once

#include "scene/tree/node.h"
#include "scene/worlds/environment.h"

class World;

class WorldEnvironment : public Node {
	OBJECT_CLASS(WorldEnvironment, Node);

	Ref<Environment> environment;

	Ref<World> _find_world() const;
	// Both need the tree. Only what this node has installed is taken away again.
	void _install(const ErrorSite &p_site);
	void _uninstall();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	// In the tree, an environment without a sky gets one.
	void set_environment(const Ref<Environment> &p_environment);
	Ref<Environment> get_environment() const { return environment; }
	String get_configuration_warning() const override;
};
