# What scripts see of the engine, the platform and the calendar.
extends SceneTree

func show_date(seconds):
	var date = OS.get_datetime_from_unix_time(seconds)
	print(date, " ", OS.get_unix_time_from_datetime(date) == seconds)

func _init():
	for seconds in [0, -1, -86400, -86401, 951782400, 4102444800, -2208988800, -62135596800, -62167219200]:
		show_date(seconds)
	print(OS.get_unix_time_from_datetime({"hour": 0}), " ", OS.get_unix_time_from_datetime({"year": 1969, "month": 12, "day": 31}))
	print(OS.get_datetime_from_unix_time(1 << 63).year, " ", OS.get_datetime_from_unix_time(~(1 << 63)).year)
	OS.get_unix_time_from_datetime({"year": 2001, "month": 2, "day": 29})
	OS.get_unix_time_from_datetime({"month": 13})
	OS.get_unix_time_from_datetime({"second": -1})
	OS.delay_msec(-5)
	print(OS.get_datetime().keys(), " ", abs(OS.get_unix_time_from_datetime(OS.get_datetime(true)) - OS.get_unix_time()) < 5)

	print(Engine.get_version_info().string, " ", Engine.has_singleton("OS"), " ", Engine.get_singleton("Engine") == Engine)
	Engine.iterations_per_second = 0
	Engine.target_fps = -5
	Engine.editor_hint = true
	print(Engine.iterations_per_second, " ", Engine.target_fps, " ", Engine.editor_hint)
	print(Engine.get_singleton("Nobody"))

	print(OS.get_name(), " ", OS.has_feature("Windows"), " ", OS.has_feature("pc"), " ", OS.is_debug_build())
	print(OS.get_scancode_string(KEY_MASK_SHIFT | KEY_MASK_CTRL | KEY_A), " ", OS.find_scancode_from_string("escape") == KEY_ESCAPE)
	print(OS.is_scancode_unicode(KEY_A), " ", OS.is_scancode_unicode(KEY_ESCAPE), " ", OS.is_scancode_unicode(KEY_LAUNCHF))
	print(OS.VIDEO_DRIVER_GLES2, " ", OS.get_video_driver_name(OS.VIDEO_DRIVER_GLES2), " ", OS.get_latin_keyboard_variant())
	OS.screen_orientation = OS.SCREEN_ORIENTATION_SENSOR
	OS.clipboard = "copied"
	print(OS.screen_orientation, " ", OS.clipboard)
	OS.set_environment("QUENRA_TEST", "here")
	print(OS.has_environment("QUENRA_TEST"), " ", OS.get_environment("QUENRA_TEST"))
	OS.set_environment("XDG_DATA_HOME", "/data")
	print(OS.get_multiplay_dir(), " ", OS.get_executable_path().is_abs_path())
	# An empty one is none.
	OS.set_environment("XDG_DATA_HOME", "")
	OS.set_environment("XDG_CONFIG_HOME", "/config")
	print(OS.get_multiplay_dir())
	OS.set_environment("XDG_CONFIG_HOME", "/nowhere")
	OS.set_environment("HOME", "/home/somebody")
	print(OS.get_system_dir(OS.SYSTEM_DIR_MOVIES))

	# Programs get their arguments as they are.
	var output = ["old"]
	print(OS.execute("sh", ["-c", "echo \"$1\"; echo wrong >&2; exit 3", "sh", "a 'b' $HOME"], true, output, true), " ", output)
	print(OS.execute("sh", ["-c", "printf 'one\\ntwo \\351\\nthree \\303\\251\\0x\\n'"], true, output), " ", output)
	var pid = OS.execute("sleep", ["1000"], false, output)
	print(pid > 0, " ", output, " ", OS.kill(pid), " ", OS.kill(pid) == FAILED)

	# What other platforms answer with Java and JavaScript.
	print(JavaClassWrapper.wrap("java.lang.String"), " ", JavaScript.eval("1 + 1", true), " ", JavaClass.new().parse("7"))

	yield(self, "idle_frame")
	print(Engine.get_main_loop() == self, " ", Engine.get_idle_frames(), " ", Engine.is_in_physics_frame())
	OS.exit_code = 126
	quit(0)
