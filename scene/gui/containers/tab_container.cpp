/*
 * Shows one page among the child controls, fits it below the header and keeps what belongs to a
 * tab in the page's metadata. current_tab counts only children that as_page() accepts, so the page
 * behind it is searched for on each request. Choosing a tab sets the index first, then hides and
 * shows the pages, and signals last; after a removal _update_current_tab() puts the index right a
 * little later. Showing, moving and signalling may run code that frees the container or a page,
 * which is why object guards and IDs are used around them.
 */
#include "scene/gui/containers/tab_container.h"

#include "core/input/input_event.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/gui/controls/look.h"
#include "scene/gui/popups/popup.h"
#include "scene/tree/call_soon.h"

// Takes the highlight off the header buttons when the pointer leaves. The method is found by name,
// so it has to stay bound in _bind_methods().
TabContainer::TabContainer() { connect("mouse_exited"_name, this, "_on_mouse_exited"_name); }

// Null for a child that has no tab.
static Control *as_page(Node *p_child) {
	Control *page = Object::cast_to<Control>(p_child);
	return page && !page->is_toplevel_in_tree() ? page : nullptr;
}

// The pointers hold only until something frees a page. Whoever calls into pages in a way that may
// do so should keep IDs instead, as _update_tab_visibility() does.
TabContainer::Pages TabContainer::_collect_tabs() const {
	Pages pages;
	pages.reserve(get_child_count());
	for (int i = 0; i < get_child_count(); ++i) {
		if (Control *page = as_page(get_child(i))) {
			pages.push_back(page);
		}
	}
	return pages;
}

int TabContainer::get_tab_count() const {
	int count = 0;
	for (int i = 0; i < get_child_count(); ++i) {
		count += as_page(get_child(i)) != nullptr;
	}
	return count;
}

// `tab` counts the pages passed so far. With a child that is no control, then A and B, index 1
// returns B. A negative index never enters the loop and gives null.
Control *TabContainer::get_tab_control(int p_idx) const {
	for (int i = 0, tab = 0; i < get_child_count() && tab <= p_idx; ++i) {
		Control *page = as_page(get_child(i));
		if (page && tab++ == p_idx) {
			return page;
		}
	}
	return nullptr;
}

// The largest of the three boxes counts, so the header keeps its height when another tab becomes
// current or disabled.
static float get_tallest_tab_box(const Control *p_container) {
	const float background = get_box_size(p_container->get_stylebox("tab_bg"_name)).y;
	const float front = get_box_size(p_container->get_stylebox("tab_fg"_name)).y;
	return MAX(MAX(background, front), get_box_size(p_container->get_stylebox("tab_disabled"_name)).y);
}

static float get_font_height(const Control *p_container) {
	const Ref<Font> font = p_container->get_font("font"_name);
	return font.is_valid() ? font->get_height() : 0;
}

Ref<Texture> TabContainer::_get_page_icon(const Control *p_page) {
	// Asked of every page whenever one is added.
	static const String key = "_tab_icon";
	return p_page->has_meta(key) ? Ref<Texture>(p_page->get_meta(key)) : Ref<Texture>();
}

// A missing entry counts as false.
bool TabContainer::_has_flag(const Control *p_page, const char *p_key) { return p_page->has_meta(p_key) && bool(p_page->get_meta(p_key)); }

// The tallest box plus the tallest content, be it the font or an icon of any page. A box of 8, a
// font of 14 and an icon of 16 make 24. Without visible tabs it is 0 and the pages move up.
int TabContainer::_get_header_height() const {
	if (!tabs_visible) {
		return 0;
	}
	float content = to_pixels(get_font_height(this));
	for (int i = 0; i < get_child_count(); ++i) {
		if (const Control *page = as_page(get_child(i))) {
			content = MAX(content, get_picture_size(_get_page_icon(page)).y);
		}
	}
	return to_pixels(get_tallest_tab_box(this)) + to_pixels(content);
}

