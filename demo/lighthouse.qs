# Flashes a few times and says so.
extends Node

signal flashed(count)
signal finished

export(int) var flashes = 4
export(float) var pause = 0.5

func _ready():
	for i in range(flashes):
		yield(get_tree().create_timer(pause), "timeout")
		emit_signal("flashed", i + 1)
	emit_signal("finished")
