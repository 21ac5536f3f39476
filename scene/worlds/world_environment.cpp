/*
 * Puts the environment of a node into the world of its viewport and takes it out again. Entering
 * the tree or a world leads to `_install`, leaving either to `_uninstall`, and `set_environment`
 * runs both around the change of its field. Nodes that have installed join a group named after the
 * world's scenario. That group tells `_uninstall` whether another node still needs the same
 * environment, and the configuration warning whether there are several nodes.
 */
#include "scene/worlds/world_environment.h"

#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "scene/3d/spatial.h"
#include "scene/textures/stream_texture.h"
#include "scene/tree/scene_tree.h"
#include "scene/viewport/viewport.h"
#include "scene/worlds/panorama_sky.h"
#include "scene/worlds/procedural_sky.h"
#include "scene/worlds/world.h"

// Sent by whoever begins a new scene.
static constexpr int NOTIFICATION_SET_DEFAULTS = 28;

// The group of the nodes that have installed their environment in a world.
static StringName get_group(const Ref<World> &p_world) { return "_world_environment_" + itos(p_world->get_scenario().get_id()); }

// An empty reference means that there is nothing to install into. The tree is tested first, as a
// viewport is found only from inside it.
Ref<World> WorldEnvironment::_find_world() const {
	return is_inside_tree() && get_viewport() ? get_viewport()->find_world() : Ref<World>();
}

void WorldEnvironment::_install(const ErrorSite &p_site) {
	const Ref<World> world = _find_world();
	if (environment.is_null() || world.is_null()) {
		return;
	}
	if (world->get_environment().is_valid()) {
		// The site comes from the caller, so the warning points there and not at this shared
		// helper.
		err_print_message(p_site, "World already has an environment (Another WorldEnvironment?), overriding.", ERROR_TYPE_WARNING);
	}
	world->set_environment(environment);
	add_to_group(get_group(world));
}

void WorldEnvironment::_uninstall() {
	const Ref<World> world = _find_world();
	// By now the world may hold the environment of a node that came later, and that one has to
	// stay.
	if (environment.is_null() || world.is_null() || world->get_environment() != environment) {
		return;
	}
	// Leaves the group before the search below. Otherwise the search would find this node itself,
	// and the world would never lose the environment.
	const StringName group = get_group(world);
	if (is_in_group(group)) {
		remove_from_group(group);
	}
	// Levels may share one, and the next is often there before the last one goes.
	List<Node *> others;
	get_tree()->get_nodes_in_group(group, &others);
	for (const Node *node : others) {
		const WorldEnvironment *other = cast_to<WorldEnvironment>(node);
		if (other && other->environment == environment) {
			return;
		}
	}
	world->set_environment(Ref<Environment>());
}

void WorldEnvironment::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
		// When the viewport changes its world.
		case Spatial::NOTIFICATION_ENTER_WORLD: _install(ERROR_SITE); break;
		case NOTIFICATION_EXIT_TREE:
		case Spatial::NOTIFICATION_EXIT_WORLD: _uninstall(); break;
		case NOTIFICATION_SET_DEFAULTS: {
			// A panorama that can't be loaded leaves the sky without a picture, but the
			// environment is still made. The sky is put in before `set_environment`, which would
			// otherwise add a procedural one inside the tree.
			Ref<PanoramaSky> sky(memnew(PanoramaSky));
			const Ref<StreamTexture> panorama = ResourceLoader::load("res://DefaultRes/day_sun_high_clear.png");
			if (panorama.is_valid()) {
				sky->set_panorama(panorama);
			}
			Ref<Environment> sunny(memnew(Environment));
			sunny->set_background(Environment::BG_SKY);
			sunny->set_sky(sky);
			set_environment(sunny);
		} break;
	}
}

void WorldEnvironment::set_environment(const Ref<Environment> &p_environment) {
	// Has to run while the field still holds the old environment, because `_uninstall` compares it
	// with the one in the world.
	_uninstall();
	environment = p_environment;
	_install(ERROR_SITE);
	if (is_inside_tree() && environment.is_valid() && environment->get_sky().is_null()) {
		// Changes the resource itself, so whatever else uses this environment gets the sky too.
		environment->set_sky(Ref<ProceduralSky>(memnew(ProceduralSky)));
	}
}

// The player has no texts for a missing environment or for several in one world, only their place in the list.
String WorldEnvironment::get_configuration_warning() const {
	const String warning = Node::get_configuration_warning();
	const Ref<World> world = _find_world();
	if (environment.is_valid() && world.is_null()) {
		return String();
	}
	// The order of the tests matters. Without an environment the left side decides, and
	// `get_group`, which needs a world, is not reached. With one, the return above has made sure
	// that the world is valid.
	const bool is_wrong = environment.is_null() || get_tree()->get_nodes_in_group(get_group(world)).size() > 1;
	// A base text "A" becomes "A" and two line breaks when something is wrong here; an empty one
	// stays empty.
	return is_wrong && !warning.empty() ? warning + "\n\n" : warning;
}

void WorldEnvironment::_bind_methods() {
	ClassDB::bind_method({ "set_environment", "env" }, &WorldEnvironment::set_environment);
	ClassDB::bind_method({ "get_environment" }, &WorldEnvironment::get_environment);

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "environment", PROPERTY_HINT_RESOURCE_TYPE, "Environment"), "set_environment", "get_environment");
}
