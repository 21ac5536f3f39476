/*
 * Finds the icons, style boxes, fonts, colors and numbers that a control is drawn with, and stores
 * the ones set on the control itself. A lookup goes from the control's overrides to the themes
 * above it and ends at the built-in theme. For that, a control keeps a pointer to the nearest
 * control with a theme, itself included, and propagate_theme() renews these pointers when a theme
 * is set or a child comes or goes. Changes end in NOTIFICATION_THEME_CHANGED, whose handlers may
 * free controls, so the walk down the tree holds guards. The overrides can also be reached as
 * properties by name.
 */
#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/gui/controls/control.h"
#include "scene/gui/theme.h"
#include "scene/materials/shader.h"
#include "scene/tree/scene_string_names.h"

#include <bit>

static constexpr const char *DEFAULT_FONT_PATH = "res://DefaultRes/AlibabaPuHuiTiRegular.ttf";
static constexpr int DEFAULT_FONT_SIZE = 13;

// Made by _get_overrides() when first needed, so a control without overrides has just a null
// pointer. Const readers must test data.overrides first.
struct Control::ThemeOverrides {
	HashMap<StringName, Ref<Texture>> icon_overrides;
	HashMap<StringName, Ref<Shader>> shader_overrides;
	HashMap<StringName, Ref<StyleBox>> stylebox_overrides;
	HashMap<StringName, Ref<Font>> font_overrides;
	HashMap<StringName, Color> color_overrides;
	HashMap<StringName, int> constant_overrides;
	// The project's default font at a size of the control's own, in points, and the property that asked for it last.
	Ref<DynamicFont> owned_font;
	// One size for the whole control, whichever font item was named.
	int font_size = DEFAULT_FONT_SIZE;
	// The full name, such as custom_fonts_size/font. Empty means that no size was asked for, which
	// font_size can't tell, as it starts with a default.
	String font_size_property;
};

// The search for one kind of items: the control's own ones, those of the themes above it, of the project's theme and of the built-in
// one.
template <typename T>
struct Control::ThemeLookup {
	static constexpr bool IS_FONT = std::is_same_v<T, Ref<Font>>;
	static constexpr bool IS_STYLEBOX = std::is_same_v<T, Ref<StyleBox>>;
	// Color is a class as well, but no reference to a resource, so it has no signal to connect to.
	static constexpr bool IS_RESOURCE = std::is_class_v<T> && !std::is_same_v<T, Color>;

	HashMap<StringName, T> ThemeOverrides::*overrides;
	bool (Theme::*has_item)(const StringName &, const StringName &) const;
	T (Theme::*get_item)(const StringName &, const StringName &) const;

	const T *find_override(const Control &p_control, const StringName &p_name, const StringName &p_node_type) const {
		// Overrides speak for the control's own class alone. A Button asked for an item of type
		// Label skips them and goes on to the themes.
		const bool is_own_type = p_node_type == StringName() || p_node_type == p_control.get_class_name();
		return p_control.data.overrides && is_own_type ? (p_control.data.overrides.get()->*overrides).getptr(p_name) : nullptr;
	}

	static const Control *get_next_owner(const Control &p_owner) {
		// An owner's own theme_owner is the owner itself, so the way up leads through its parent.
		const Control *parent = cast_to<Control>(p_owner.get_parent());
		return parent ? parent->data.theme_owner : nullptr;
	}

