# Sounds that a script makes, played by nodes until they end.
extends SceneTree

func make_beep(frames):
	var bytes = PoolByteArray()
	for i in range(frames):
		var sample = int(sin(i * 0.1) * 16000)
		bytes.append(sample & 255)
		bytes.append((sample >> 8) & 255)
	var beep = AudioStreamSample.new()
	beep.format = AudioStreamSample.FORMAT_16_BITS
	beep.mix_rate = 22050
	beep.data = bytes
	return beep

func _initialize():
	var beep = make_beep(2205)
	print(beep.get_length(), " ", beep.save_to_wav("user://beep"), " ", File.new().file_exists("user://beep.wav"))
	Directory.new().remove("user://beep.wav")

	var player = AudioStreamPlayer.new()
	player.play()
	print(player.is_playing())
	player.audio_stream = beep
	player.autoplay = true
	player.volume_db = -12
	root.add_child(player)
	print(player.is_playing(), " ", player.playing, " ", player.bus, " ", player.mix_target == AudioStreamPlayer.MIX_TARGET_STEREO)
	yield(player, "finished")
	print("finished ", player.is_playing())

	print(root.is_audio_listener(), " ", root.is_audio_listener_2d())
	var place = Node2D.new()
	place.position = Vector2(100, 50)
	root.add_child(place)
	var voice = AudioStreamPlayer2D.new()
	voice.audio_stream = beep
	place.add_child(voice)
	voice.position = Vector2(10, 0)
	print(voice.global_position, " ", voice.get_world_2d() == root.world_2d)
	print(voice.has_method("play"), " ", place.has_method("play"), " ", ClassDB.class_has_method("Spatial", "play"))
	voice.play(0.05)
	print(voice.is_playing(), " ", voice._is_active())
	yield(voice, "finished")
	print("finished ", voice.is_playing())

	# What flies away sounds lower and takes longer, what comes closer is over sooner.
	root.add_child(Camera.new())
	var hum = make_beep(4410)
	hum.mix_rate = 400
	var flyers = []
	for i in range(3):
		var flyer = AudioStreamPlayer3D.new()
		flyer.audio_stream = hum
		flyer.doppler_tracking = AudioStreamPlayer3D.DOPPLER_TRACKING_PHYSICS_STEP
		flyer.translation = Vector3(0, 0, -1000)
		root.add_child(flyer)
		flyer.play()
		flyers.append(flyer)
	while flyers[0].get_playback_position() < 0.3:
		yield(self, "physics_frame")
		OS.delay_msec(5)
		flyers[1].translation += Vector3(0, 0, -200 / 60.0)
		flyers[2].translation += Vector3(0, 0, 200 / 60.0)
	var time = flyers[0].get_playback_position()
	print(flyers[1].get_playback_position() < time * 0.85, " ", flyers[2].get_playback_position() > time * 1.3)
	for flyer in flyers:
		flyer.free()

	# A node that is switched off is silent, and goes on later.
	beep.loop_mode = AudioStreamSample.LOOP_FORWARD
	beep.loop_end = 2205
	player.play()
	player.hvk_set_function_property_enable(false)
	print(player.is_playing())
	player.hvk_set_function_property_enable(true)
	print(player.is_playing())

	# Scenes keep how sounds are played.
	player.loop = true
	var scene = PackedScene.new()
	scene.pack(player)
	var copy = scene.instance()
	print(copy.audio_stream == beep, " ", copy.volume_db, " ", copy.autoplay, " ", copy.loop, " ", copy.is_playing())
	copy.free()
	# The settings hold the sound until after the sound server's end.
	ProjectSettings.set_setting("test/beep", beep)
	quit()
