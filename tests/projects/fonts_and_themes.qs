extends MainLoop

# A look that a project makes for itself: fonts, boxes and a theme, saved and loaded again.
const FONT_FILE = "/usr/share/fonts/truetype/hack/Hack-Regular.ttf"
const FONT = "res://script_font.tresource"
const THEME = "res://script_theme.theme"
const DEFAULT_FONT = "res://DefaultRes/AlibabaPuHuiTiRegular.ttf"

var changes = 0

func count_change():
	changes += 1

func _initialize():
	var font = DynamicFont.new()
	font.font_data = ResourceLoader.load(FONT_FILE)
	font.size = 20
	font.extra_spacing_char = 1
	font.outline_color = Color(1, 0, 0)
	font.add_fallback(ResourceLoader.load("/usr/share/fonts/truetype/noto/NotoSansHebrew-Regular.ttf"))
	print(font.get_string_size("Quick"), " ", font.get_height() > 20, " ", font.get_char_size(0x5d0).x > 0)
	print(font.get_wordwrap_string_size("The quick brown fox", 150).y / font.get_height())
	print(ResourceSaver.save(FONT, font))
	var loaded = ResourceLoader.load(FONT, "", true)
	print(loaded.get_string_size("Quick") == font.get_string_size("Quick"), " ", loaded.get_fallback_count(), " ", loaded.outline_color)

	var box = StyleBoxFlat.new()
	box.set_border_width_all(3)
	box.content_margin_left = 10
	print(box.get_minimum_size(), " ", box.get_offset(), " ", box.get_margin(MARGIN_TOP))

	var theme = Theme.new()
	theme.connect("changed", self, "count_change")
	theme.set_stylebox("panel", "Panel", box)
	theme.set_color("font_color", "Label", Color(0, 1, 0))
	theme.set_constant("spacing", "Label", 7)
	theme.set_font("font", "Label", loaded)
	theme.default_font = font
	box.bg_color = Color(1, 1, 1)
	print(changes, " ", theme.get("Label/constants/spacing"), " ", theme.get_type_list("").size())
	print(ResourceSaver.save(THEME, theme))
	var again = ResourceLoader.load(THEME, "", true)
	print(again.get_stylebox("panel", "Panel").get_border_width_min(), " ", again.get_color("font_color", "Label"), " ", again.has_font("font", "Label"))

	# The look of everything that nobody has given one.
	again.copy_default_theme()
	print(again.get_stylebox_list("Button"), " ", again.has_color("font_color", "Button"), " ", again.get_constant("spacing", "Label"))
	print(Theme.new().get_font("font", "Label").get_string_size("").y > 10)

	# A size alone stands for the project's own font. Copies look like what they were made from.
	var directory = Directory.new()
	print(directory.make_dir("res://DefaultRes"), " ", directory.copy(FONT_FILE, DEFAULT_FONT))
	var label = Label.new()
	var plain_copy = label.duplicate()
	label.set("custom_fonts_size/font", 30)
	var copy = label.duplicate()
	label.set("custom_fonts_size/font", 60)
	print(plain_copy.has_font_override("font"), " ", copy.get_font("font").size, " ", label.get_font("font").size)
	for node in [label, plain_copy, copy]:
		node.free()

	var key = InputEventKey.new()
	key.scancode = KEY_S
	key.control = true
	var short_cut = ShortCut.new()
	print(short_cut.get_as_text(), " ", short_cut.is_shortcut(key))
	short_cut.shortcut = key
	print(short_cut.get_as_text(), " ", short_cut.is_shortcut(key))

	for path in [FONT, THEME, DEFAULT_FONT, "res://DefaultRes"]:
		directory.remove(path)

func _idle(_delta):
	return true
