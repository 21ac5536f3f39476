extends SceneTree

var changes = 0

func _on_layout_changed():
	changes += 1

func print_buses():
	var names = []
	for i in range(AudioServer.bus_count):
		names.append([AudioServer.get_bus_name(i), AudioServer.get_bus_send(i)])
	print(names)

func _init():
	AudioServer.connect("bus_layout_changed", self, "_on_layout_changed")
	AudioServer.add_bus()
	AudioServer.bus_count = 3
	AudioServer.set_bus_name(2, "Music")
	AudioServer.set_bus_name(2, "Music")
	AudioServer.move_bus(2, 2)
	AudioServer.move_bus(2, 1)
	print_buses()
	print(changes)

	var panner = AudioEffectPanner.new()
	AudioServer.add_bus_effect(1, panner)
	AudioServer.add_bus_effect(1, AudioEffectAmplify.new(), 0)
	print(AudioServer.get_bus_effect(1, 1) == panner, AudioServer.get_bus_effect_count(1))
	print(AudioServer.get_bus_effect_instance(1, 1).get_class())

	var layout = AudioServer.generate_bus_layout()
	AudioServer.bus_count = 1
	changes = 0
	AudioServer.set_bus_layout(layout)
	print_buses()
	print(changes, layout.get("bus/1/effect/1/effect") == panner)

	print(ClassDB.can_instance("AudioEffect"), ClassDB.can_instance("AudioStream"), AudioServer.SPEAKER_SURROUND_51)
	print(OS.get_audio_driver_name(OS.get_audio_driver_count() - 1))
	print(AudioServer.get_device_list(), AudioServer.device, AudioServer.capture_get_device())
	# Another one is no danger to the server.
	ClassDB.instance("AudioServer").free()
	AudioServer.unlock()
	AudioServer.lock()
	AudioServer.unlock()
	print(AudioServer.get_bus_index("Music"), AudioServer.get_bus_index("Noise"))
	quit()
