#include "scene/register_scene_types.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/2d/audio/audio_stream_player_2d.h"
#include "scene/2d/camera_2d.h"
#include "scene/2d/drawing/animated_sprite.h"
#include "scene/2d/drawing/back_buffer_copy.h"
#include "scene/2d/drawing/bone_2d.h"
#include "scene/2d/drawing/line_2d.h"
#include "scene/2d/drawing/mesh_instance_2d.h"
#include "scene/2d/drawing/multimesh_instance_2d.h"
#include "scene/2d/drawing/polygon_2d.h"
#include "scene/2d/drawing/skeleton_2d.h"
#include "scene/2d/drawing/sprite.h"
#include "scene/2d/lights/canvas_modulate.h"
#include "scene/2d/lights/light_2d.h"
#include "scene/2d/lights/light_occluder_2d.h"
#include "scene/2d/lights/occluder_polygon_2d.h"
#include "scene/2d/parallax_background.h"
#include "scene/2d/parallax_layer.h"
#include "scene/2d/particles/cpu_particles_2d.h"
#include "scene/2d/particles/particles_2d.h"
#include "scene/2d/path_2d.h"
#include "scene/2d/path_follow_2d.h"
#include "scene/2d/physics/area_2d.h"
#include "scene/2d/physics/collision_polygon_2d.h"
#include "scene/2d/physics/collision_shape_2d.h"
#include "scene/2d/physics/joints_2d.h"
#include "scene/2d/physics/kinematic_body_2d.h"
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
#include "scene/3d/arvr/arvr_anchor.h"
#include "scene/3d/arvr/arvr_camera.h"
#include "scene/3d/arvr/arvr_controller.h"
#include "scene/3d/arvr/arvr_origin.h"
#include "scene/3d/audio/audio_stream_player_3d.h"
#include "scene/3d/audio/listener.h"
#include "scene/3d/camera.h"
#include "scene/3d/clipped_camera.h"
#include "scene/3d/drawing/animated_sprite_3d.h"
#include "scene/3d/drawing/immediate_geometry.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/drawing/multimesh_instance.h"
#include "scene/3d/drawing/root_motion_view.h"
#include "scene/3d/drawing/sprite_3d.h"
#include "scene/3d/interpolated_camera.h"
#include "scene/3d/lights/baked_lightmap.h"
#include "scene/3d/lights/gi_probe.h"
#include "scene/3d/lights/light.h"
#include "scene/3d/lights/reflection_probe.h"
#include "scene/3d/navigation.h"
#include "scene/3d/particles/cpu_particles.h"
#include "scene/3d/particles/particles.h"
#include "scene/3d/path.h"
#include "scene/3d/path_follow.h"
#include "scene/3d/physics/area.h"
#include "scene/3d/physics/collision_polygon.h"
#include "scene/3d/physics/collision_shape.h"
#include "scene/3d/physics/generic_6dof_joint.h"
#include "scene/3d/physics/joints.h"
#include "scene/3d/physics/kinematic_body.h"
#include "scene/3d/physics/physical_bone.h"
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
#include "scene/3d/skeletons/skeleton_ik.h"
#include "scene/3d/spatial_velocity_tracker.h"
#include "scene/3d/spring_arm.h"
#include "scene/3d/visibility_enabler.h"
#include "scene/3d/visibility_notifier.h"
#include "scene/animation/animation.h"
#include "scene/animation/animation_player.h"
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
#include "scene/audio/audio_stream_player.h"
#include "scene/curves/curve_2d.h"
#include "scene/curves/curve_3d.h"
#include "scene/fonts/bitmap_font.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/fonts/font.h"
#include "scene/gui/buttons/button.h"
#include "scene/gui/buttons/check_box.h"
#include "scene/gui/buttons/link_button.h"
#include "scene/gui/buttons/menu_button.h"
#include "scene/gui/buttons/option_button.h"
#include "scene/gui/buttons/texture_button.h"
#include "scene/gui/containers/box_container.h"
#include "scene/gui/containers/grid_container.h"
#include "scene/gui/containers/margin_container.h"
#include "scene/gui/containers/scroll_container.h"
#include "scene/gui/containers/split_container.h"
#include "scene/gui/containers/tab_container.h"
#include "scene/gui/containers/tabs.h"
#include "scene/gui/containers/viewport_container.h"
#include "scene/gui/controls/base_button.h"
#include "scene/gui/controls/container.h"
#include "scene/gui/controls/hvk_background.h"
#include "scene/gui/controls/label.h"
#include "scene/gui/controls/nine_patch_rect.h"
#include "scene/gui/controls/panel.h"
#include "scene/gui/controls/progress_bar.h"
#include "scene/gui/controls/scroll_bar.h"
#include "scene/gui/controls/separator.h"
#include "scene/gui/controls/slider.h"
#include "scene/gui/controls/texture_progress.h"
#include "scene/gui/controls/texture_rect.h"
#include "scene/gui/default_theme/default_theme.h"
#include "scene/gui/graph/graph_edit.h"
#include "scene/gui/graph/graph_node.h"
#include "scene/gui/lists/item_list.h"
#include "scene/gui/pickers/color_picker.h"
#include "scene/gui/pickers/color_picker_button.h"
#include "scene/gui/popups/accept_dialog.h"
#include "scene/gui/popups/file_dialog.h"
#include "scene/gui/popups/popup.h"
#include "scene/gui/popups/popup_menu.h"
#include "scene/gui/popups/window_dialog.h"
#include "scene/gui/short_cut.h"
#include "scene/gui/styles/style_box.h"
#include "scene/gui/styles/style_box_flat.h"
#include "scene/gui/styles/style_box_line.h"
#include "scene/gui/styles/style_box_texture.h"
#include "scene/gui/text/line_edit.h"
#include "scene/gui/text/rich_text_effect.h"
#include "scene/gui/text/rich_text_label.h"
#include "scene/gui/text/spin_box.h"
#include "scene/gui/text/text_edit.h"
#include "scene/gui/theme.h"
#include "scene/gui/tree/tree.h"
#include "scene/materials/canvas_item_material.h"
#include "scene/materials/material.h"
#include "scene/materials/particles_material.h"
#include "scene/materials/resource_format_shader.h"
#include "scene/materials/shader.h"
#include "scene/materials/shader_material.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/meshes/mesh.h"
#include "scene/meshes/mesh_data_tool.h"
#include "scene/meshes/mesh_library.h"
#include "scene/meshes/multimesh.h"
#include "scene/meshes/round_meshes.h"
#include "scene/meshes/surface_tool.h"
#include "scene/navigation/navigation_2d.h"
#include "scene/navigation/navigation_mesh_instance.h"
#include "scene/navigation/navigation_polygon_instance.h"
#include "scene/network/http_request.h"
#include "scene/network/multiplayer_api.h"
#include "scene/scenes/packed_scene.h"
#include "scene/scenes/resource_format_text.h"
#include "scene/shader_graph/visual_shader_node_builtins.h"
#include "scene/shader_graph/visual_shader_node_conditions.h"
#include "scene/shader_graph/visual_shader_node_constants.h"
#include "scene/shader_graph/visual_shader_node_custom.h"
#include "scene/shader_graph/visual_shader_node_expression.h"
#include "scene/shader_graph/visual_shader_node_formulas.h"
#include "scene/shader_graph/visual_shader_node_textures.h"
#include "scene/shapes/concave_polygon_shape.h"
#include "scene/shapes/convex_polygon_shape.h"
#include "scene/shapes/height_map_shape.h"
#include "scene/shapes/physics_material.h"
#include "scene/shapes/polygon_shapes_2d.h"
#include "scene/shapes/primitive_shapes.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "scene/textures/animated_texture.h"
#include "scene/textures/atlas_texture.h"
#include "scene/textures/bit_map.h"
#include "scene/textures/camera_texture.h"
#include "scene/textures/cube_map.h"
#include "scene/textures/curve_texture.h"
#include "scene/textures/external_texture.h"
#include "scene/textures/gradient_texture.h"
#include "scene/textures/large_texture.h"
#include "scene/textures/mesh_texture.h"
#include "scene/textures/proxy_texture.h"
#include "scene/textures/sprite_frames.h"
#include "scene/textures/stream_texture.h"
#include "scene/textures/texture_layered.h"
#include "scene/textures/viewport_texture.h"
#include "scene/tree/canvas_layer.h"
#include "scene/tree/hvk_node_help.h"
#include "scene/tree/hvk_render_window.h"
#include "scene/tree/instance_placeholder.h"
#include "scene/tree/resource_preloader.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "scene/tree/timer.h"
#include "scene/tree/viewport.h"
#include "scene/tree/window_interface.h"
#include "scene/video/video_player.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/panorama_sky.h"
#include "scene/worlds/polygon_path_finder.h"
#include "scene/worlds/procedural_sky.h"
#include "scene/worlds/text_file.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"
#include "scene/worlds/world_environment.h"

