// A picture on a flat quad in space. Derived nodes choose the picture; what changes is drawn anew once before the next frame, into a mesh
// that stays the same.
#pragma once

#include "core/algorithms/triangle_mesh.h"
#include "core/containers/list.h"
#include "scene/3d/drawing/geometry_instance.h"
#include "scene/materials/spatial_material.h"
#include "scene/textures/texture.h"

class SpriteBase3D : public GeometryInstance {
	OBJECT_CLASS(SpriteBase3D, GeometryInstance);

public:
	enum DrawFlags : int {
		FLAG_TRANSPARENT,
		FLAG_SHADED,
		FLAG_DOUBLE_SIDED,
		FLAG_MAX,
	};

	enum AlphaCutMode : int {
		ALPHA_CUT_DISABLED,
		ALPHA_CUT_DISCARD,
		ALPHA_CUT_OPAQUE_PREPASS,
	};

private:
	// The corners of a picture, from its upper left one on.
	struct Corners {
		Vector3 position[4];
	};

	// For picking; made when asked for.
	Ref<TriangleMesh> triangle_mesh;
	bool color_dirty = true;
	// Multiplied by the colours of the sprites above; only while not dirty.
	Color accumulated_color{ 0, 0, 0, 1 };
	// Both only in the tree.
	SpriteBase3D *parent_sprite = nullptr;
	List<SpriteBase3D *> child_sprites;
	List<SpriteBase3D *>::Element *child_element = nullptr;
	bool centered = true;
	// In pixels, upwards.
	Vector2 offset;
	bool flip_h = false;
	bool flip_v = false;
	Color modulate{ 1, 1, 1, 1 };
	float opacity = 1;
	// Where the picture looks.
	Vector3::Axis axis = Vector3::AXIS_Z;
	float pixel_size = 0.01f;
	AABB aabb;
	// As long as this object lives; empty only without a rendering server.
	RID mesh;
	RID material;
	bool flags[FLAG_MAX] = { true, false, true };
	AlphaCutMode alpha_cut = ALPHA_CUT_DISABLED;
	SpatialMaterial::BillboardMode billboard = SpatialMaterial::BILLBOARD_DISABLED;
	bool update_pending = false;
	// How the mesh keeps its vertices.
	uint32_t array_offsets[VisualServer::ARRAY_MAX] = {};
	uint32_t stride = 0;
	PoolVector<uint8_t> vertex_buffer;

	Color _get_accumulated_color();
	void _propagate_color_dirty();
	Corners _get_corners(const Rect2 &p_rect) const;
	void _im_update();
	void _choose_shader();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	void _queue_update();
	// Begins with taking the old picture away, and ends with `_write_quad` if there is a new one.
	virtual void _draw_quad() = 0;
	// Shows a part of a texture, both in pixels. Nothing is shown where the texture has nothing.
	void _write_quad(const Ref<Texture> &p_texture, const Rect2 &p_rect, const Rect2 &p_src_rect, int p_binormal_sign);

	SpriteBase3D();

public:
	~SpriteBase3D() override;

	void set_centered(bool p_centered);
	bool is_centered() const { return centered; }
	void set_offset(const Vector2 &p_offset);
	Vector2 get_offset() const { return offset; }
	void set_flip_h(bool p_flip);
	bool is_flipped_h() const { return flip_h; }
	void set_flip_v(bool p_flip);
	bool is_flipped_v() const { return flip_v; }
	// Colours the sprites below, too.
	void set_modulate(const Color &p_modulate);
	Color get_modulate() const { return modulate; }
	void set_opacity(float p_opacity);
	float get_opacity() const { return opacity; }
	void set_pixel_size(float p_pixel_size);
	float get_pixel_size() const { return pixel_size; }
	void set_axis(Vector3::Axis p_axis);
	Vector3::Axis get_axis() const { return axis; }
	void set_draw_flag(DrawFlags p_flag, bool p_enabled);
	bool get_draw_flag(DrawFlags p_flag) const;
	void set_alpha_cut_mode(AlphaCutMode p_mode);
	AlphaCutMode get_alpha_cut_mode() const { return alpha_cut; }
	void set_billboard_mode(SpatialMaterial::BillboardMode p_mode);
	SpatialMaterial::BillboardMode get_billboard_mode() const { return billboard; }

	// In pixels.
	virtual Rect2 get_item_rect() const = 0;
	Ref<TriangleMesh> generate_triangle_mesh();
	AABB get_aabb() const override { return aabb; }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override { return PoolVector<Face3>(); }
};
