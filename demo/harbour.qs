# The main scene: when every lighthouse has finished its signal the boat sets out. Remembers how many nights there were.
extends Node

const DIARY = "user://diary.json"

onready var burning = get_tree().get_nodes_in_group("lighthouses").size()
var night = 1

func _ready():
	var diary = File.new()
	if diary.open(DIARY, File.READ) == OK:
		night = int(JSON.parse(diary.get_as_text()).result.nights) + 1
	Log.write("The sun sets over the harbour. Night %d." % night)

func _on_flashed(count, side):
	Log.write("%s: %s" % [side, "*".repeat(count)])

func _on_finished():
	burning -= 1
	if burning == 0:
		var diary = File.new()
		if diary.open(DIARY, File.WRITE) == OK:
			diary.store_string(to_json({ "nights": night }))
		get_tree().change_scene("res://crossing.tscn")
