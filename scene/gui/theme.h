// What controls look like: textures, style boxes, fonts, colours and numbers, each under its own name and that of the class of control
// that asks for it. A control asks the themes of its ancestors, then the project's, then the default one, which has everything.
//
// A theme emits "changed" for each new or removed item, and passes on the changes of what it holds. Of another value under an old name
// only the controls hear that have the theme; of all changes of the project's theme, every control in the tree. Main thread only.
//
// Two themes and three items belong to the whole program. The default theme is made when something first asks for it or for one of
// the items that stand in for missing ones, so that a project without controls doesn't pay for it.
#pragma once

#include "core/math/color.h"
#include "core/object/queued_call.h"
#include "scene/fonts/font.h"
#include "scene/gui/styles/style_box.h"
#include "scene/textures/texture.h"

#include <optional>

class Control;
class Shader;

class Theme : public Resource {
	OBJECT_CLASS(Theme, Resource);
	RESOURCE_EXTENSION("theme");

	// By the class of control. One whose items are all gone stays.
	template <typename T>
	using Items = HashMap<StringName, HashMap<StringName, T>>;

	// An empty resource is an item, too: it is listed and saved, and nobody finds it.
	Items<Ref<Texture>> icon_map;
	Items<Ref<StyleBox>> style_map;
	Items<Ref<Font>> font_map;
	Items<Color> color_map;
	Items<int> constant_map;
	Ref<Font> default_font;

	// Those that have the theme. Under `SharedListsLock`.
	Set<ObjectID> controls;
	QueuedCall telling;

	template <typename T>
	static const T *_find(const Items<T> &p_items, const StringName &p_name, const StringName &p_type);
	template <typename T>
	static const T *_find_resource(const Items<T> &p_items, const StringName &p_name, const StringName &p_type);
	template <typename T>
	std::optional<T> _store(Items<T> &r_items, const StringName &p_name, const StringName &p_type, const T &p_value);
	template <typename T>
	void _set_item(Items<T> &r_items, const StringName &p_name, const StringName &p_type, const T &p_value);
	template <typename T>
	void _erase(Items<T> &r_items, const StringName &p_name, const StringName &p_type);
	template <typename T>
	void _ignore_changes_of_all(const Items<T> &p_items);
	template <typename T>
	static void _list(const Items<T> &p_items, const StringName &p_type, List<StringName> *r_names);
	template <void (Theme::*List_names)(const StringName &, List<StringName> *) const>
	PoolStringArray _list_for_scripts(const String &p_type) const;
	PoolStringArray _get_type_list(const String &p_type) const;

	void _heed_changes_of(const Ref<Resource> &p_resource);
	void _ignore_changes_of(const Ref<Resource> &p_resource);
	void _tell_controls();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	// Items are properties: "Button/colors/font_color".
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// Of the program.
	//
	// `p_make` is to set all of them but the project's theme; it is called at most once, by the first that asks.
	static void set_default_maker(void (*p_make)());
	static const Ref<Theme> &get_default();
	static void set_default(const Ref<Theme> &p_theme);
	static const Ref<Theme> &get_project_default();
	static void set_project_default(const Ref<Theme> &p_theme);
	// Stand in for what a theme lacks.
	static void set_fallback_icon(const Ref<Texture> &p_icon);
	static void set_fallback_style(const Ref<StyleBox> &p_style);
	static void set_fallback_font(const Ref<Font> &p_font);

	// Items. `p_type` is the class of control. Who asks for one that isn't there gets what stands in for it: of a font the theme's own
	// default first, black, or 0. Those that end in "_list" append names.
	void set_icon(const StringName &p_name, const StringName &p_type, const Ref<Texture> &p_icon);
	Ref<Texture> get_icon(const StringName &p_name, const StringName &p_type) const;
	bool has_icon(const StringName &p_name, const StringName &p_type) const;
	void clear_icon(const StringName &p_name, const StringName &p_type);
	void get_icon_list(const StringName &p_type, List<StringName> *p_list) const;

	void set_stylebox(const StringName &p_name, const StringName &p_type, const Ref<StyleBox> &p_style);
	Ref<StyleBox> get_stylebox(const StringName &p_name, const StringName &p_type) const;
	bool has_stylebox(const StringName &p_name, const StringName &p_type) const;
	void clear_stylebox(const StringName &p_name, const StringName &p_type);
	void get_stylebox_list(const StringName &p_type, List<StringName> *p_list) const;
	PoolStringArray get_stylebox_types() const;

	void set_font(const StringName &p_name, const StringName &p_type, const Ref<Font> &p_font);
	Ref<Font> get_font(const StringName &p_name, const StringName &p_type) const;
	bool has_font(const StringName &p_name, const StringName &p_type) const;
	void clear_font(const StringName &p_name, const StringName &p_type);
	void get_font_list(const StringName &p_type, List<StringName> *p_list) const;

	void set_color(const StringName &p_name, const StringName &p_type, const Color &p_color);
	Color get_color(const StringName &p_name, const StringName &p_type) const;
	bool has_color(const StringName &p_name, const StringName &p_type) const;
	void clear_color(const StringName &p_name, const StringName &p_type);
	void get_color_list(const StringName &p_type, List<StringName> *p_list) const;

	void set_constant(const StringName &p_name, const StringName &p_type, int p_constant);
	int get_constant(const StringName &p_name, const StringName &p_type) const;
	bool has_constant(const StringName &p_name, const StringName &p_type) const;
	void clear_constant(const StringName &p_name, const StringName &p_type);
	void get_constant_list(const StringName &p_type, List<StringName> *p_list) const;

	// Nothing adds shaders.
	void get_shader_list(const StringName &p_type, List<StringName> *p_list) const { FAIL_NULL(p_list); }

	void set_default_font(const Ref<Font> &p_font);
	// As it was set.
	Ref<Font> get_default_font() const { return default_font; }

	void get_type_list(List<StringName> *p_list) const;
	void clear();
	// Keeps the textures, boxes and fonts that the other theme lacks, but no colour and no number. None leaves nothing.
	void copy_theme(const Ref<Theme> &p_other);
	void copy_default_theme() { copy_theme(get_default()); }
	void _emit_theme_changed();

	// For a control that gets the theme or loses it.
	void add_control(const Control *p_control);
	void remove_control(const Control *p_control);
	// However much is changed in the theme, they hear of it once, with the next flush of the message queue.
	void ask_to_tell_controls();
};
