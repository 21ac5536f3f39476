# Known to every script as `Log`: prints a line with the time that has passed since the start.
extends Node

var seconds = 0.0

func _process(delta):
	seconds += delta

func write(text):
	print("%4.1f  %s" % [seconds, text])