// Below the header, within the panel.
void TabContainer::_fit_page(Control *p_page) {
	// With a header of 24 and panel margins of 4, the page begins at (4, 28) and ends at (-4, -4).
	// The end is negative because it is measured from the far corner, to which the anchors tie it.
	// The anchors have to be set first, as both offsets start from them.
	const Ref<StyleBox> panel = get_stylebox("panel"_name);
	const float top = _get_header_height();
	const ObjectGuard guard(this);
	const ObjectGuard page_guard(p_page);
	p_page->set_anchors_preset(PRESET_WIDE);
	// Each setter may free the container or the page, so both are asked for again before the next
	// one.
	if (guard && page_guard) {
		p_page->set_begin(Point2(get_box_margin(panel, MARGIN_LEFT), top + get_box_margin(panel, MARGIN_TOP)));
	}
	if (guard && page_guard) {
		p_page->set_end(Point2(-get_box_margin(panel, MARGIN_RIGHT), -get_box_margin(panel, MARGIN_BOTTOM)));
	}
}

// The others are fitted when they are chosen.
void TabContainer::_fit_current_page() {
	if (Control *page = get_current_tab_control()) {
		_fit_page(page);
	}
}

void TabContainer::_update_tab_visibility() {
	const ObjectGuard guard(this);
	// A copy, because hiding and showing may run code that chooses another tab; this pass then
	// still treats all pages by the same index.
	const int shown_tab = current_tab;
	// IDs rather than pointers, since hiding one page may free or remove another. A page that has
	// gone is passed over, and the rest keep the index they had at the start.
	LocalVector<ObjectID> pages;
	for (const Control *page : _collect_tabs()) {
		pages.push_back(page->get_instance_id());
	}
	for (uint32_t i = 0; guard && i < pages.size(); ++i) {
		Control *page = _find_child_by_id(pages[i]);
		if (!page) {
			continue;
		}
		if (int(i) != shown_tab) {
			page->hide();
			continue;
		}
		// Shown before it is fitted, and showing may free it.
		const ObjectGuard page_guard(page);
		page->show();
		if (guard && page_guard) {
			_fit_page(page);
		}
	}
}

// An index out of range changes nothing. "tab_selected" comes even when the tab was current
// already, "tab_changed" only for a different one. Going from 0 to 2 makes previous_tab 0;
// choosing 2 again leaves it at 0 and emits only "tab_selected".
void TabContainer::set_current_tab(int p_current) {
	FAIL_INDEX(p_current, get_tab_count());
	const int pending_previous = current_tab;
	const ObjectGuard guard(this);
	// Has to be set before _update_tab_visibility(), which reads it to decide what to show.
	current_tab = p_current;
	update();
	_update_tab_visibility();
	if (!guard) {
		return;
	}
	// Before the signals, so that their receivers already find the new value.
	if (pending_previous != p_current) {
		previous_tab = pending_previous;
	}
	emit_signal("tab_selected"_name, p_current);
	if (guard && pending_previous != p_current) {
		emit_signal("tab_changed"_name, p_current);
	}
}

void TabContainer::on_child_added(Node *p_child) {
	const ObjectGuard guard(this);
	const ObjectGuard page_guard(p_child);
	Container::on_child_added(p_child);
	Control *page = guard && page_guard ? cast_to<Control>(p_child) : nullptr;
	if (!page || page->is_set_as_toplevel()) {
		return;
	}
	// The new child is counted already, so 1 means that it is the only page. It becomes the
	// current one; later ones are hidden and leave the choice alone.
	const bool is_first = get_tab_count() == 1;
	if (is_first) {
		current_tab = previous_tab = 0;
		page->show();
	} else {
		page->hide();
	}
	if (guard && page_guard) {
		_fit_page(page);
	}
	// An icon that the page brings along can make the header taller, which moves the page that is
	// shown.
	if (guard && page_guard && !is_first && _get_page_icon(page).is_valid()) {
		_fit_current_page();
	}
	if (guard && page_guard) {
		update();
		// A tab without a title of its own shows the page's name, so a new name needs a drawing.
		page->connect("renamed"_name, this, "_child_renamed_callback"_name);
		// The first page becomes current without set_current_tab(), so the signal is sent from
		// here, and without "tab_selected".
		if (is_first) {
			emit_signal("tab_changed"_name, current_tab);
		}
	}
}

