// Brings models whose address ends in "glb". One that isn't in the players folder yet is fetched first.
#pragma once

#include "modules/multi_player/dynamic_loader.h"

class ModelRequest;

class DynamicGLTFLoader : public DynamicLoader {
	OBJECT_CLASS(DynamicGLTFLoader, DynamicLoader);

	struct GLTFFile;

protected:
	static void _bind_methods();

	LoaderNode *create_loader_node() override;
	ModelFile *create_model_file() override;
	void warn_of_bad_model(const String &p_player) const override;

public:
	void run_load() override;
	Node *parse_scene(const String &p_path, uint32_t p_flags, int p_bake_fps);
	// Where "load_file" leads.
	void hvk_load_file(const String &p_file_path) { load_model(p_file_path); }
	// Puts the model's skeleton below the project's camera for the third person, so that the project's own animations move it.
	void hvk_load_file_completed() override;
};

// Fetches the file and tells how far the load is.
class DynamicGLTFFileDownload : public LoaderNode {
	OBJECT_CLASS(DynamicGLTFFileDownload, Node);

	// A `ModelRequest`, a child. Others that are still there are given up.
	ObjectID request = 0;
	int last_status = -1;

	ModelRequest *_get_request() const;
	void _show_request(const ModelRequest *p_request);

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	explicit DynamicGLTFFileDownload(const DynamicLoader *p_loader) : LoaderNode(p_loader) {}

	bool is_fetching(const String &p_path) const;
	void cancel_request();
	// Gives up the one that is under way.
	void make_reauest(const String &p_url);
	void download_file_completed(
			int p_result, int p_response_code, const PoolStringArray &p_headers, const PoolByteArray &p_body, Node *p_request);
};
