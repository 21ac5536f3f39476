# A player of animations: what it moves and calls, in which order it tells, fades, queues, and handlers that do anything to it.
extends SceneTree

class Lamp extends Node:
	var energy = 0.0
	var mode = "off"
	func flash(times = 0):
		print("  flash ", times, " at ", energy)
	func aim(at, width):
		print("  aim ", at, " ", width)

var player
var lamp

func make(values, length = 0.1):
	var animation = Animation.new()
	animation.length = length
	for property in values:
		var track = animation.add_track(Animation.TYPE_VALUE)
		animation.track_set_path(track, "Lamp:" + property)
		for key in values[property]:
			animation.track_insert_key(track, key[0], key[1])
	return animation

func told(first, second = null, third = null):
	print("  told ", first, " ", second, " ", third)

func step(times, delta = 0.025):
	for i in times:
		player.advance(delta)
		print("  %.3f %s" % [lamp.energy, lamp.mode])

func start_level():
	var level = Node.new()
	root.add_child(level)
	lamp = Lamp.new()
	lamp.name = "Lamp"
	level.add_child(lamp)
	player = AnimationPlayer.new()
	player.playback_process_mode = AnimationPlayer.ANIMATION_PROCESS_MANUAL
	player.add_animation("on", make({"energy": [[0, 0.0], [0.1, 1.0]], "mode": [[0.03, "on"]]}))
	player.add_animation("off", make({"energy": [[0, 8.0], [0.1, 0.0]]}))
	level.add_child(player)
	return level

