# A notebook: notes in a tree, the text of one with its tags, how it looks, and a map of the links between all.
#
# To try it: ./run --path tests/projects/notebook
extends PanelContainer

enum { NEW, OPEN, SAVE, REMOVE, QUIT, UNDO, REDO, BOLD, NUMBERS, MINIMAP }

class Notes extends Tree:
	signal moved

	func get_drag_data(position):
		var item = get_item_at_position(position)
		if item:
			var label = Label.new()
			label.text = item.get_text(0)
			set_drag_preview(label)
		return item

	func can_drop_data(position, data):
		drop_mode_flags = DROP_MODE_ON_ITEM | DROP_MODE_INBETWEEN
		var target = get_item_at_position(position)
		while target and target != data:
			target = target.get_parent()
		return data is TreeItem and target == null and get_item_at_position(position) != null

	func drop_data(position, data):
		emit_signal("moved", data, get_item_at_position(position), get_drop_section_at_position(position))

var tree = Notes.new()
var tabs = TabContainer.new()
var editor = TextEdit.new()
var page = RichTextLabel.new()
var map = GraphEdit.new()
var status = Label.new()
var menus = []
var files = FileDialog.new()
var question = ConfirmationDialog.new()
# By name.
var notes = {}
var current = ""

func _init():
	var column = VBoxContainer.new()
	add_child(column)
	var bar = HBoxContainer.new()
	column.add_child(bar)
	var note = add_menu(bar, "Note")
	note.add_item("New", NEW, KEY_MASK_CTRL | KEY_N)
	note.add_item("Open...", OPEN, KEY_MASK_CTRL | KEY_O)
	note.add_item("Save as...", SAVE, KEY_MASK_CTRL | KEY_S)
	note.add_item("Remove...", REMOVE)
	note.add_separator()
	note.add_item("Quit", QUIT, KEY_MASK_CTRL | KEY_Q)
	var edit = add_menu(bar, "Edit")
	edit.add_item("Undo", UNDO)
	edit.add_item("Redo", REDO)
	edit.add_item("Bold", BOLD, KEY_MASK_CTRL | KEY_B)
	var view = add_menu(bar, "View")
	view.add_check_item("Line numbers", NUMBERS)
	view.add_check_item("Overview", MINIMAP)

	var parts = HSplitContainer.new()
	parts.size_flags_vertical = SIZE_EXPAND_FILL
	column.add_child(parts)
	tree.rect_min_size.x = 220
	tree.hide_root = true
	tree.columns = 2
	tree.set_column_title(0, "Note")
	tree.set_column_title(1, "Length")
	tree.set_column_titles_visible(true)
	tree.set_column_expand(1, false)
	tree.set_column_min_width(1, 70)
	tree.create_item()
	tree.connect("item_selected", self, "on_selected")
	tree.connect("item_edited", self, "on_renamed")
	tree.connect("moved", self, "on_moved")
	parts.add_child(tree)
	tabs.size_flags_horizontal = SIZE_EXPAND_FILL
	tabs.tab_align = TabContainer.ALIGN_LEFT
	parts.add_child(tabs)

	var text = HSplitContainer.new()
	text.name = "Text"
	tabs.add_child(text)
	editor.size_flags_horizontal = SIZE_EXPAND_FILL
	editor.syntax_highlighting = true
	editor.wrap_enabled = true
	editor.highlight_current_line = true
	editor.add_color_region("[", "]", Color("67a3e0"))
	editor.connect("text_changed", self, "on_text_changed")
	text.add_child(editor)
	page.size_flags_horizontal = SIZE_EXPAND_FILL
	page.bbcode_enabled = true
	page.selection_enabled = true
	page.connect("meta_clicked", self, "open")
	text.add_child(page)

	map.name = "Map"
	map.right_disconnects = true
	map.connect("connection_request", self, "on_linked")
	map.connect("disconnection_request", self, "on_unlinked")
	map.connect("node_selected", self, "on_node_selected")
	tabs.add_child(map)
	column.add_child(status)

	files.access = FileDialog.ACCESS_USERDATA
	files.filters = ["*.txt ; Notes"]
	files.connect("file_selected", self, "on_file")
	add_child(files)
	question.connect("confirmed", self, "remove_current")
	add_child(question)

	add("Garden", "[b]Garden[/b]\n\nWhat grows where: [url=Roses]Roses[/url] by the wall, [url=Beans]Beans[/url] behind the shed.\n\n" +
			"[table=2][cell]March[/cell][cell]sow[/cell][cell]August[/cell][cell]harvest[/cell][/table]")
	add("Roses", "[color=#e08090]Roses[/color] want [i]sun[/i].\n[wave]They move in the wind.[/wave]", "Garden")
	add("Beans", "[u]Beans[/u] climb.", "Garden")
	add("Shed", "Tools, and the way back to the [url=Garden]Garden[/url].")

