# Animations: samples of every kind of track, windows of passed keys, the stored form and what is refused.
extends SceneTree

func sample(animation, track, times):
	var found = []
	for time in times:
		var value = animation.value_track_interpolate(track, time)
		found.append(value if typeof(value) != TYPE_REAL else "%.3f" % value)
	print(found)

func _init():
	var a = Animation.new()
	a.length = 2
	var x = a.add_track(Animation.TYPE_VALUE)
	a.track_set_path(x, "Sprite:position:x")
	for key in [[1, 10.0], [0, 0.0], [3, 99.0]]:
		a.track_insert_key(x, key[0], key[1])
	var times = [-0.5, 0, 0.5, 1, 1.5, 2]
	sample(a, x, times)
	a.loop = true
	sample(a, x, times)
	a.track_set_interpolation_loop_wrap(x, true)
	sample(a, x, times)
	a.track_set_key_transition(x, 0, 2)
	sample(a, x, [0.5])
	a.track_set_key_transition(x, 0, 0)
	sample(a, x, [0.5])
	a.track_set_key_transition(x, 0, 1)
	a.track_set_interpolation_type(x, Animation.INTERPOLATION_CUBIC)
	sample(a, x, [0.25, 0.5, 1.5])
	a.value_track_set_update_mode(x, Animation.UPDATE_DISCRETE)
	sample(a, x, [0.9, 1.1])
	print("passed: ", Array(a.value_track_get_key_indices(x, 0.2, 0.4)), Array(a.value_track_get_key_indices(x, 1, 0)),
		Array(a.value_track_get_key_indices(x, 1.2, 0.4)), Array(a.value_track_get_key_indices(x, 0.8, -0.4)))

	var place = a.add_track(Animation.TYPE_TRANSFORM)
	a.transform_track_insert_key(place, 0, Vector3(), Quat(), Vector3(1, 1, 1))
	a.transform_track_insert_key(place, 1, Vector3(4, 0, 0), Quat(Vector3(0, 1, 0), PI), Vector3(3, 1, 1))
	print(a.transform_track_interpolate(place, 0.5))
	var call = a.add_track(Animation.TYPE_METHOD)
	a.track_insert_key(call, 0.5, {"method": "shout", "args": [1, "two"]})
	a.track_insert_key(call, 0.5, {"method": "shout"})
	var bezier = a.add_track(Animation.TYPE_BEZIER)
	a.bezier_track_insert_key(bezier, 0, 0, Vector2(5, 0), Vector2(0.5, 0))
	a.bezier_track_insert_key(bezier, 1, 8, Vector2(-0.5, 0))
	print("%.3f %.3f" % [a.bezier_track_interpolate(bezier, 0.25), a.bezier_track_interpolate(bezier, 0.5)])
	var sound = a.add_track(Animation.TYPE_AUDIO)
	a.audio_track_insert_key(sound, 0.1, null, -1, 0.5)
	var other = a.add_track(Animation.TYPE_ANIMATION)
	a.animation_track_insert_key(other, 0.2, "walk")

	ResourceSaver.save("user://moves.anim", a)
	ResourceSaver.save("user://moves.tresource", a)
	for path in ["user://moves.anim", "user://moves.tresource"]:
		var b = ResourceLoader.load(path, "", true)
		var is_same = b.get_track_count() == 6
		for track in b.get_track_count():
			for field in ["type", "path", "interp", "loop_wrap", "imported", "enabled", "keys"]:
				var name = "tracks/%d/%s" % [track, field]
				if var2str(a.get(name)) != var2str(b.get(name)):
					# Curves keep no transition.
					print(name, b.get(name))
		print(path, " ", is_same, " ", b.track_get_key_value(2, 0))

	a.track_set_key_time(x, 0, 1)
	print(a.track_get_key_count(x), a.track_get_key_value(x, 0), a.track_find_key(x, 1.000001), a.track_find_key(x, 1.000001, true))
	a.track_move_to(0, 6)
	print(a.find_track("Sprite:position:x"))
	a.set("tracks/0/keys", PoolRealArray([1, 2, 3]))
	a.set("tracks/4/keys", {"times": PoolRealArray([1]), "clips": PoolStringArray()})
	print(a.set_length(-1), a.length)
	quit()
