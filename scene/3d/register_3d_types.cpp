/*
 * Makes the 3D classes known to ClassDB, so that scripts and saved scenes can refer to them by
 * name. The work is split in two: register_skeleton_types takes Spatial and the skeleton classes,
 * register_3d_types the rest, and neither repeats what the other registers. A full set of 3D
 * classes therefore needs both calls. Classes registered as virtual can be named and inherited
 * from, but not created by name. Besides registering, the second function also sets the button
 * order of dialogs, which needs the OS singleton and the project settings to exist by then.
 */
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/3d/arvr/arvr_anchor.h"
#include "scene/3d/arvr/arvr_camera.h"
#include "scene/3d/arvr/arvr_controller.h"
#include "scene/3d/arvr/arvr_origin.h"
#include "scene/3d/audio/listener.h"
#include "scene/3d/camera.h"
#include "scene/3d/clipped_camera.h"
#include "scene/3d/drawing/animated_sprite_3d.h"
#include "scene/3d/drawing/geometry_instance.h"
#include "scene/3d/drawing/immediate_geometry.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/drawing/multimesh_instance.h"
#include "scene/3d/drawing/root_motion_view.h"
#include "scene/3d/drawing/sprite_3d.h"
#include "scene/3d/drawing/sprite_base_3d.h"
#include "scene/3d/interpolated_camera.h"
#include "scene/3d/lights/baked_lightmap.h"
#include "scene/3d/lights/baked_lightmap_data.h"
#include "scene/3d/lights/gi_probe.h"
#include "scene/3d/lights/gi_probe_data.h"
#include "scene/3d/lights/light.h"
#include "scene/3d/lights/reflection_probe.h"
#include "scene/3d/navigation.h"
#include "scene/3d/particles/cpu_particles.h"
#include "scene/3d/particles/particles.h"
#include "scene/3d/path.h"
#include "scene/3d/path_follow.h"
#include "scene/3d/physics/area.h"
#include "scene/3d/physics/collision_object.h"
#include "scene/3d/physics/collision_polygon.h"
#include "scene/3d/physics/collision_shape.h"
#include "scene/3d/physics/generic_6dof_joint.h"
#include "scene/3d/physics/joints.h"
#include "scene/3d/physics/kinematic_body.h"
#include "scene/3d/physics/kinematic_collision.h"
#include "scene/3d/physics/physical_bone.h"
#include "scene/3d/physics/physics_body.h"
#include "scene/3d/physics/ray_cast.h"
#include "scene/3d/physics/rigid_body.h"
#include "scene/3d/physics/soft_body.h"
#include "scene/3d/physics/static_body.h"
#include "scene/3d/physics/vehicle_body.h"
#include "scene/3d/physics/vehicle_wheel.h"
#include "scene/3d/position_3d.h"
#include "scene/3d/proximity_group.h"
#include "scene/3d/remote_transform.h"
#include "scene/3d/skeletons/bone_attachment.h"
#include "scene/3d/skeletons/human_like_ik.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/3d/skeletons/skeleton_ik.h"
#include "scene/3d/skeletons/skin.h"
#include "scene/3d/skeletons/skin_reference.h"
#include "scene/3d/spatial.h"
#include "scene/3d/spring_arm.h"
#include "scene/3d/visibility_enabler.h"
#include "scene/3d/visibility_notifier.h"
#include "scene/3d/visual_instance.h"
#include "scene/curves/curve_3d.h"
#include "scene/gui/popups/accept_dialog.h"
#include "scene/meshes/navigation_mesh.h"
#include "scene/navigation/navigation_mesh_instance.h"
#include "scene/register_types.h"
#include "scene/worlds/world_environment.h"

// Holds Spatial, the base of BoneAttachment, RemoteTransform and other classes that
// register_3d_types adds. Whoever calls this one alone gets skeletons and skins, but nothing that
// draws or collides.
void register_skeleton_types() {
	ClassDB::register_class<Spatial>();
	ClassDB::register_class<Skin>();
	// Virtual, so a script can hold a reference of this type but can't make one with new.
	ClassDB::register_virtual_class<SkinReference>();
	ClassDB::register_class<Skeleton>();
}

