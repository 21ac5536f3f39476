# Graphs of animation nodes, and what their parameters do.
extends SceneTree

var box = Spatial.new()
var player = AnimationPlayer.new()
var graph = AnimationTree.new()

class Half:
	extends AnimationNode
	func get_caption():
		return "Half"
	func get_parameter_list():
		return [{ "name": "share", "type": TYPE_REAL }]
	func get_parameter_default_value(name):
		return 0.5
	func process(time, seek):
		return blend_input(0, time, seek, get_parameter("share"))

class Voice:
	extends Node
	func set_stream(stream):
		print("  stream ", stream != null)
	func play(from):
		print("  play ", stepify(from, 0.01))
	func stop():
		print("  stop")
	func set_volume_db(db):
		print("  volume ", stepify(db, 0.01))
	func say(a = 0, b = 0, c = 0):
		print("  say ", a, b, c)

class Figure:
	extends Skeleton
	var calls = [0, 0, 0]
	func tread(key):
		calls[key] += 1

func make(name, length, x, loop = false):
	var animation = Animation.new()
	animation.length = length
	animation.loop = loop
	var track = animation.add_track(Animation.TYPE_TRANSFORM)
	animation.track_set_path(track, "Box")
	animation.transform_track_insert_key(track, 0, Vector3(), Quat(), Vector3(1, 1, 1))
	animation.transform_track_insert_key(track, length, Vector3(x, 0, 0), Quat(), Vector3(1, 1, 1))
	track = animation.add_track(Animation.TYPE_VALUE)
	animation.track_set_path(track, "Box:visible")
	animation.track_insert_key(track, 0, x > 0)
	animation.value_track_set_update_mode(track, Animation.UPDATE_DISCRETE)
	player.add_animation(name, animation)

func leaf(name):
	var node = AnimationNodeAnimation.new()
	node.animation = name
	return node

func step(time, playback = null):
	graph.advance(time)
	if playback:
		print("  ", stepify(box.translation.x, 0.001), " ", playback.get_current_node(), " ", playback.get_travel_path())
	else:
		print("  ", stepify(box.translation.x, 0.001))

func show_parameters():
	for property in graph.get_property_list():
		if property.name.begins_with("parameters/") and property.usage != 0:
			var value = graph.get(property.name)
			print("  ", property.name, " ", value.get_class() if value is Object else value)

