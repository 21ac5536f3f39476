# People put one and the same level together in many ways. After a second, each must look like the one that was complete before it was
# added, and have told the same. What differs is printed.
extends SceneTree

# When each node gets its values, its parts and its parent.
const ORDERS = {
	"complete": ["values", "parts", "parent"],
	"added, set, filled": ["parent", "values", "parts"],
	"set, added, filled": ["values", "parent", "parts"],
	"filled, set, added": ["parts", "values", "parent"],
	"filled, added, set": ["parts", "parent", "values"],
	"added, filled, set": ["parent", "parts", "values"],
	"set in another order": ["values backwards", "parts", "parent"],
	"in body_entered": ["parts", "parent", "values"],
	"in tree_exited": ["parts", "parent", "values"],
}
const OTHER_WAYS = ["put back", "parts put back", "copied", "saved and loaded"]
const NAMES_IN_3D = {"position": "translation", "node_a": "nodes/node_a", "node_b": "nodes/node_b"}
# What to ask a node beside its place.
const QUESTIONS = {"RayCast": "get_collider", "RayCast2D": "get_collider", "Label": "get_line_count", "LineEdit": "get_scroll_offset"}

var is_flat
var level
var told = []

# In metres. In 2D each has ten pixels.
func at(x, y = 0):
	return Vector2(x, -y) * 10 if is_flat else Vector3(x, y, 0)

func node(type, name, values = {}, parts = []):
	return {"type": type, "name": name, "values": values, "parts": parts}

func body(type, name, place, width, height, values = {}):
	var shape = RectangleShape2D.new() if is_flat else BoxShape.new()
	shape.extents = Vector2(width, height) * 5 if is_flat else Vector3(width, height, 1) / 2
	values.position = place
	return node(type, name, values, [node("CollisionShape", name + "Shape", {"shape": shape})])

func make_levels():
	var river = Curve2D.new() if is_flat else Curve3D.new()
	river.add_point(at(0))
	river.add_point(at(4))
	var swing = Animation.new()
	swing.add_track(Animation.TYPE_VALUE)
	swing.track_set_path(0, NodePath("Hand/Sword:position"))
	swing.track_insert_key(0, 0, Vector2())
	swing.track_insert_key(0, 0.5, Vector2(30, 0))
	var levels = {
		"crates": [
			body("StaticBody", "Floor", at(0, -1), 20, 1),
			body("RigidBody", "Crate", at(0), 2, 1, {"contact_monitor": true, "contacts_reported": 8}),
			body("RigidBody", "Upper", at(0, 1.05), 1, 1, {"mass": 5, "gravity_scale": 2}),
			body("RigidBody", "Falling", at(-3, 3), 1, 1),
			body("Area", "Coin", at(0), 0.5, 0.5),
			body("Area", "Wind", at(6, 2), 2, 2, {"space_override": Area.SPACE_OVERRIDE_REPLACE, "gravity": 0, "linear_damp": 10}),
			body("RigidBody", "Leaf", at(6, 2), 0.5, 0.5),
			node("RayCast", "Eye", {"enabled": true, "position": at(5), "cast_to": at(-10)}),
		],
		"a lamp": [
			body("StaticBody", "Wall", at(0, 2), 1, 1),
			body("RigidBody", "Lamp", at(0), 0.5, 0.5),
			node("PinJoint", "Chain", {"position": at(0, 2), "node_a": NodePath("../Wall"), "node_b": NodePath("../Lamp")}),
		],
		"a hero": [
			body("StaticBody", "Floor", at(0, -1), 20, 1),
			body("StaticBody", "Wall", at(4), 1, 2),
			body("KinematicBody", "Hero", at(0), 1, 1),
			body("Area", "Door", at(2), 0.5, 0.5),
		],
		"a ferry": [
			node("Path", "River", {"curve": river}, [
				node("PathFollow", "Place", {"loop": false}, [
					body("KinematicBody", "Ferry", at(0), 1, 1, {"motion/sync_to_physics": true})])]),
			node("RayCast", "Eye", {"enabled": true, "position": at(4, 5), "cast_to": at(0, -10)}),
		],
	}
	if is_flat:
		levels["a sword"] = [
			node("Node2D", "Hand", {}, [node("Sprite", "Sword")]),
			node("AnimationPlayer", "Player", {"anims/swing": swing}),
		]
		levels["a form"] = [
			node("Label", "Text", {"autowrap": true, "text": "More than fits into a line of this label", "rect_size": Vector2(100, 100)}),
			node("LineEdit", "Name", {"text": "Anna", "caret_position": 4, "rect_size": Vector2(100, 30)}),
		]
	else:
		levels["a sign that hangs on the world"] = [
			body("RigidBody", "Sign", at(0, -1), 1, 1),
			node("PinJoint", "Chain", {"node_a": NodePath("../Sign")}),
		]
		levels["a guard with a ragdoll"] = [
			node("Skeleton", "Guard", {"bones/0/name": "head"}, [body("PhysicalBone", "Head", at(0), 1, 1, {"bone_name": "head"})]),
			node("RayCast", "Eye", {"enabled": true, "position": at(5), "cast_to": at(-10)}),
		]
		levels["an explosion"] = [
			node("CPUParticles", "Explosion", {"local_coords": false, "one_shot": true, "explosiveness": 1, "lifetime": 2,
					"initial_velocity": 0, "gravity": Vector3()}),
		]
	return levels