// A new 3D class needs a line here or above. Without it, a scene that names the class can't create
// the node, and scripts don't see its methods or properties.
void register_3d_types() {
	ClassDB::register_virtual_class<SpatialGizmo>();
	ClassDB::register_virtual_class<VisualInstance>();
	ClassDB::register_virtual_class<GeometryInstance>();
	ClassDB::register_class<Camera>();
	ClassDB::register_class<ClippedCamera>();
	ClassDB::register_class<Listener>();
	ClassDB::register_class<ARVRCamera>();
	ClassDB::register_class<ARVRController>();
	ClassDB::register_class<ARVRAnchor>();
	ClassDB::register_class<ARVROrigin>();
	ClassDB::register_class<MeshInstance>();
	ClassDB::register_class<MultiMeshInstance>();
	ClassDB::register_class<ImmediateGeometry>();
	ClassDB::register_virtual_class<SpriteBase3D>();
	ClassDB::register_class<Sprite3D>();
	ClassDB::register_class<AnimatedSprite3D>();
	ClassDB::register_class<InterpolatedCamera>();
	ClassDB::register_class<SpringArm>();
	// Registration also runs _bind_methods. Broadcasts depend on that, as they reach their
	// receivers through a method that is looked up by its bound name.
	ClassDB::register_class<ProximityGroup>();
	ClassDB::register_class<Position3D>();
	ClassDB::register_class<RemoteTransform>();
	ClassDB::register_class<SkeletonIK>();
	ClassDB::register_class<HumanLikeIK>();
	ClassDB::register_class<BoneAttachment>();
	// Only tools show it.
	ClassDB::register_class<RootMotionView>();
	// Finds the class by its name, so it has to follow the registration. The class stays known but
	// can't be created until something enables it again.
	ClassDB::set_class_enabled("RootMotionView", false);
	// The common base of the three lights below. It is virtual because a light without a kind has
	// nothing to shine with.
	ClassDB::register_virtual_class<Light>();
	ClassDB::register_class<DirectionalLight>();
	ClassDB::register_class<OmniLight>();
	ClassDB::register_class<SpotLight>();
	ClassDB::register_class<ReflectionProbe>();
	ClassDB::register_class<GIProbe>();
	ClassDB::register_class<GIProbeData>();
	ClassDB::register_class<BakedLightmap>();
	ClassDB::register_class<BakedLightmapData>();
	ClassDB::register_class<NavigationMeshInstance>();
	ClassDB::register_class<Particles>();
	ClassDB::register_class<CPUParticles>();
	ClassDB::register_class<NavigationMesh>();
	ClassDB::register_class<Navigation>();
	ClassDB::register_virtual_class<CollisionObject>();
	// Virtual like CollisionObject: a scene holds one of the concrete bodies below, while scripts
	// can still use this type for any of them.
	ClassDB::register_virtual_class<PhysicsBody>();
	ClassDB::register_class<StaticBody>();
	ClassDB::register_class<RigidBody>();
	ClassDB::register_class<KinematicCollision>();
	ClassDB::register_class<KinematicBody>();
	ClassDB::register_class<PhysicalBone>();
	ClassDB::register_class<SoftBody>();
	ClassDB::register_class<VehicleBody>();
	// Registered along with VehicleBody, as a car in a scene consists of both: the body and its
	// wheels as direct children.
	ClassDB::register_class<VehicleWheel>();
	ClassDB::register_class<Area>();
	ClassDB::register_class<CollisionShape>();
	ClassDB::register_class<CollisionPolygon>();
	ClassDB::register_class<RayCast>();
	// The platform's habit is just the default of the setting. Where the platform says true and
	// the project has stored false, the dialogs get false. The value is set on the class, so it
	// counts for dialogs in general and not for a single one.
	AcceptDialog::set_swap_ok_cancel(global_def("gui/common/swap_ok_cancel", OS::get_singleton()->is_ok_left_and_cancel_right()));
	ClassDB::register_class<Curve3D>();
	ClassDB::register_class<Path>();
	ClassDB::register_class<PathFollow>();
	ClassDB::register_class<VisibilityNotifier>();
	ClassDB::register_class<VisibilityEnabler>();
	ClassDB::register_virtual_class<Joint>();
	ClassDB::register_class<PinJoint>();
	ClassDB::register_class<HingeJoint>();
	ClassDB::register_class<SliderJoint>();
	ClassDB::register_class<ConeTwistJoint>();
	ClassDB::register_class<Generic6DOFJoint>();
	ClassDB::register_class<WorldEnvironment>();
}
