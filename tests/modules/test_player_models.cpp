#include "modules/multi_player/dynamic_gltf_loader.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "tests/scene/scene_stage.h"

// A project's scene is found by the names of its nodes; its animations then move the user's character.
TEST(PlayerModels, TakeTheirPlaceInTheProjectsRig) {
	SceneStage stage;
	const auto add = [&](Node *p_node, const char16_t *p_name, Node *p_parent) {
		p_node->set_name(p_name);
		p_parent->add_child(p_node);
		return p_node;
	};
	Node *world = add(memnew(Spatial), u"World", stage.tree->get_root());
	Node *hero = add(memnew(Spatial), u"Hero", world);
	const Ref<Player> player(memnew(Player));
	player->set_viewport(world);
	const Ref<DynamicGLTFLoader> loader(memnew(DynamicGLTFLoader));
	loader->hvk_load_file_completed();
	loader->set_player(player.ptr());
	loader->hvk_load_file_completed();

	Node *model = add(memnew(Spatial), u"Robot", world);
	Node *skeleton = add(memnew(Skeleton), u"Skeleton", add(memnew(Spatial), u"Body", model));
	player->set_model(model);
	loader->hvk_load_file_completed();
	EXPECT_EQ(skeleton->get_parent()->get_parent(), model) << "without a camera";

	add(memnew(Spatial), u"第三人称相机", hero);
	Node *businessman = add(memnew(Spatial), u"商务男", world);
	AnimationPlayer *animations = memnew(AnimationPlayer);
	add(animations, u"动画播放器", businessman);
	animations->add_animation("running", memnew(Animation));
	loader->hvk_load_file_completed();
	EXPECT_EQ(hero->get_node(NodePath("Robot/RootNode/Zubo/Skeleton")), skeleton);
	EXPECT_EQ(animations->get_root(), hero->get_node(NodePath("Robot"))->get_path());
	EXPECT_EQ(animations->get_current_assigned(), "running");
	EXPECT_EQ(player->get_skeleton(), nullptr);
	memdelete(world);
}
