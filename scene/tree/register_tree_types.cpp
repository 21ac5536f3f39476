#include "core/object/class_db.h"
#include "scene/2d/lights/canvas_modulate.h"
#include "scene/network/http_request.h"
#include "scene/network/multiplayer_api.h"
#include "scene/register_types.h"
#include "scene/scenes/packed_scene.h"
#include "scene/tree/canvas_layer.h"
#include "scene/tree/hvk_node_help.h"
#include "scene/tree/instance_placeholder.h"
#include "scene/tree/node.h"
#include "scene/tree/resource_preloader.h"
#include "scene/tree/scene_tree.h"
#include "scene/tree/timer.h"
#include "scene/viewport/hvk_render_window.h"
#include "scene/viewport/viewport.h"
#include "scene/viewport/window_interface.h"

void register_basic_node_types() {
	ClassDB::register_class<MultiplayerAPI>();
	ClassDB::register_class<Node>();
	ClassDB::register_class<HvkNodeHelp>();
	ClassDB::register_virtual_class<InstancePlaceholder>();
	ClassDB::register_class<Viewport>();
	ClassDB::register_class<HTTPRequest>();
	ClassDB::register_class<Timer>();
	ClassDB::register_class<CanvasLayer>();
	ClassDB::register_class<CanvasModulate>();
	ClassDB::register_class<ResourcePreloader>();
}

void register_scene_tree_types() {
	ClassDB::register_virtual_class<SceneState>();
	ClassDB::register_class<PackedScene>();
	ClassDB::register_class<SceneTree>();
	ClassDB::register_virtual_class<SceneTreeTimer>();
	ClassDB::register_class<WindowInterface>();
	ClassDB::register_class<HVKRenderWindow>();
}