func _init():
	var level = start_level()
	player.connect("animation_started", self, "told", ["started"])
	player.connect("animation_changed", self, "told", ["changed"])
	player.connect("animation_finished", self, "told", ["finished"])
	var on = player.get_animation("on")
	on.value_track_set_update_mode(1, Animation.UPDATE_DISCRETE)
	var calls = on.add_track(Animation.TYPE_METHOD)
	on.track_set_path(calls, "Lamp")
	on.track_insert_key(calls, 0.06, {"method": "flash", "args": [3]})
	player.method_call_mode = AnimationPlayer.ANIMATION_METHOD_CALL_IMMEDIATE

	print("play and queue")
	player.play("on")
	player.queue("off")
	step(5)
	print("fade")
	player.stop()
	player.play("off")
	step(1)
	player.play("on", 0.1)
	step(3)
	print("back, from the end")
	player.play_backwards("off")
	step(2)
	print("seek and pause")
	player.seek(0.05, true)
	print("  ", lamp.energy)
	player.pause = true
	step(1)
	player.pause = false
	print("  ", player.is_playing(), player.current_animation_position)
	player.seek(9, true)
	print("  ", player.is_playing(), player.current_animation_position)
	print("names: ", Array(player.get_animation_list()), player.add_animation("a/b", on))
	player.animation_set_next("on", "off")
	player.set_blend_time("on", "*", 0.5)
	player.rename_animation("on", "bright")
	print("renamed: ", player.get("blend_times"), player.get("next/bright"), player.has_animation("on"))

	print("a scene")
	level.remove_child(player)
	player.autoplay = "bright"
	level.add_child(player)
	for child in level.get_children():
		child.owner = level
	player.playback_process_mode = AnimationPlayer.ANIMATION_PROCESS_IDLE
	var scene = PackedScene.new()
	print("  ", scene.pack(level))
	level.free()
	level = scene.instance()
	root.add_child(level)
	player = level.get_child(1)
	lamp = level.get_child(0)
	print("  ", player.is_playing(), Array(player.get_queue()))
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	print("  moved: ", lamp.energy > 0)
	level.duplicate().free()
	level.free()

	print("players that show each other")
	level = start_level()
	player.name = "One"
	var other = player.duplicate()
	other.name = "Other"
	level.add_child(other)
	for pair in [[player, "Other"], [other, "One"]]:
		var mirror = make({"energy": [[0, 0.0], [0.1, 1.0]]})
		mirror.track_set_path(mirror.add_track(Animation.TYPE_ANIMATION), pair[1])
		mirror.animation_track_insert_key(1, 0, "mirror")
		pair[0].add_animation("mirror", mirror)
	player.assigned_animation = "mirror"
	player.seek(0.05, true)
	print("  ", player.current_animation_position, " ", other.current_animation_position, " ", lamp.energy)
	print("  ", player.is_playing(), other.is_playing())
	level.free()

	print("a pose that is shorter than the fade, and a neighbour that goes")
	for call_mode in [AnimationPlayer.ANIMATION_METHOD_CALL_DEFERRED, AnimationPlayer.ANIMATION_METHOD_CALL_IMMEDIATE]:
		level = start_level()
		other = AnimationPlayer.new()
		other.name = "Other"
		other.add_animation("wait", Animation.new())
		level.add_child(other)
		var neighbour = Spatial.new()
		neighbour.name = "Neighbour"
		level.add_child(neighbour)
		var pose = make({"energy": [[0, 3.0]]}, 0.05)
		pose.track_set_path(pose.add_track(Animation.TYPE_ANIMATION), "Other")
		pose.animation_track_insert_key(1, 0.01, "wait")
		pose.track_set_path(pose.add_track(Animation.TYPE_METHOD), "Lamp")
		pose.track_insert_key(2, 0.01, {"method": "aim", "args": [null, 5]})
		pose.track_insert_key(2, 0.02, {"method": "flash", "args": [null]})
		pose.track_set_path(pose.add_track(Animation.TYPE_VALUE), "Neighbour:visible")
		pose.track_insert_key(3, 0, true)
		player.add_animation("pose", pose)
		player.method_call_mode = call_mode
		player.playback_process_mode = AnimationPlayer.ANIMATION_PROCESS_IDLE
		player.play("off")
		player.play("pose", 0.1)
		for i in 12:
			yield(self, "idle_frame")
			if i % 5 == 4:
				print("  %.3f %s" % [lamp.energy, player.is_playing()])
		neighbour.free()
		print("  ", other.is_playing())
		player.clear_caches()
		print("  ", other.is_playing())
		level.free()

	print("what the game sets at the end stays its own, the rest comes to its last frame")
	level = start_level()
	player.get_animation("on").track_set_enabled(1, false)
	for path in ["Box:translation:x", "Box:rotation_degrees:x", "Box:material/0:metallic"]:
		for name in ["on", "off"]:
			var track = player.get_animation(name).add_track(Animation.TYPE_VALUE)
			player.get_animation(name).track_set_path(track, path)
			player.get_animation(name).track_insert_key(track, 0, 8.0 if name == "off" else 0.0)
	var box = MeshInstance.new()
	box.mesh = CubeMesh.new()
	box.name = "Box"
	level.add_child(box)
	player.play("on")
	player.advance(0.05)
	player.play("off", 0.3)
	player.advance(0.1)
	player.clear_caches()
	box.translation.x = 5
	lamp.energy = 6.0
	for i in 4:
		player.advance(0.1)
	print("  ", lamp.energy, " ", box.translation.x, " ", box.rotation_degrees.x)
	level.free()

	print("a lamp that comes back, and another one in its place, lit by the player and by a graph")
	for mover in [null, AnimationTree.new()]:
		level = start_level()
		player.name = "Player"
		player.remove_animation("off")
		player.add_animation("on", make({"energy": [[0, 1.0]]}))
		if mover:
			mover.process_mode = AnimationTree.ANIMATION_PROCESS_MANUAL
			mover.tree_root = AnimationNodeAnimation.new()
			mover.tree_root.animation = "on"
			mover.anim_player = NodePath("../Player")
			level.add_child(mover)
			mover.active = true
		else:
			mover = player
			player.play("on")
		mover.advance(0.01)
		var lamps = [lamp, Lamp.new()]
		for next in lamps:
			level.remove_child(lamp)
			for i in 2:
				mover.advance(0.01)
			lamp = next
			lamp.name = "Lamp"
			lamp.energy = 0.0
			level.add_child(lamp)
			mover.advance(0.01)
			print("  ", lamp.energy)
		lamps[0].free()
		lamp.free()
		mover.advance(0.01)
		player.get_animation("on").remove_track(0)
		mover.advance(0.01)
		level.free()

	# A player whose own speed is 0 goes on holding the other one where its key has put it: games freeze and scrub cutscenes so.
	print("time stands still, then only the player")
	level = start_level()
	other = AnimationPlayer.new()
	other.name = "Other"
	level.add_child(other)
	for name in ["swing", "parry"]:
		other.add_animation(name, Animation.new())
	var attack = make({}, 2)
	attack.track_set_path(attack.add_track(Animation.TYPE_ANIMATION), "Other")
	attack.animation_track_insert_key(0, 0, "swing")
	player.add_animation("attack", attack)
	player.playback_process_mode = AnimationPlayer.ANIMATION_PROCESS_IDLE
	player.play("attack")
	yield(self, "idle_frame")
	yield(self, "idle_frame")
	other.play("parry")
	for is_time_still in [true, false]:
		Engine.time_scale = 0 if is_time_still else 1
		player.playback_speed = 1 if is_time_still else 0
		yield(self, "idle_frame")
		yield(self, "idle_frame")
		print("  ", other.assigned_animation)
	# A key of what fades out starts the other one. Who hears of it moves the player on, to the end of the fade.
	player.playback_speed = 1
	attack.animation_track_insert_key(0, 1, "swing")
	player.seek(0.9, true)
	player.play("on", 0.5)
	other.connect("animation_started", self, "move_on")
	player.advance(0.2)
	print("  ", other.assigned_animation, " ", lamp.energy)
	level.free()

	print("calls that end things")
	for end in ["stop_it", "remove_it", "replace_it", "free_lamp", "free_level"]:
		level = start_level()
		var animation = make({"energy": [[0, 0.0], [0.1, 1.0]]})
		var track = animation.add_track(Animation.TYPE_METHOD)
		animation.track_set_path(track, "..")
		animation.track_insert_key(track, 0.01, {"method": "hear", "args": [end]})
		animation.track_insert_key(track, 0.02, {"method": "hear", "args": ["nothing"]})
		root.set_script(make_ear())
		root.set("game", self)
		player.method_call_mode = AnimationPlayer.ANIMATION_METHOD_CALL_IMMEDIATE
		player.add_animation("end", animation)
		player.play("end")
		player.advance(0.05)
		print("  ", end, " ", is_instance_valid(player), " ", is_instance_valid(player) and player.is_playing())
		if is_instance_valid(level):
			level.free()
	root.set_script(null)
	quit()

func make_ear():
	var script = QNRScript.new()
	script.source_code = "extends Viewport\nvar game\nfunc hear(what):\n\tgame.call(what)\n"
	script.reload()
	return script

func move_on(_name): player.advance(1)
func nothing(): print("  and went on")
func stop_it(): player.stop()
func remove_it(): player.remove_animation("end")
func replace_it(): player.play("off", 0.1)
func free_lamp(): lamp.free()
func free_level(): player.get_parent().free()
