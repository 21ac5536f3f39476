# What heroes do in every other game must work, however people write them. Each idiom is a level, the keys that are used in it, and what
# its maker wants after two seconds. Who doesn't get that is printed.
extends SceneTree

# How they move, and what they are made of.
const HEROES = [
	["always falls", "a box"],
	["falls in the air", "a capsule"],
	["keeps to the floor", "a box"],
	["walks, then falls", "a capsule"],
]

var where
var is_flat

# In metres. In 2D each has twenty pixels.
func at(x, y = 0):
	return Vector2(x, -y) * 20 if is_flat else Vector3(x, y, 0)

func get_place(node):
	return Vector2(node.position.x, -node.position.y) / 20 if is_flat else Vector2(node.translation.x, node.translation.y)

func put(node, place):
	node.set("position" if is_flat else "translation", place)

func make(type):
	return ClassDB.instance(type + "2D" if is_flat else type)

func make_box(width, height, depth):
	var shape = RectangleShape2D.new() if is_flat else BoxShape.new()
	shape.extents = Vector2(width, height) * 10 if is_flat else Vector3(width, height, depth) / 2
	return shape

func make_hull(corners):
	var points = []
	for corner in corners:
		var point = at(corner[0], corner[1])
		points += [point] if is_flat else [point + Vector3(0, 0, 0.5), point - Vector3(0, 0, 0.5)]
	var shape = ConvexPolygonShape2D.new() if is_flat else ConvexPolygonShape.new()
	shape.points = points
	return shape

func thing(type, shape, place, values = {}):
	return {"type": type, "shape": shape, "place": place, "values": values}

func box(left, bottom, right, top, type = "StaticBody", values = {}):
	return thing(type, make_box(right - left, top - bottom, 3), at((left + right) / 2.0, (bottom + top) / 2.0), values)

func ferry(speed, left = -3, bottom = -1, right = 3, top = 0):
	var body = box(left, bottom, right, top, "KinematicBody")
	body.speed = speed
	return body

func plank(height):
	return box(-5, height - 0.4, 5, height, "StaticBody", {"one_way_collision": true})

