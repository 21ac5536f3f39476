/*
 * Lets scripts act as importers of scene files, and lets one importer pass a file on to another.
 * The virtual methods of the base forward to the attached script and fail without one, so a native
 * importer has to override those it supports. Requests for another importer go through the static
 * methods of the registry, which need its singleton and choose by file extension. What the chosen
 * importer returns is handed back unchanged.
 */
#include "scene/gltf/custom_resource_importer_scene.h"

#include "core/object/class_db.h"
#include "core/script/script_language.h"
#include "scene/tree/node.h"

uint32_t CustomEditorSceneImporter::get_import_flags() const {
	if (get_script_instance()) {
		// Flags cross the border to scripts as int64_t, in both directions.
		return uint32_t(int64_t(get_script_instance()->call("_get_import_flags")));
	}
	FAIL_NOW_V(0);
}

void CustomEditorSceneImporter::get_extensions(List<String> *r_extensions) const {
	if (get_script_instance()) {
		const Array extensions = get_script_instance()->call("_get_extensions");
		for (const Variant &extension : extensions) {
			r_extensions->push_back(extension);
		}
		return;
	}
	FAIL_NOW();
}

Node *CustomEditorSceneImporter::import_scene(
		const String &p_path, uint32_t p_flags, int p_bake_fps, List<String> *r_missing_deps, Error *r_err) {
	if (get_script_instance()) {
		// A script is given neither r_missing_deps nor r_err, so both stay as the caller set them,
		// and a null node is the only sign of failure.
		return Object::cast_to<Node>(get_script_instance()->call("_import_scene", p_path, int64_t(p_flags), p_bake_fps));
	}
	FAIL_NOW_V(0);
}

Ref<Animation> CustomEditorSceneImporter::import_animation(const String &p_path, uint32_t p_flags, int p_bake_fps) {
	if (get_script_instance()) {
		return get_script_instance()->call("_import_animation", p_path, int64_t(p_flags), p_bake_fps);
	}
	FAIL_NOW_V(nullptr);
}

Node *CustomEditorSceneImporter::import_scene_from_other_importer(const String &p_path, uint32_t p_flags, int p_bake_fps) {
	// Names itself as the one to skip; otherwise a file with an extension of its own could come
	// straight back to it.
	return CustomResourceImporterScene::import_scene_from_other_importer(this, p_path, p_flags, p_bake_fps);
}

Ref<Animation> CustomEditorSceneImporter::import_animation_from_other_importer(const String &p_path, uint32_t p_flags, int p_bake_fps) {
	return CustomResourceImporterScene::import_animation_from_other_importer(this, p_path, p_flags, p_bake_fps);
}

void CustomEditorSceneImporter::_bind_methods() {
	ClassDB::bind_method({ "import_scene_from_other_importer", "path", "flags", "bake_fps" },
			&CustomEditorSceneImporter::import_scene_from_other_importer);
	ClassDB::bind_method({ "import_animation_from_other_importer", "path", "flags", "bake_fps" },
			&CustomEditorSceneImporter::import_animation_from_other_importer);

	BIND_CONSTANT(IMPORT_SCENE);
	BIND_CONSTANT(IMPORT_ANIMATION);
	BIND_CONSTANT(IMPORT_ANIMATION_DETECT_LOOP);
	BIND_CONSTANT(IMPORT_ANIMATION_OPTIMIZE);
	BIND_CONSTANT(IMPORT_ANIMATION_FORCE_ALL_TRACKS_IN_ALL_CLIPS);
	BIND_CONSTANT(IMPORT_ANIMATION_KEEP_VALUE_TRACKS);
	BIND_CONSTANT(IMPORT_GENERATE_TANGENT_ARRAYS);
	BIND_CONSTANT(IMPORT_FAIL_ON_MISSING_DEPENDENCIES);
	BIND_CONSTANT(IMPORT_MATERIALS_IN_INSTANCES);
	BIND_CONSTANT(IMPORT_USE_COMPRESSION);
}

CustomResourceImporterScene *CustomResourceImporterScene::singleton = nullptr;

// Returns the first match in the order of the set, or null. Case doesn't matter: "Car.GLB" is
// looked up as "glb", and the importers' extensions are lowered too. The returned reference keeps
// the importer alive during the import, even if it is removed from the registry meanwhile.
Ref<CustomEditorSceneImporter> CustomResourceImporterScene::_find_importer(
		const CustomEditorSceneImporter *p_exception, const String &p_path) const {
	const String wanted = p_path.get_extension().to_lower();
	// Scripts that are asked may add and remove importers.
	const Set<Ref<CustomEditorSceneImporter>> asked = importers;
	for (const Ref<CustomEditorSceneImporter> &importer : asked) {
		if (importer == p_exception) {
			continue;
		}
		List<String> extensions;
		importer->get_extensions(&extensions);
		for (const String &extension : extensions) {
			if (extension.to_lower() == wanted) {
				return importer;
			}
		}
	}
	return Ref<CustomEditorSceneImporter>();
}

Node *CustomResourceImporterScene::import_scene_from_other_importer(
		const CustomEditorSceneImporter *p_exception, const String &p_path, uint32_t p_flags, int p_bake_fps) {
	Ref<CustomEditorSceneImporter> importer;
	// Without a registry the reference stays null and the check below fails, just as when no
	// importer knows the extension.
	if (singleton) {
		importer = singleton->_find_importer(p_exception, p_path);
	}
	FAIL_IF_V(!importer.is_valid(), 0);
	// The importer gets valid places for both, but what it writes there ends with this call: the
	// caller sees only the node.
	List<String> missing_deps;
	Error err = OK;
	return importer->import_scene(p_path, p_flags, p_bake_fps, &missing_deps, &err);
}

Ref<Animation> CustomResourceImporterScene::import_animation_from_other_importer(
		const CustomEditorSceneImporter *p_exception, const String &p_path, uint32_t p_flags, int p_bake_fps) {
	Ref<CustomEditorSceneImporter> importer;
	if (singleton) {
		importer = singleton->_find_importer(p_exception, p_path);
	}
	FAIL_IF_V(!importer.is_valid(), nullptr);
	return importer->import_animation(p_path, p_flags, p_bake_fps);
}
