# Two films at once, in a tree, with handlers that start and free what plays. Each frame of the films is lighter than the one before.
extends SceneTree

var folder = get_script().resource_path.get_base_dir() + "/films/"
var films = [folder + "grays.webm", folder + "grays.mkv"]
var showings = {}
var lights = {}

func add_player(path):
	var player = VideoPlayer.new()
	player.name = path.get_extension()
	player.stream = load(path)
	player.autoplay = true
	showings[player] = 0
	lights[player.name] = []
	player.get_video_texture().connect("changed", self, "_picture_changed", [player.name, player.get_video_texture()])
	player.connect("finished", self, "_finished", [player])
	var screen = Node.new()
	screen.name = player.name
	screen.add_child(player)
	root.add_child(screen)
	return player

func get_light(texture):
	var image = texture.get_data()
	image.lock()
	return image.get_pixel(5, 5).r

func _picture_changed(name, texture):
	lights[name].append(get_light(texture))

func _finished(player):
	showings[player] += 1
	if showings[player] < 2:
		player.play()
	else:
		player.get_parent().queue_free()

func _free_player(player):
	player.free()

func _initialize():
	for path in films:
		var player = add_player(path)
		print(player.stream.get_class(), " ", player.stream.file, " ", player.get_minimum_size(), " ", player.get_video_texture().get_size())
		print(player.is_playing(), " ", player.bus, " ", player.volume_db, " ", player.get_stream_name() == "")
		player.expand = false
		print(player.get_minimum_size())
	var start = OS.get_ticks_msec()
	while root.has_node("webm") or root.has_node("mkv"):
		yield(self, "idle_frame")
		OS.delay_msec(5)
	var time = OS.get_ticks_msec() - start
	print(time > 1000, " ", showings.values())
	for name in lights:
		var rising = 0
		for i in range(1, lights[name].size()):
			rising += int(lights[name][i] > lights[name][i - 1])
		# It falls once, when the film begins anew.
		print(name, " ", lights[name].size() - rising, " ", rising > 1, " ", lights[name].back() > 0.5)

	# Whoever looks at the picture frees the player in the middle of its work, or gives it another film.
	var player = add_player(films[0])
	player.get_video_texture().connect("changed", self, "_free_player", [player], CONNECT_ONESHOT)
	var other = add_player(films[1])
	other.get_video_texture().connect("changed", other, "set_stream", [load(films[0])], CONNECT_ONESHOT)
	while is_instance_valid(player) or other.stream.get_class() == "VideoStreamFFmpeg":
		yield(self, "idle_frame")
	print(other.is_playing(), " ", other.get_stream_position())

	var scene = PackedScene.new()
	other.bus = "Nowhere"
	scene.pack(other)
	var copy = scene.instance()
	print(copy.stream == other.stream, " ", copy.autoplay, " ", copy.expand, " ", copy.bus, " ", copy.is_playing())
	copy.free()
	copy = VideoPlayer.new()
	print(copy.get_stream_name(), " ", copy.get_video_texture(), " ", ResourceLoader.exists(folder + "none.webm"))
	copy.free()
	quit()
