// Soft bodies with a server that has them: it writes what it was told into the mesh.
#include "core/object/message_queue.h"
#include "scene/3d/physics/soft_body.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/tree/scene_tree.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "tests/reports.h"
#include "tests/scene/scene_stage.h"

#include <gtest/gtest.h>

namespace {

// The overrides for mesh, transform, pins and moved points append a short mark to told, so a test
// can compare both the calls and their order.
class SoftServer : public PhysicsServerSW {
public:
	std::string told;
	Ref<Mesh> mesh;

	// A static body serves as the soft one, so the node gets a RID that this server knows.
	RID soft_body_create(bool) override { return body_create(BODY_MODE_STATIC, false); }
	void soft_body_set_mesh(RID, const Ref<Reference> &p_mesh) override {
		mesh = p_mesh;
		told += " mesh";
	}
	void soft_body_set_transform(RID, const Transform &p_transform) override { told += " to " + std::to_string(int(p_transform.origin.x)); }
	void soft_body_pin_point(RID, int p_point, bool p_pin) override { told += (p_pin ? " +" : " -") + std::to_string(p_point); }
	void soft_body_move_point(RID, int p_point, const Vector3 &p_position) override {
		// Rounded first, since the cast alone would turn 41.9999 into 41.
		told += " " + std::to_string(p_point) + "@" + std::to_string(int(std::round(p_position.y)));
	}
	void soft_body_update_visual_server(RID, SoftBodyVisualServerHandler *p_handler) override {
		p_handler->write_vertex(0, Vector3(1, 2, 3));
		// This index and -1 are outside the mesh: the handler has to drop both writes and keep the
		// one at 0.
		p_handler->write_vertex(1000000, Vector3(1, 2, 3));
		p_handler->write_vertex(-1, Vector3(1, 2, 3));
	}
	std::string take() { return std::exchange(told, std::string()); }
};

}

TEST(SoftBody, FollowsTheServerAndItsPins) {
	SceneStage stage;
	// Scene tests don't register the servers' classes.
	if (!VisualServer::get_singleton()->has_signal("frame_pre_draw")) {
		// The signal drives the body's work for each frame below. The check keeps it from being
		// added twice in one process.
		VisualServer::get_singleton()->add_user_signal(MethodInfo("frame_pre_draw"));
	}
	SoftServer *server = memnew(SoftServer);
	server->init();
	{
		SoftBody *body = memnew(SoftBody);
		const Ref<PlaneMesh> plane(memnew(PlaneMesh));
		body->set_mesh(plane);
		body->set_translation(Vector3(7, 0, 0));
		body->set("pinned_points", Array{ 3, 5, 7 });
		EXPECT_EQ(server->take(), " +3 +5 +7");
		// Only the difference is sent: 3 stays, 7 and 5 are released from the back, then 6 is
		// pinned.
		body->set("pinned_points", Array{ 3, 6 });
		EXPECT_EQ(server->take(), " -7 -5 +6");

		Spatial *hook = stage.add<Spatial>();
		hook->set_name("Hook");
		hook->set_translation(Vector3(0, 40, 0));
		stage.tree->get_root()->add_child(body);
		// The mesh is its own from now on.
		EXPECT_EQ(server->mesh, body->get_mesh());
		EXPECT_NE(body->get_mesh(), Ref<Mesh>(plane));
		// Attachment 1 is the second pin, point 6. The hook stands at y 40 and the offset adds 2,
		// hence 6@42 below; point 3 has no node and isn't moved.
		body->set("attachments/1/spatial_attachment_path", NodePath("../Hook"));
		body->set("attachments/1/offset", Vector3(0, 2, 0));
		server->take();

		const Silence silence;
		VisualServer::get_singleton()->emit_signal("frame_pre_draw");
		EXPECT_EQ(server->take(), " 6@42");
		const PoolVector<Vector3> points = body->get_mesh()->surface_get_arrays(0)[Mesh::ARRAY_VERTEX];
		EXPECT_EQ(points[0], Vector3(1, 2, 3));
		// The path now leads nowhere, so a frame must pass without a move.
		memdelete(hook);
		VisualServer::get_singleton()->emit_signal("frame_pre_draw");
		EXPECT_EQ(server->take(), "");

		// It comes back as it was, but scenes and copies get what it was made of.
		stage.step();
		server->take();
		Node *root = stage.tree->get_root();
		root->remove_child(body);
		root->add_child(body);
		stage.step();
		EXPECT_EQ(server->take(), "");
		EXPECT_EQ(body->get_stored_value("mesh", Node::Receiver::CHILD), Variant(plane));
		EXPECT_EQ(body->get_stored_value("transform", Node::Receiver::CHILD), Variant(Transform(Basis(), Vector3(7, 0, 0))));

		// So is the next one.
		const Ref<CubeMesh> cube(memnew(CubeMesh));
		body->set_mesh(cube);
		EXPECT_EQ(server->mesh, body->get_mesh());
		VisualServer::get_singleton()->emit_signal("frame_pre_draw");
		EXPECT_EQ(body->get_mesh()->surface_get_arrays(0)[Mesh::ARRAY_VERTEX].operator PoolVector<Vector3>()[0], Vector3(1, 2, 3));
		// The cube keeps its vertex, as the writes went to the body's copy.
		EXPECT_NE(cube->surface_get_arrays(0)[Mesh::ARRAY_VERTEX].operator PoolVector<Vector3>()[0], Vector3(1, 2, 3));
		memdelete(body);
	}
	// The server still holds the body's last mesh. Without this the mesh would live past finish(),
	// until memdelete().
	server->mesh.unref();
	server->finish();
	memdelete(server);
}
