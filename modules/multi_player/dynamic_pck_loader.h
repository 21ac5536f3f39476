// Brings models whose address ends in "pck": a pack that lies in the players folder already, or that of a built-in player. Its first
// scene is the model. Packs are never fetched, since they bring scripts.
//
// Packs may bring files of the same names, also of those that the project has: so one is mounted and read before the next, and afterwards
// the project's own are back and what came from the pack leaves the cache of resources. Files with new names stay for good.
#pragma once

#include "core/containers/local_vector.h"
#include "core/files/file_access_pack.h"
#include "modules/multi_player/dynamic_loader.h"

class DynamicPckLoader : public DynamicLoader {
	OBJECT_CLASS(DynamicPckLoader, DynamicLoader);

	struct PackFile;

	static bool is_pack_open;
	// The pack that was mounted last, and what it hides.
	static String open_pack;
	static PackedData::ReplacedFiles replaced_files;
	// Loaders whose packs come next.
	static LocalVector<ObjectID> waiting_loaders;

	// What the pack of the latest load brought.
	Vector<String> file_list;

protected:
	static void _bind_methods();

	LoaderNode *create_loader_node() override;
	ModelFile *create_model_file() override;
	void warn_of_bad_model(const String &p_player) const override;
	void on_file_read() override;

public:
	void start_load() override;
	void run_load() override;
	// The first scene of the latest pack. `p_path` names it when it is a mesh.
	Node *import_pck(const String &p_path);
	// Where "load_file" leads.
	void hvk_load_file(const String &p_file_path) { load_model(full_path); }
};

class DynamicPckFileParser : public LoaderNode {
	OBJECT_CLASS(DynamicPckFileParser, Node);

protected:
	void _notification(int p_what);

public:
	explicit DynamicPckFileParser(const DynamicLoader *p_loader) : LoaderNode(p_loader) {}
};