func _ready():
	open("Garden")

func add_menu(bar, title):
	var menu = MenuButton.new()
	menu.text = title
	menu.focus_mode = FOCUS_ALL
	menu.switch_on_hover = true
	menu.get_popup().connect("id_pressed", self, "on_chosen")
	bar.add_child(menu)
	menus.append(menu)
	return menu.get_popup()

# Notes

func add(name, text, parent = ""):
	var item = tree.create_item(find(parent) if parent else null)
	item.set_text(0, name, "")
	item.set_editable(0, true)
	item.set_cell_mode(1, TreeItem.CELL_MODE_CUSTOM)
	item.set_custom_draw(1, self, "draw_length")
	item.set_selectable(1, false)
	notes[name] = { "text": text, "item": item }
	draw_map()

func find(name):
	return notes[name].item if name in notes else null

func get_free_name(wish):
	var name = wish
	var number = 2
	while name in notes:
		name = "%s %d" % [wish, number]
		number += 1
	return name

func open(name):
	if name in notes:
		notes[name].item.select(0)
		tree.ensure_cursor_is_visible()

func show_current():
	page.parse_bbcode(notes[current].text)
	status.text = "%s: %d letters" % [current, notes[current].text.length()]
	tree.update()

func remove_current():
	var item = find(current)
	while item.get_children():
		notes.erase(item.get_children().get_text(0))
		item.get_children().free()
	notes.erase(current)
	item.free()
	draw_map()
	open(notes.keys()[0])

func get_links(name):
	var links = []
	for part in notes[name].text.split("[url="):
		var link = part.split("]")[0]
		if link in notes and link != name and not link in links:
			links.append(link)
	return links

# The longest note fills the cell.
func draw_length(item, rect):
	var longest = 1
	for note in notes.values():
		longest = max(longest, note.text.length())
	if item.get_text(0) in notes:
		var share = notes[item.get_text(0)].text.length() / float(longest)
		tree.draw_rect(Rect2(rect.position + Vector2(0, 6), Vector2((rect.size.x - 6) * share, rect.size.y - 12)), Color("5584b7"))

func get_depth(item):
	var depth = 0
	while item.get_parent() != tree.get_root():
		item = item.get_parent()
		depth += 1
	return depth

func draw_map():
	var places = {}
	for child in map.get_children():
		if child is GraphNode:
			places[child.title] = child.offset
			map.remove_child(child)
			child.queue_free()
	map.clear_connections()
	var count = 0
	for name in notes:
		var node = GraphNode.new()
		node.title = name
		node.offset = places[name] if name in places else Vector2(20 + 200 * get_depth(notes[name].item), 60 + 80 * count)
		var row = Label.new()
		row.text = "links to"
		row.align = Label.ALIGN_RIGHT
		row.rect_min_size.x = 100
		node.add_child(row)
		node.set_slot(0, true, 0, Color("67a3e0"), true, 0, Color("67a3e0"))
		map.add_child(node)
		notes[name].node = node
		count += 1
	for name in notes:
		for link in get_links(name):
			map.connect_node(notes[name].node.name, 0, notes[link].node.name, 0)