	// In the themes of the owners, the nearest first, each for the type and all its ancestors. A font that an owner sets for everything
	// ends the search.
	bool find_in_owners(const Control &p_control, const StringName &p_name, const StringName &p_type, T *r_item) const {
		// Who left its owner within a 2D node may be above it by now, and the search would go round for ever. It ends where it meets the
		// owner again that it has passed after 1, 2, 4, 8... steps.
		const Control *passed = nullptr;
		// With three owners in a circle the mark is set at steps 1, 2 and 4, and the search ends
		// after step 6, having tried each owner twice.
		uint32_t steps = 0;
		for (const Control *owner = p_control.data.theme_owner; owner && owner != passed; owner = get_next_owner(*owner)) {
			if (std::has_single_bit(++steps)) {
				passed = owner;
			}
			const Theme *theme = owner->data.theme.ptr();
			if (!theme) {
				// It was taken away, and not everybody below has heard of that yet.
				continue;
			}
			// The whole line of ancestors is tried in one theme before the next owner comes. So an
			// item for BaseButton in a near theme beats one for Button in a theme farther up.
			for (StringName type = p_type; type != StringName(); type = ClassDB::get_parent_class_unchecked(type)) {
				if (find_in_theme(*theme, p_name, type, r_item)) {
					return true;
				}
			}
			if constexpr (IS_FONT) {
				// has() passes no r_item, and for it a default font doesn't count as the item.
				if (r_item && theme->get_default_font().is_valid()) {
					*r_item = theme->get_default_font();
					return true;
				}
			}
		}
		return false;
	}

	bool find_in_theme(const Theme &p_theme, const StringName &p_name, const StringName &p_type, T *r_item) const {
		if (!(p_theme.*has_item)(p_name, p_type)) {
			return false;
		}
		if (r_item) {
			*r_item = (p_theme.*get_item)(p_name, p_type);
		}
		return true;
	}

	T get(const Control &p_control, const StringName &p_name, const StringName &p_node_type) const {
		if (const T *own = find_override(p_control, p_name, p_node_type)) {
			return *own;
		}
		const StringName &type = p_node_type == StringName() ? p_control.get_class_name() : p_node_type;
		T item{};
		if (find_in_owners(p_control, p_name, type, &item)) {
			return item;
		}
		if constexpr (!IS_FONT) {
			const Ref<Theme> &project = Theme::get_project_default();
			if (project.is_valid() && find_in_theme(*project.ptr(), p_name, type, &item)) {
				return item;
			}
		}
		const Ref<Theme> &builtin = Theme::get_default();
		// Without a built-in theme the result is an empty item, such as a null reference or 0.
		if (builtin.is_null()) {
			return item;
		}
		if constexpr (IS_STYLEBOX) {
			// For a style box the built-in theme is searched by ancestors as well. The other kinds
			// are asked for under the type itself.
			for (StringName ancestor = type; ancestor != StringName(); ancestor = ClassDB::get_parent_class_unchecked(ancestor)) {
				if (find_in_theme(*builtin.ptr(), p_name, ancestor, &item)) {
					return item;
				}
			}
		}
		return (builtin.ptr()->*get_item)(p_name, type);
	}

	bool has(const Control &p_control, const StringName &p_name, const StringName &p_node_type) const {
		if (find_override(p_control, p_name, p_node_type)) {
			return true;
		}
		const StringName &type = p_node_type == StringName() ? p_control.get_class_name() : p_node_type;
		if (find_in_owners(p_control, p_name, type, nullptr)) {
			return true;
		}
		const Ref<Theme> &project = Theme::get_project_default();
		const Ref<Theme> &builtin = Theme::get_default();
		return (project.is_valid() && find_in_theme(*project.ptr(), p_name, type, nullptr)) ||
				(builtin.is_valid() && find_in_theme(*builtin.ptr(), p_name, type, nullptr));
	}

