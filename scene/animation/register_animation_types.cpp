/*
 * Makes the animation players, the tween, the animation tree and its nodes known to ClassDB, which
 * lets scripts and scene files create them by name. It has to run once at start-up, before
 * anything that names these classes is loaded. There is no state of its own; all that lasts is in
 * ClassDB.
 */
#include "core/object/class_db.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_node.h"
#include "scene/animation/tree/animation_node_animation.h"
#include "scene/animation/tree/animation_node_blend_space_1d.h"
#include "scene/animation/tree/animation_node_blend_space_2d.h"
#include "scene/animation/tree/animation_node_blend_tree.h"
#include "scene/animation/tree/animation_node_one_shot.h"
#include "scene/animation/tree/animation_node_state_machine.h"
#include "scene/animation/tree/animation_node_transition.h"
#include "scene/animation/tree/animation_tree.h"
#include "scene/animation/tree/animation_tree_player.h"
#include "scene/animation/tree/blending_nodes.h"
#include "scene/animation/tween.h"
#include "scene/register_types.h"

// A class left out still compiles and can be used from C++, but can't be created by name. A new
// one needs its header above and a line here.
void register_animation_types() {
	ClassDB::register_class<AnimationPlayer>();
	ClassDB::register_class<Tween>();
	ClassDB::register_class<AnimationTreePlayer>();
	ClassDB::register_class<AnimationTree>();
	ClassDB::register_class<AnimationNode>();
	ClassDB::register_class<AnimationRootNode>();
	ClassDB::register_class<AnimationNodeBlendTree>();
	ClassDB::register_class<AnimationNodeBlendSpace1D>();
	ClassDB::register_class<AnimationNodeBlendSpace2D>();
	ClassDB::register_class<AnimationNodeStateMachine>();
	ClassDB::register_class<AnimationNodeStateMachinePlayback>();
	ClassDB::register_class<AnimationNodeStateMachineTransition>();
	ClassDB::register_class<AnimationNodeOutput>();
	ClassDB::register_class<AnimationNodeOneShot>();
	ClassDB::register_class<AnimationNodeAnimation>();
	ClassDB::register_class<AnimationNodeAdd2>();
	ClassDB::register_class<AnimationNodeAdd3>();
	ClassDB::register_class<AnimationNodeBlend2>();
	ClassDB::register_class<AnimationNodeBlend3>();
	ClassDB::register_class<AnimationNodeTimeScale>();
	ClassDB::register_class<AnimationNodeTimeSeek>();
	ClassDB::register_class<AnimationNodeTransition>();
}
