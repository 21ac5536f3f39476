# Bobs up and down until somebody comes.
extends Area2D

signal found

var time = randf() * TAU

func _process(delta):
	time += 2 * delta
	$Picture.position.y = 3 * sin(time)
	$Glow.energy = 0.9 + 0.15 * sin(3 * time)

func _on_body_entered(_body):
	emit_signal("found")
	queue_free()
