/*
 * Tells the server whether and where to copy the screen for this item. Each change of the mode or
 * the rectangle sends the whole setting again through _update_copy_mode().
 */
#include "scene/2d/drawing/back_buffer_copy.h"

#include "core/object/class_db.h"

BackBufferCopy::BackBufferCopy() {
	// The defaults already ask for a copy, so they are sent at once, provided that a server
	// exists.
	if (VisualServer::get_singleton()) {
		_update_copy_mode();
	}
}

void BackBufferCopy::_update_copy_mode() {
	VisualServer *server = VisualServer::get_singleton();
	switch (copy_mode) {
		case COPY_MODE_DISABLED: server->canvas_item_set_copy_to_backbuffer(get_canvas_item(), false, Rect2()); break;
		case COPY_MODE_RECT: server->canvas_item_set_copy_to_backbuffer(get_canvas_item(), true, rect); break;
		// An empty rectangle stands for the whole viewport, so `rect` is kept but not used in this
		// mode.
		case COPY_MODE_VIEWPORT: server->canvas_item_set_copy_to_backbuffer(get_canvas_item(), true, Rect2()); break;
	}
}

void BackBufferCopy::set_rect(const Rect2 &p_rect) {
	rect = p_rect;
	_update_copy_mode();
}

void BackBufferCopy::set_copy_mode(CopyMode p_mode) {
	copy_mode = p_mode;
	_update_copy_mode();
}

void BackBufferCopy::_bind_methods() {
	ClassDB::bind_method({ "set_rect", "rect" }, &BackBufferCopy::set_rect);
	ClassDB::bind_method({ "get_rect" }, &BackBufferCopy::get_rect);
	ClassDB::bind_method({ "set_copy_mode", "copy_mode" }, &BackBufferCopy::set_copy_mode);
	ClassDB::bind_method({ "get_copy_mode" }, &BackBufferCopy::get_copy_mode);

	// The names must stay in the order of CopyMode, since their position is the stored value.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "copy_mode", PROPERTY_HINT_ENUM, "Disabled,Rect,Viewport"), "set_copy_mode", "get_copy_mode");
	BIND_PROPERTY(PropertyInfo(Variant::RECT2, "rect"), "set_rect", "get_rect");

	BIND_ENUM_CONSTANT(COPY_MODE_DISABLED);
	BIND_ENUM_CONSTANT(COPY_MODE_RECT);
	BIND_ENUM_CONSTANT(COPY_MODE_VIEWPORT);
}