# A level, the keys, the wish, and who plays it, if not just the usual ones. All begin at 0, 0.
func get_idioms():
	var ground = box(-20, -1, 40, 0)
	var tiles = {}
	for i in 20:
		tiles["tile %d" % i] = box(i * 1.6 - 4, -1.6, i * 1.6 - 2.4, 0)
	var hill = thing("StaticBody", make_hull([[2, 0], [5, 1.5], [6, 1.5], [9, 0]]), at(0))
	var line = thing("StaticBody", LineShape2D.new() if is_flat else PlaneShape.new(), at(0))
	var belt = box(-20, -1, 20, 0, "StaticBody", {"constant_linear_velocity": at(3)})
	# Elsewhere, nobody fits through a doorway who is exactly as tall.
	var lintel = box(3, 2 if where == "3D" else 2.1, 4, 3)
	var idioms = {
		"jumps": [{"ground": ground}, "jump", "jumps == 2 and highest > 1.5 and x == 0"],
		"jumps as he runs": [{"ground": ground}, "right, jump", "jumps == 2 and x > 10"],
		"jumps up steps": [{"ground": ground, "low": box(5, 0, 30, 1), "high": box(9, 1, 30, 2)}, "right, jump", "y > 1.9"],
		"jumps at a wall": [{"ground": ground, "wall": box(2, 0, 3, 5)}, "right, jump", "jumps == 2 and highest > 1.5"],
		"jumps in a shaft": [{"ground": ground, "left": box(-5, 0, -0.55, 3), "right": box(0.55, 0, 5, 3)},
				"jump", "jumps == 2 and highest > 1.5"],
		"jumps on a line": [{"line": line}, "jump", "jumps == 2 and highest > 1.5"],
		"jumps on a lift": [{"lift": ferry(at(0, 3))}, "jump", "jumps == 2 and steps_in_air > 40"],
		"jumps beside a door that pushes him": [{"ground": ground, "door": ferry(at(-1), 1, 0, 2, 3)}, "jump", "jumps == 2 and highest > 1.5"],
		"bumps his head": [{"ground": ground, "ceiling": box(-3, 2.5, 3, 3)}, "jump", "jumps == 2 and highest < 0.6"],
		"runs over tiles": [tiles, "right", "x > 10 and highest < 0.01", HEROES + [["falls in the air", "cut corners"]]],
		"runs over a hill": [{"ground": ground, "hill": hill}, "right", "x > 10 and abs(y) < 0.05"],
		"runs off a ledge": [{"ledge": box(-5, -1, 3, 0), "ground": box(-5, -4, 40, -3)}, "right", "x > 10 and abs(y + 3) < 0.05"],
		"runs against a wall": [{"ground": ground, "wall": box(5, 0, 6, 5)}, "right", "abs(x - 4.5) < 0.05 and steps_in_air == 0"],
		"runs through a doorway": [{"ground": ground, "lintel": lintel}, "right", "x > 10"],
		"rides on a ferry": [{"ferry": ferry(at(3))}, "", "abs(x - ferry.x) < 0.2 and abs(y) < 0.05"],
		"goes up on a lift": [{"lift": ferry(at(0, 3))}, "", "abs(y - lift.y - 0.5) < 0.2 and steps_in_air == 0"],
		"goes down on a lift": [{"lift": ferry(at(0, -3))}, "", "abs(y - lift.y - 0.5) < 0.2 and steps_in_air == 0"],
		"is carried by a belt": [{"belt": belt}, "", "abs(x - 6) < 0.3", HEROES + [["keeps to the floor", "a box on a ray"]]],
		"falls into a pit that puts all up again": [{"ledge": box(-5, -1, 3, 0), "barrel": box(-7, 1, -6, 2, "RigidBody"),
				"pit": box(-20, -4, 40, -2, "Area"), "crate": box(-9, 1, -8, 2, "RigidBody")}, "right", "min(y, min(barrel.y, crate.y)) > -5"],
		"comes out of a gate with two others": [{"ground": ground}, "together", "abs(x) < 5 and y < 5"],
	}
	if is_flat:
		idioms["goes down through planks"] = [{"first": plank(0), "second": plank(-3.2), "third": plank(-6.4)}, "down", "abs(y + 6.4) < 0.05"]
		idioms["jumps up through a plank"] = [{"ground": ground, "plank": plank(1.5)}, "jump", "jumps == 2 and abs(y - 1.5) < 0.05"]
		idioms["turns round twice"] = [{"ground": ground}, "right, turn", "body.transform.x.x > 0", HEROES + [["is put further", "a box"]]]
		idioms["runs uphill on a ray"] = [{"ground": ground, "hill": hill}, "right", "x > 10", [["moves by hand", "a box on a ray"]]]
	if where == "3D":
		idioms["runs over a door sill"] = [{"ground": ground, "sill": box(3, 0, 3.2, 0.02)}, "right", "x > 10"]
	# With the other engine, a crate stops who runs into it.
	if where != "3D with QuenraPhysics":
		idioms["pushes a crate"] = [{"ground": ground, "crate": box(3, 0, 4, 1, "RigidBody")}, "right", "x > 8 and crate.x > x"]
	return idioms

func add_part(body, shape):
	var part = make("CollisionShape")
	part.shape = shape
	body.add_child(part)
	return part

func add_thing(room, name, what):
	var body = make(what.type)
	body.name = name
	var part = add_part(body, what.shape)
	for key in what.values:
		(part if key in part else body).set(key, what.values[key])
	if what.type == "Area":
		body.connect("body_entered", self, "_on_pit_entered")
	put(body, what.place)
	room.add_child(body)

func _on_pit_entered(body):
	put(body, at(get_place(body).x, 2))

