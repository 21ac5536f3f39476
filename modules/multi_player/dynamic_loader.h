// Brings a player's model into the running program. Each `Player` owns one loader for each kind of file; this is what both do.
//
// A load finds the place of the file, puts a node with a progress bar below the player's viewport, and emits "load_file" once the file
// is there, which leads to `load_model`. That reads the file, on a thread of its own when the player wants it, then makes the nodes on
// the main thread. The next frames tell the player's "load_file_completed". Everything but `ModelFile::read` runs on the main thread.
//
// Only the latest load counts: one that begins while another file is being read goes on when that is done. A viewport that is freed
// takes the load with it.
#pragma once

#include "core/base/scoped_ptr.h"
#include "core/base/thread.h"
#include "core/containers/self_list.h"
#include "modules/multi_player/player.h"
#include "scene/tree/node.h"

class DynamicLoader;
class ProgressBar;
class Texture;

// What a loader has in the tree. It goes with its loader or its viewport, whichever goes first.
class LoaderNode : public Node {
	ObjectID bar = 0;

protected:
	const ObjectID loader;

	// Null when it is gone; then this node goes, too.
	Ref<DynamicLoader> _get_loader();

public:
	explicit LoaderNode(const DynamicLoader *p_loader);

	// Made anew when somebody has freed it.
	ProgressBar *get_bar();
};

class DynamicLoader : public Reference {
	OBJECT_CLASS(DynamicLoader, Reference);

protected:
	// A file on its way to a model.
	struct ModelFile {
		// Lives until the end, and with it the loader.
		Ref<Player> player;
		// Address and path.
		String url;
		String path;
		// The digest of the model's file that is in place; empty when there is no model.
		String present_md5;
		String md5;

		bool is_present() const { return !present_md5.empty() && md5 == present_md5; }

		virtual ~ModelFile() = default;
		// Everything that takes long and makes no nodes. Any thread.
		virtual void read() = 0;
		// Null on failure.
		virtual Node *make_scene() = 0;
	};

	// Of the latest load: its address, where its file is, and whether it was there.
	String url;
	String full_path;
	bool is_local = false;

	// Null before the first load, and once somebody has freed it.
	LoaderNode *get_loader_node() const { return static_cast<LoaderNode *>(ObjectDB::get_instance(loader_node)); }
	// Puts the node below the viewport and starts its bar. Null when the viewport is gone.
	LoaderNode *start_progress();
	// Reads the file and gives the player its model.
	void load_model(const String &p_path);
	bool is_reading() const { return bool(file); }

	virtual LoaderNode *create_loader_node() { return nullptr; }
	virtual ModelFile *create_model_file() { return nullptr; }
	// Names the player's name, id and address.
	virtual void warn_of_bad_model(const String &p_player) const {}
	// After each file that was read, also one that nobody wants any more.
	virtual void on_file_read() {}

private:
	static constexpr int NOTIFICATION_FILE_READ = 100;

	// Loaders whose threads run.
	static SelfList<DynamicLoader>::List reading_loaders;

	ObjectID player = 0;
	ObjectID loader_node = 0;
	// Where that node hangs, or is about to.
	ObjectID viewport = 0;
	ScopedPtr<ModelFile> file;
	Thread thread;
	SelfList<DynamicLoader> reading_item{ this };
	// Load again when the file is read: it is not the right one any more.
	bool is_load_waiting = false;
	// The model is there; one frame later `finish_pending`, and another one later the player hears of it.
	bool load_done = false;
	bool finish_pending = false;

	static void _read_file(ModelFile &p_file);
	void _place_model();
	void _finish_file();

protected:
	static void _bind_methods() {}
	void _notification(int p_what);

public:
	~DynamicLoader() override;

	// Null for a loader that a script made.
	Ref<Player> get_player() const;
	void set_player(const Player *p_player) { player = p_player->get_instance_id(); }
	String get_full_path() const { return full_path; }

	void load(const String &p_url);
	// The file's place is known. The default goes on with `run_load`.
	virtual void start_load() { run_load(); }
	virtual void run_load() {}
	// For scripts, after the load.
	virtual void hvk_load_file_completed() {}

	// One frame of the loader's node. That may be gone afterwards.
	void process_load(LoaderNode *p_node);
	// Waits for the thread that reads.
	void finish_thread();
	// At shut-down: waits for all files that are being read, and drops them.
	static void finish_all();

	// Where the file of an address is kept, empty on failure: that of a built-in player, or "server/folder/file" in the players folder
	// or another one. `r_dir` is its folder, which is made when it is missing. `p_builtin` is for those who make built-in players.
	static String get_local_path(
			const String &p_url, String &r_dir, Error &r_error, bool p_builtin = false, const String &p_base_dir = String());
	// False for an address that has no place here.
	static bool delete_local_file(const String &p_path);
	// Null on failure.
	static Ref<Texture> load_image_texture(const String &p_path);
};
