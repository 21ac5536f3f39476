// Brings models whose address ends in "pck": a pack that lies in the players folder already, or that of a built-in player. Its first
// scene is the model. Packs are never fetched, since they bring scripts.
//
// A pack is mounted for good, and packs may bring files of the same names: so one is mounted and read before the next, and what came
// from it leaves the cache of resources afterwards.
#pragma once

#include "core/containers/local_vector.h"
#include "modules/multi_player/dynamic_loader.h"

class DynamicPckLoader : public DynamicLoader {
	OBJECT_CLASS(DynamicPckLoader, DynamicLoader);

	struct PackFile;

	static bool is_pack_open;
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
