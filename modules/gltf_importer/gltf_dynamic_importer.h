// The work behind a `GltfImporter`, which owns it: finds the file of a model, fetches it first when it is on a web server, and builds
// the model.
//
// Fetched files stay in the models folder, at "server/folder/file", and are taken from there the next time.
#pragma once

#include "core/object/reference.h"
#include "scene/tree/node.h"

class GltfImporter;
class ModelRequest;

class GltfDynamicImporter : public Reference {
	OBJECT_CLASS(GltfDynamicImporter, Reference);

	GltfImporter *const owner;

	// Where the file is or is to be; empty on failure.
	static String _get_full_path(const String &p_path, bool &r_is_web_address, Error &r_error);

protected:
	static void _bind_methods();

public:
	explicit GltfDynamicImporter(GltfImporter *p_owner) : owner(p_owner) {}

	void load(const String &p_path);
	Node *parse_scene(const String &p_path, uint32_t p_flags, int p_bake_fps);
	// Where "load_file" leads.
	void hvk_load_file(const String &p_file_path);
};

// Fetches one file below the tree's root, and keeps the importer alive until then.
class DynamicDownload : public Node {
	OBJECT_CLASS(DynamicDownload, Node);

	const Ref<Reference> owner;
	GltfDynamicImporter *const importer;
	const String full_path;
	// A child.
	ModelRequest *request = nullptr;

protected:
	static void _bind_methods();

public:
	DynamicDownload(GltfImporter *p_owner, GltfDynamicImporter *p_importer, const String &p_full_path);

	// Once.
	void make_reauest(const String &p_url);
	void download_file_completed(
			int p_result, int p_response_code, const PoolStringArray &p_headers, const PoolByteArray &p_body, Node *p_request);
};