void TabContainer::on_child_removed(Node *p_child) {
	Container::on_child_removed(p_child);
	if (!cast_to<Control>(p_child)) {
		return;
	}
	// Until this runs, current_tab may lie behind the last tab, and get_current_tab_control() then
	// returns null.
	call_soon(this, "_update_current_tab"_name);
	// One that came as top-level has none.
	if (p_child->is_connected("renamed"_name, this, "_child_renamed_callback"_name)) {
		p_child->disconnect("renamed"_name, this, "_child_renamed_callback"_name);
	}
	update();
}

void TabContainer::_update_current_tab() {
	// With three tabs and the last one current, removing it gives MIN(2, 1) = 1. With no tab left
	// the result is -1, which becomes 0 without any signal. As the index is changed before
	// set_current_tab() is called, that sees no difference: it emits only "tab_selected" and keeps
	// previous_tab.
	current_tab = MIN(current_tab, get_tab_count() - 1);
	if (current_tab < 0) {
		current_tab = 0;
	} else {
		set_current_tab(current_tab);
	}
}

void TabContainer::_on_theme_changed() {
	if (get_tab_count() > 0) {
		update();
		// Also fits the current page again, whose place depends on the theme's font, boxes and
		// panel.
		_update_tab_visibility();
	}
}

void TabContainer::_notification(int p_what) {
	switch (p_what) {
		// Only the row of tabs needs care here; the pages follow the new size by their anchors.
		case NOTIFICATION_RESIZED: _show_tabs_before(); break;
		case NOTIFICATION_DRAW: _draw(); break;
		case NOTIFICATION_THEME_CHANGED:
			minimum_size_changed();
			// When the pages have the new theme, too.
			call_soon(this, "_on_theme_changed"_name);
			break;
		case NOTIFICATION_TRANSLATION_CHANGED:
			minimum_size_changed();
			update();
			break;
	}
}

// Takes the largest width and the largest height, even from different pages: 100x50 and 80x70 need
// 100x70, plus header and panel. Hidden pages count only if use_hidden_tabs_for_min_size is set;
// otherwise the minimum can change with the current tab.
Size2 TabContainer::get_minimum_size() const {
	Size2 size;
	for (const Control *page : _collect_tabs()) {
		if (page->is_visible_in_tree() || use_hidden_tabs_for_min_size) {
			const Size2 minimum = page->get_combined_minimum_size();
			size = Size2(MAX(size.x, minimum.x), MAX(size.y, minimum.y));
		}
	}
	if (tabs_visible) {
		size.y += get_tallest_tab_box(this) + get_font_height(this);
	}
	return size + get_box_size(get_stylebox("panel"_name));
}

void TabContainer::collect_translatable_strings(List<String> *p_strings) const {
	Container::collect_translatable_strings(p_strings);
	for (const Control *page : _collect_tabs()) {
		// Only titles that were set are collected, not the names of pages.
		if (page->has_meta("_tab_name") && !String(page->get_meta("_tab_name")).empty()) {
			p_strings->push_back(page->get_meta("_tab_name"));
		}
	}
}

void TabContainer::_set_tab_meta(Control *p_page, const char *p_key, const Variant &p_value) {
	p_page->set_meta(p_key, p_value);
	update();
}

void TabContainer::set_tab_title(int p_tab, const String &p_title) {
	Control *child = get_tab_control(p_tab);
	FAIL_IF(!child);
	_set_tab_meta(child, "_tab_name", p_title);
}

String TabContainer::get_tab_title(int p_tab) const {
	const Control *child = get_tab_control(p_tab);
	FAIL_IF_V(!child, "");
	// Once a title is set it takes the place of the name, and renaming the page no longer changes
	// it.
	return child->has_meta("_tab_name") ? String(child->get_meta("_tab_name")) : String(child->get_name());
}

