extends Node

export(int) var energy = 1
export(Array) var colors = []

func _ready():
	print(name, " shines with ", energy, " ", colors)

func _exit_tree():
	var scene = get_tree().current_scene
	print(name, " goes out", " with " + scene.name if scene else "")

func blink(times):
	print(name, " blinks ", times)
