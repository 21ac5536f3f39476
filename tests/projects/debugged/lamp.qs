extends Node

# Whoever looks at it breaks the lamp.
var filament setget , burn

func burn():
	get_parent().free()
	return 1

func shine():
	var light = 5
	print("shone ", light)
