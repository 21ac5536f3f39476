# After sunset: the boat sails home between the rocks and picks up what lanterns it can before the night is over.
extends Node2D

export(float) var night_length = 45.0

onready var lanterns = get_tree().get_nodes_in_group("lanterns").size()
var found = 0

func _ready():
	Log.write("%d lanterns drift between the rocks." % lanterns)
	_show()

func _process(delta):
	night_length -= delta
	$Lighthouse/Beam.rotate(0.7 * delta)
	$Screen/Time.text = "%d" % ceil(max(night_length, 0))
	if night_length <= 0 or Input.is_action_just_pressed("ui_cancel"):
		_end("The night is over")

func _on_lantern_found():
	found += 1
	_show()
	if found == lanterns:
		_end("All lanterns are home")

func _show():
	$Screen/Found.text = "%d of %d lanterns" % [found, lanterns]

func _end(reason):
	set_process(false)
	Log.write("%s: %d of %d." % [reason, found, lanterns])
	get_tree().quit()