// What scenes add to the resource formats.
struct SceneFormats {
	const Ref<ResourceFormatSaverText> text_saver{ memnew(ResourceFormatSaverText) };
	const Ref<ResourceFormatLoaderText> text_loader{ memnew(ResourceFormatLoaderText) };
	const Ref<ResourceFormatSaverShader> shader_saver{ memnew(ResourceFormatSaverShader) };
	const Ref<ResourceFormatLoaderShader> shader_loader{ memnew(ResourceFormatLoaderShader) };
	const Ref<ResourceFormatLoaderStreamTexture> stream_texture_loader{ memnew(ResourceFormatLoaderStreamTexture) };
	const Ref<ResourceFormatLoaderTextureLayered> layered_texture_loader{ memnew(ResourceFormatLoaderTextureLayered) };
	const Ref<ResourceFormatLoaderDynamicFont> dynamic_font_loader{ memnew(ResourceFormatLoaderDynamicFont) };
	const Ref<ResourceFormatLoaderBMFont> bitmap_font_loader{ memnew(ResourceFormatLoaderBMFont) };
};
static SceneFormats *formats = nullptr;

// What the project names in a setting; empty when it names nothing, or after a report.
template <typename T>
static Ref<T> load_from_setting(const char *p_setting, const char *p_kind, const char *p_extensions) {
	const String path = global_def(p_setting, "", true);
	ProjectSettings::get_singleton()->set_custom_property_info(p_setting,
			PropertyInfo(Variant::STRING, p_setting, PROPERTY_HINT_FILE, p_extensions,
					PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_RESTART_IF_CHANGED));
	const Ref<T> resource = path.empty() ? Ref<Resource>() : ResourceLoader::load(path);
	if (resource.is_null() && !path.empty()) {
		PRINT_ERROR("Error loading custom " + String(p_kind) + " '" + path + "'");
	}
	return resource;
}

