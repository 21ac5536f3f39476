#include "modules/multi_player/player.h"

#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "modules/multi_player/dynamic_gltf_loader.h"
#include "modules/multi_player/dynamic_pck_loader.h"
#include "modules/multi_player/multi_player.h"
#include "scene/3d/skeletons/skeleton.h"

Player::Player() {
	loaders.insert("GLB", memnew(DynamicGLTFLoader));
	loaders.insert("PCK", memnew(DynamicPckLoader));
}

Player::~Player() = default;

static Node *find_node(ObjectID p_id) { return Object::cast_to<Node>(ObjectDB::get_instance(p_id)); }

Node *Player::get_model() const { return find_node(model); }
void Player::set_model(const Node *p_model) { model = p_model ? p_model->get_instance_id() : 0; }
Node *Player::get_viewport() const { return find_node(viewport); }
void Player::set_viewport(const Node *p_viewport) { viewport = p_viewport ? p_viewport->get_instance_id() : 0; }

void Player::load() {
	const auto *entry = loaders.find(url.get_extension().to_upper());
	const char *fault = nullptr;
	if (url.empty()) {
		fault = "玩家模型 url=null";
	} else if (id.empty()) {
		fault = "玩家唯一 id = null";
	} else if (!get_viewport()) {
		fault = "视口  viewport = null";
	} else if (!entry) {
		fault = "不支持的格式";
	}
	if (fault) {
		emit_signal("exception", ERR_INVALID_PARAMETER);
		FAIL_IF(1, fault);
	}
	const Ref<Player> self(this);
	MultiPlayer::init_singletons();
	MultiPlayer::get_singleton()->add_player(self);
	const Ref<DynamicLoader> current_loader = entry->value();
	current_loader->set_player(this);
	current_loader->load(url);
}

void Player::refresh() {
	need_refresh = true;
	load();
}

Skeleton *Player::get_skeleton() const {
	const Node *root = get_model();
	return root ? Object::cast_to<Skeleton>(root->find_descendant_by_name("Skeleton")) : nullptr;
}

bool Player::compare_md5(const String &p_md5) const {
	if (url.get_extension().to_upper() != "GLB") {
		return false;
	}
	String folder;
	Error err = OK;
	const String path = DynamicLoader::get_local_path(url, folder, err);
	return err == OK && FileAccess::exists(path) && FileAccess::get_md5(path) == p_md5;
}

void Player::_bind_methods() {
	ClassDB::bind_method({ "get_name" }, &Player::get_name);
	ClassDB::bind_method({ "set_name" }, &Player::set_name);
	ClassDB::bind_method({ "get_id" }, &Player::get_id);
	ClassDB::bind_method({ "set_id" }, &Player::set_id);
	ClassDB::bind_method({ "get_url" }, &Player::get_url);
	ClassDB::bind_method({ "set_url" }, &Player::set_url);
	ClassDB::bind_method({ "get_md5_code" }, &Player::get_md5_code);
	ClassDB::bind_method({ "set_md5_code" }, &Player::set_md5_code);
	ClassDB::bind_method({ "get_model" }, &Player::get_model);
	ClassDB::bind_method({ "set_model", "model" }, &Player::set_model);
	ClassDB::bind_method({ "get_use_thread" }, &Player::get_use_thread);
	ClassDB::bind_method({ "set_use_thread" }, &Player::set_use_thread);
	ClassDB::bind_method({ "get_viewport" }, &Player::get_viewport);
	ClassDB::bind_method({ "set_viewport", "viewport" }, &Player::set_viewport);
	ClassDB::bind_method({ "refresh" }, &Player::refresh);
	ClassDB::bind_method({ "get_skeleton" }, &Player::get_skeleton);
	ClassDB::bind_method({ "compare_md5", "md5" }, &Player::compare_md5);
	ClassDB::bind_method({ "load" }, &Player::load);

	BIND_SIGNAL(MethodInfo("load_file_completed"));
	BIND_SIGNAL(MethodInfo("progress_status"));
	BIND_SIGNAL(MethodInfo("exception"));
}
