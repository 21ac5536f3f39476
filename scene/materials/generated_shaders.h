// For materials whose settings choose the shader: all of a class with equal settings share one, which lasts as long as one of them
// uses it. New settings take effect at the next `flush`; until then a new material has no shader.
//
//	class PaperMaterial : public Material {
//		friend class GeneratedShaders<PaperMaterial>;
//		// The settings that the code depends on, packed; never `NO_KEY`.
//		uint64_t _get_shader_key() const;
//		static String _make_shader_code(uint64_t p_key);
//		// The last member, so that it leaves first. Setters call `shader_user.queue()`.
//		GeneratedShaders<PaperMaterial>::User shader_user{ this };
//	};
//
// Materials may come, change and go on any thread.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/map.h"
#include "core/containers/self_list.h"
#include "servers/visual/visual_server.h"

template <typename M>
class GeneratedShaders {
public:
	class User;

	static constexpr uint64_t NO_KEY = ~uint64_t(0);

private:
	struct SharedShader {
		RID rid;
		int user_count = 0;
	};

	// Guards the others, and the users' keys.
	static inline Mutex lock;
	static inline Map<uint64_t, SharedShader> shaders;
	static inline typename SelfList<User>::List pending;
	static inline bool is_open = false;

public:
	class User {
		M *material;
		uint64_t _key = NO_KEY;
		SelfList<User> pending_item{ this };

		friend class GeneratedShaders;

		// The caller holds the lock, here and below.
		void _leave_shader() {
			auto *shared = shaders.find(_key);
			if (shared && --shared->value().user_count == 0) {
				if (VisualServer *server = VisualServer::get_singleton()) {
					server->free(shared->value().rid);
				}
				shaders.erase(shared);
			}
		}

		void _update() {
			pending_item.remove_from_list();
			const uint64_t key = material->_get_shader_key();
			if (key == _key) {
				return;
			}
			VisualServer *server = VisualServer::get_singleton();
			_leave_shader();
			_key = key;
			SharedShader &shared = shaders[key];
			if (shared.user_count++ == 0) {
				shared.rid = server->shader_create();
				server->shader_set_code(shared.rid, M::_make_shader_code(key));
			}
			server->material_set_shader(material->get_rid(), shared.rid);
		}

	public:
		explicit User(M *p_material) : material(p_material) { queue(); }
		~User() {
			const MutexLock guard(lock);
			pending_item.remove_from_list();
			_leave_shader();
		}

		void queue() {
			const MutexLock guard(lock);
			if (is_open && !pending_item.in_list()) {
				pending.add(&pending_item);
			}
		}
	};

	static void open() { is_open = true; }
	// Materials that outlive this keep the shaders that they have.
	static void close() {
		const MutexLock guard(lock);
		is_open = false;
		pending.clear();
	}
	static void flush() {
		const MutexLock guard(lock);
		while (SelfList<User> *item = pending.first()) {
			item->self()->_update();
		}
	}
};