func _init():
	box.name = "Box"
	root.add_child(box)
	root.add_child(player)
	make("walk", 1, 10, true)
	make("run", 2, 40, true)
	make("jump", 1, -100)
	root.add_child(graph)
	graph.anim_player = graph.get_path_to(player)

	print("one animation")
	graph.tree_root = leaf("walk")
	step(0.25)
	step(0.5)
	step(0.5)
	graph.tree_root = leaf("fly")
	step(0.5)

	print("a blend tree")
	var tree = AnimationNodeBlendTree.new()
	tree.add_node("walk", leaf("walk"))
	tree.add_node("run", leaf("run"))
	tree.add_node("jump", leaf("jump"))
	tree.add_node("mix", AnimationNodeBlend2.new())
	tree.add_node("shot", AnimationNodeOneShot.new())
	tree.add_node("pace", AnimationNodeTimeScale.new())
	tree.connect_node("mix", 0, "walk")
	tree.connect_node("mix", 1, "run")
	tree.connect_node("pace", 0, "mix")
	tree.connect_node("shot", 0, "pace")
	tree.connect_node("shot", 1, "jump")
	tree.connect_node("output", 0, "shot")
	# A ring, and a graph in itself.
	tree.connect_node("mix", 0, "shot")
	tree.disconnect_node("output", 0)
	tree.connect_node("mix", 0, "shot")
	tree.connect_node("output", 0, "shot")
	tree.add_node("self", tree)
	graph.tree_root = tree
	show_parameters()
	step(0.5)
	graph.set("parameters/mix/blend_amount", 0.25)
	graph.set("parameters/pace/scale", 0.5)
	step(0.5)
	graph.set("parameters/shot/active", true)
	step(0.05)
	step(0.05)
	step(0.5)
	step(0.5)
	print("  ", graph.get("parameters/shot/active"))
	tree.rename_node("mix", "blend")
	graph.rename_parameter("parameters/mix/", "parameters/blend/")
	print("  ", graph.get("parameters/blend/blend_amount"))

	print("from a file")
	ResourceSaver.save("user://graph.tresource", tree)
	graph.tree_root = ResourceLoader.load("user://graph.tresource", "", true)
	print("  ", graph.tree_root != tree, " ", graph.tree_root.get("node_connections").size())
	step(0.5)

	print("transitions")
	tree = AnimationNodeBlendTree.new()
	var transition = AnimationNodeTransition.new()
	transition.input_count = 2
	transition.set_input_caption(1, "fast")
	transition.xfade_time = 0.5
	tree.add_node("walk", leaf("walk"))
	tree.add_node("run", leaf("run"))
	tree.add_node("state", transition)
	tree.connect_node("state", 0, "walk")
	tree.connect_node("state", 1, "run")
	tree.connect_node("output", 0, "state")
	graph.tree_root = tree
	step(0.5)
	graph.set("parameters/state/current", 1)
	step(0.1)
	step(0.1)
	step(0.4)
	step(0.1)

	print("a node of a script's own")
	tree = AnimationNodeBlendTree.new()
	var half = Half.new()
	half.add_input("in")
	tree.add_node("half", half)
	tree.add_node("walk", leaf("walk"))
	tree.add_node("run", leaf("run"))
	tree.connect_node("half", 0, "run")
	tree.add_node("add", AnimationNodeAdd2.new())
	tree.connect_node("add", 0, "walk")
	tree.connect_node("add", 1, "half")
	tree.connect_node("output", 0, "add")
	graph.tree_root = tree
	graph.set("parameters/add/add_amount", 1)
	show_parameters()
	step(0.5)

	print("added on both sides")
	tree = AnimationNodeBlendTree.new()
	tree.add_node("add", AnimationNodeAdd3.new())
	for i in 3:
		var name = ["jump", "walk", "run"][i]
		tree.add_node(name, leaf(name))
		tree.connect_node("add", i, name)
	tree.connect_node("output", 0, "add")
	graph.tree_root = tree
	for amount in [-0.5, 0, 0.5]:
		graph.set("parameters/add/add_amount", amount)
		step(0.25)

	print("an axis")
	var axis = AnimationNodeBlendSpace1D.new()
	axis.add_blend_point(leaf("run"), 1)
	axis.add_blend_point(leaf("walk"), 0, 0)
	axis.add_blend_point(leaf("jump"), 5)
	graph.tree_root = axis
	step(0.5)
	graph.set("parameters/blend_position", 0.5)
	step(0.25)
	axis.remove_blend_point(1)
	graph.set("parameters/blend_position", -3)
	step(0)

	print("a plane")
	var plane = AnimationNodeBlendSpace2D.new()
	plane.add_blend_point(leaf("walk"), Vector2(0, 0))
	plane.add_blend_point(leaf("run"), Vector2(1, 0))
	plane.add_blend_point(leaf("jump"), Vector2(0, 1))
	graph.tree_root = plane
	graph.set("parameters/blend_position", Vector2(0.25, 0))
	step(0.5)
	print("  ", plane.get_triangle_count())
	graph.set("parameters/blend_position", Vector2(2, -1))
	step(0)
	plane.blend_mode = AnimationNodeBlendSpace2D.BLEND_MODE_DISCRETE_CARRY
	step(0.5)
	step(0.25)
	graph.set("parameters/blend_position", Vector2(0, 0))
	step(0.125)

	print("states")
	var machine = AnimationNodeStateMachine.new()
	for name in ["walk", "run", "jump", "rest"]:
		machine.add_node(name, leaf("walk" if name == "rest" else name), Vector2(name.length(), 0))
	for way in [["walk", "run"], ["run", "jump"], ["jump", "rest"]]:
		machine.add_transition(way[0], way[1], AnimationNodeStateMachineTransition.new())
	machine.get_transition(0).xfade_time = 0.5
	machine.get_transition(2).switch_mode = AnimationNodeStateMachineTransition.SWITCH_MODE_AT_END
	machine.get_transition(2).advance_condition = "tired"
	machine.set_start_node("walk")
	machine.set_start_node("swim")
	graph.tree_root = machine
	show_parameters()
	var playback = graph.get("parameters/playback")
	step(0.25, playback)
	playback.travel("jump")
	step(0.25, playback)
	step(0.25, playback)
	step(0.25, playback)
	step(0.25, playback)
	graph.set("parameters/conditions/tired", true)
	step(0.5, playback)
	step(0.5, playback)
	playback.travel("swim")
	step(0.5, playback)
	ResourceSaver.save("user://machine.tresource", machine)
	machine = ResourceLoader.load("user://machine.tresource", "", true)
	print("  ", machine.get_transition_count(), " ", machine.get_start_node(), " ", machine.get_transition(2).advance_condition)

	print("out of the end")
	machine = AnimationNodeStateMachine.new()
	machine.add_node("walk", leaf("walk"))
	machine.add_node("run", leaf("run"))
	machine.add_transition("walk", "run", AnimationNodeStateMachineTransition.new())
	machine.get_transition(0).xfade_time = 0.5
	machine.set_start_node("walk")
	machine.set_end_node("walk")
	graph.tree_root = machine
	playback = graph.get("parameters/playback")
	step(0.25, playback)
	playback.travel("run")
	for i in 4:
		step(0.125, playback)

	print("root motion")
	graph.tree_root = leaf("walk")
	graph.root_motion_track = "Box"
	graph.advance(0.9)
	graph.advance(0.2)
	print("  ", graph.get_root_motion_transform().origin)

	# Those of a player and those of a graph do the same.
	print("sounds, calls and other players")
	for name in ["Voice", "Mouth"]:
		var voice = Voice.new()
		voice.name = name
		root.add_child(voice)
	var other = AnimationPlayer.new()
	other.name = "Other"
	other.add_animation("walk", player.get_animation("walk"))
	root.add_child(other)
	var show = Animation.new()
	var track = show.add_track(Animation.TYPE_AUDIO)
	show.track_set_path(track, "Voice")
	show.audio_track_insert_key(track, 0.1, AudioStreamSample.new(), 0.25)
	show.audio_track_insert_key(track, 0.5, null)
	track = show.add_track(Animation.TYPE_METHOD)
	show.track_set_path(track, "Mouth")
	show.track_insert_key(track, 0.4, { "method": "say", "args": [1, null, 3] })
	track = show.add_track(Animation.TYPE_ANIMATION)
	show.track_set_path(track, "Other")
	show.animation_track_insert_key(track, 0.1, "walk")
	show.animation_track_insert_key(track, 0.7, "[stop]")
	player.add_animation("show", show)
	graph.tree_root = leaf("show")
	graph.set("parameters/time", 0)
	player.play("show")
	for node in [player, graph]:
		for i in range(4):
			node.advance(0.25)
			print("  ", other.is_playing())
		yield(self, "idle_frame")
	graph.tree_root = AnimationNodeBlendTree.new()
	graph.tree_root.add_node("show", leaf("show"))
	graph.tree_root.add_node("seek", AnimationNodeTimeSeek.new())
	graph.tree_root.connect_node("seek", 0, "show")
	graph.tree_root.connect_node("output", 0, "seek")
	graph.set("parameters/seek/seek_position", 0.35)
	graph.advance(0.1)
	print("  shown at ", stepify(other.current_animation_position, 0.01))
	yield(self, "idle_frame")

	print("keys of a round, and of an end")
	var figure = Figure.new()
	figure.name = "Figure"
	figure.add_bone("hip")
	figure.translation = Vector3(1, 2, 3)
	root.add_child(figure)
	var tread = Animation.new()
	tread.length = 0.25
	tread.loop = true
	tread.track_set_path(tread.add_track(Animation.TYPE_METHOD), "Figure")
	for key in 3:
		tread.track_insert_key(0, [0, 2, 7][key] / 60.0, { "method": "tread", "args": [key] })
	player.add_animation("tread", tread)
	var fall = Animation.new()
	for path in ["Figure", "Figure", "Figure:tail", "Figure"]:
		track = fall.add_track(Animation.TYPE_METHOD if fall.get_track_count() % 3 == 0 else Animation.TYPE_TRANSFORM)
		fall.track_set_path(track, path)
	fall.track_insert_key(0, 1, { "method": "tread", "args": [0] })
	fall.transform_track_insert_key(1, 0.5, Vector3(4, 5, 6), Quat(), Vector3(1, 1, 1))
	fall.transform_track_insert_key(1, 1, Vector3(4, 5, 6), Quat(), Vector3(1, 1, 1))
	fall.transform_track_insert_key(2, 0, Vector3(9, 9, 9), Quat(), Vector3(1, 1, 1))
	fall.track_insert_key(3, 0.5, { "method": "tread", "args": [1] })
	fall.track_set_enabled(3, false)
	player.add_animation("fall", fall)
	player.play("tread")
	player.seek(0.05)
	graph.tree_root = leaf("tread")
	graph.set("parameters/time", 0.05)
	for node in [player, graph]:
		for i in 300:
			node.advance(1 / 60.0)
		yield(self, "idle_frame")
		print("  ", figure.calls)
		figure.calls = [0, 0, 0]
		player.stop()
	graph.tree_root = leaf("fall")
	graph.set("parameters/time", 0)
	for time in [0.25, 0.5, 0.5, 0.5]:
		graph.advance(time)
		yield(self, "idle_frame")
		print("  ", figure.calls, " ", figure.translation, " ", figure.scale)

	print("frames")
	graph.root_motion_track = ""
	graph.tree_root = axis
	graph.set("parameters/blend_position", 3)
	graph.active = true
	step(0.5)
	graph.tree_root = leaf("walk")
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print("  ", box.translation.x > 0)
	graph.tree_root = null
	yield(self, "idle_frame")
	print("  ", graph.active)
	quit()
