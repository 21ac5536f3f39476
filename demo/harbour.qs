# The main scene: ends the program when every lighthouse has finished its signal.
extends Node

onready var burning = get_tree().get_nodes_in_group("lighthouses").size()

func _ready():
	Log.write("The sun sets over the harbour.")

func _on_flashed(count, side):
	Log.write("%s: %s" % [side, "*".repeat(count)])

func _on_finished():
	burning -= 1
	if burning == 0:
		Log.write("Good night.")
		get_tree().quit()
