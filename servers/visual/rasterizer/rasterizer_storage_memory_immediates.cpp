// Geometry that is given vertex by vertex.
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"

RID RasterizerStorageMemory::immediate_create() { return immediate_owner.make_rid(memnew(Immediate)); }

// Opens a chunk that the following vertices go into. Begin and end must pair up: a second begin
// before the end is refused, so the last chunk in the list is the open one for as long as building
// is true.
void RasterizerStorageMemory::immediate_begin(const RID &p_immediate, VisualServer::PrimitiveType p_primitive, const RID &p_texture) {
	FAIL_INDEX(p_primitive, (int)VisualServer::PRIMITIVE_MAX);
	Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF(!im);
	FAIL_IF(im->building);
	Immediate::Chunk chunk;
	chunk.texture = p_texture;
	chunk.primitive = p_primitive;
	im->chunks.push_back(chunk);
	// Each chunk starts with no attributes. The last normal, colour and so on still sit in the
	// storage, but they are not written to this chunk until their setter is called again after
	// this begin.
	im->mask = 0;
	im->building = true;
}

void RasterizerStorageMemory::immediate_vertex(const RID &p_immediate, const Vector3 &p_vertex) {
	Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF(!im);
	FAIL_IF(!im->building);
	Immediate::Chunk &chunk = im->chunks.back()->get();
	// The very first vertex starts the bounds afresh, which also drops the old bounds kept after a
	// clear. Growing them instead would keep the old box inside the new one. With vertices (1, 0,
	// 0) and (3, 2, 0) the box gets position (1, 0, 0) and size (2, 2, 0).
	if (chunk.vertices.empty() && im->chunks.size() == 1) {
		im->aabb = AABB(p_vertex, Vector3());
	} else {
		im->aabb.expand_to(p_vertex);
	}
	// Attributes come before the vertex they belong to, and a value repeats for later vertices
	// until it is set again.
	if (im->mask & VisualServer::ARRAY_FORMAT_NORMAL) {
		chunk.normals.push_back(immediate_normal_value);
	}
	if (im->mask & VisualServer::ARRAY_FORMAT_TANGENT) {
		chunk.tangents.push_back(immediate_tangent_value);
	}
	if (im->mask & VisualServer::ARRAY_FORMAT_COLOR) {
		chunk.colors.push_back(immediate_color_value);
	}
	if (im->mask & VisualServer::ARRAY_FORMAT_TEX_UV) {
		chunk.uvs.push_back(immediate_uv_value);
	}
	if (im->mask & VisualServer::ARRAY_FORMAT_TEX_UV2) {
		chunk.uvs2.push_back(immediate_uv2_value);
	}
	im->mask |= VisualServer::ARRAY_FORMAT_VERTEX;
	chunk.vertices.push_back(p_vertex);
}

// The value goes into a member of the storage, not of the immediate, so there is one current
// normal, colour and so on for all immediates. Only the mask bit belongs to the immediate, and it
// makes immediate_vertex copy the value.
#define ATTRIBUTE_SETTER(m_call, m_type, m_value, m_format)                                                                                \
	void RasterizerStorageMemory::m_call(const RID &p_immediate, const m_type &p_value) {                                                  \
		Immediate *im = immediate_owner.get(p_immediate);                                                                                  \
		FAIL_IF(!im);                                                                                                                      \
		FAIL_IF(!im->building);                                                                                                            \
		im->mask |= VisualServer::m_format;                                                                                                \
		m_value = p_value;                                                                                                                 \
	}
ATTRIBUTE_SETTER(immediate_normal, Vector3, immediate_normal_value, ARRAY_FORMAT_NORMAL)
ATTRIBUTE_SETTER(immediate_tangent, Plane, immediate_tangent_value, ARRAY_FORMAT_TANGENT)
ATTRIBUTE_SETTER(immediate_color, Color, immediate_color_value, ARRAY_FORMAT_COLOR)
ATTRIBUTE_SETTER(immediate_uv, Vector2, immediate_uv_value, ARRAY_FORMAT_TEX_UV)
ATTRIBUTE_SETTER(immediate_uv2, Vector2, immediate_uv2_value, ARRAY_FORMAT_TEX_UV2)

void RasterizerStorageMemory::immediate_end(const RID &p_immediate) {
	Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF(!im);
	FAIL_IF(!im->building);
	im->building = false;
	// Here the first flag tells of new geometry; immediate_set_material uses the second one for a
	// new material.
	im->instance_change_notify(true, false);
}

// The bounds stay until there is something new.
void RasterizerStorageMemory::immediate_clear(const RID &p_immediate) {
	Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF(!im);
	// Clearing while a chunk is open would leave immediate_vertex with no last chunk to write to.
	FAIL_IF(im->building);
	im->chunks.clear();
	im->instance_change_notify(true, false);
}

void RasterizerStorageMemory::immediate_set_material(const RID &p_immediate, const RID &p_material) {
	Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF(!im);
	// A plain assignment would not do: the swap also moves this immediate from the owners of the
	// old material to those of the new one, and that list decides who hears of later material
	// changes.
	_replace_material(p_immediate, im->material, p_material);
	im->instance_change_notify(false, true);
}

RID RasterizerStorageMemory::immediate_get_material(const RID &p_immediate) const {
	const Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF_V(!im, RID());
	return im->material;
}

AABB RasterizerStorageMemory::immediate_get_aabb(const RID &p_immediate) const {
	const Immediate *im = immediate_owner.get(p_immediate);
	FAIL_IF_V(!im, AABB());
	return im->aabb;
}
