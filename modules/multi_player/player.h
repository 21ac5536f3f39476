// One user of a scene that several share: an id, a name, and the address of the character that shows this user.
//
//	player.set_id("42"); player.set_url("https://example.org/robot.glb"); player.set_viewport(self)
//	player.connect("load_file_completed", self, "_on_model")
//	player.load()
//
// `load` puts the player into the list of `MultiPlayer` and has the loader for the address's extension bring the model, which the
// script then places in the scene: the player owns neither the model nor the viewport, and either may be freed at any time. Main thread
// only.
#pragma once

#include "core/containers/map.h"
#include "core/object/reference.h"

class DynamicLoader;
class Node;
class Skeleton;

class Player : public Reference {
	OBJECT_CLASS(Player, Reference);

	friend class DynamicLoader;
	friend class DynamicGLTFLoader;
	friend class MultiPlayer;

	String id;
	String name;
	String url;
	// Of the file of the model.
	String md5_code;
	ObjectID model = 0;
	// Below this lies what a load needs in the tree.
	ObjectID viewport = 0;
	bool use_thread = true;
	// Fetch the file although it is there.
	bool need_refresh = false;
	// The user of this program.
	bool is_current = false;
	bool is_loaded = false;
	bool show_progress = false;

	// By extension.
	Map<String, Ref<DynamicLoader>> loaders;

protected:
	static void _bind_methods();

public:
	Player();
	~Player() override;

	String get_name() const { return name; }
	void set_name(const String &p_name) { name = p_name; }
	String get_id() const { return id; }
	void set_id(const String &p_id) { id = p_id; }
	String get_url() const { return url; }
	void set_url(const String &p_url) { url = p_url; }
	String get_md5_code() const { return md5_code; }
	void set_md5_code(const String &p_md5_code) { md5_code = p_md5_code; }
	// Null once they are gone.
	Node *get_model() const;
	void set_model(const Node *p_model);
	Node *get_viewport() const;
	void set_viewport(const Node *p_viewport);
	bool get_use_thread() const { return use_thread; }
	void set_use_thread(bool p_use_thread) { use_thread = p_use_thread; }

	void load();
	void refresh();
	// The model's node of that name.
	Skeleton *get_skeleton() const;
	// Whether the file of the model is here and has this digest.
	bool compare_md5(const String &p_md5) const;
};