	// Null, and an empty resource, takes the override away.
	void set_override(Control &p_control, const StringName &p_name, const T *p_item) const {
		static const StringName override_changed = StringName::create_static("_override_changed");
		const StringName &changed = SceneStringNames::get_singleton()->changed;
		HashMap<StringName, T> &items = p_control._get_overrides().*overrides;
		// A resource that changes later reaches the control through _override_changed(). The old
		// one is let go first, or it would still call here after its replacement.
		if constexpr (IS_RESOURCE) {
			if (const T *old = items.getptr(p_name)) {
				old->ptr()->disconnect(changed, &p_control, override_changed);
			}
			// One texture may serve under two names. The connection is counted, so that taking
			// away one name leaves the other one listening.
			if (p_item && p_item->is_valid()) {
				p_item->ptr()->connect(changed, &p_control, override_changed, Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
			} else {
				// Leads to erase() below. So the map holds no empty references, and the old one
				// above needs no test.
				p_item = nullptr;
			}
		}
		if (p_item) {
			items[p_name] = *p_item;
		} else {
			items.erase(p_name);
		}
		// Comes last, because a handler may free the control.
		p_control.notification(NOTIFICATION_THEME_CHANGED);
	}

	// Nil for an item without an override, which sets it apart from a constant of 0.
	Variant get_override(const Control &p_control, const StringName &p_name) const {
		const T *own = find_override(p_control, p_name, StringName());
		return own ? Variant(*own) : Variant();
	}
	void set_override_value(Control &p_control, const StringName &p_name, const Variant &p_value) const {
		const T item = p_value;
		// The type of the value decides, not what it converts to: a constant of 0 is stored, nil
		// takes the override away.
		set_override(p_control, p_name, p_value.get_type() == Variant::NIL ? nullptr : &item);
	}
};

// One lookup for each kind. The shader one has no theme functions, so get() and has() must not be
// called on it, just the methods that deal with overrides.
struct Control::ThemeKinds {
	static constexpr ThemeLookup<Ref<Texture>> icon{ &ThemeOverrides::icon_overrides, &Theme::has_icon, &Theme::get_icon };
	static constexpr ThemeLookup<Ref<StyleBox>> stylebox{ &ThemeOverrides::stylebox_overrides, &Theme::has_stylebox, &Theme::get_stylebox };
	static constexpr ThemeLookup<Ref<Font>> font{ &ThemeOverrides::font_overrides, &Theme::has_font, &Theme::get_font };
	// Themes have none.
	static constexpr ThemeLookup<Ref<Shader>> shader{ &ThemeOverrides::shader_overrides, nullptr, nullptr };
	static constexpr ThemeLookup<Color> color{ &ThemeOverrides::color_overrides, &Theme::has_color, &Theme::get_color };
	static constexpr ThemeLookup<int> constant{ &ThemeOverrides::constant_overrides, &Theme::has_constant, &Theme::get_constant };
};

Control::Control() = default;

Control::~Control() {
	// Controls in the list may outlive this one, and their theme_owner would point to freed
	// memory. Taking the first entry out each time is what ends the loop.
	while (SelfList<Control> *entry = themed_controls.first()) {
		entry->self()->data.theme_owner = nullptr;
		themed_controls.remove(entry);
	}
	if (data.theme.is_valid()) {
		data.theme->remove_control(this);
	}
}

void Control::_set_theme_owner(Control *p_owner) {
	// The entry can be in one list at a time. Pointer and list change together, as the destructor
	// relies on the list to find who points at it.
	if (theme_owner_entry.in_list()) {
		theme_owner_entry.remove_from_list();
	}
	data.theme_owner = p_owner;
	if (p_owner) {
		p_owner->themed_controls.add(&theme_owner_entry);
	}
}

// From the node down to controls with a theme of their own, children first. 2D nodes pass it on.
void Control::propagate_theme(Node *p_at, Control *p_owner, bool p_assign) {
	Control *control = cast_to<Control>(p_at);
	// A control with its own theme is an owner itself, and what is below it stays with it. The
	// owner that the walk starts from is let through.
	if (control && control != p_owner && control->data.theme.is_valid()) {
		return;
	}
	if (_propagate_theme_below(p_at, p_owner, p_assign) && control) {
		if (p_assign) {
			// Set before the notification, so that the control's handlers already look items up in
			// the new theme.
			control->_set_theme_owner(p_owner);
		}
		control->notification(NOTIFICATION_THEME_CHANGED);
	}
}

// Returns whether the node and the owner are still there.
bool Control::_propagate_theme_below(Node *p_at, Control *p_owner, bool p_assign) {
	const ObjectGuard guard(p_at);
	const ObjectGuard owner_guard(p_owner ? p_owner : p_at);
	// The child count is read anew each time, since handlers may add and remove children.
	for (int i = 0; guard && owner_guard && i < p_at->get_child_count(); ++i) {
		if (CanvasItem *child = cast_to<CanvasItem>(p_at->get_child(i))) {
			propagate_theme(child, p_owner, p_assign);
		}
	}
	return guard && owner_guard;
}

void Control::set_theme(const Ref<Theme> &p_theme) {
	if (data.theme == p_theme) {
		return;
	}
	static const StringName theme_changed = StringName::create_static("_theme_changed");
	const StringName &changed = SceneStringNames::get_singleton()->changed;
	// The old theme must forget this control before the reference is replaced, or it would go on
	// telling it of changes.
	if (data.theme.is_valid()) {
		data.theme->disconnect(changed, this, theme_changed);
		data.theme->remove_control(this);
	}
	data.theme = p_theme;
	if (data.theme.is_valid()) {
		data.theme->connect(changed, this, theme_changed);
		data.theme->add_control(this);
		// The control is its own owner from here on, and the controls below follow, down to the
		// next ones with a theme.
		propagate_theme(this, this, true);
	} else {
		// Falls back to the owner above. If there is none, the branch gets a null owner and
		// lookups skip the owners' themes.
		const Control *parent = cast_to<Control>(get_parent());
		propagate_theme(this, parent ? parent->data.theme_owner : nullptr, true);
	}
}

Ref<Theme> Control::get_theme() const { return data.theme; }

void Control::_theme_changed() {
	if (data.theme.is_valid()) {
		data.theme->ask_to_tell_controls();
	}
}

// Passes false, since the theme's content has changed but not who owns whom.
void Control::tell_theme_change() { propagate_theme(this, this, false); }

void Control::on_child_added(Node *p_child) {
	Control *child = cast_to<Control>(p_child);
	if (child && child->data.theme.is_null() && data.theme_owner) {
		propagate_theme(child, data.theme_owner, true);
	}
}

void Control::on_child_removed(Node *p_child) {
	Control *child = cast_to<Control>(p_child);
	// A branch taken out must not look things up in themes it is no longer under. Controls in it
	// with a theme of their own keep it.
	if (child && child->data.theme.is_null() && child->data.theme_owner) {
		propagate_theme(child, nullptr, true);
	}
}

// Four methods for a kind. The one that adds passes the address of its argument, which is never
// null, so there an empty reference is what takes an override away. The getter's name is given
// apart, because get_constant() limits what _get_whole_constant() finds.
#define THEME_KIND(m_kind, m_type, m_argument, m_getter)                                                                                   \
	m_type Control::m_getter(const StringName &p_name, const StringName &p_node_type) const {                                              \
		return ThemeKinds::m_kind.get(*this, p_name, p_node_type);                                                                         \
	}                                                                                                                                      \
	bool Control::has_##m_kind(const StringName &p_name, const StringName &p_node_type) const {                                            \
		return ThemeKinds::m_kind.has(*this, p_name, p_node_type);                                                                         \
	}                                                                                                                                      \
	bool Control::has_##m_kind##_override(const StringName &p_name) const {                                                                \
		return ThemeKinds::m_kind.find_override(*this, p_name, StringName()) != nullptr;                                                   \
	}                                                                                                                                      \
	void Control::add_##m_kind##_override(const StringName &p_name, m_argument p_item) {                                                   \
		ThemeKinds::m_kind.set_override(*this, p_name, &p_item);                                                                           \
	}

