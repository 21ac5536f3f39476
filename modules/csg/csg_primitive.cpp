/*
 * Gives primitives two ways to make their brush: BrushBuilder fills a list of known length one
 * triangle at a time, while _build_brush_from_arrays hands whole arrays on. Both write
 * invert_faces into the faces, so a change of it needs a new brush. A builder has to be asked
 * is_refused() before the first triangle, and finish() gives its brush away.
 */
#include "modules/csg/csg_primitive.h"

CSGPrimitive::BrushBuilder::BrushBuilder(const CSGPrimitive &p_primitive, int64_t p_face_count) : invert(p_primitive.invert_faces) {
	// Already seconds of work and some hundred megabytes.
	constexpr int64_t MAX_FACES = 1 << 20;
	// Tested in 64 bits, before the count is cut to an int. Refusing leaves the brush null.
	FAIL_IF(p_face_count > MAX_FACES, "The solid would have too many faces.");
	brush = std::make_unique<CSGBrush>();
	brush->faces.resize(int(p_face_count));
	if (const Ref<Material> material = p_primitive.get_material(); material.is_valid()) {
		brush->materials.push_back(material);
	}
}

// Callers add exactly as many triangles as they announced, for the list doesn't grow here.
void CSGPrimitive::BrushBuilder::add_triangle(const Corner &p_a, const Corner &p_b, const Corner &p_c, bool p_smooth) {
	CSGBrush::Face &face = brush->faces.write[filled_count++];
	const Corner *corners[3] = { &p_a, &p_b, &p_c };
	for (int i = 0; i < 3; ++i) {
		face.vertices[i] = corners[i]->vertex;
		face.uvs[i] = corners[i]->uv;
	}
	face.smooth = p_smooth;
	face.invert = invert;
	face.material = brush->materials.empty() ? -1 : 0;
	face.update_bounds();
}

Vector2 CSGPrimitive::_get_direction(int p_step, int p_step_count) {
	// With 8 steps, step 2 gives a quarter turn, and step 8 becomes step 0, hence exactly (1, 0).
	const float angle = float(p_step % p_step_count) / float(p_step_count) * Math_TAU;
	return Vector2(std::cos(angle), std::sin(angle));
}

std::unique_ptr<CSGBrush> CSGPrimitive::_build_brush_from_arrays(const PoolVector<Vector3> &p_vertices, const PoolVector<Vector2> &p_uvs,
		const PoolVector<bool> &p_smooth, const PoolVector<Ref<Material>> &p_materials) const {
	PoolVector<bool> invert;
	// One flag for each triangle: 36 vertices make 12.
	invert.resize(p_vertices.size() / 3);
	for (bool &flag : invert.write()) {
		flag = invert_faces;
	}
	auto brush = std::make_unique<CSGBrush>();
	brush->build_from_faces(p_vertices, p_uvs, p_smooth, p_materials, invert);
	return brush;
}

void CSGPrimitive::set_invert_faces(bool p_invert_faces) {
	if (std::exchange(invert_faces, p_invert_faces) != p_invert_faces) {
		_mark_dirty();
	}
}

void CSGPrimitive::set_material(const Ref<Material> &p_material) {
	material = p_material;
	_mark_dirty();
}

void CSGPrimitive::_bind_methods() {
	ClassDB::bind_method({ "set_invert_faces", "invert_faces" }, &CSGPrimitive::set_invert_faces);
	ClassDB::bind_method({ "is_inverting_faces" }, &CSGPrimitive::is_inverting_faces);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "invert_faces"), "set_invert_faces", "is_inverting_faces");
}
