/*
 * Draws a grid of fading lines and shifts it by the inverse of each root motion step. Every
 * internal frame runs `_update`, which asks `_get_motion` for the step, folds it into
 * `grid_transform` and lets `_redraw` write all lines anew. The setters here only store their
 * value and set `redraw_pending`, so several changes within a frame cost one redraw. The lines
 * live in an immediate object of the visual server, which the node creates and frees itself.
 */
#include "scene/3d/drawing/root_motion_view.h"

#include "core/object/class_db.h"
#include "scene/animation/tree/animation_tree.h"

RootMotionView::RootMotionView() {
	// `_get_motion` picks the kind of frame to follow, but it runs only from such a frame. Without
	// this start it would never be called.
	set_process_internal(true);
	if (VisualServer *server = VisualServer::get_singleton()) {
		grid_immediate = server->immediate_create();
		set_base(grid_immediate);
	}
}

RootMotionView::~RootMotionView() {
	if (VisualServer *server = VisualServer::get_singleton(); server && grid_immediate.is_valid()) {
		// The instance lets go of the grid before the grid is freed, so that its base never names
		// a freed object.
		set_base(RID());
		server->free(grid_immediate);
	}
}

void RootMotionView::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			// Made once and kept when the node leaves the tree and enters it again. Vertex colors
			// and transparency are both needed for the fading that `_redraw` puts into the alpha.
			if (material.is_null()) {
				material.instance();
				material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
				material->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
				material->set_feature(SpatialMaterial::FEATURE_TRANSPARENT, true);
				VisualServer::get_singleton()->immediate_set_material(grid_immediate, material->get_rid());
			}
			redraw_pending = true;
			break;
		case NOTIFICATION_INTERNAL_PROCESS:
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: _update(); break;
	}
}

// Gives the identity, which means no movement, when the path leads to no animation tree, or the
// tree is inactive or has no root motion track.
Transform RootMotionView::_get_motion() {
	const AnimationTree *tree = cast_to<AnimationTree>(get_node_or_null(animation_path));
	if (!tree || !tree->is_active() || tree->get_root_motion_track().is_empty()) {
		return Transform();
	}
	const AnimationTree::AnimationProcessMode mode = tree->get_process_mode();
	// Exactly one of the two kinds of frame is left on, so that a step isn't applied twice. A tree
	// that is advanced by hand leaves the choice as it was.
	if (mode != AnimationTree::ANIMATION_PROCESS_MANUAL) {
		set_process_internal(mode == AnimationTree::ANIMATION_PROCESS_IDLE);
		set_physics_process_internal(mode == AnimationTree::ANIMATION_PROCESS_PHYSICS);
	}
	return tree->get_root_motion_transform();
}

void RootMotionView::_update() {
	Transform motion = _get_motion();
	// A grid that stands still isn't written again, unless a setting has changed or the node has
	// just entered the tree.
	if (!redraw_pending && motion == Transform()) {
		return;
	}
	redraw_pending = false;
	// Takes the scale out before the step is inverted. Otherwise it would pile up in
	// `grid_transform` and change the size of the cells.
	motion.orthonormalize();
	grid_transform = motion.affine_inverse() * grid_transform;
	Vector3 &origin = grid_transform.origin;
	if (cell_size != 0) {
		// Keeps the origin within one cell, so that it doesn't grow with the distance walked. With
		// cells of 1, a step of 0.25 along z takes the origin from 0 to -0.25, which wraps to
		// 0.75. A grid that isn't turned looks the same after a shift by a whole cell.
		origin.x = Math::fposmod(origin.x, cell_size);
		origin.z = Math::fposmod(origin.z, cell_size);
	}
	if (zero_y) {
		origin.y = 0;
	}
	_redraw();
}

void RootMotionView::_redraw() {
	VisualServer *server = VisualServer::get_singleton();
	server->immediate_clear(grid_immediate);
	// More lines than these are one grey surface.
	const double cells = radius / cell_size + 1.0;
	// Written as a negation so that NaN fails as well, which 0 / 0 gives. A cell size of 0 with a
	// positive radius gives infinity and is refused too. The old lines are already cleared by
	// then, so the grid vanishes.
	if (!(cells >= 1 && cells <= 1000)) {
		return;
	}
	// A radius of 10 with cells of 1 gives 11, so i and j run from -11 to 10: 22 by 22 cells with
	// two lines each.
	const int count = int(cells);
	server->immediate_begin(grid_immediate, VisualServer::PRIMITIVE_LINES);
	const auto add_point = [&](const Vector3 &p_point) {
		Color faded = color;
		// Alpha falls evenly with the distance from the node's origin: with a radius of 10, a
		// point 5 away has half of it, and points from 10 on have none.
		faded.a *= MAX(0.0, 1.0 - p_point.length() / radius);
		server->immediate_color(grid_immediate, faded);
		server->immediate_vertex(grid_immediate, p_point);
	};
	// Each cell draws only the two sides that meet in its corner; the neighbours draw the other
	// two. This way no line is drawn twice.
	for (int i = -count; i < count; ++i) {
		for (int j = -count; j < count; ++j) {
			const Vector3 corner = grid_transform.xform(Vector3(i * cell_size, 0, j * cell_size));
			add_point(corner);
			add_point(grid_transform.xform(Vector3((i + 1) * cell_size, 0, j * cell_size)));
			add_point(corner);
			add_point(grid_transform.xform(Vector3(i * cell_size, 0, (j + 1) * cell_size)));
		}
	}
	server->immediate_end(grid_immediate);
}

void RootMotionView::set_animation_path(const NodePath &p_path) {
	animation_path = p_path;
	redraw_pending = true;
}

void RootMotionView::set_color(const Color &p_color) {
	color = p_color;
	redraw_pending = true;
}

void RootMotionView::set_cell_size(float p_size) {
	cell_size = p_size;
	redraw_pending = true;
}

void RootMotionView::set_radius(float p_radius) {
	radius = p_radius;
	redraw_pending = true;
}

void RootMotionView::_bind_methods() {
	ClassDB::bind_method({ "set_animation_path", "path" }, &RootMotionView::set_animation_path);
	ClassDB::bind_method({ "get_animation_path" }, &RootMotionView::get_animation_path);
	ClassDB::bind_method({ "set_color", "color" }, &RootMotionView::set_color);
	ClassDB::bind_method({ "get_color" }, &RootMotionView::get_color);
	ClassDB::bind_method({ "set_cell_size", "size" }, &RootMotionView::set_cell_size);
	ClassDB::bind_method({ "get_cell_size" }, &RootMotionView::get_cell_size);
	ClassDB::bind_method({ "set_radius", "size" }, &RootMotionView::set_radius);
	ClassDB::bind_method({ "get_radius" }, &RootMotionView::get_radius);
	ClassDB::bind_method({ "set_zero_y", "enable" }, &RootMotionView::set_zero_y);
	ClassDB::bind_method({ "get_zero_y" }, &RootMotionView::get_zero_y);

	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "animation_path", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "AnimationTree"),
			"set_animation_path", "get_animation_path");
	BIND_PROPERTY(PropertyInfo(Variant::COLOR, "color"), "set_color", "get_color");
	// The range guides only the inspector. `set_cell_size` takes any value from code, so `_update`
	// and `_redraw` check for themselves what they can work with.
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "cell_size", PROPERTY_HINT_RANGE, "0.1,16,0.01,or_greater"), "set_cell_size", "get_cell_size");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, "0.1,16,0.01,or_greater"), "set_radius", "get_radius");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "zero_y"), "set_zero_y", "get_zero_y");
}
