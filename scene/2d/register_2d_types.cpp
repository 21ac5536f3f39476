/*
 * Makes the 2D classes known to `ClassDB`, so that scenes and scripts can refer to them by name.
 * The work is split in two functions: one for the common nodes with their resources, one for paths
 * and navigation. A new class has to be added to one of them, together with its include, before it
 * can be created by name.
 */
#include "core/object/class_db.h"
#include "scene/2d/camera_2d.h"
#include "scene/2d/canvas_item.h"
#include "scene/2d/drawing/animated_sprite.h"
#include "scene/2d/drawing/back_buffer_copy.h"
#include "scene/2d/drawing/bone_2d.h"
#include "scene/2d/drawing/line_2d.h"
#include "scene/2d/drawing/mesh_instance_2d.h"
#include "scene/2d/drawing/multimesh_instance_2d.h"
#include "scene/2d/drawing/polygon_2d.h"
#include "scene/2d/drawing/skeleton_2d.h"
#include "scene/2d/drawing/sprite.h"
#include "scene/2d/lights/light_2d.h"
#include "scene/2d/lights/light_occluder_2d.h"
#include "scene/2d/lights/occluder_polygon_2d.h"
#include "scene/2d/node_2d.h"
#include "scene/2d/parallax_background.h"
#include "scene/2d/parallax_layer.h"
#include "scene/2d/particles/cpu_particles_2d.h"
#include "scene/2d/particles/particles_2d.h"
#include "scene/2d/path_2d.h"
#include "scene/2d/path_follow_2d.h"
#include "scene/2d/physics/area_2d.h"
#include "scene/2d/physics/collision_object_2d.h"
#include "scene/2d/physics/collision_polygon_2d.h"
#include "scene/2d/physics/collision_shape_2d.h"
#include "scene/2d/physics/joints_2d.h"
#include "scene/2d/physics/kinematic_body_2d.h"
#include "scene/2d/physics/kinematic_collision_2d.h"
#include "scene/2d/physics/physics_body_2d.h"
#include "scene/2d/physics/ray_cast_2d.h"
#include "scene/2d/physics/rigid_body_2d.h"
#include "scene/2d/physics/static_body_2d.h"
#include "scene/2d/position_2d.h"
#include "scene/2d/remote_transform_2d.h"
#include "scene/2d/tiles/tile_map.h"
#include "scene/2d/tiles/tile_set.h"
#include "scene/2d/touch_screen_button.h"
#include "scene/2d/visibility_enabler_2d.h"
#include "scene/2d/visibility_notifier_2d.h"
#include "scene/2d/y_sort.h"
#include "scene/curves/curve_2d.h"
#include "scene/materials/canvas_item_material.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/navigation/navigation_polygon.h"
#include "scene/navigation/navigation_polygon_instance.h"
#include "scene/register_types.h"
#include "scene/textures/sprite_frames.h"
#include "scene/tree/scene_tree.h"

// Base classes stand before those that derive from them, as with `CollisionObject2D`,
// `PhysicsBody2D` and `StaticBody2D`; keep to this when adding one.
void register_2d_types() {
	// Registered as virtual: the name and the bound methods are known, but no instance can be made
	// by name. The same goes for the other abstract bases below.
	ClassDB::register_virtual_class<CanvasItem>();
	// The cache and the callback are in place before the class is registered, so no material can
	// be created by name ahead of them.
	CanvasItemMaterial::setup_shader_cache();
	// Given to the class and not to an instance, so no scene tree has to exist yet.
	SceneTree::add_idle_callback(CanvasItemMaterial::flush_pending);
	ClassDB::register_class<CanvasItemMaterial>();
	ClassDB::register_class<Node2D>();
	ClassDB::register_class<CPUParticles2D>();
	ClassDB::register_class<Particles2D>();
	ClassDB::register_class<Sprite>();
	ClassDB::register_class<SpriteFrames>();
	ClassDB::register_class<AnimatedSprite>();
	ClassDB::register_class<Position2D>();
	ClassDB::register_class<Line2D>();
	ClassDB::register_class<MeshInstance2D>();
	ClassDB::register_class<MultiMeshInstance2D>();
	ClassDB::register_class<VisibilityNotifier2D>();
	ClassDB::register_class<VisibilityEnabler2D>();
	ClassDB::register_virtual_class<CollisionObject2D>();
	ClassDB::register_virtual_class<PhysicsBody2D>();
	ClassDB::register_class<StaticBody2D>();
	ClassDB::register_class<RigidBody2D>();
	ClassDB::register_class<KinematicBody2D>();
	// Not a node: it carries the result of a kinematic body's move to scripts, which need its
	// methods bound.
	ClassDB::register_class<KinematicCollision2D>();
	ClassDB::register_class<Area2D>();
	ClassDB::register_class<CollisionShape2D>();
	ClassDB::register_class<CollisionPolygon2D>();
	ClassDB::register_class<RayCast2D>();
	ClassDB::register_class<Polygon2D>();
	ClassDB::register_class<Skeleton2D>();
	ClassDB::register_class<Bone2D>();
	ClassDB::register_class<Light2D>();
	ClassDB::register_class<LightOccluder2D>();
	ClassDB::register_class<OccluderPolygon2D>();
	ClassDB::register_class<YSort>();
	ClassDB::register_class<BackBufferCopy>();
	ClassDB::register_class<Camera2D>();
	// Holds what the three joints after it share; only those can be instanced.
	ClassDB::register_virtual_class<Joint2D>();
	ClassDB::register_class<PinJoint2D>();
	ClassDB::register_class<GrooveJoint2D>();
	ClassDB::register_class<DampedSpringJoint2D>();
	// A resource, as `SpriteFrames` and `OccluderPolygon2D` are. Saved files name the classes of
	// resources too, so it has to be registered just like the nodes that use it.
	ClassDB::register_class<TileSet>();
	ClassDB::register_class<TileMap>();
	ClassDB::register_class<ParallaxBackground>();
	ClassDB::register_class<ParallaxLayer>();
	ClassDB::register_class<TouchScreenButton>();
	ClassDB::register_class<RemoteTransform2D>();
}

// Can be called at another moment than `register_2d_types`. The nodes here derive from `Node2D`,
// which the other function registers, so that one belongs first.
void register_way_2d_types() {
	ClassDB::register_class<Curve2D>();
	ClassDB::register_class<Path2D>();
	ClassDB::register_class<PathFollow2D>();
	ClassDB::register_class<Navigation2D>();
	ClassDB::register_class<NavigationPolygon>();
	ClassDB::register_class<NavigationPolygonInstance>();
}
