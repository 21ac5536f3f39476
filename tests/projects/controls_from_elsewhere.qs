# Controls that were made, filled, copied or kept outside of the tree look like those that were there all the time.
extends SceneTree

# Hears of the language itself, as its text holds a number.
class Points extends CanvasLayer:
	onready var label = get_child(0)
	func _init():
		add_child(Label.new())
	func _ready():
		write()
	func _notification(what):
		if what == NOTIFICATION_TRANSLATION_CHANGED:
			write()
	func write():
		label.text = tr("POINTS") % 7

class Question extends ConfirmationDialog:
	func _ready():
		add_child(LineEdit.new())
class Card extends PopupPanel:
	func _ready():
		add_child(LineEdit.new())

func frames():
	for i in 2:
		yield(self, "idle_frame")

func make_menu():
	var menu = VBoxContainer.new()
	var points = Points.new()
	menu.add_child(points)
	for type in [Label, CheckBox]:
		var control = type.new()
		control.text = "PLAY"
		menu.add_child(control)
	return menu

func make_label(width):
	var label = Label.new()
	label.autowrap = true
	label.text = "A text that says more than fits into one line"
	label.rect_size = Vector2(width, 100)
	return label

func _init():
	for locale in ["en", "zh_CN"]:
		var translation = Translation.new()
		translation.locale = locale
		translation.add_message("PLAY", "Play" if locale == "en" else "In the new language")
		translation.add_message("POINTS", "%d points" if locale == "en" else "Points: %d")
		TranslationServer.add_translation(translation)
	TranslationServer.set_locale("en")
	var menus = {"stays": make_menu(), "was away": make_menu(), "is new": make_menu()}
	root.add_child(menus["stays"])
	root.add_child(menus["was away"])
	yield(frames(), "completed")
	root.remove_child(menus["was away"])
	TranslationServer.set_locale("zh_CN")
	for menu in menus.values():
		if not menu.is_inside_tree():
			root.add_child(menu)
	yield(frames(), "completed")
	for name in menus:
		var menu = menus[name]
		print(name, ": ", menu.get_child(0).label.text, ", ", menu.get_child(1).rect_size, menu.get_child(2).rect_size)

	# Wider in the tree, and outside of it.
	var inside = make_label(100)
	root.add_child(inside)
	inside.rect_size.x = 200
	var outside = make_label(100)
	outside.rect_size.x = 200
	root.add_child(outside)
	yield(frames(), "completed")
	print(inside.get_line_count(), " and ", outside.get_line_count(), " lines")

	# A field that somebody has written into.
	var field = LineEdit.new()
	field.rect_size.x = 200
	root.add_child(field)
	field.append_at_cursor("Anna")
	var copy = field.duplicate()
	root.add_child(copy)
	print(field.get_scroll_offset(), " and ", copy.get_scroll_offset(), " letters out of sight")

	# A dialog that comes back for a longer question.
	var dialog = AcceptDialog.new()
	dialog.rect_size = Vector2(200, 100)
	root.add_child(dialog)
	root.remove_child(dialog)
	dialog.rect_size = Vector2(400, 100)
	root.add_child(dialog)
	dialog.popup()
	yield(frames(), "completed")
	print("the button lies at ", dialog.get_ok().rect_global_position + dialog.get_ok().rect_size / 2)
	# In a menu with high buttons.
	var menu = Control.new()
	menu.theme = Theme.new()
	var box = StyleBoxEmpty.new()
	box.content_margin_top = 30
	menu.theme.set_stylebox("normal", "Button", box)
	root.add_child(menu)
	root.remove_child(dialog)
	menu.add_child(dialog)
	dialog.popup()
	yield(frames(), "completed")
	var buttons = dialog.get_ok().get_parent().get_rect()
	print("the buttons end ", dialog.rect_size.y - buttons.end.y, " pixels above the edge")

	for popup in [Question.new(), Card.new()]:
		popup.rect_size = Vector2(300, 200)
		root.add_child(popup)
		print("its own field is ", popup.get_children()[-1].rect_size.x, " wide")
	quit()
