# Sound from files and from a script, recorded, captured and measured on its way to the speakers.
extends SceneTree

var record = AudioEffectRecord.new()
var capture = AudioEffectCapture.new()

func read_stream(stream, path):
	var file = File.new()
	print(file.open(get_script().resource_path.get_base_dir() + path, File.READ))
	stream.data = file.get_buffer(file.get_len())
	file.close()
	return stream

func play(stream):
	var player = AudioStreamPlayer.new()
	player.audio_stream = stream
	root.add_child(player)
	player.play()
	return player

func _initialize():
	AudioServer.add_bus_effect(0, record)
	AudioServer.add_bus_effect(0, AudioEffectSpectrumAnalyzer.new())
	AudioServer.add_bus_effect(0, capture)
	capture.buffer_length = 2
	var spectrum = AudioServer.get_bus_effect_instance(0, 1)
	print(spectrum.get_class(), " ", AudioEffectSpectrumAnalyzer.FFT_SIZE_4096, " ", AudioEffectSpectrumAnalyzerInstance.MAGNITUDE_MAX)

	for stream in [
		read_stream(AudioStreamOGGVorbis.new(), "/../sounds/tones.ogg"),
		read_stream(AudioStreamGeneric.new(), "/../sounds/tones.mp3"),
	]:
		record.set_recording_active(true)
		capture.clear_buffer()
		yield(play(stream), "finished")
		# The last block may still be on its way.
		var recording = record.get_recording()
		while recording.get_length() < stream.get_length():
			yield(self, "idle_frame")
			recording = record.get_recording()
		record.set_recording_active(false)
		print(stream.get_length(), " ", recording.stereo, " ", recording.mix_rate)
		var loudest = Vector2()
		for frame in capture.get_buffer(capture.get_frames_available()):
			loudest = Vector2(max(loudest.x, frame.x), max(loudest.y, frame.y))
		print(loudest.x > 0.4, " ", loudest.y < 0.4)

	var generator = AudioStreamGenerator.new()
	generator.buffer_length = 0.1
	var player = play(generator)
	var playback = player.get_stream_playback()
	print(playback.get_class(), " ", playback.get_frames_available())
	while playback.get_frames_available() > 0:
		playback.push_frame(Vector2(0.5, 0.25))
	# More than it ever holds, as the mixer may have taken some meanwhile.
	var too_much = PoolVector2Array()
	too_much.resize(8192)
	print(playback.can_push_buffer(8192), " ", playback.push_buffer(too_much))
	quit()