THEME_KIND(icon, Ref<Texture>, const Ref<Texture> &, get_icon)
THEME_KIND(stylebox, Ref<StyleBox>, const Ref<StyleBox> &, get_stylebox)
THEME_KIND(font, Ref<Font>, const Ref<Font> &, get_font)
THEME_KIND(color, Color, const Color &, get_color)
THEME_KIND(constant, int, int, _get_whole_constant)
#undef THEME_KIND

int Control::get_constant(const StringName &p_name, const StringName &p_node_type) const {
	// A constant of 5000000 comes back as 1048576, so layout code can add up many of them within
	// an int.
	constexpr int LIMIT = 1 << 20;
	return CLAMP(_get_whole_constant(p_name, p_node_type), -LIMIT, LIMIT);
}

void Control::add_shader_override(const StringName &p_name, const Ref<Shader> &p_shader) {
	ThemeKinds::shader.set_override(*this, p_name, &p_shader);
}

bool Control::has_shader_override(const StringName &p_name) const {
	return ThemeKinds::shader.find_override(*this, p_name, StringName()) != nullptr;
}

Control::ThemeOverrides &Control::_get_overrides() {
	if (!data.overrides) {
		data.overrides = std::make_unique<ThemeOverrides>();
	}
	return *data.overrides;
}

