/*
 * Checks that store_device_info() keeps a machine's texts in an encrypted file and marks a start
 * whose texts differ from those of the start before, and that a damaged file is reported and left
 * as it is.
 */
#include "core/formats/config_file.h"
#include "main/device_info.h"
#include "tests/reports.h"
#include "tests/temporary_dir.h"

#include <gtest/gtest.h>

TEST(DeviceInfo, TellsWhenTheMachineChanges) {
	const TemporaryDir dir;
	const String path = dir.path("statistics.cfg");
	const auto start = [&](const char *p_gpu) {
		Dictionary texts;
		texts["cpu"] = "one core";
		texts["gpu"] = p_gpu;
		store_device_info(path, "", texts);
		ConfigFile file;
		EXPECT_EQ(file.load_encrypted_pass(path, ""), OK);
		EXPECT_EQ(file.get_value("1", "gpu"), Variant(p_gpu));
		return bool(file.get_value("deviceInfo", "Ischanged"));
	};
	// With no file yet, the first start counts as a change.
	EXPECT_TRUE(start("old"));
	EXPECT_FALSE(start("old"));
	EXPECT_TRUE(start("new"));
	EXPECT_FALSE(start("new"));

	dir.write("statistics.cfg", "damaged");
	const Silence silence;
	Reports reports;
	store_device_info(path, "", Dictionary());
	EXPECT_TRUE(reports.has("load config file failed!"));
	EXPECT_EQ(dir.read("statistics.cfg"), "damaged");
}
