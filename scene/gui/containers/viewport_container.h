// Shows the viewports below it, and passes the events of its own viewport on to them.
#pragma once

#include "scene/gui/controls/container.h"

class Viewport;

class ViewportContainer : public Container {
	OBJECT_CLASS(ViewportContainer, Container);

	bool stretch = false;
	int shrink = 1;

	// Those of a stretching container. New ones are those without a size.
	void _resize_viewports(bool p_only_new = false);
	// Calls for the viewports below, until a call frees the container.
	template <typename Call>
	void _for_each_viewport(Call p_call) const;
	// Nodes below hear of everything; controls and objects leave to others what happens beside the container or in front of it.
	bool _is_for_others(const InputEvent *p_event);
	bool _is_seen_at(const Vector2 &p_point) const;
	void _forward(const Ref<InputEvent> &p_event, void (Viewport::*p_take)(const Ref<InputEvent> &));

	void _input(const Ref<InputEvent> &p_event);
	void _unhandled_input(const Ref<InputEvent> &p_event);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	void on_child_added(Node *p_child) override;

public:
	ViewportContainer();

	Size2 get_minimum_size() const override;

	// Gives the viewports the container's size: those without a size at once, the others with its next change.
	void set_stretch(bool p_enable);
	bool is_stretch_enabled() const { return stretch; }
	// How many pixels of the container one of a stretched viewport covers.
	void set_stretch_shrink(int p_shrink);
	int get_stretch_shrink() const { return shrink; }

	// From pixels of the viewports below to the viewport that holds the container.
	Transform2D get_viewports_transform() const;
};