void Control::_override_changed() {
	const ObjectGuard guard(this);
	notification(NOTIFICATION_THEME_CHANGED);
	if (guard) {
		minimum_size_changed();
	}
}

// The overrides are properties, too: "custom_colors/font_color".
static bool split_override_name(const String &p_property, String &r_kind, StringName &r_item) {
	if (!p_property.begins_with("custom_")) {
		return false;
	}
	// The name custom_colors/font_color gives custom_colors and font_color. A name without a slash
	// is refused at the end, though the outputs have been written by then.
	r_kind = p_property.get_slicec('/', 0);
	r_item = p_property.get_slicec('/', 1);
	return p_property.find("/") >= 0;
}

// Gives the item the project's default font, and whatever dynamic font the item has this size. Without that font nothing happens.
void Control::_set_font_size(const String &p_property, int p_size) {
	ThemeOverrides &own = _get_overrides();
	// Made once and then kept. If the file is missing, the method returns before it notes the
	// size, so the old one stays.
	if (own.owned_font.is_null()) {
		if (!FileAccess::exists(DEFAULT_FONT_PATH)) {
			return;
		}
		Ref<DynamicFontData> font_data;
		font_data.instance();
		font_data->set_font_path(DEFAULT_FONT_PATH);
		font_data->set_force_autohint(true);
		own.owned_font.instance();
		own.owned_font->set_font_data(font_data);
	}
	own.font_size = p_size;
	own.font_size_property = p_property;
	// A reference of its own keeps the font alive if the control is freed during set_size(), as
	// the overrides go with it.
	const Ref<DynamicFont> owned_font = own.owned_font;
	const StringName item = p_property.get_slicec('/', 1);
	const Ref<Font> *set_font = own.font_overrides.getptr(item);
	// Items without a font share owned_font, so a new size for one of them shows in the others,
	// too.
	if (!set_font) {
		owned_font->set_size(p_size);
		add_font_override(item, owned_font);
		return;
	}
	// Fonts tell at once of a new size, and handlers may free the control.
	const Ref<DynamicFont> resized = *set_font;
	owned_font->set_size(p_size);
	// Empty if the item's font isn't a dynamic one, which then keeps its size. owned_font has been
	// resized already.
	if (resized.is_valid() && resized != owned_font) {
		resized->set_size(p_size);
	}
}

Ref<Font> Control::get_owned_font() {
	// Makes the font on first use, at the size noted so far. What comes back is the override for
	// the item font, which may be another font, or null without the default font file.
	if (!data.overrides || data.overrides->owned_font.is_null()) {
		_set_font_size("custom_fonts_size/font", _get_overrides().font_size);
	}
	return ThemeKinds::font.get_override(*this, "font");
}

