// An outline that casts shadows in 2D light. Many occluders may share one; they follow its changes by themselves.
#pragma once

#include "core/object/resource.h"
#include "servers/visual/visual_server.h"

class OccluderPolygon2D : public Resource {
	OBJECT_CLASS(OccluderPolygon2D, Resource);

public:
	// The sides that cast no shadow.
	enum CullMode : int {
		CULL_DISABLED = VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_DISABLED,
		CULL_CLOCKWISE = VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_CLOCKWISE,
		CULL_COUNTER_CLOCKWISE = VisualServer::CANVAS_OCCLUDER_POLYGON_CULL_COUNTER_CLOCKWISE,
	};

private:
	// As long as this object lives; empty only without a rendering server.
	RID polygon_rid;
	PoolVector2Array polygon;
	bool closed = true;
	CullMode cull_mode = CULL_DISABLED;

protected:
	static void _bind_methods();

public:
	OccluderPolygon2D();
	~OccluderPolygon2D() override;

	RID get_rid() const override { return polygon_rid; }
	void set_polygon(const PoolVector2Array &p_polygon);
	PoolVector2Array get_polygon() const { return polygon; }
	void set_closed(bool p_closed);
	bool is_closed() const { return closed; }
	void set_cull_mode(CullMode p_mode);
	CullMode get_cull_mode() const { return cull_mode; }
};
