/*
 * Stores theme items in one map for each kind, looks them up with fallbacks, and carries news of
 * changes to controls. Item setters go through _store(), which keeps the theme connected to the
 * resources it holds, and then emit "changed" or only queue a telling. A queued telling comes back
 * through _notification(), which tells the registered controls and, for the project's theme,
 * arranges for the whole tree to be told at the next idle frame. Resource lookups that end in a
 * fallback have the program's defaults made first. Property paths are split into class, kind and
 * name and lead to the same setters and maps.
 */
#include "scene/gui/theme.h"

#include "core/base/first_use.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/message_queue.h"
#include "core/object/object_freeing.h"
#include "core/object/shared_lists_lock.h"
#include "scene/gui/controls/control.h"
#include "scene/tree/scene_tree.h"

static Ref<Theme> default_theme;
static Ref<Theme> project_theme;
static Ref<Texture> fallback_icon;
static Ref<StyleBox> fallback_style;
static Ref<Font> fallback_font;
static std::atomic<void (*)()> default_maker = nullptr;
static FirstUse<bool> are_defaults_made;

static void make_defaults() {
	if (likely(are_defaults_made.is_made())) {
		return;
	}
	are_defaults_made.get([] {
		// The pointer is read once into make, so the one tested is the one called. Without a maker
		// the defaults still count as made, and stay as they were set.
		if (void (*const make)() = default_maker) {
			make();
		}
		return true;
	});
}

void Theme::set_default_maker(void (*p_make)()) {
	default_maker = p_make;
	// Has the next lookup run the new maker, even if an earlier one already had its turn.
	are_defaults_made.expire();
}

const Ref<Theme> &Theme::get_default() {
	make_defaults();
	return default_theme;
}

const Ref<Theme> &Theme::get_project_default() { return project_theme; }
void Theme::set_default(const Ref<Theme> &p_theme) { default_theme = p_theme; }
void Theme::set_project_default(const Ref<Theme> &p_theme) { project_theme = p_theme; }
void Theme::set_fallback_icon(const Ref<Texture> &p_icon) { fallback_icon = p_icon; }
void Theme::set_fallback_style(const Ref<StyleBox> &p_style) { fallback_style = p_style; }
void Theme::set_fallback_font(const Ref<Font> &p_font) { fallback_font = p_font; }

