/*
 * Starts and stops the scene layer. On the way up it creates the shared string names, adds the
 * resource formats, registers all classes, defines project settings, and last builds the themes,
 * which may load files through those formats. On the way down it drops the default theme first and
 * the string names last. Both ways share `formats`, so `unregister_scene_types` may run only after
 * `register_scene_types`.
 */
#include "scene/register_scene_types.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/fonts/bitmap_font.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/gui/default_theme/default_theme.h"
#include "scene/gui/theme.h"
#include "scene/materials/canvas_item_material.h"
#include "scene/materials/particles_material.h"
#include "scene/materials/resource_format_shader.h"
#include "scene/materials/spatial_material.h"
#include "scene/register_types.h"
#include "scene/scenes/resource_format_text.h"
#include "scene/textures/stream_texture.h"
#include "scene/textures/texture_layered.h"
#include "scene/tree/scene_string_names.h"

// What scenes add to the resource formats.
struct SceneFormats {
	// Each `Ref` here keeps its format alive and at hand, as the very same object must be passed
	// again to take it off the lists.
	const Ref<ResourceFormatSaverText> text_saver{ memnew(ResourceFormatSaverText) };
	const Ref<ResourceFormatLoaderText> text_loader{ memnew(ResourceFormatLoaderText) };
	const Ref<ResourceFormatSaverShader> shader_saver{ memnew(ResourceFormatSaverShader) };
	const Ref<ResourceFormatLoaderShader> shader_loader{ memnew(ResourceFormatLoaderShader) };
	const Ref<ResourceFormatLoaderStreamTexture> stream_texture_loader{ memnew(ResourceFormatLoaderStreamTexture) };
	const Ref<ResourceFormatLoaderTextureLayered> layered_texture_loader{ memnew(ResourceFormatLoaderTextureLayered) };
	const Ref<ResourceFormatLoaderDynamicFont> dynamic_font_loader{ memnew(ResourceFormatLoaderDynamicFont) };
	const Ref<ResourceFormatLoaderBMFont> bitmap_font_loader{ memnew(ResourceFormatLoaderBMFont) };
};
// Set from `register_scene_types` until `unregister_scene_types`, which reads it without asking
// whether it is there.
static SceneFormats *formats = nullptr;

// What the project names in a setting; empty when it names nothing, or after a report.
template <typename T>
static Ref<T> load_from_setting(const char *p_setting, const char *p_kind, const char *p_extensions) {
	// Defined even when the project names nothing, so that the setting exists with its file filter
	// and its restart flag.
	const String path = global_def(p_setting, "", true);
	ProjectSettings::get_singleton()->set_custom_property_info(p_setting,
			PropertyInfo(Variant::STRING, p_setting, PROPERTY_HINT_FILE, p_extensions,
					PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_RESTART_IF_CHANGED));
	// The result is turned into a `Ref<T>`, which is null when the file holds another kind of
	// resource. A theme file named in "gui/theme/custom_font" thus ends in the same error as one
	// that can't be loaded.
	const Ref<T> resource = path.empty() ? Ref<Resource>() : ResourceLoader::load(path);
	// Null alone is no failure: it is also what an empty setting gives, and that is the usual
	// case.
	if (resource.is_null() && !path.empty()) {
		PRINT_ERROR("Error loading custom " + String(p_kind) + " '" + path + "'");
	}
	return resource;
}

// These settings are read just once, at the start, which is why they carry the restart flag.
static void set_up_themes() {
	const bool is_hidpi = global_def("gui/theme/use_hidpi", false);
	ProjectSettings::get_singleton()->set_custom_property_info("gui/theme/use_hidpi",
			PropertyInfo(Variant::BOOL, "gui/theme/use_hidpi", PROPERTY_HINT_NONE, "",
					PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_RESTART_IF_CHANGED));
	// The font is null when the project names none or when it didn't load; the default theme is
	// built all the same.
	build_default_theme(is_hidpi, load_from_setting<Font>("gui/theme/custom_font", "font", "*.tres,*.res,*.font"));
	Theme::set_project_default(load_from_setting<Theme>("gui/theme/custom", "theme", "*.tres,*.res,*.theme"));
}

void register_scene_types() {
	// Must come before anything that looks up a name: `TouchRecords`, for one, dereferences this
	// singleton without a check.
	SceneStringNames::create();
	formats = memnew(SceneFormats);
	ResourceLoader::add_resource_format_loader(formats->dynamic_font_loader);
	ResourceLoader::add_resource_format_loader(formats->stream_texture_loader);
	ResourceLoader::add_resource_format_loader(formats->layered_texture_loader);
	// With `true` a format goes to the front of its list. The one added last is then asked first:
	// bitmap fonts, then shaders, then text.
	ResourceSaver::add_resource_format_saver(formats->text_saver, true);
	ResourceLoader::add_resource_format_loader(formats->text_loader, true);
	ResourceSaver::add_resource_format_saver(formats->shader_saver, true);
	ResourceLoader::add_resource_format_loader(formats->shader_loader, true);
	ResourceLoader::add_resource_format_loader(formats->bitmap_font_loader, true);
	DynamicFont::create_font_list();

	// In an order that stays, for the reasons in `scene/register_types.h`.
	register_basic_node_types();
	register_gui_types();
	register_skeleton_types();
	register_animation_types();
	register_3d_types();
	register_shader_types();
	register_2d_types();
	register_resource_types();
	register_way_2d_types();
	register_scene_tree_types();
	// Whoever asks for the first name gets the second class, so scenes that use such a name still
	// load.
	ClassDB::add_class_fallback("ImageSkyBox", "PanoramaSky");
	ClassDB::add_class_fallback("FixedSpatialMaterial", "SpatialMaterial");
	// Unlike the two above, "Mesh" is itself registered, but as a virtual class that can't be
	// created.
	ClassDB::add_class_fallback("Mesh", "ArrayMesh");

	// Layers count from 1, so the names run from "layer_1" to "layer_20", in four groups: 80
	// settings, all empty by default.
	for (int i = 1; i <= 20; ++i) {
		const String layer = "/layer_" + itos(i);
		global_def_hidden("layer_names/2d_render" + layer, 2, "");
		global_def_hidden("layer_names/2d_physics" + layer, 2, "");
		global_def("layer_names/3d_render" + layer, "");
		global_def("layer_names/3d_physics" + layer, "");
	}
	// Has to be last: a custom font or theme needs both the loaders and the classes from above.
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
	// Only now, as the lines above still read the formats from it. This gives up the references
	// that the struct holds.
	memdelete(formats);
	DynamicFont::destroy_font_list();
	CanvasItemMaterial::release_shader_cache();
	ParticlesMaterial::release_shader_tables();
	SpatialMaterial::release_shader_cache();
	SceneStringNames::release();
}
