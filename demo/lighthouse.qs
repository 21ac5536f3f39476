# Flashes a few times and says so.
extends Spatial

signal flashed(count)
signal finished

export(int) var flashes = 4
export(float) var pause = 0.5

func _ready():
	for i in range(flashes):
		yield(get_tree().create_timer(pause), "timeout")
		$Lamp.light_energy = 6
		emit_signal("flashed", i + 1)
	emit_signal("finished")

# Each flash fades away, and the beam goes round.
func _process(delta):
	$Lamp.light_energy = max($Lamp.light_energy - 12 * delta, 0.5)
	$Beam.rotate_y(2 * delta)
