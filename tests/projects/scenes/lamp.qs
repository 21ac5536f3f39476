extends Node

export(int) var energy = 1
export(Array) var colors = []

func _ready():
	print(name, " shines with ", energy, " ", colors)

func _exit_tree():
	print(name, " goes out")

func blink(times):
	print(name, " blinks ", times)