void TabContainer::set_tab_icon(int p_tab, const Ref<Texture> &p_icon) {
	Control *child = get_tab_control(p_tab);
	FAIL_IF(!child);
	// Measured before the icon changes. The page is moved only if the header's height differs,
	// which a small icon beside a taller font doesn't cause.
	const int old_height = _get_header_height();
	_set_tab_meta(child, "_tab_icon", p_icon);
	if (_get_header_height() != old_height) {
		_fit_current_page();
	}
}

Ref<Texture> TabContainer::get_tab_icon(int p_tab) const {
	const Control *child = get_tab_control(p_tab);
	FAIL_IF_V(!child, Ref<Texture>());
	return _get_page_icon(child);
}

void TabContainer::set_tab_disabled(int p_tab, bool p_disabled) {
	Control *child = get_tab_control(p_tab);
	FAIL_IF(!child);
	// Only marks the tab. set_current_tab() doesn't ask for the mark, so code can still choose a
	// disabled tab, and a current one stays current.
	_set_tab_meta(child, "_tab_disabled", p_disabled);
}

bool TabContainer::get_tab_disabled(int p_tab) const {
	const Control *child = get_tab_control(p_tab);
	FAIL_IF_V(!child, false);
	return _has_flag(child, "_tab_disabled");
}

bool TabContainer::get_tab_hidden(int p_tab) const {
	const Control *child = get_tab_control(p_tab);
	FAIL_IF_V(!child, false);
	return _has_flag(child, "_tab_hidden");
}

void TabContainer::set_tab_align(TabAlign p_align) {
	// 3 is the number of values in TabAlign and has to grow with it.
	FAIL_INDEX(p_align, 3);
	tab_align = p_align;
	update();
}

void TabContainer::set_tabs_visible(bool p_visible) {
	if (tabs_visible == p_visible) {
		return;
	}
	tabs_visible = p_visible;
	update();
	minimum_size_changed();
	// The panel's own margin comes with the next change of tabs.
	const float top = _get_header_height();
	const ObjectGuard guard(this);
	// Count and page are asked for anew in each round, because set_margin() may run code that adds
	// or removes children. Hidden pages are moved, too.
	for (int i = 0; guard && i < get_tab_count(); ++i) {
		get_tab_control(i)->set_margin(MARGIN_TOP, top);
	}
}

void TabContainer::set_all_tabs_in_front(bool p_in_front) {
	if (all_tabs_in_front != p_in_front) {
		all_tabs_in_front = p_in_front;
		update();
	}
}

void TabContainer::set_popup(Node *p_popup) {
	FAIL_NULL(p_popup);
	// Only the ID is kept, so the popup isn't owned and may be freed elsewhere. A node that is no
	// Popup clears the earlier choice, while null is refused and leaves it.
	popup_id = p_popup->is_class("Popup") ? p_popup->get_instance_id() : 0;
	update();
}

Popup *TabContainer::get_popup() const {
	if (popup_id == 0) {
		return nullptr;
	}
	Popup *popup = cast_to<Popup>(ObjectDB::get_instance(popup_id));
	if (!popup) {
		PRINT_ERROR("Popup assigned to TabContainer is gone!");
		// Forgetting the ID makes the error appear once and not with each call. That is why
		// popup_id is mutable.
		popup_id = 0;
	}
	return popup;
}