void Theme::_heed_changes_of(const Ref<Resource> &p_resource) {
	if (p_resource.is_valid()) {
		// Counted, because one resource can be stored under several names or be the default font
		// as well. A texture under two names is connected twice, and clearing one name leaves it
		// heard. Each call needs its match in _ignore_changes_of().
		p_resource->connect(CoreNames::get_singleton()->changed, this, "_emit_theme_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	}
}

void Theme::_ignore_changes_of(const Ref<Resource> &p_resource) {
	if (p_resource.is_valid()) {
		p_resource->disconnect(CoreNames::get_singleton()->changed, this, "_emit_theme_changed");
	}
}

void Theme::add_control(const Control *p_control) {
	const SharedListsLock lock;
	// Keeps the id, not the pointer, so that a control that has since been freed can be recognised
	// when its turn comes.
	controls.insert(p_control->get_instance_id());
}

void Theme::remove_control(const Control *p_control) {
	const SharedListsLock lock;
	controls.erase(p_control->get_instance_id());
}

static constexpr int NOTIFICATION_TELL_CONTROLS = 2000;
static constexpr int NOTIFICATION_TELL_ALL_CONTROLS = 2001;

// Controls that have the theme hear the signal.
void Theme::_emit_theme_changed() {
	emit_changed();
	if (this == project_theme.ptr()) {
		ask_to_tell_controls();
	}
}

void Theme::ask_to_tell_controls() {
	{
		// The lock covers only the look at controls and is released before the message queue is
		// called. The project's theme goes on even with no control registered, since its news is
		// for the whole tree.
		const SharedListsLock lock;
		if (controls.empty() && this != project_theme.ptr()) {
			return;
		}
	}
	telling.ask([this] { return MessageQueue::get_singleton()->push_notification(get_instance_id(), NOTIFICATION_TELL_CONTROLS); });
}

void Theme::_tell_controls() {
	Set<ObjectID> told;
	{
		// Works on a copy, so that the lock isn't held while controls run their own code, which
		// may register or remove controls and so change the set under the loop.
		const SharedListsLock lock;
		told = controls;
	}
	for (const ObjectID id : told) {
		if (const CallTarget control{ id }) {
			static_cast<Control *>(control.get())->tell_theme_change();
		}
	}
}

// Children first.
static void list_controls(Node *p_at, LocalVector<ObjectID> &r_controls) {
	// Nodes that aren't controls are left out themselves, but the walk goes on through them to
	// controls further down.
	for (int i = 0; i < p_at->get_child_count(); ++i) {
		list_controls(p_at->get_child(i), r_controls);
	}
	if (Object::cast_to<Control>(p_at)) {
		r_controls.push_back(p_at->get_instance_id());
	}
}

static void tell_all_controls(const SceneTree &p_tree) {
	LocalVector<ObjectID> told;
	// All ids are gathered before the first is told, because a control may add, move or free nodes
	// in answer, which would upset a walk in progress.
	list_controls(p_tree.get_root(), told);
	for (const ObjectID id : told) {
		if (const CallTarget control{ id }) {
			control->notification(Control::NOTIFICATION_THEME_CHANGED);
		}
	}
}

void Theme::_notification(int p_what) {
	SceneTree *tree = SceneTree::get_singleton();
	if (p_what == NOTIFICATION_TELL_ALL_CONTROLS && tree) {
		tell_all_controls(*tree);
	} else if (p_what == NOTIFICATION_TELL_CONTROLS && telling.end()) {
		// The request was closed by end() in the condition, before anyone is told, so that one
		// made during the telling counts as new. If a control sets another colour each time it's
		// told, this round runs, then the second, and then it stops.
		_tell_controls();
		// What they change in turn is told, too, but no more than once: two that disagree would go on for ever.
		if (telling.end()) {
			_tell_controls();
			telling.end();
		}
		// The project's theme counts for all controls. They hear of it once a frame, for the same reason.
		if (this == project_theme.ptr() && tree && !tree->is_connected("idle_frame", this, "notification")) {
			// One-shot, so the connection is gone after it fires and the next change can make a
			// new one. Until then the check above keeps it single: three flushes within a frame
			// lead to one telling of the tree.
			tree->connect("idle_frame", this, "notification", { NOTIFICATION_TELL_ALL_CONTROLS }, CONNECT_ONESHOT);
		}
	}
}

// Null if either the class or the name is unknown; neither lookup adds an entry. The pointer goes
// into the map itself, so it must not be kept across a change to the items.
template <typename T>
const T *Theme::_find(const Items<T> &p_items, const StringName &p_name, const StringName &p_type) {
	const HashMap<StringName, T> *items = p_items.getptr(p_type);
	return items ? items->getptr(p_name) : nullptr;
}

// Passes over an empty resource as if the item weren't there, so that getters go on to the
// fallback. _get() uses _find() instead, as it needs the item as stored.
template <typename T>
const T *Theme::_find_resource(const Items<T> &p_items, const StringName &p_name, const StringName &p_type) {
	const T *found = _find(p_items, p_name, p_type);
	return found && found->is_valid() ? found : nullptr;
}

// Returns the old value, unless the item is new.
template <typename T>
std::optional<T> Theme::_store(Items<T> &r_items, const StringName &p_name, const StringName &p_type, const T &p_value) {
	HashMap<StringName, T> &items = r_items[p_type];
	T *slot = items.getptr(p_name);
	const bool is_new = !slot;
	if (is_new) {
		slot = &items[p_name];
	}
	// old keeps the former resource alive until it has been disconnected, even if the map held the
	// last reference to it.
	T old = std::exchange(*slot, p_value);
	// Decided at compile time: references have is_valid() and need their connections moved,
	// colours and numbers don't. Storing the same resource again takes off one connection and adds
	// one, so the count stays right.
	if constexpr (requires { p_value.is_valid(); }) {
		_ignore_changes_of(old);
		_heed_changes_of(p_value);
	}
	return is_new ? std::nullopt : std::optional<T>(std::move(old));
}

template <typename T>
void Theme::_set_item(Items<T> &r_items, const StringName &p_name, const StringName &p_type, const T &p_value) {
	// A new "font_color" emits "changed"; red over blue only asks for the controls to be told; red
	// over red does nothing.
	const std::optional<T> old = _store(r_items, p_name, p_type, p_value);
	if (!old) {
		_emit_theme_changed();
	} else if (*old != p_value) {
		ask_to_tell_controls();
	}
}

template <typename T>
void Theme::_erase(Items<T> &r_items, const StringName &p_name, const StringName &p_type) {
	// Both uses of [] would add what's missing, so callers check first that class and name exist.
	HashMap<StringName, T> &items = r_items[p_type];
	// A copy, because erase() destroys the one in the map and the resource still has to be
	// disconnected.
	const T old = items[p_name];
	items.erase(p_name);
	if constexpr (requires { old.is_valid(); }) {
		_ignore_changes_of(old);
	}
	_emit_theme_changed();
}

template <typename T>
void Theme::_ignore_changes_of_all(const Items<T> &p_items) {
	for (const auto &[type, items] : p_items) {
		for (const auto &[name, resource] : items) {
			_ignore_changes_of(resource);
		}
	}
}

template <typename T>
void Theme::_list(const Items<T> &p_items, const StringName &p_type, List<StringName> *r_names) {
	if (const HashMap<StringName, T> *items = p_items.getptr(p_type)) {
		items->get_key_list(r_names);
	}
}

void Theme::set_icon(const StringName &p_name, const StringName &p_type, const Ref<Texture> &p_icon) {
	_set_item(icon_map, p_name, p_type, p_icon);
}

Ref<Texture> Theme::get_icon(const StringName &p_name, const StringName &p_type) const {
	if (const Ref<Texture> *icon = _find_resource(icon_map, p_name, p_type)) {
		return *icon;
	}
	make_defaults();
	return fallback_icon;
}

bool Theme::has_icon(const StringName &p_name, const StringName &p_type) const { return _find_resource(icon_map, p_name, p_type); }

void Theme::clear_icon(const StringName &p_name, const StringName &p_node_type) {
	// Looks in the maps instead of asking has_icon(), which denies an item with an empty resource;
	// this way such an item can be cleared, too. The class is checked first, since [] on the next
	// line would add it.
	FAIL_IF(!icon_map.has(p_node_type));
	FAIL_IF(!icon_map[p_node_type].has(p_name));
	_erase(icon_map, p_name, p_node_type);
}

void Theme::get_icon_list(const StringName &p_type, List<StringName> *p_list) const {
	FAIL_NULL(p_list);
	_list(icon_map, p_type, p_list);
}

void Theme::set_stylebox(const StringName &p_name, const StringName &p_type, const Ref<StyleBox> &p_style) {
	// Goes past _set_item(), so "changed" is emitted on each call, also when the same box is
	// stored again.
	_store(style_map, p_name, p_type, p_style);
	_emit_theme_changed();
}

Ref<StyleBox> Theme::get_stylebox(const StringName &p_name, const StringName &p_type) const {
	if (const Ref<StyleBox> *style = _find_resource(style_map, p_name, p_type)) {
		return *style;
	}
	make_defaults();
	return fallback_style;
}

bool Theme::has_stylebox(const StringName &p_name, const StringName &p_type) const { return _find_resource(style_map, p_name, p_type); }

void Theme::clear_stylebox(const StringName &p_name, const StringName &p_node_type) {
	FAIL_IF(!style_map.has(p_node_type));
	FAIL_IF(!style_map[p_node_type].has(p_name));
	_erase(style_map, p_name, p_node_type);
}

void Theme::get_stylebox_list(const StringName &p_type, List<StringName> *p_list) const {
	FAIL_NULL(p_list);
	_list(style_map, p_type, p_list);
}

PoolStringArray Theme::get_stylebox_types() const {
	PoolStringArray types;
	// Includes classes whose boxes have all been cleared, because _erase() leaves the class in the
	// map.
	for (const auto &[type, items] : style_map) {
		types.push_back(type);
	}
	return types;
}

void Theme::set_font(const StringName &p_name, const StringName &p_type, const Ref<Font> &p_font) {
	_set_item(font_map, p_name, p_type, p_font);
}

Ref<Font> Theme::get_font(const StringName &p_name, const StringName &p_type) const {
	if (const Ref<Font> *font = _find_resource(font_map, p_name, p_type)) {
		return *font;
	}
	// The theme's own font comes before the program's, and is tried before make_defaults(), so a
	// theme that has one doesn't cause the defaults to be made.
	if (default_font.is_valid()) {
		return default_font;
	}
	make_defaults();
	return fallback_font;
}

bool Theme::has_font(const StringName &p_name, const StringName &p_type) const { return _find_resource(font_map, p_name, p_type); }

void Theme::clear_font(const StringName &p_name, const StringName &p_node_type) {
	FAIL_IF(!font_map.has(p_node_type));
	FAIL_IF(!font_map[p_node_type].has(p_name));
	_erase(font_map, p_name, p_node_type);
}

void Theme::get_font_list(const StringName &p_type, List<StringName> *p_list) const {
	FAIL_NULL(p_list);
	_list(font_map, p_type, p_list);
}

void Theme::set_color(const StringName &p_name, const StringName &p_type, const Color &p_color) {
	_set_item(color_map, p_name, p_type, p_color);
}

Color Theme::get_color(const StringName &p_name, const StringName &p_type) const {
	const Color *color = _find(color_map, p_name, p_type);
	return color ? *color : Color(0, 0, 0, 1);
}

bool Theme::has_color(const StringName &p_name, const StringName &p_type) const { return _find(color_map, p_name, p_type); }

void Theme::clear_color(const StringName &p_name, const StringName &p_node_type) {
	FAIL_IF(!color_map.has(p_node_type));
	FAIL_IF(!color_map[p_node_type].has(p_name));
	_erase(color_map, p_name, p_node_type);
}

void Theme::get_color_list(const StringName &p_type, List<StringName> *p_list) const {
	FAIL_NULL(p_list);
	_list(color_map, p_type, p_list);
}

void Theme::set_constant(const StringName &p_name, const StringName &p_type, int p_constant) {
	_set_item(constant_map, p_name, p_type, p_constant);
}

int Theme::get_constant(const StringName &p_name, const StringName &p_type) const {
	const int *constant = _find(constant_map, p_name, p_type);
	return constant ? *constant : 0;
}

bool Theme::has_constant(const StringName &p_name, const StringName &p_type) const { return _find(constant_map, p_name, p_type); }

void Theme::clear_constant(const StringName &p_name, const StringName &p_node_type) {
	FAIL_IF(!constant_map.has(p_node_type));
	FAIL_IF(!constant_map[p_node_type].has(p_name));
	_erase(constant_map, p_name, p_node_type);
}

void Theme::get_constant_list(const StringName &p_type, List<StringName> *p_list) const {
	FAIL_NULL(p_list);
	_list(constant_map, p_type, p_list);
}

void Theme::set_default_font(const Ref<Font> &p_font) {
	if (default_font == p_font) {
		return;
	}
	_ignore_changes_of(default_font);
	default_font = p_font;
	_heed_changes_of(default_font);
	_emit_theme_changed();
}

void Theme::get_type_list(List<StringName> *p_list) const {
	FAIL_NULL(p_list);
	Set<StringName> types;
	const auto add = [&types](const auto &p_items) {
		for (const auto &[type, items] : p_items) {
			types.insert(type);
		}
	};
	add(icon_map);
	add(style_map);
	add(font_map);
	add(color_map);
	add(constant_map);
	for (const StringName &type : types) {
		p_list->push_back(type);
	}
}

void Theme::clear() {
	// Must come before the maps are emptied, as they're the only record of which items are
	// connected. default_font and its connection are left alone.
	_ignore_changes_of_all(icon_map);
	_ignore_changes_of_all(style_map);
	_ignore_changes_of_all(font_map);
	icon_map.clear();
	style_map.clear();
	font_map.clear();
	color_map.clear();
	constant_map.clear();
	_emit_theme_changed();
}

void Theme::copy_theme(const Ref<Theme> &p_other) {
	if (p_other.is_null()) {
		clear();
		return;
	}
	// Each item is announced, and who hears of it may change either theme.
	const Items<Ref<Texture>> icons = p_other->icon_map;
	const Items<Ref<StyleBox>> styles = p_other->style_map;
	const Items<Ref<Font>> fonts = p_other->font_map;
	const Items<Color> colors = p_other->color_map;
	const Items<int> constants = p_other->constant_map;
	// Resources go through the setters, which connect them; assigning the map would leave the new
	// ones unheard and the old ones connected.
	for (const auto &[type, items] : icons) {
		for (const auto &[name, icon] : items) {
			set_icon(name, type, icon);
		}
	}
	for (const auto &[type, items] : styles) {
		for (const auto &[name, style] : items) {
			set_stylebox(name, type, style);
		}
	}
	for (const auto &[type, items] : fonts) {
		for (const auto &[name, font] : items) {
			set_font(name, type, font);
		}
	}
	// Plain values have no connections, so these maps are replaced whole and announced together by
	// one signal.
	color_map = colors;
	constant_map = constants;
	_emit_theme_changed();
}

// The parts of "Button/colors/font_color".
struct ItemPath {
	StringName type;
	String kind;
	StringName name;

	// "Button/colors/font_color" gives Button, colors and font_color; "Button/colors" leaves name
	// empty, and parts after the third are ignored. A path without a slash, such as
	// "default_font", leaves kind empty, so _set() and _get() turn it down.
	explicit ItemPath(const String &p_property) {
		const Vector<String> parts = p_property.split("/");
		if (parts.size() > 1) {
			type = parts[0];
			kind = parts[1];
			name = parts.size() > 2 ? StringName(parts[2]) : StringName();
		}
	}
};

bool Theme::_set(const StringName &p_name, const Variant &p_value) {
	const ItemPath path(p_name);
	if (path.kind == "icons") {
		set_icon(path.name, path.type, p_value);
	} else if (path.kind == "styles") {
		set_stylebox(path.name, path.type, p_value);
	} else if (path.kind == "fonts") {
		set_font(path.name, path.type, p_value);
	} else if (path.kind == "colors") {
		set_color(path.name, path.type, p_value);
	} else if (path.kind == "constants") {
		set_constant(path.name, path.type, p_value);
	} else {
		return false;
	}
	return true;
}

// What stands in for a missing item isn't the theme's to save.
bool Theme::_get(const StringName &p_name, Variant &r_value) const {
	const ItemPath path(p_name);
	if (path.kind == "icons") {
		// An absent item gives an empty reference and the answer is still true: the kind alone
		// decides whether a path is answered.
		const Ref<Texture> *icon = _find(icon_map, path.name, path.type);
		r_value = icon ? *icon : Ref<Texture>();
	} else if (path.kind == "styles") {
		const Ref<StyleBox> *style = _find(style_map, path.name, path.type);
		r_value = style ? *style : Ref<StyleBox>();
	} else if (path.kind == "fonts") {
		const Ref<Font> *font = _find(font_map, path.name, path.type);
		r_value = font ? *font : Ref<Font>();
	} else if (path.kind == "colors") {
		r_value = get_color(path.name, path.type);
	} else if (path.kind == "constants") {
		r_value = get_constant(path.name, path.type);
	} else {
		return false;
	}
	return true;
}

void Theme::_get_property_list(List<PropertyInfo> *p_list) const {
	List<PropertyInfo> properties;
	const auto add = [&properties](const auto &p_items, const char *p_kind, const PropertyInfo &p_info) {
		for (const auto &[type, items] : p_items) {
			for (const auto &[name, value] : items) {
				PropertyInfo info = p_info;
				// Must be built the way ItemPath takes it apart, or a saved item would not be
				// found on loading.
				info.name = type + p_kind + name;
				properties.push_back(info);
			}
		}
	};
	const auto resource = [](const char *p_class) {
		// The extra flag has an empty resource saved as well, so an item that was stored empty is
		// still there after loading.
		return PropertyInfo(
				Variant::OBJECT, "", PROPERTY_HINT_RESOURCE_TYPE, p_class, PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_SAVE_WHEN_NULL);
	};
	add(icon_map, "/icons/", resource("Texture"));
	add(style_map, "/styles/", resource("StyleBox"));
	add(font_map, "/fonts/", resource("Font"));
	add(color_map, "/colors/", PropertyInfo(Variant::COLOR, ""));
	add(constant_map, "/constants/", PropertyInfo(Variant::INT, ""));
	// Sorted because a hash map's own order isn't one to rely on; the same items then give the
	// same list, and so the same order when saved.
	properties.sort();
	for (const PropertyInfo &property : properties) {
		p_list->push_back(property);
	}
}

static PoolStringArray to_strings(const List<StringName> &p_names) {
	PoolStringArray strings;
	for (const StringName &name : p_names) {
		strings.push_back(name);
	}
	return strings;
}

// Scripts can't hand over a List to be filled, so this wraps a getter that appends to one and
// returns the names as an array. The getter is a template argument, which gives each list its own
// function to bind.
template <void (Theme::*List_names)(const StringName &, List<StringName> *) const>
PoolStringArray Theme::_list_for_scripts(const String &p_type) const {
	List<StringName> names;
	(this->*List_names)(p_type, &names);
	return to_strings(names);
}

PoolStringArray Theme::_get_type_list(const String &p_type) const {
	List<StringName> names;
	get_type_list(&names);
	return to_strings(names);
}

void Theme::_bind_methods() {
	ClassDB::bind_method({ "set_icon", "name", "node_type", "texture" }, &Theme::set_icon);
	ClassDB::bind_method({ "get_icon", "name", "node_type" }, &Theme::get_icon);
	ClassDB::bind_method({ "has_icon", "name", "node_type" }, &Theme::has_icon);
	ClassDB::bind_method({ "clear_icon", "name", "node_type" }, &Theme::clear_icon);
	ClassDB::bind_method({ "get_icon_list", "node_type" }, &Theme::_list_for_scripts<&Theme::get_icon_list>);
	ClassDB::bind_method({ "set_stylebox", "name", "node_type", "texture" }, &Theme::set_stylebox);
	ClassDB::bind_method({ "get_stylebox", "name", "node_type" }, &Theme::get_stylebox);
	ClassDB::bind_method({ "has_stylebox", "name", "node_type" }, &Theme::has_stylebox);
	ClassDB::bind_method({ "clear_stylebox", "name", "node_type" }, &Theme::clear_stylebox);
	ClassDB::bind_method({ "get_stylebox_list", "node_type" }, &Theme::_list_for_scripts<&Theme::get_stylebox_list>);
	ClassDB::bind_method({ "get_stylebox_types" }, &Theme::get_stylebox_types);
	ClassDB::bind_method({ "set_font", "name", "node_type", "font" }, &Theme::set_font);
	ClassDB::bind_method({ "get_font", "name", "node_type" }, &Theme::get_font);
	ClassDB::bind_method({ "has_font", "name", "node_type" }, &Theme::has_font);
	ClassDB::bind_method({ "clear_font", "name", "node_type" }, &Theme::clear_font);
	ClassDB::bind_method({ "get_font_list", "node_type" }, &Theme::_list_for_scripts<&Theme::get_font_list>);
	ClassDB::bind_method({ "set_color", "name", "node_type", "color" }, &Theme::set_color);
	ClassDB::bind_method({ "get_color", "name", "node_type" }, &Theme::get_color);
	ClassDB::bind_method({ "has_color", "name", "node_type" }, &Theme::has_color);
	ClassDB::bind_method({ "clear_color", "name", "node_type" }, &Theme::clear_color);
	ClassDB::bind_method({ "get_color_list", "node_type" }, &Theme::_list_for_scripts<&Theme::get_color_list>);
	ClassDB::bind_method({ "set_constant", "name", "node_type", "constant" }, &Theme::set_constant);
	ClassDB::bind_method({ "get_constant", "name", "node_type" }, &Theme::get_constant);
	ClassDB::bind_method({ "has_constant", "name", "node_type" }, &Theme::has_constant);
	ClassDB::bind_method({ "clear_constant", "name", "node_type" }, &Theme::clear_constant);
	ClassDB::bind_method({ "get_constant_list", "node_type" }, &Theme::_list_for_scripts<&Theme::get_constant_list>);
	ClassDB::bind_method({ "clear" }, &Theme::clear);
	ClassDB::bind_method({ "set_default_font", "font" }, &Theme::set_default_font);
	ClassDB::bind_method({ "get_default_font" }, &Theme::get_default_font);
	ClassDB::bind_method({ "get_type_list", "node_type" }, &Theme::_get_type_list);
	// Bound because the "changed" connections call it by this name; a new name here has to be
	// matched in _heed_changes_of() and _ignore_changes_of().
	ClassDB::bind_method({ "_emit_theme_changed" }, &Theme::_emit_theme_changed);
	ClassDB::bind_method({ "copy_default_theme" }, &Theme::copy_default_theme);
	ClassDB::bind_method({ "copy_theme", "other" }, &Theme::copy_theme);

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "default_font", PROPERTY_HINT_RESOURCE_TYPE, "Font"), "set_default_font", "get_default_font");
}