func put_together(what, parent, order = ORDERS["complete"]):
	var type = what.type
	if is_flat and ClassDB.class_exists(type + "2D"):
		type += "2D"
	var made = ClassDB.instance(type)
	made.name = what.name
	for step in order:
		if step == "parent":
			parent.add_child(made)
		elif step == "parts":
			for part in what.parts:
				put_together(part, made, order)
		else:
			var keys = what.values.keys()
			if step == "values backwards":
				keys.invert()
			for key in keys:
				made.set(key if is_flat else NAMES_IN_3D.get(key, key), what.values[key])
	return made

func get_all(top):
	var all = [top]
	for part in top.get_children():
		all += get_all(part)
	return all

func save_and_load(top):
	for part in get_all(top):
		part.owner = top if part != top else null
	var scene = PackedScene.new()
	scene.pack(top)
	var path = "user://level_%d.tscn" % OS.get_process_id()
	ResourceSaver.save(path, scene)
	var loaded = load(path).instance()
	Directory.new().remove(path)
	return loaded

func build(what, way):
	level = put_together(what, root, ORDERS.get(way, ORDERS["complete"]))
	if way == "copied" or way == "saved and loaded":
		var first = level
		level = first.duplicate() if way == "copied" else save_and_load(first)
		first.free()
		root.add_child(level)
	listen(level)
	if level.has_node("Player"):
		level.get_node("Player").play("swing")

func listen(top):
	for part in get_all(top):
		for what in ["body_entered", "body_exited", "area_entered", "area_exited"]:
			if part.has_signal(what):
				part.connect(what, self, "_on_met", [part, what])

func _on_met(other, part, what):
	told.append("%s %s %s" % [part.name, what, other.name])

func _on_occasion(_body, what, way):
	if not level:
		build(what, way)

func wait(steps):
	for step in steps:
		yield(self, "physics_frame")
		var hero = level.get_node_or_null("Hero")
		if hero and hero.is_inside_tree():
			hero.move_and_slide(at(5, -1), at(0, 1))
		if level.has_node("River/Place"):
			level.get_node("River/Place").offset += at(0.2).x

func take_out_and_put_back(parts):
	yield(wait(3), "completed")
	yield(self, "idle_frame")
	for part in parts:
		part.get_parent().remove_child(part)
	yield(wait(3), "completed")
	told.clear()
	for part in parts:
		(root if part == level else level).add_child(part)

func look(parts):
	told.sort()
	var seen = {"told": told.duplicate()}
	for part in parts:
		if part.get_class() in QUESTIONS:
			var answer = part.call(QUESTIONS[part.get_class()])
			seen[part.name + "'s answer"] = answer.name if answer is Node else str(answer)
		if part is Node2D or part is Spatial:
			for corner in [at(0), at(1), at(0, 1)]:
				seen["%s's %s" % [part.name, corner]] = part.global_transform.xform(corner)
		if part is CPUParticles:
			seen["the first particle"] = VisualServer.multimesh_instance_get_transform(part.get_base(), 0).origin
	return seen

func run(what, way):
	# These lie where the level's parent is, and it must not touch them on its way to its place.
	var gate = put_together(body("Area", "Gate", at(0), 0.1, 0.1), root)
	var stone = put_together(body("RigidBody", "Stone", at(0.6), 1, 1, {"gravity_scale": 0}), root)
	var others = [gate, stone]
	listen(gate)
	if way == "in body_entered":
		for type in ["KinematicBody", "Area"]:
			others.append(put_together(body(type, "Trap", at(0, 100), 1, 1), root))
		others[-1].connect("body_entered", self, "_on_occasion", [what, way])
	elif way == "in tree_exited":
		var last = Node.new()
		root.add_child(last)
		last.connect("tree_exited", self, "_on_occasion", [null, what, way])
		last.queue_free()
	else:
		build(what, way)
	while not level:
		yield(self, "physics_frame")
	if way == "put back":
		yield(take_out_and_put_back([level]), "completed")
	elif way == "parts put back":
		var parts = level.get_children()
		# It plays on without the others.
		parts.erase(level.get_node_or_null("Player"))
		yield(take_out_and_put_back(parts), "completed")
	yield(wait(60), "completed")
	var seen = look(get_all(level) + [stone])
	for top in others + [level]:
		top.free()
	level = null
	told.clear()
	return seen

func are_alike(a, b):
	return a.distance_to(b) < at(0.1).length() if a is Vector2 or a is Vector3 else a == b

func _init():
	yield(self, "idle_frame")
	for flat in [true, false]:
		is_flat = flat
		var levels = make_levels()
		for name in levels:
			var what = node("Node2D" if flat else "Spatial", "Level", {"position": at(50)}, levels[name])
			var first = yield(run(what, "complete"), "completed")
			for way in ORDERS.keys() + OTHER_WAYS:
				# What is set after that doesn't change the particles that a node emits as it is added.
				if name == "an explosion" and way.begins_with("added"):
					continue
				var other = yield(run(what, way), "completed")
				for key in first:
					if not are_alike(first[key], other[key]):
						print("%s in %s, %s: %s: %s, not %s" % [name, "2D" if flat else "3D", way, key, other[key], first[key]])
	quit()
