// Who made the engine, and whose work it contains.
#include "core/engine/engine.h"

// Handed out by `get_license_text` alone. It is kept out of LICENSES, so `get_license_info` lists
// just the licenses of other people's work.
static constexpr const char *OWN_LICENSE = "Copyright (c) the maintainers of Quenra. All rights reserved.\n";

// Each included file has to supply the string literal that initialises `text`, so it may hold
// nothing that doesn't fit between the two commas. The name becomes a key in `get_license_info`;
// if two entries had the same name, the later text would replace the earlier one.
static constexpr struct {
	const char *name;
	const char *text;
} LICENSES[] = {
	{
			"Apache-2.0",
#include "core/engine/licenses/apache_2_0.inc"
	},
	{
			"BSD-3-clause",
#include "core/engine/licenses/bsd_3_clause.inc"
	},
	{
			"BSL-1.0",
#include "core/engine/licenses/bsl_1_0.inc"
	},
	{
			"Bitstream-Vera",
#include "core/engine/licenses/bitstream_vera.inc"
	},
	{
			"Expat",
#include "core/engine/licenses/expat.inc"
	},
	{
			"FTL",
#include "core/engine/licenses/ftl.inc"
	},
	{
			"LGPL-2.1",
#include "core/engine/licenses/lgpl_2_1.inc"
	},
	{
			"MPL-2.0",
#include "core/engine/licenses/mpl_2_0.inc"
	},
	{
			"OFL-1.1",
#include "core/engine/licenses/ofl_1_1.inc"
	},
	{
			"Zlib",
#include "core/engine/licenses/zlib.inc"
	},
	{
			"libpng",
#include "core/engine/licenses/libpng.inc"
	},
	{
			"libtiff",
#include "core/engine/licenses/libtiff.inc"
	},
};

// The engine's own files first, then the libraries it is linked with.
static constexpr struct {
	const char *name;
	// Patterns separated by a comma and a space, which `_to_array` takes apart.
	const char *files;
	// Handed on whole and never split, since a comma can belong to a holder's name, as in one that
	// ends with ", Inc.".
	const char *copyright;
	// For everything but the engine's own entry this must equal a name in LICENSES, letter for
	// letter, or a reader who looks up the text finds none. The compiler doesn't check it.
	const char *license;
} COMPONENTS[] = {
	{ "Quenra", "*", "The maintainers of Quenra", "Quenra" },
	{ "Bitstream Vera Sans Mono", "Hack-Regular.ttf", "Bitstream Inc.", "Bitstream-Vera" },
	{ "Bullet", "libBullet*", "Erwin Coumans and contributors", "Zlib" },
	{ "CA certificates", "certificates.gz", "Mozilla Contributors", "MPL-2.0" },
	{ "Clipper", "libpolyclipping*", "Angus Johnson", "BSL-1.0" },
	{ "Droid Sans Fallback", "DroidSansFallback.ttf", "Google Corp.", "Apache-2.0" },
	{ "ENet", "libenet*", "Lee Salzman", "Expat" },
	{ "FFmpeg", "libav*, libsw*", "The FFmpeg developers", "LGPL-2.1" },
	{ "FreeType", "libfreetype*", "David Turner, Robert Wilhelm and Werner Lemberg", "FTL" },
	{ "GIFLIB", "libgif*", "Gershon Elber, Eric S. Raymond and contributors", "Expat" },
	{ "Hack", "Hack-Regular.ttf", "Christopher Simpkins", "Expat" },
	{ "Mbed TLS", "libmbed*", "The Mbed TLS contributors", "Apache-2.0" },
	{ "MiniUPnPc", "libminiupnpc*", "Thomas Bernard", "BSD-3-clause" },
	{ "Noto", "Noto*.ttf", "Google Inc. and Google LLC", "OFL-1.1" },
	{ "Ogg, Opus and Vorbis", "libogg*, libopus*, libvorbis*", "The Xiph.Org Foundation and contributors", "BSD-3-clause" },
	{ "PCRE2", "libpcre2*", "The University of Cambridge and Zoltan Herczeg", "BSD-3-clause" },
	{ "SDL", "libSDL2*", "Sam Lantinga", "Zlib" },
	{ "WebM and VP8/VP9", "libvpx*, libwebm*", "The WebM Project authors", "BSD-3-clause" },
	{ "WebP", "libwebp*", "Google Inc.", "BSD-3-clause" },
	{ "Zstandard", "libzstd*", "Meta Platforms, Inc. and affiliates", "BSD-3-clause" },
	{ "libpng", "libpng*", "The PNG Reference Library Authors", "libpng" },
	{ "libsquish", "libsquish*", "Simon Brown", "Expat" },
	{ "libtiff", "libtiff*", "Sam Leffler and Silicon Graphics, Inc.", "libtiff" },
	{ "mpg123", "libmpg123*", "Michael Hipp and the mpg123 project", "LGPL-2.1" },
	{ "stb", "libstb*", "Sean Barrett", "Expat" },
	{ "wslay", "libwslay*", "Tatsuhiro Tsujikawa", "Expat" },
	{ "zlib and minizip", "libz*, libminizip*", "Jean-loup Gailly, Mark Adler and Gilles Vollant", "Zlib" },
};

// Splits at a comma followed by a space; the false leaves out empty pieces. "libav*, libsw*" gives
// two elements, and a text without that separator gives one.
static Array _to_array(const String &p_names) {
	Array array;
	for (const String &name : p_names.split(", ", false)) {
		array.push_back(name);
	}
	return array;
}

Dictionary Engine::get_author_info() const {
	Dictionary info;
	info["lead_developers"] = _to_array("The maintainers of Quenra");
	info["founders"] = _to_array("The maintainers of Quenra");
	// Nobody to name, but the key is still there, so a reader can go through the list without
	// asking for it first.
	info["project_managers"] = Array();
	info["developers"] = _to_array("The maintainers of Quenra");
	return info;
}

Dictionary Engine::get_donor_info() const {
	static constexpr const char *GROUPS[] = { "platinum_sponsors", "gold_sponsors", "silver_sponsors", "bronze_sponsors", "mini_sponsors",
		"gold_donors", "silver_donors", "bronze_donors" };
	Dictionary info;
	for (const char *group : GROUPS) {
		// A new array for each key: filling one group of the result leaves the others empty.
		info[group] = Array();
	}
	return info;
}

Array Engine::get_copyright_info() const {
	Array components;
	for (const auto &component : COMPONENTS) {
		Dictionary part;
		part["files"] = _to_array(component.files);
		Array copyright;
		// A list with one element, however many holders the text names.
		copyright.push_back(component.copyright);
		part["copyright"] = copyright;
		part["license"] = component.license;
		Array parts;
		parts.push_back(part);
		Dictionary info;
		info["name"] = component.name;
		info["parts"] = parts;
		components.push_back(info);
	}
	return components;
}

// Builds the dictionary anew on each call. Its keys are what the "license" of a part in
// `get_copyright_info` refers to.
Dictionary Engine::get_license_info() const {
	Dictionary licenses;
	for (const auto &license : LICENSES) {
		licenses[license.name] = license.text;
	}
	return licenses;
}

String Engine::get_license_text() const { return OWN_LICENSE; }
