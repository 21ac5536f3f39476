# A server that is stopped from outside saves, also when nobody reads what it prints.
extends SceneTree

const PATH = "user://saved.txt"

class Game:
	extends Node
	var state = "began"
	func _ready():
		save()
	func _notification(what):
		if what == NOTIFICATION_WM_QUIT_REQUEST:
			state += ", was asked to end"
	func _exit_tree():
		state += " and did"
		save()
	func save():
		var file = File.new()
		file.open(PATH, File.WRITE)
		for i in 1000:
			print("Saving part ", i)
		file.store_string(state)
		file.close()

func _initialize():
	if OS.get_environment("ROLE") == "server":
		root.add_child(Game.new())
		return
	stop_server("TERM", "", "<&- >&- 2>&-")
	# Of a pipe that is closed after the first line.
	stop_server("HUP", "mkfifo pipe; head -n 1 pipe >/dev/null &", ">pipe 2>&1")
	Directory.new().remove(PATH)
	quit()

func stop_server(by_signal, preparation, redirection):
	Directory.new().remove(PATH)
	var player = "ROLE=server exec $EMULATOR '%s' --no-window --audio-driver Dummy -s '%s'" % [OS.get_executable_path(), get_script().resource_path]
	var command = "cd '%s'; %s (%s %s) & server=$!; while kill -0 $server && ! [ -s saved.txt ]; do sleep 0.1; done; kill -%s $server; wait $server; echo $?; rm -f pipe"
	var output = []
	OS.execute("sh", ["-c", command % [OS.get_user_data_dir(), preparation, player, redirection, by_signal]], true, output)
	var file = File.new()
	file.open(PATH, File.READ)
	print(by_signal, ": ", file.get_as_text(), ", exit code ", output[0].strip_edges())