void TabContainer::_bind_methods() {
	ClassDB::bind_method({ "_gui_input" }, &TabContainer::_gui_input);
	ClassDB::bind_method({ "get_tab_count" }, &TabContainer::get_tab_count);
	ClassDB::bind_method({ "set_current_tab", "tab_idx" }, &TabContainer::set_current_tab);
	ClassDB::bind_method({ "get_current_tab" }, &TabContainer::get_current_tab);
	ClassDB::bind_method({ "get_previous_tab" }, &TabContainer::get_previous_tab);
	ClassDB::bind_method({ "get_current_tab_control" }, &TabContainer::get_current_tab_control);
	ClassDB::bind_method({ "get_tab_control", "tab_idx" }, &TabContainer::get_tab_control);
	ClassDB::bind_method({ "set_tab_align", "align" }, &TabContainer::set_tab_align);
	ClassDB::bind_method({ "get_tab_align" }, &TabContainer::get_tab_align);
	ClassDB::bind_method({ "set_tabs_visible", "visible" }, &TabContainer::set_tabs_visible);
	ClassDB::bind_method({ "are_tabs_visible" }, &TabContainer::are_tabs_visible);
	ClassDB::bind_method({ "set_all_tabs_in_front", "is_front" }, &TabContainer::set_all_tabs_in_front);
	ClassDB::bind_method({ "is_all_tabs_in_front" }, &TabContainer::is_all_tabs_in_front);
	ClassDB::bind_method({ "set_tab_title", "tab_idx", "title" }, &TabContainer::set_tab_title);
	ClassDB::bind_method({ "get_tab_title", "tab_idx" }, &TabContainer::get_tab_title);
	ClassDB::bind_method({ "set_tab_icon", "tab_idx", "icon" }, &TabContainer::set_tab_icon);
	ClassDB::bind_method({ "get_tab_icon", "tab_idx" }, &TabContainer::get_tab_icon);
	ClassDB::bind_method({ "set_tab_disabled", "tab_idx", "disabled" }, &TabContainer::set_tab_disabled);
	ClassDB::bind_method({ "get_tab_disabled", "tab_idx" }, &TabContainer::get_tab_disabled);
	ClassDB::bind_method({ "set_popup", "popup" }, &TabContainer::set_popup);
	ClassDB::bind_method({ "get_popup" }, &TabContainer::get_popup);
	ClassDB::bind_method({ "set_drag_to_rearrange_enabled", "enabled" }, &TabContainer::set_drag_to_rearrange_enabled);
	ClassDB::bind_method({ "get_drag_to_rearrange_enabled" }, &TabContainer::get_drag_to_rearrange_enabled);
	ClassDB::bind_method({ "set_tabs_rearrange_group", "group_id" }, &TabContainer::set_tabs_rearrange_group);
	ClassDB::bind_method({ "get_tabs_rearrange_group" }, &TabContainer::get_tabs_rearrange_group);
	ClassDB::bind_method({ "set_use_hidden_tabs_for_min_size", "enabled" }, &TabContainer::set_use_hidden_tabs_for_min_size);
	ClassDB::bind_method({ "get_use_hidden_tabs_for_min_size" }, &TabContainer::get_use_hidden_tabs_for_min_size);
	// This one and the next three are reached by name, through connect() and call_soon(), so the
	// strings here have to match those used there.
	ClassDB::bind_method({ "_child_renamed_callback" }, &TabContainer::_child_renamed_callback);
	ClassDB::bind_method({ "_on_theme_changed" }, &TabContainer::_on_theme_changed);
	ClassDB::bind_method({ "_on_mouse_exited" }, &TabContainer::_on_mouse_exited);
	ClassDB::bind_method({ "_update_current_tab" }, &TabContainer::_update_current_tab);

	BIND_SIGNAL(MethodInfo("tab_changed", PropertyInfo(Variant::INT, "tab")));
	BIND_SIGNAL(MethodInfo("tab_selected", PropertyInfo(Variant::INT, "tab")));
	BIND_SIGNAL(MethodInfo("pre_popup_pressed"));

	// The names follow the order of TabAlign.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "tab_align", PROPERTY_HINT_ENUM, "Left,Center,Right"), "set_tab_align", "get_tab_align");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "current_tab", PROPERTY_HINT_RANGE, "-1,4096,1", PROPERTY_USAGE_EDITOR), "set_current_tab",
			"get_current_tab");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "tabs_visible"), "set_tabs_visible", "are_tabs_visible");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "all_tabs_in_front"), "set_all_tabs_in_front", "is_all_tabs_in_front");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "drag_to_rearrange_enabled"), "set_drag_to_rearrange_enabled", "get_drag_to_rearrange_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_hidden_tabs_for_min_size"), "set_use_hidden_tabs_for_min_size",
			"get_use_hidden_tabs_for_min_size");

	BIND_ENUM_CONSTANT(ALIGN_LEFT);
	BIND_ENUM_CONSTANT(ALIGN_CENTER);
	BIND_ENUM_CONSTANT(ALIGN_RIGHT);
}
