// A shape with geometry of its own, which may be turned inside out. Its faces have one material, which the classes derived from it offer
// to scripts.
#pragma once

#include "core/object/class_db.h"
#include "modules/csg/csg_shape.h"

class CSGPrimitive : public CSGShape {
	OBJECT_CLASS(CSGPrimitive, CSGShape);

	bool invert_faces = false;
	Ref<Material> material;

protected:
	// Takes the faces of a primitive, whose number is known before.
	class BrushBuilder {
		// Null when there would be too many.
		std::unique_ptr<CSGBrush> brush;
		const bool invert;
		int filled_count = 0;

	public:
		struct Corner {
			Vector3 vertex;
			Vector2 uv;
		};

		BrushBuilder(const CSGPrimitive &p_primitive, int64_t p_face_count);

		bool is_refused() const { return !brush; }
		void add_triangle(const Corner &p_a, const Corner &p_b, const Corner &p_c, bool p_smooth);
		std::unique_ptr<CSGBrush> finish() { return std::move(brush); }
	};
	using Corner = BrushBuilder::Corner;

	static void _bind_methods();
	template <typename T>
	static void _bind_material_methods() {
		void (T::*const setter)(const Ref<Material> &) = &T::set_material;
		Ref<Material> (T::*const getter)() const = &T::get_material;
		ClassDB::bind_method({ "set_material", "material" }, setter);
		ClassDB::bind_method({ "get_material" }, getter);
	}
	static PropertyInfo _get_material_info() {
		return PropertyInfo(Variant::OBJECT, "material", PROPERTY_HINT_RESOURCE_TYPE, "SpatialMaterial,ShaderMaterial");
	}

	// The cosine and sine of a part of the full circle, whose last step is the first one again to the last digit.
	static Vector2 _get_direction(int p_step, int p_step_count);
	// From arrays as `CSGBrush::build_from_faces` takes them.
	std::unique_ptr<CSGBrush> _build_brush_from_arrays(const PoolVector<Vector3> &p_vertices, const PoolVector<Vector2> &p_uvs,
			const PoolVector<bool> &p_smooth, const PoolVector<Ref<Material>> &p_materials) const;

public:
	void set_invert_faces(bool p_invert_faces);
	bool is_inverting_faces() { return invert_faces; }
	virtual void set_material(const Ref<Material> &p_material);
	virtual Ref<Material> get_material() const { return material; }
};