func add_hero(room, way, shape):
	var body = make("KinematicBody")
	match shape:
		"a box":
			add_part(body, make_box(1, 2, 1))
		"cut corners":
			add_part(body, make_hull([[-0.5, -0.8], [-0.3, -1], [0.3, -1], [0.5, -0.8], [0.5, 0.8], [0.3, 1], [-0.3, 1], [-0.5, 0.8]]))
		"a capsule":
			var capsule = CapsuleShape2D.new() if is_flat else CapsuleShape.new()
			capsule.radius = at(0.5).x
			capsule.height = at(1).x
			add_part(body, capsule)
		"a box on a ray":
			var ray = RayShape2D.new() if is_flat else RayShape.new()
			ray.length = at(1).x
			add_part(body, ray)
			put(add_part(body, make_box(1, 1.5, 1)), at(0, 0.25))
	# In 3D, capsules and rays lie on their side.
	if not is_flat and shape in ["a capsule", "a box on a ray"]:
		body.get_child(0).rotation_degrees.x = 90
	body.set("motion/sync_to_physics", way == "is put further")
	put(body, at(0, 1.05))
	room.add_child(body)
	return {"room": room, "body": body, "way": way, "shape": shape, "velocity": at(0), "direction": 1, "is_on_floor": false,
			"x": 0, "y": 0, "highest": 0, "steps_in_air": 0, "jumps": 0}

func move(hero, held, pressed):
	var body = hero.body
	var velocity = hero.velocity
	var up = at(0, 1).normalized()
	if "down" in pressed and hero.is_on_floor:
		body.position.y += 1
	if "turn" in pressed:
		body.scale.x *= -1
		hero.direction *= -1
	velocity.x = at(6).x * hero.direction if "right" in held else 0.0
	var jumps = "jump" in pressed and hero.is_on_floor
	if jumps:
		velocity.y = at(0, 12).y
		hero.jumps += 1
	elif not hero.is_on_floor or hero.way != "falls in the air":
		velocity += at(0, -40) / 60
	match hero.way:
		"always falls", "falls in the air":
			velocity = body.move_and_slide(velocity, up)
		"keeps to the floor":
			velocity.y = body.move_and_slide_with_snap(velocity, at(0) if jumps else at(0, -0.4), up, true).y
		"walks, then falls":
			var walk = at(0)
			walk.x = velocity.x
			body.move_and_slide(walk, up)
			velocity = body.move_and_slide(velocity - walk, up)
		"moves by hand":
			var motion = velocity / 60
			for i in 4:
				var hit = body.move_and_collide(motion, true, false)
				if not hit:
					break
				velocity = velocity.slide(hit.normal)
				motion = hit.remainder.slide(hit.normal)
		"is put further":
			body.position.x += velocity.x / 60
	hero.is_on_floor = body.is_on_floor()
	hero.velocity = velocity

func play(name, level, keys, wish, kinds = HEROES):
	var heroes = []
	for kind in kinds:
		for i in 3 if keys == "together" else 1:
			var room = Node2D.new() if is_flat else Spatial.new()
			# Not at round numbers, where nothing has to be rounded.
			put(room, at(97.3 * (heroes.size() - i)))
			for key in level:
				add_thing(room, key, level[key])
			root.add_child(room)
			heroes.append(add_hero(room, kind[0], kind[1]))
	for step in 120:
		yield(self, "physics_frame")
		for hero in heroes:
			move(hero, keys, keys if step in [30, 75] else "")
			var place = get_place(hero.body)
			hero.x = place.x
			hero.y = place.y - 1
			if step > 20:
				hero.highest = max(hero.highest, hero.y)
				hero.steps_in_air += int(not hero.is_on_floor)
			for key in level:
				if "speed" in level[key]:
					var body = hero.room.get_node(key)
					put(body, body.transform.origin + level[key].speed / 60)
	var expression = Expression.new()
	expression.parse(wish, heroes[0].keys() + level.keys())
	for hero in heroes:
		for key in level:
			hero[key] = get_place(hero.room.get_node(key))
		if not expression.execute(hero.values()):
			print("%s in %s: who %s, %s, is at %.2f, %.2f: not %s" % [name, where, hero.way, hero.shape, hero.x, hero.y, wish])
		hero.room.free()

func _init():
	yield(self, "idle_frame")
	var has_other_engine = ProjectSettings.get_setting("physics/3d/physics_engine") == "QuenraPhysics"
	for place in ["3D with QuenraPhysics"] if has_other_engine else ["2D", "3D"]:
		where = place
		is_flat = where == "2D"
		var idioms = get_idioms()
		for name in idioms:
			yield(callv("play", [name] + idioms[name]), "completed")
	quit()