# What people do

func on_selected():
	var name = tree.get_selected().get_text(0)
	if name != current:
		current = name
		editor.text = notes[name].text
		editor.clear_undo_history()
	show_current()

func on_text_changed():
	notes[current].text = editor.text
	show_current()
	draw_map()

func on_renamed():
	var item = tree.get_edited()
	var name = item.get_text(0)
	if name != current:
		name = get_free_name(name)
		item.set_text(0, name, "")
		notes[name] = notes[current]
		notes.erase(current)
		current = name
		show_current()
		draw_map()

func on_moved(item, target, section):
	var parent = target if section == 0 else target.get_parent()
	var place = -1
	if section != 0:
		place = section if section > 0 else 0
		var before = target.get_prev()
		while before:
			place += 1 if before != item else 0
			before = before.get_prev()
	var name = item.get_text(0)
	var copy = tree.create_item(parent, place)
	move_into(copy, item)
	item.free()
	open(name)

func move_into(copy, item):
	var name = item.get_text(0)
	copy.set_text(0, name, "")
	copy.set_editable(0, true)
	copy.set_cell_mode(1, TreeItem.CELL_MODE_CUSTOM)
	copy.set_custom_draw(1, self, "draw_length")
	copy.set_selectable(1, false)
	notes[name].item = copy
	var child = item.get_children()
	while child:
		move_into(tree.create_item(copy), child)
		child = child.get_next()

func get_title(node_name):
	return map.get_node(node_name).title

func on_linked(from, _from_slot, to, _to_slot):
	var name = get_title(from)
	var link = get_title(to)
	if name != link and not link in get_links(name):
		set_text(name, notes[name].text + "\n[url=%s]%s[/url]" % [link, link])

func on_unlinked(from, _from_slot, to, _to_slot):
	var link = get_title(to)
	var name = get_title(from)
	set_text(name, notes[name].text.replace("[url=%s]%s[/url]" % [link, link], link))

func set_text(name, text):
	notes[name].text = text
	if name == current:
		editor.text = text
	show_current()
	call_deferred("draw_map")

func on_node_selected(node):
	open(node.title)

func on_chosen(id):
	match id:
		NEW:
			var name = get_free_name("New note")
			add(name, "")
			open(name)
			tabs.current_tab = 0
			# The menu gives the focus back when it closes.
			editor.call_deferred("grab_focus")
		OPEN, SAVE:
			files.mode = FileDialog.MODE_OPEN_FILE if id == OPEN else FileDialog.MODE_SAVE_FILE
			files.current_file = "" if id == OPEN else current.to_lower() + ".txt"
			files.popup_centered_ratio(0.7)
		REMOVE:
			if notes.size() > 1:
				question.dialog_text = "Remove \"%s\" and all below it?" % current
				question.popup_centered()
		QUIT:
			get_tree().quit()
		UNDO:
			editor.undo()
		REDO:
			editor.redo()
		BOLD:
			editor.insert_text_at_cursor("[b]%s[/b]" % editor.get_selection_text())
		NUMBERS, MINIMAP:
			var view = menus[2].get_popup()
			var index = view.get_item_index(id)
			view.toggle_item_checked(index)
			editor.set("show_line_numbers" if id == NUMBERS else "minimap_draw", view.is_item_checked(index))

func on_file(path):
	var file = File.new()
	if files.mode == FileDialog.MODE_SAVE_FILE:
		if file.open(path, File.WRITE) == OK:
			file.store_string(notes[current].text)
			file.close()
			status.text = "Saved as " + path.get_file()
	elif file.open(path, File.READ) == OK:
		var name = get_free_name(path.get_file().get_basename().capitalize())
		add(name, file.get_as_text())
		file.close()
		open(name)
