# Tells what a user does to the window, until Escape is let go.
extends Node

# A second window on the same scene, which the user closes.
func _ready():
	set_process_input(true)
	var wall = HVKRenderWindow.new()
	wall.set_title("Wall")
	wall.add_child(load("res://wall.qs").new())
	add_child(wall)
	wall.open(Vector2())
	wall.set_win_position(Vector2(700, 10))
	wall.set_win_size(Vector2(200, 100))
	wall.open(Vector2())

func _input(event):
	if event is InputEventKey:
		print("key ", event.as_text(), " ", event.unicode, " ", event.pressed)
		if event.scancode == KEY_ESCAPE and not event.pressed:
			get_tree().quit()
	elif event is InputEventMouseButton:
		print("button ", event.button_index, " at ", event.position, " ", event.pressed)

func _unhandled_input(event):
	if event is InputEventMouseButton and event.pressed:
		print("  no control took it")

func _on_area_input(_viewport, event, _shape):
	if event is InputEventMouseButton and event.pressed:
		print("  the area got it")

func _on_pressed():
	print("  the button was pressed")

func _on_entered(name):
	print("over the ", name)

func _notification(what):
	if what == MainLoop.NOTIFICATION_WM_FOCUS_IN:
		print("focus")
