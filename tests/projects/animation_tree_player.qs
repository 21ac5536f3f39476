# The older animation graph, which keeps its nodes itself.
extends SceneTree

class Box:
	extends Spatial
	var calls = 0
	func land(_speed):
		calls += 1

var box = Box.new()
var graph = AnimationTreePlayer.new()

func make(x, turn):
	var animation = Animation.new()
	animation.length = 1
	animation.loop = true
	var track = animation.add_track(Animation.TYPE_VALUE)
	animation.track_set_path(track, "Box:translation")
	animation.track_insert_key(track, 0, Vector3())
	animation.track_insert_key(track, 1, Vector3(x, 0, 0))
	track = animation.add_track(Animation.TYPE_VALUE)
	animation.track_set_path(track, "Box:rotation_degrees")
	animation.track_insert_key(track, 0, Vector3(0, turn, 0))
	track = animation.add_track(Animation.TYPE_METHOD)
	animation.track_set_path(track, "Box")
	animation.track_insert_key(track, 0.95, {"method": "land", "args": [null]})
	return animation

func step(time):
	graph.advance(time)
	print("  ", stepify(box.translation.x, 0.001), " ", stepify(box.rotation_degrees.y, 0.1))

func _init():
	box.name = "Box"
	root.add_child(box)
	root.add_child(graph)
	print("a blend")
	graph.add_node(AnimationTreePlayer.NODE_ANIMATION, "a")
	graph.add_node(AnimationTreePlayer.NODE_ANIMATION, "b")
	graph.add_node(AnimationTreePlayer.NODE_BLEND2, "blend")
	graph.animation_node_set_animation("a", make(10, 20))
	graph.animation_node_set_animation("b", make(100, 40))
	print("  ", graph.connect_nodes("a", "blend", 0), " ", graph.connect_nodes("b", "blend", 1), " ", graph.connect_nodes("blend", "out", 0))
	graph.blend2_node_set_amount("blend", 0.25)
	step(0.5)
	step(0.5)
	graph.blend2_node_set_filter_path("blend", "Box:rotation_degrees", true)
	step(0)
	print("nodes")
	print("  ", graph.connect_nodes("blend", "blend", 0), " ", graph.node_rename("a", "out"), " ", graph.mix_node_get_amount("a"))
	print("  ", graph.node_rename("a", "slow"), " ", graph.node_get_input_source("blend", 0))
	print("a stored one")
	var data = graph.data
	root.remove_child(graph)
	graph.free()
	graph = AnimationTreePlayer.new()
	root.add_child(graph)
	graph.data = data
	step(0)
	step(0.25)
	print("a transition and a shot")
	graph.add_node(AnimationTreePlayer.NODE_TRANSITION, "state")
	graph.add_node(AnimationTreePlayer.NODE_ONESHOT, "shot")
	graph.add_node(AnimationTreePlayer.NODE_ANIMATION, "jump")
	graph.animation_node_set_animation("jump", make(-10, 0))
	graph.animation_node_get_animation("jump").loop = false
	graph.transition_node_set_input_count("state", 2)
	graph.connect_nodes("slow", "state", 0)
	graph.connect_nodes("b", "state", 1)
	graph.connect_nodes("state", "shot", 0)
	graph.connect_nodes("jump", "shot", 1)
	print("  ", graph.connect_nodes("shot", "out", 0))
	step(0.25)
	graph.transition_node_set_current("state", 1)
	step(0.25)
	step(0.25)
	graph.oneshot_node_start("shot")
	step(0.25)
	step(0.25)
	step(0.75)
	print("  ", graph.oneshot_node_is_active("shot"))
	graph.remove_node("b")
	step(1)
	print("an end")
	var jump = graph.animation_node_get_animation("jump")
	jump.track_set_path(jump.add_track(Animation.TYPE_TRANSFORM), "Box")
	graph.connect_nodes("jump", "out", 0)
	graph.reset()
	box.calls = 0
	for i in 25:
		graph.advance(0.1)
	print("  ", box.calls, " ", box.translation, " ", box.scale)
	quit()
