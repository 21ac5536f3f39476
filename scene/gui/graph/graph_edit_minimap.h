// Shows the whole area that a `GraphEdit` can scroll to, small, with a frame around what is in view. A click there moves the view, and
// the handle in the corner changes the size.
//
// The graph is scaled to fit and lies in the middle. What is clicked counts from the last drawing.
#pragma once

#include "scene/gui/controls/child_part.h"
#include "scene/gui/controls/control.h"

class GraphEdit;

class GraphEditMinimap : public Control {
	OBJECT_CLASS(GraphEditMinimap, Control);

	friend class GraphEdit;

	const ChildPart<GraphEdit> graph_edit;
	const Vector2 frame_margin = Vector2(5, 5);
	// Where the map lies in this control, how much of the graph's space it shows, and how much of that is empty before the graph.
	Vector2 map_origin = frame_margin;
	Vector2 map_extent = Vector2(1, 1);
	Vector2 map_slack;
	// In the graph's space: from its corner, and the size.
	Vector2 view_position = Vector2(100, 50);
	Vector2 view_size = Vector2(200, 200);
	bool map_pressed = false;
	bool map_resizing = false;

	void refresh_mapping();
	Vector2 _get_map_area_size() const;
	Vector2 _graph_to_map(const Vector2 &p_position) const { return p_position * _get_map_area_size() / map_extent; }
	Vector2 _map_to_graph(const Vector2 &p_position) const { return p_position * map_extent / _get_map_area_size(); }
	Rect2 _get_view_rect() const;
	void _center_view_on(const Vector2 &p_position);
	void _gui_input(const Ref<InputEvent> &p_event);

protected:
	static void _bind_methods();

public:
	explicit GraphEditMinimap(GraphEdit *p_edit);
};
