/*
 * Fills `ClassDB` with the resource classes of the scene layer: meshes, materials, shapes, fonts,
 * styles, textures, skies, and with them some helpers and audio players. One function does it in a
 * single straight run, so the order of its lines is the order in which `ClassDB` meets the
 * classes. Along the way it sets up the shader data of two materials and gives `SceneTree` a
 * function of each to call when idle. What it sets up for these materials is released in
 * `unregister_scene_types`.
 */
#include "core/object/class_db.h"
#include "scene/2d/audio/audio_stream_player_2d.h"
#include "scene/3d/audio/audio_stream_player_3d.h"
#include "scene/3d/spatial_velocity_tracker.h"
#include "scene/animation/animation.h"
#include "scene/audio/audio_stream_player.h"
#include "scene/curves/curve.h"
#include "scene/curves/gradient.h"
#include "scene/fonts/bitmap_font.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/fonts/dynamic_font_data.h"
#include "scene/fonts/font.h"
#include "scene/gui/short_cut.h"
#include "scene/gui/styles/style_box.h"
#include "scene/gui/styles/style_box_flat.h"
#include "scene/gui/styles/style_box_line.h"
#include "scene/gui/styles/style_box_texture.h"
#include "scene/gui/theme.h"
#include "scene/materials/material.h"
#include "scene/materials/particles_material.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/meshes/mesh.h"
#include "scene/meshes/mesh_data_tool.h"
#include "scene/meshes/mesh_library.h"
#include "scene/meshes/multimesh.h"
#include "scene/meshes/primitive_mesh.h"
#include "scene/meshes/round_meshes.h"
#include "scene/meshes/surface_tool.h"
#include "scene/register_types.h"
#include "scene/shapes/concave_polygon_shape.h"
#include "scene/shapes/convex_polygon_shape.h"
#include "scene/shapes/height_map_shape.h"
#include "scene/shapes/physics_material.h"
#include "scene/shapes/polygon_shapes_2d.h"
#include "scene/shapes/primitive_shapes.h"
#include "scene/shapes/primitive_shapes_2d.h"
#include "scene/shapes/shape.h"
#include "scene/shapes/shape_2d.h"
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
#include "scene/textures/stream_texture.h"
#include "scene/textures/texture.h"
#include "scene/textures/texture_layered.h"
#include "scene/textures/viewport_texture.h"
#include "scene/tree/scene_tree.h"
#include "scene/video/video_stream.h"
#include "scene/worlds/environment.h"
#include "scene/worlds/panorama_sky.h"
#include "scene/worlds/polygon_path_finder.h"
#include "scene/worlds/procedural_sky.h"
#include "scene/worlds/sky.h"
#include "scene/worlds/text_file.h"
#include "scene/worlds/world.h"
#include "scene/worlds/world_2d.h"

// Runs within `register_scene_types`, after the format loaders were added and before the class
// fallbacks are. Those fallbacks lead to `PanoramaSky`, `SpatialMaterial` and `ArrayMesh`, which
// are all registered here. A class put in anywhere, even at the very end, still comes ahead of
// those from `register_way_2d_types` and `register_scene_tree_types`, and so shifts their places
// too.
void register_resource_types() {
	// Only hands over the function, so it can stand before the tables are made: the call comes
	// when the tree is idle, and the next line has run by then.
	SceneTree::add_idle_callback(ParticlesMaterial::apply_pending_shaders);
	// Has its counterpart in `ParticlesMaterial::release_shader_tables`, which
	// `unregister_scene_types` calls.
	ParticlesMaterial::create_shader_tables();
	ClassDB::register_class<ParticlesMaterial>();
	// A virtual class is known by name but can't be created by it. For this one
	// `register_scene_types` later adds `ArrayMesh` as the fallback.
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
	// Comes after `ParticlesMaterial`, so don't read the list as sorted by kind, and don't move
	// either line to make it so.
	ClassDB::register_virtual_class<Material>();
	ClassDB::register_class<SpatialMaterial>();
	SceneTree::add_idle_callback(SpatialMaterial::flush_pending);
	// Goes with `SpatialMaterial::release_shader_cache` in `unregister_scene_types`. Whoever drops
	// one of the two calls must drop the other as well.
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
	// `set_up_themes` asks for the project's font as this type, so a file may hold whichever kind
	// of font is registered below.
	ClassDB::register_virtual_class<Font>();
	ClassDB::register_class<BitmapFont>();
	ClassDB::register_class<Curve>();
	ClassDB::register_class<TextFile>();
	// The loader for these fonts is already in place by now, but nothing in `register_scene_types`
	// loads a resource until all classes are known.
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
	// The three players stand between textures and video. Moving them to the function of another
	// area would renumber the classes between the old place and the new.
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
}
