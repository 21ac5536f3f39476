// The engines for one dimension that the program has, and which of them is the default: what the managers of both dimensions share.
// They refuse and report what is wrong before it gets here.
#pragma once

#include "core/containers/vector.h"
#include "core/text/ustring.h"

// The names become the choices of the project setting.
void offer_physics_servers(const String &p_setting, const String &p_names);

template <typename Server>
class PhysicsServerRegistry {
protected:
	using Creator = Server *(*)();

	struct ClassInfo {
		String name;
		Creator creator = nullptr;
	};

	static inline Vector<ClassInfo> registered_servers;
	// -1 while there is none.
	static inline int default_server_id = -1;
	static inline int default_priority = -1;

	static void _prefer(int p_id, int p_priority) {
		if (default_priority < p_priority) {
			default_server_id = p_id;
			default_priority = p_priority;
		}
	}

	static void _offer_in_setting(const String &p_setting) {
		String names = "DEFAULT";
		for (int i = registered_servers.size() - 1; i >= 0; i--) {
			names += "," + registered_servers[i].name;
		}
		offer_physics_servers(p_setting, names);
	}

	static Server *_make(const String &p_name) {
		const int id = find_server_id(p_name);
		return id == -1 ? nullptr : registered_servers[id].creator();
	}

public:
	// -1 when there is none of that name.
	static int find_server_id(const String &p_name) {
		for (int i = registered_servers.size() - 1; i >= 0; i--) {
			if (registered_servers[i].name == p_name) {
				return i;
			}
		}
		return -1;
	}
	static int get_servers_count() { return registered_servers.size(); }
};
