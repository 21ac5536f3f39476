// Registers the scene's classes and formats, once for all tests that include this.
#pragma once

#include "scene/register_scene_types.h"

#include <gtest/gtest.h>

struct SceneTypes : public testing::Environment {
	void SetUp() override { register_scene_types(); }
	void TearDown() override { unregister_scene_types(); }
};
inline testing::Environment *const scene_types = testing::AddGlobalTestEnvironment(new SceneTypes);