static void set_up_themes() {
	const bool is_hidpi = global_def("gui/theme/use_hidpi", false);
	ProjectSettings::get_singleton()->set_custom_property_info("gui/theme/use_hidpi",
			PropertyInfo(Variant::BOOL, "gui/theme/use_hidpi", PROPERTY_HINT_NONE, "",
					PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_RESTART_IF_CHANGED));
	build_default_theme(is_hidpi, load_from_setting<Font>("gui/theme/custom_font", "font", "*.tres,*.res,*.font"));
	Theme::set_project_default(load_from_setting<Theme>("gui/theme/custom", "theme", "*.tres,*.res,*.theme"));
}

void register_scene_types() {
	SceneStringNames::create();
	formats = memnew(SceneFormats);
	ResourceLoader::add_resource_format_loader(formats->dynamic_font_loader);
	ResourceLoader::add_resource_format_loader(formats->stream_texture_loader);
	ResourceLoader::add_resource_format_loader(formats->layered_texture_loader);
	ResourceSaver::add_resource_format_saver(formats->text_saver, true);
	ResourceLoader::add_resource_format_loader(formats->text_loader, true);
	ResourceSaver::add_resource_format_saver(formats->shader_saver, true);
	ResourceLoader::add_resource_format_loader(formats->shader_loader, true);
	ResourceLoader::add_resource_format_loader(formats->bitmap_font_loader, true);
	DynamicFont::create_font_list();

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
	ClassDB::register_class<ButtonGroup>();
	ClassDB::register_virtual_class<BaseButton>();
	ClassDB::register_class<Control>();
	ClassDB::register_class<Button>();
	ClassDB::register_class<Label>();
	ClassDB::register_virtual_class<ScrollBar>();
	ClassDB::register_class<HScrollBar>();
	ClassDB::register_class<VScrollBar>();
	ClassDB::register_class<ProgressBar>();
	ClassDB::register_virtual_class<Slider>();
	ClassDB::register_class<HSlider>();
	ClassDB::register_class<VSlider>();
	ClassDB::register_class<Popup>();
	ClassDB::register_class<PopupPanel>();
	ClassDB::register_class<MenuButton>();
	ClassDB::register_class<CheckBox>();
	ClassDB::register_class<CheckButton>();
	ClassDB::register_class<ToolButton>();
	ClassDB::register_class<LinkButton>();
	ClassDB::register_class<Panel>();
	ClassDB::register_virtual_class<Range>();
	ClassDB::register_class<TextureRect>();
	ClassDB::register_class<ColorRect>();
	ClassDB::register_class<NinePatchRect>();
	ClassDB::register_class<ReferenceRect>();
	ClassDB::register_class<AspectRatioContainer>();
	ClassDB::register_class<TabContainer>();
	ClassDB::register_class<Tabs>();
	ClassDB::register_virtual_class<Separator>();
	ClassDB::register_class<HSeparator>();
	ClassDB::register_class<VSeparator>();
	ClassDB::register_class<TextureButton>();
	ClassDB::register_class<Container>();
	ClassDB::register_virtual_class<BoxContainer>();
	ClassDB::register_class<HBoxContainer>();
	ClassDB::register_class<VBoxContainer>();
	ClassDB::register_class<GridContainer>();
	ClassDB::register_class<CenterContainer>();
	ClassDB::register_class<ScrollContainer>();
	ClassDB::register_class<PanelContainer>();
	ClassDB::register_class<TextureProgress>();
	ClassDB::register_class<ItemList>();
	ClassDB::register_class<LineEdit>();
	ClassDB::register_class<VideoPlayer>();
	ClassDB::register_class<HVKBackground>();
	ClassDB::register_class<FileDialog>();
	ClassDB::register_class<PopupMenu>();
	ClassDB::register_class<Tree>();
	ClassDB::register_class<TextEdit>();
	ClassDB::register_virtual_class<TreeItem>();
	ClassDB::register_class<OptionButton>();
	ClassDB::register_class<SpinBox>();
	ClassDB::register_class<ColorPicker>();
	ClassDB::register_class<ColorPickerButton>();
	ClassDB::register_class<RichTextLabel>();
	ClassDB::register_class<RichTextEffect>();
	ClassDB::register_class<CharFXTransform>();
	ClassDB::register_class<PopupDialog>();
	ClassDB::register_class<WindowDialog>();
	ClassDB::register_class<AcceptDialog>();
	ClassDB::register_class<ConfirmationDialog>();
	ClassDB::register_class<MarginContainer>();
	ClassDB::register_class<ViewportContainer>();
	ClassDB::register_virtual_class<SplitContainer>();
	ClassDB::register_class<HSplitContainer>();
	ClassDB::register_class<VSplitContainer>();
	ClassDB::register_class<GraphNode>();
	ClassDB::register_class<GraphEdit>();
	ClassDB::register_class<Spatial>();
	ClassDB::register_class<Skin>();
	ClassDB::register_virtual_class<SkinReference>();
	ClassDB::register_class<Skeleton>();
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
	ClassDB::register_class<ProximityGroup>();
	ClassDB::register_class<Position3D>();
	ClassDB::register_class<RemoteTransform>();
	ClassDB::register_class<SkeletonIK>();
	ClassDB::register_class<HumanLikeIK>();
	ClassDB::register_class<BoneAttachment>();
	// Only tools show it.
	ClassDB::register_class<RootMotionView>();
	ClassDB::set_class_enabled("RootMotionView", false);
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
	ClassDB::register_virtual_class<PhysicsBody>();
	ClassDB::register_class<StaticBody>();
	ClassDB::register_class<RigidBody>();
	ClassDB::register_class<KinematicCollision>();
	ClassDB::register_class<KinematicBody>();
	ClassDB::register_class<PhysicalBone>();
	ClassDB::register_class<SoftBody>();
	ClassDB::register_class<VehicleBody>();
	ClassDB::register_class<VehicleWheel>();
	ClassDB::register_class<Area>();
	ClassDB::register_class<CollisionShape>();
	ClassDB::register_class<CollisionPolygon>();
	ClassDB::register_class<RayCast>();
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
	ClassDB::register_class<Shader>();
	ClassDB::register_class<VisualShader>();
	ClassDB::register_virtual_class<VisualShaderNode>();
	ClassDB::register_class<VisualShaderNodeCustom>();
	ClassDB::register_class<VisualShaderNodeInput>();
	ClassDB::register_virtual_class<VisualShaderNodeOutput>();
	ClassDB::register_class<VisualShaderNodeGroupBase>();
	ClassDB::register_class<VisualShaderNodeScalarConstant>();
	ClassDB::register_class<VisualShaderNodeBooleanConstant>();
	ClassDB::register_class<VisualShaderNodeColorConstant>();
	ClassDB::register_class<VisualShaderNodeVec3Constant>();
	ClassDB::register_class<VisualShaderNodeTransformConstant>();
	ClassDB::register_class<VisualShaderNodeScalarOp>();
	ClassDB::register_class<VisualShaderNodeVectorOp>();
	ClassDB::register_class<VisualShaderNodeColorOp>();
	ClassDB::register_class<VisualShaderNodeTransformMult>();
	ClassDB::register_class<VisualShaderNodeTransformVecMult>();
	ClassDB::register_class<VisualShaderNodeScalarFunc>();
	ClassDB::register_class<VisualShaderNodeVectorFunc>();
	ClassDB::register_class<VisualShaderNodeColorFunc>();
	ClassDB::register_class<VisualShaderNodeTransformFunc>();
	ClassDB::register_class<VisualShaderNodeDotProduct>();
	ClassDB::register_class<VisualShaderNodeVectorLen>();
	ClassDB::register_class<VisualShaderNodeDeterminant>();
	ClassDB::register_class<VisualShaderNodeScalarDerivativeFunc>();
	ClassDB::register_class<VisualShaderNodeVectorDerivativeFunc>();
	ClassDB::register_class<VisualShaderNodeScalarClamp>();
	ClassDB::register_class<VisualShaderNodeVectorClamp>();
	ClassDB::register_class<VisualShaderNodeFaceForward>();
	ClassDB::register_class<VisualShaderNodeOuterProduct>();
	ClassDB::register_class<VisualShaderNodeVectorScalarStep>();
	ClassDB::register_class<VisualShaderNodeScalarSmoothStep>();
	ClassDB::register_class<VisualShaderNodeVectorSmoothStep>();
	ClassDB::register_class<VisualShaderNodeVectorScalarSmoothStep>();
	ClassDB::register_class<VisualShaderNodeVectorDistance>();
	ClassDB::register_class<VisualShaderNodeVectorRefract>();
	ClassDB::register_class<VisualShaderNodeScalarInterp>();
	ClassDB::register_class<VisualShaderNodeVectorInterp>();
	ClassDB::register_class<VisualShaderNodeVectorScalarMix>();
	ClassDB::register_class<VisualShaderNodeVectorCompose>();
	ClassDB::register_class<VisualShaderNodeTransformCompose>();
	ClassDB::register_class<VisualShaderNodeVectorDecompose>();
	ClassDB::register_class<VisualShaderNodeTransformDecompose>();
	ClassDB::register_class<VisualShaderNodeTexture>();
	ClassDB::register_class<VisualShaderNodeCubeMap>();
	ClassDB::register_virtual_class<VisualShaderNodeUniform>();
	ClassDB::register_class<VisualShaderNodeUniformRef>();
	ClassDB::register_class<VisualShaderNodeScalarUniform>();
	ClassDB::register_class<VisualShaderNodeBooleanUniform>();
	ClassDB::register_class<VisualShaderNodeColorUniform>();
	ClassDB::register_class<VisualShaderNodeVec3Uniform>();
	ClassDB::register_class<VisualShaderNodeTransformUniform>();
	ClassDB::register_class<VisualShaderNodeTextureUniform>();
	ClassDB::register_class<VisualShaderNodeTextureUniformTriplanar>();
	ClassDB::register_class<VisualShaderNodeCubeMapUniform>();
	ClassDB::register_class<VisualShaderNodeIf>();
	ClassDB::register_class<VisualShaderNodeSwitch>();
	ClassDB::register_class<VisualShaderNodeScalarSwitch>();
	ClassDB::register_class<VisualShaderNodeFresnel>();
	ClassDB::register_class<VisualShaderNodeExpression>();
	ClassDB::register_class<VisualShaderNodeGlobalExpression>();
	ClassDB::register_class<VisualShaderNodeIs>();
	ClassDB::register_class<VisualShaderNodeCompare>();
	ClassDB::register_class<ShaderMaterial>();
	ClassDB::register_virtual_class<CanvasItem>();
	CanvasItemMaterial::setup_shader_cache();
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
	ClassDB::register_virtual_class<Joint2D>();
	ClassDB::register_class<PinJoint2D>();
	ClassDB::register_class<GrooveJoint2D>();
	ClassDB::register_class<DampedSpringJoint2D>();
	ClassDB::register_class<TileSet>();
	ClassDB::register_class<TileMap>();
	ClassDB::register_class<ParallaxBackground>();
	ClassDB::register_class<ParallaxLayer>();
	ClassDB::register_class<TouchScreenButton>();
	ClassDB::register_class<RemoteTransform2D>();
	SceneTree::add_idle_callback(ParticlesMaterial::apply_pending_shaders);
	ParticlesMaterial::create_shader_tables();
	ClassDB::register_class<ParticlesMaterial>();
	ClassDB::register_virtual_class<Mesh>();
	ClassDB::register_class<ArrayMesh>();
	ClassDB::register_class<MultiMesh>();
	ClassDB::register_class<SurfaceTool>();
	ClassDB::register_class<MeshDataTool>();
	ClassDB::register_virtual_class<PrimitiveMesh>();
	ClassDB::register_class<CapsuleMesh>();
	ClassDB::register_class<CubeMesh>();
	ClassDB::register_class<CylinderMesh>();
	ClassDB::register_class<PlaneMesh>();
	ClassDB::register_class<PrismMesh>();
	ClassDB::register_class<QuadMesh>();
	ClassDB::register_class<SphereMesh>();
	ClassDB::register_class<PointMesh>();
	ClassDB::register_virtual_class<Material>();
	ClassDB::register_class<SpatialMaterial>();
	SceneTree::add_idle_callback(SpatialMaterial::flush_pending);
	SpatialMaterial::setup_shader_cache();
	ClassDB::register_class<MeshLibrary>();
	ClassDB::register_virtual_class<Shape>();
	ClassDB::register_class<RayShape>();
	ClassDB::register_class<SphereShape>();
	ClassDB::register_class<BoxShape>();
	ClassDB::register_class<CapsuleShape>();
	ClassDB::register_class<CylinderShape>();
	ClassDB::register_class<HeightMapShape>();
	ClassDB::register_class<PlaneShape>();
	ClassDB::register_class<ConvexPolygonShape>();
	ClassDB::register_class<ConcavePolygonShape>();
	ClassDB::register_virtual_class<Font>();
	ClassDB::register_class<BitmapFont>();
	ClassDB::register_class<Curve>();
	ClassDB::register_class<TextFile>();
	ClassDB::register_class<DynamicFontData>();
	ClassDB::register_class<DynamicFont>();
	ClassDB::register_virtual_class<StyleBox>();
	ClassDB::register_class<StyleBoxEmpty>();
	ClassDB::register_class<StyleBoxTexture>();
	ClassDB::register_class<StyleBoxFlat>();
	ClassDB::register_class<StyleBoxLine>();
	ClassDB::register_class<Theme>();
	ClassDB::register_class<ShortCut>();
	ClassDB::register_class<PolygonPathFinder>();
	ClassDB::register_class<BitMap>();
	ClassDB::register_class<Gradient>();
	ClassDB::register_class<SpatialVelocityTracker>();
	ClassDB::register_class<PhysicsMaterial>();
	ClassDB::register_class<World>();
	ClassDB::register_class<Environment>();
	ClassDB::register_class<World2D>();
	ClassDB::register_virtual_class<Texture>();
	ClassDB::register_virtual_class<Sky>();
	ClassDB::register_class<PanoramaSky>();
	ClassDB::register_class<ProceduralSky>();
	ClassDB::register_class<StreamTexture>();
	ClassDB::register_class<ImageTexture>();
	ClassDB::register_class<AtlasTexture>();
	ClassDB::register_class<MeshTexture>();
	ClassDB::register_class<LargeTexture>();
	ClassDB::register_class<CurveTexture>();
	ClassDB::register_class<GradientTexture>();
	ClassDB::register_class<ProxyTexture>();
	ClassDB::register_class<AnimatedTexture>();
	ClassDB::register_class<CameraTexture>();
	ClassDB::register_class<ExternalTexture>();
	ClassDB::register_class<CubeMap>();
	ClassDB::register_virtual_class<TextureLayered>();
	ClassDB::register_class<Texture3D>();
	ClassDB::register_class<TextureArray>();
	ClassDB::register_class<Animation>();
	ClassDB::register_class<ViewportTexture>();
	ClassDB::register_class<AudioStreamPlayer>();
	ClassDB::register_class<AudioStreamPlayer2D>();
	ClassDB::register_class<AudioStreamPlayer3D>();
	ClassDB::register_virtual_class<VideoStream>();
	ClassDB::register_virtual_class<Shape2D>();
	ClassDB::register_class<LineShape2D>();
	ClassDB::register_class<SegmentShape2D>();
	ClassDB::register_class<RayShape2D>();
	ClassDB::register_class<CircleShape2D>();
	ClassDB::register_class<RectangleShape2D>();
	ClassDB::register_class<CapsuleShape2D>();
	ClassDB::register_class<ConvexPolygonShape2D>();
	ClassDB::register_class<ConcavePolygonShape2D>();
	ClassDB::register_class<Curve2D>();
	ClassDB::register_class<Path2D>();
	ClassDB::register_class<PathFollow2D>();
	ClassDB::register_class<Navigation2D>();
	ClassDB::register_class<NavigationPolygon>();
	ClassDB::register_class<NavigationPolygonInstance>();
	ClassDB::register_virtual_class<SceneState>();
	ClassDB::register_class<PackedScene>();
	ClassDB::register_class<SceneTree>();
	ClassDB::register_virtual_class<SceneTreeTimer>();
	ClassDB::register_class<WindowInterface>();
	ClassDB::register_class<HVKRenderWindow>();
	ClassDB::add_class_fallback("ImageSkyBox", "PanoramaSky");
	ClassDB::add_class_fallback("FixedSpatialMaterial", "SpatialMaterial");
	ClassDB::add_class_fallback("Mesh", "ArrayMesh");

	for (int i = 1; i <= 20; ++i) {
		const String layer = "/layer_" + itos(i);
		global_def_hidden("layer_names/2d_render" + layer, 2, "");
		global_def_hidden("layer_names/2d_physics" + layer, 2, "");
		global_def("layer_names/3d_render" + layer, "");
		global_def("layer_names/3d_physics" + layer, "");
	}
	set_up_themes();
}

void unregister_scene_types() {
	release_default_theme();
	ResourceLoader::remove_resource_format_loader(formats->dynamic_font_loader);
	ResourceLoader::remove_resource_format_loader(formats->layered_texture_loader);
	ResourceLoader::remove_resource_format_loader(formats->stream_texture_loader);
	ResourceLoader::remove_resource_format_loader(formats->text_loader);
	ResourceSaver::remove_resource_format_saver(formats->text_saver);
	ResourceSaver::remove_resource_format_saver(formats->shader_saver);
	ResourceLoader::remove_resource_format_loader(formats->shader_loader);
	ResourceLoader::remove_resource_format_loader(formats->bitmap_font_loader);
	memdelete(formats);
	DynamicFont::destroy_font_list();
	CanvasItemMaterial::release_shader_cache();
	ParticlesMaterial::release_shader_tables();
	SpatialMaterial::release_shader_cache();
	SceneStringNames::release();
}
