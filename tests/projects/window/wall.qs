# Tells what a user does to the second window, and closes it with its own key event.
extends Node

func _ready():
	set_process_input(true)

func _input(event):
	if event is InputEventMouseButton:
		print("wall: button ", event.button_index, " at ", event.position, " ", event.pressed)
	elif event is InputEventKey and event.pressed:
		print("wall: key ", event.as_text())
		get_parent().close(false)
