// Importers of scene files that run in the game: each turns the files that it knows into a new tree of nodes, or into an animation.
#pragma once

#include "core/containers/list.h"
#include "core/containers/set.h"
#include "scene/animation/animation.h"

class Node;

// The base of importers. One without a class of its own is a script with the methods `_get_import_flags`, `_get_extensions`,
// `_import_scene` and `_import_animation`.
class CustomEditorSceneImporter : public Reference {
	OBJECT_CLASS(CustomEditorSceneImporter, Reference);

protected:
	static void _bind_methods();

public:
	enum ImportFlags : int {
		IMPORT_SCENE = 1,
		IMPORT_ANIMATION = 2,
		IMPORT_ANIMATION_DETECT_LOOP = 4,
		IMPORT_ANIMATION_OPTIMIZE = 8,
		IMPORT_ANIMATION_FORCE_ALL_TRACKS_IN_ALL_CLIPS = 16,
		IMPORT_ANIMATION_KEEP_VALUE_TRACKS = 32,
		IMPORT_GENERATE_TANGENT_ARRAYS = 256,
		IMPORT_FAIL_ON_MISSING_DEPENDENCIES = 512,
		IMPORT_MATERIALS_IN_INSTANCES = 1024,
		IMPORT_USE_COMPRESSION = 2048,
	};

	// What it can make: `IMPORT_SCENE`, `IMPORT_ANIMATION` or both.
	virtual uint32_t get_import_flags() const;
	// Appends them, without dots.
	virtual void get_extensions(List<String> *r_extensions) const;
	// The root of a new tree, which belongs to the caller, or null. The last two may be null.
	virtual Node *import_scene(
			const String &p_path, uint32_t p_flags, int p_bake_fps, List<String> *r_missing_deps = nullptr, Error *r_err = nullptr);
	virtual Ref<Animation> import_animation(const String &p_path, uint32_t p_flags, int p_bake_fps);

	// For files that lead to others: leaves one to whoever knows its extension.
	Node *import_scene_from_other_importer(const String &p_path, uint32_t p_flags, int p_bake_fps);
	Ref<Animation> import_animation_from_other_importer(const String &p_path, uint32_t p_flags, int p_bake_fps);
};

// The importers that know of each other. There is none until somebody makes it, and then one.
class CustomResourceImporterScene {
	static CustomResourceImporterScene *singleton;

	Set<Ref<CustomEditorSceneImporter>> importers;

	Ref<CustomEditorSceneImporter> _find_importer(const CustomEditorSceneImporter *p_exception, const String &p_path) const;

public:
	CustomResourceImporterScene() { singleton = this; }
	~CustomResourceImporterScene() { singleton = nullptr; }
	CustomResourceImporterScene(const CustomResourceImporterScene &) = delete;
	CustomResourceImporterScene &operator=(const CustomResourceImporterScene &) = delete;

	void add_importer(const Ref<CustomEditorSceneImporter> &p_importer) { importers.insert(p_importer); }
	void remove_importer(const Ref<CustomEditorSceneImporter> &p_importer) { importers.erase(p_importer); }

	// Asks the importers but the one that calls; none is found when there is no front end.
	static Node *import_scene_from_other_importer(
			const CustomEditorSceneImporter *p_exception, const String &p_path, uint32_t p_flags, int p_bake_fps);
	static Ref<Animation> import_animation_from_other_importer(
			const CustomEditorSceneImporter *p_exception, const String &p_path, uint32_t p_flags, int p_bake_fps);
};