bool Control::_get(const StringName &p_name, Variant &r_value) const {
	String kind;
	StringName item;
	if (!split_override_name(p_name, kind, item)) {
		return false;
	}
	if (kind == "custom_icons") {
		r_value = ThemeKinds::icon.get_override(*this, item);
	} else if (kind == "custom_shaders") {
		r_value = ThemeKinds::shader.get_override(*this, item);
	} else if (kind == "custom_styles") {
		r_value = ThemeKinds::stylebox.get_override(*this, item);
	} else if (kind == "custom_fonts") {
		r_value = ThemeKinds::font.get_override(*this, item);
	} else if (kind == "custom_fonts_size") {
		// The same number for any item, as the size belongs to the control.
		r_value = data.overrides ? data.overrides->font_size : DEFAULT_FONT_SIZE;
	} else if (kind == "custom_colors") {
		r_value = ThemeKinds::color.get_override(*this, item);
	} else if (kind == "custom_constants") {
		r_value = ThemeKinds::constant.get_override(*this, item);
	} else {
		return false;
	}
	return true;
}

bool Control::_set(const StringName &p_name, const Variant &p_value) {
	String kind;
	StringName item;
	if (!split_override_name(p_name, kind, item)) {
		return false;
	}
	if (kind == "custom_icons") {
		ThemeKinds::icon.set_override_value(*this, item, p_value);
	} else if (kind == "custom_shaders") {
		ThemeKinds::shader.set_override_value(*this, item, p_value);
	} else if (kind == "custom_styles") {
		ThemeKinds::stylebox.set_override_value(*this, item, p_value);
	} else if (kind == "custom_fonts") {
		// A copy, whose size may be changed for this control alone.
		const Ref<Font> font = p_value;
		const ObjectGuard guard(this);
		ThemeKinds::font.set_override_value(*this, item, font.is_valid() ? Variant(font->duplicate()) : Variant());
		// With 20 set through custom_fonts_size/font, clearing that font doesn't lose the size:
		// the item has no font now, so _set_font_size() gives it the default one at 20.
		if (guard && p_value.get_type() == Variant::NIL && !_get_overrides().font_size_property.empty()) {
			_set_font_size(_get_overrides().font_size_property, _get_overrides().font_size);
		}
	} else if (kind == "custom_fonts_size") {
		// Nil is refused, so a size can't be taken away like an override. Values of other types
		// than INT are accepted and ignored.
		if (p_value.get_type() == Variant::NIL) {
			return false;
		}
		if (p_value.get_type() == Variant::INT) {
			_set_font_size(p_name, p_value);
		}
	} else if (kind == "custom_colors") {
		ThemeKinds::color.set_override_value(*this, item, p_value);
	} else if (kind == "custom_constants") {
		ThemeKinds::constant.set_override_value(*this, item, p_value);
	} else {
		return false;
	}
	return true;
}

