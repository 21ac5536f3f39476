// Resources in files that people can read, compare and merge. One file holds a main resource with the resources that belong to it,
// and names those that live in other files:
//
//	[zb_scene load_steps=3 format=2]
//
//	[ext_resource path="res://lamp.qs" type="Script" id=1]
//
//	[sub_resource type="Curve" id=1]
//	max_value = 2.0
//
//	[node name="Lamp" type="Node"]
//	script = ExtResource( 1 )
//	glow = SubResource( 1 )
//
//	[connection signal="ready" from="." to="." method="shine"]
//
// That is a scene, in ".tscn" files. Every other resource, and a scene in a ".tscene" file, has a header with its class and ends with
// "[resource]" and its properties. Values are in the form of core/formats/variant_parser.h.
//
// Projects that were converted hold binary scenes in ".tscene" files, which are read, too.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"

class ResourceFormatLoaderText : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderText, ResourceFormatLoader);

public:
	Ref<ResourceInteractiveLoader> load_interactive(
			const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { get_recognized_extensions_for_type("", p_extensions); }
	void get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override { return true; }
	String get_resource_type(const String &p_path) const override;
	void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false) override;
	// The file is replaced by one with the new paths, or stays as it is.
	Error rename_dependencies(const String &p_path, const Map<String, String> &p_map) override;

	// Writes the same scene or resource as a binary one. Nothing that it refers to is loaded, or has to exist.
	static Error convert_file_to_binary(const String &p_source, const String &p_destination);
};

class ResourceFormatSaverText : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverText, ResourceFormatSaver);

public:
	// The old file stays as it is when this fails.
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override { return true; }
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
