/*
 * Hands the drawing calls of a script to an immediate object on the rendering server, which is the
 * base of this instance. The vertices aren't kept here, only the box around them and the textures
 * they use. Attributes are set before the vertex they are meant for, and everything lies between
 * `begin` and `end`.
 */
#include "scene/3d/drawing/immediate_geometry.h"

#include "core/object/class_db.h"

ImmediateGeometry::ImmediateGeometry() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		im = server->immediate_create();
		set_base(im);
	}
}

ImmediateGeometry::~ImmediateGeometry() {
	if (VisualServer *server = VisualServer::get_singleton(); server && im.is_valid()) {
		// The instance lets go of the object before it is freed, so it doesn't refer to a dead
		// RID.
		set_base(RID());
		server->free(im);
	}
}

void ImmediateGeometry::begin(Mesh::PrimitiveType p_primitive, const Ref<Texture> &p_texture) {
	VisualServer::get_singleton()->immediate_begin(
			im, VisualServer::PrimitiveType(p_primitive), p_texture.is_valid() ? p_texture->get_rid() : RID());
	if (p_texture.is_valid()) {
		// The server gets only the RID, so the reference is held here until `clear`. A texture
		// used in two batches is held twice.
		cached_textures.push_back(p_texture);
	}
}

void ImmediateGeometry::set_normal(const Vector3 &p_normal) { VisualServer::get_singleton()->immediate_normal(im, p_normal); }
void ImmediateGeometry::set_tangent(const Plane &p_tangent) { VisualServer::get_singleton()->immediate_tangent(im, p_tangent); }
void ImmediateGeometry::set_color(const Color &p_color) { VisualServer::get_singleton()->immediate_color(im, p_color); }
void ImmediateGeometry::set_uv(const Vector2 &p_uv) { VisualServer::get_singleton()->immediate_uv(im, p_uv); }
void ImmediateGeometry::set_uv2(const Vector2 &p_uv2) { VisualServer::get_singleton()->immediate_uv2(im, p_uv2); }

void ImmediateGeometry::add_vertex(const Vector3 &p_vertex) {
	VisualServer::get_singleton()->immediate_vertex(im, p_vertex);
	if (empty) {
		// The first vertex starts the box. Growing a default box instead would take in the origin:
		// x of 2 and 5 must give 2 to 5, not 0 to 5.
		aabb = AABB(p_vertex, Vector3());
		empty = false;
	} else {
		aabb.expand_to(p_vertex);
	}
}

// Leaves `begin` and `end` to the caller, who must choose separate triangles. Each square takes
// six vertices, so 8 by 16 gives 768.
void ImmediateGeometry::add_sphere(int p_lats, int p_lons, float p_radius, bool p_add_uv) {
	if (p_lats < 1 || p_lons < 1) {
		return;
	}
	constexpr int64_t MAX_SQUARES = 1 << 20;
	// Multiplied in 64 bits, as the product of two large ints could overflow and slip under the
	// limit.
	FAIL_IF(int64_t(p_lats) * p_lons > MAX_SQUARES, "The sphere would have too many vertices.");
	const auto add_point = [&](const Vector3 &p_point) {
		if (p_add_uv) {
			// Maps the angle and the height to 0 to 1: the point (1, 0, 0) gets (0.75, 0.5).
			set_uv(Vector2(Math::atan2(p_point.x, p_point.z) / Math_PI * 0.5 + 0.5, p_point.y * 0.5 + 0.5));
			set_tangent(Plane(Vector3(-p_point.z, p_point.y, p_point.x), 1));
		}
		// The point lies on the unit sphere, so it is its own normal; only the vertex is scaled.
		set_normal(p_point);
		add_vertex(p_point * p_radius);
	};
	for (int i = 1; i <= p_lats; ++i) {
		// Bands run from -90 to 90 degrees. At a pole the ring shrinks to a point, so one triangle
		// of each square there has no area.
		const double lat0 = Math_PI * (double(i - 1) / p_lats - 0.5);
		const double lat1 = Math_PI * (double(i) / p_lats - 0.5);
		const double z0 = Math::sin(lat0);
		const double zr0 = Math::cos(lat0);
		const double z1 = Math::sin(lat1);
		const double zr1 = Math::cos(lat1);
		for (int j = p_lons; j >= 1; --j) {
			const double lng0 = 2 * Math_PI * (j - 1) / p_lons;
			const double lng1 = 2 * Math_PI * j / p_lons;
			const double x0 = Math::cos(lng0);
			const double y0 = Math::sin(lng0);
			const double x1 = Math::cos(lng1);
			const double y1 = Math::sin(lng1);
			const Vector3 corners[] = {
				Vector3(x1 * zr0, z0, y1 * zr0),
				Vector3(x1 * zr1, z1, y1 * zr1),
				Vector3(x0 * zr1, z1, y0 * zr1),
				Vector3(x0 * zr0, z0, y0 * zr0),
			};
			for (const int corner : { 0, 1, 2, 2, 3, 0 }) {
				add_point(corners[corner]);
			}
		}
	}
}

void ImmediateGeometry::end() { VisualServer::get_singleton()->immediate_end(im); }

void ImmediateGeometry::clear() {
	VisualServer::get_singleton()->immediate_clear(im);
	empty = true;
	// Released only after the server has dropped the geometry that uses them.
	cached_textures.clear();
}

void ImmediateGeometry::_bind_methods() {
	ClassDB::bind_method({ "begin", "primitive", "texture" }, &ImmediateGeometry::begin, Ref<Texture>());
	ClassDB::bind_method({ "set_normal", "normal" }, &ImmediateGeometry::set_normal);
	ClassDB::bind_method({ "set_tangent", "tangent" }, &ImmediateGeometry::set_tangent);
	ClassDB::bind_method({ "set_color", "color" }, &ImmediateGeometry::set_color);
	ClassDB::bind_method({ "set_uv", "uv" }, &ImmediateGeometry::set_uv);
	ClassDB::bind_method({ "set_uv2", "uv" }, &ImmediateGeometry::set_uv2);
	ClassDB::bind_method({ "add_vertex", "position" }, &ImmediateGeometry::add_vertex);
	ClassDB::bind_method({ "add_sphere", "lats", "lons", "radius", "add_uv" }, &ImmediateGeometry::add_sphere, true);
	ClassDB::bind_method({ "end" }, &ImmediateGeometry::end);
	ClassDB::bind_method({ "clear" }, &ImmediateGeometry::clear);
}
