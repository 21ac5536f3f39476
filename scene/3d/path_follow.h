// Goes where its offset along the curve of its parent, a `Path`, is. It moves when it is told a place, not when the curve changes.
//
// By default it keeps the way it looks and only turns along with the bends that it passes, so where it looks depends on where it has
// been. `ROTATION_ORIENTED` looks along the curve instead.
#pragma once

#include "scene/3d/spatial.h"

class Curve3D;
class Path;

class PathFollow : public Spatial {
	OBJECT_CLASS(PathFollow, Spatial);

public:
	enum RotationMode : int {
		ROTATION_NONE,
		// About these axes of the path only.
		ROTATION_Y,
		ROTATION_XY,
		ROTATION_XYZ,
		ROTATION_ORIENTED,
	};

private:
	// The parent; null outside the tree.
	Path *path = nullptr;
	// From the beginning of the curve.
	float offset = 0;
	// To the side and up, as the node sees it.
	float h_offset = 0;
	float v_offset = 0;
	bool cubic_interp = true;
	bool loop = true;
	RotationMode rotation_mode = ROTATION_XYZ;

	// 0 without a curve.
	float _get_length() const;
	void _place_on_curve() { _place_on_curve(offset); }
	// Turns the node along with what the curve does between that offset and this one.
	void _place_on_curve(float p_from);
	float _wrap(const Curve3D *p_curve, float p_offset) const;
	// Where the curve leads at an offset, and at its end where it came from. Zero when it leads nowhere.
	Vector3 _get_way(const Curve3D *p_curve, float p_offset) const;
	void _turn_with_curve(const Curve3D *p_curve, float p_from, Basis &r_basis) const;
	Basis _look_along_curve(const Curve3D *p_curve) const;
	Vector3 _get_turning_axis(const Vector3 &p_axis) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	void set_offset(float p_offset);
	float get_offset() const { return offset; }
	void set_h_offset(float p_offset);
	float get_h_offset() const { return h_offset; }
	void set_v_offset(float p_offset);
	float get_v_offset() const { return v_offset; }
	// From 0 to 1.
	void set_unit_offset(float p_offset);
	float get_unit_offset() const;
	void set_rotation_mode(RotationMode p_mode);
	RotationMode get_rotation_mode() const { return rotation_mode; }

	// These two count from the next place on.
	void set_cubic_interpolation(bool p_enable) { cubic_interp = p_enable; }
	bool get_cubic_interpolation() const { return cubic_interp; }
	void set_loop(bool p_loop) { loop = p_loop; }
	bool has_loop() const { return loop; }
};