// One property for each item that the built-in theme has for this very class. Those without an override are shown, but not saved.
void Control::_get_property_list(List<PropertyInfo> *p_list) const {
	const Ref<Theme> &theme = Theme::get_default();
	if (theme.is_null()) {
		return;
	}
	const StringName &type = get_class_name();
	// Both have a check box in the editor. The flag for storage comes with the override.
	constexpr uint32_t unset = PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_CHECKABLE;
	constexpr uint32_t set = unset | PROPERTY_USAGE_STORAGE | PROPERTY_USAGE_CHECKED;
	constexpr uint32_t font = PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_CHECKABLE | PROPERTY_USAGE_BIT_27;
	List<StringName> fonts;
	theme->get_font_list(type, &fonts);
	// The row for the size needs one item to name. A class with a single font names that one, and
	// RichTextLabel with any other number names normal_font.
	if (fonts.size() == 1 || type == "RichTextLabel") {
		const String item = fonts.size() == 1 ? String(fonts.front()->get()) : "normal_font";
		// Copies would get the font by the default size, too, and not look the same any more.
		const bool is_set = data.overrides && !data.overrides->font_size_property.empty();
		// The range guides the editor. _set_font_size() itself sets no bounds.
		p_list->push_back(PropertyInfo(Variant::INT, "custom_fonts_size/" + item, PROPERTY_HINT_RANGE, "10, 200, 1",
				is_set ? PROPERTY_USAGE_DEFAULT : PROPERTY_USAGE_EDITOR));
	}
	// Joins prefix and item, so custom_colors/ and font_color give the name that
	// split_override_name() takes apart again. The prefixes must be the ones that _get() and
	// _set() know.
	const auto add = [&](void (Theme::*p_get_names)(const StringName &, List<StringName> *) const, const PropertyInfo &p_info,
							 bool (Control::*p_has)(const StringName &) const, uint32_t p_set, uint32_t p_unset) {
		List<StringName> names;
		(theme.ptr()->*p_get_names)(type, &names);
		for (const StringName &name : names) {
			PropertyInfo info = p_info;
			info.name += name;
			info.usage = (this->*p_has)(name) ? p_set : p_unset;
			p_list->push_back(info);
		}
	};
	add(&Theme::get_icon_list, PropertyInfo(Variant::OBJECT, "custom_icons/", PROPERTY_HINT_RESOURCE_TYPE, "Texture"),
			&Control::has_icon_override, set, unset);
	add(&Theme::get_shader_list, PropertyInfo(Variant::OBJECT, "custom_shaders/", PROPERTY_HINT_RESOURCE_TYPE, "Shader,VisualShader"),
			&Control::has_shader_override, set, unset);
	add(&Theme::get_stylebox_list, PropertyInfo(Variant::OBJECT, "custom_styles/", PROPERTY_HINT_RESOURCE_TYPE, "StyleBox"),
			&Control::has_stylebox_override, set, unset);
	add(&Theme::get_font_list, PropertyInfo(Variant::OBJECT, "custom_fonts/", PROPERTY_HINT_RESOURCE_TYPE, "Font"),
			&Control::has_font_override, font | PROPERTY_USAGE_CHECKED, font);
	add(&Theme::get_color_list, PropertyInfo(Variant::COLOR, "custom_colors/"), &Control::has_color_override, set, unset);
	add(&Theme::get_constant_list, PropertyInfo(Variant::INT, "custom_constants/", PROPERTY_HINT_RANGE, "-16384,16384"),
			&Control::has_constant_override, set, unset);
}

void Control::get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const {
	CanvasItem::get_argument_hints(p_function, p_index, r_hints);
	const Ref<Theme> &theme = Theme::get_default();
	// Item names are offered for the first argument. The others get no hints from here.
	if (p_index != 0 || theme.is_null()) {
		return;
	}
	static constexpr struct {
		const char *kind;
		void (Theme::*get_names)(const StringName &, List<StringName> *) const;
	} kinds[] = {
		{ "color", &Theme::get_color_list },
		{ "stylebox", &Theme::get_stylebox_list },
		{ "font", &Theme::get_font_list },
		{ "constant", &Theme::get_constant_list },
	};
	const String function = p_function;
	for (const auto &[kind, get_names] : kinds) {
		const String name = kind;
		// For color this matches get_color, has_color, has_color_override and add_color_override.
		if (function == "get_" + name || function == "has_" + name || function == "has_" + name + "_override" ||
				function == "add_" + name + "_override") {
			List<StringName> names;
			(theme.ptr()->*get_names)(get_class_name(), &names);
			names.sort_custom<StringName::AlphCompare>();
			for (const StringName &item : names) {
				// Quoted, so that the hint can stand in code as a string.
				r_hints->push_back(String(item).quote());
			}
		}
	}
}
