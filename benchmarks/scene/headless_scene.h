// Runs something in a scene tree that draws into nothing; 2D physics is there, too.
#pragma once

#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/object/message_queue.h"
#include "core/register_core_types.h"
#include "scene/register_scene_types.h"
#include "scene/tree/scene_tree.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/register_server_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/headless_os.h"

// Takes whatever can be called with the tree. Tree and servers are gone when this returns, so
// p_work must not leave pointers to nodes behind.
template <typename Work>
void in_headless_scene(Work p_work) {
	register_core_types();
	HeadlessOS *os = memnew(HeadlessOS);
	Engine *engine = memnew(Engine);
	memnew(ProjectSettings);
	register_server_types();
	register_scene_types();
	{
		// The block destroys the queue and the visual server before the types are unregistered.
		MessageQueue message_queue;
		RasterizerHeadless::make_current();
		VisualServerRaster visual_server;
		Physics2DServer *physics = memnew(Physics2DServerSW);
		physics->init();
		SceneTree *tree = memnew(SceneTree);
		tree->init();
		p_work(tree);
		// The tree goes before the physics server, because nodes may still hand back their bodies
		// and areas while they are freed.
		tree->finish();
		memdelete(tree);
		physics->finish();
		memdelete(physics);
	}
	unregister_scene_types();
	unregister_server_types();
	memdelete(ProjectSettings::get_singleton());
	memdelete(engine);
	unregister_core_types();
	memdelete(os);
}
