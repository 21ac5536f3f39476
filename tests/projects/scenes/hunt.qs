# The same game as the graphs beside it.
extends Node

signal fallen(by)
var health = 20
var armour = 1

func hit(by, strength):
	var damage = max(strength - armour, 1)
	health -= damage
	print(by, " hits for ", damage, ", health is ", health)
	if health <= 0:
		emit_signal("fallen", by)
	return health > 0

func hunt(animals):
	for animal in animals:
		var is_alive = true
		match animal:
			"wolf": is_alive = hit(animal, 4)
			"bear": is_alive = hit(animal, 12)
			_: print(animal, " runs away")
		if not is_alive:
			return "lost to a " + animal
	rest()
	return "home with " + str(animals.size()) + " tracks"

func rest():
	while health < 20:
		health += 3
		print("resting: ", health)
	var hut = get_node("Hut")
	hut.translation.y += 2
	hut.get_surface_material(0).metallic = 0.5
	print(hut.translation, " ", hut.get_surface_material(0).metallic, " ", hut.get_child_count(), " ", Vector2(3, 4).length())
