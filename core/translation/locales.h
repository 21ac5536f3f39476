// The locales that the program knows.
#pragma once

struct LocaleInfo {
	const char *code;
	// Shown to people; UTF-8.
	const char *name;
};

constexpr LocaleInfo LOCALES[] = {
	{ "en", "English" },
	{ "zh_CN", "Chinese (China)" },
};

// Codes that were given up, and what stands for them now.
constexpr const char *RENAMED_LOCALES[][2] = {
	{ "in", "id" },
	{ "iw", "he" },
	{ "no", "nb" },
};
