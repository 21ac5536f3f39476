// What everything that the server makes has: its own `RID`, and the server.
#pragma once

#include "core/containers/rid.h"

class BulletPhysicsServer;

class RIDBullet : public RID_Data {
	RID self;
	BulletPhysicsServer *server = nullptr;

public:
	void set_self(const RID &p_self) { self = p_self; }
	RID get_self() const { return self; }
	void set_server(BulletPhysicsServer *p_server) { server = p_server; }
	BulletPhysicsServer *get_server() const { return server; }
};
