/*
 * Times the engine's String against std::u16string when appending characters, building short
 * texts, appending and adding texts, and joining them. Both sides get the same words, and each
 * comparison has a limit of 1, so String has to be at least as fast.
 */
#include "benchmarks/benchmark.h"
#include "core/text/ustring.h"

#include <string>
#include <vector>

BENCHMARK(text) {
	constexpr int COUNT = 10000;
	// As long as names and short sentences.
	Vector<String> words;
	std::vector<std::u16string> std_words;
	for (int i = 0; i < COUNT; ++i) {
		// Repeats the word one to four times: 4 gives "word_4" once, while 7 gives "word_7" four
		// times, 24 characters.
		const String word = String("word_" + itos(i)).repeat(1 + i % 4);
		words.push_back(word);
		std_words.emplace_back(word.c_str());
	}

	compare(
			"append characters", 1.0,
			[&] {
				String text;
				for (int i = 0; i < COUNT; ++i) {
					text += CharType(i);
				}
				keep(text.ptr());
			},
			[&] {
				std::u16string text;
				for (int i = 0; i < COUNT; ++i) {
					text += char16_t(i);
				}
				keep(text.data());
			});

	// A name or a line at a time, as a parser does.
	for (const int length : { 8, 40 }) {
		// The argument serves only for its type. Each round starts from an empty text, so the
		// first allocation counts each time.
		const auto spell = [length](auto p_text) {
			for (int i = 0; i < COUNT; ++i) {
				decltype(p_text) text;
				for (int j = 0; j < length; ++j) {
					text += char16_t('a' + j);
				}
				keep(text);
			}
		};
		const std::string name = "spell texts of " + std::to_string(length) + " characters";
		compare(
				name.c_str(), 1.0, [&] { spell(String()); }, [&] { spell(std::u16string()); });
	}

	compare(
			"append texts", 1.0,
			[&] {
				String text;
				for (const String &word : words) {
					text += word;
				}
				keep(text.ptr());
			},
			[&] {
				std::u16string text;
				for (const std::u16string &word : std_words) {
					text += word;
				}
				keep(text.data());
			});

	compare(
			"add two texts", 1.0,
			[&] {
				// Starts at 1 because each sum takes the word before, which makes 9999 sums.
				for (int i = 1; i < COUNT; ++i) {
					keep((words[i - 1] + words[i]).ptr());
				}
			},
			[&] {
				for (int i = 1; i < COUNT; ++i) {
					keep((std_words[i - 1] + std_words[i]).data());
				}
			});

	compare(
			"join texts", 1.0, [&] { keep(String(", ").join(words).ptr()); },
			[&] {
				std::u16string text;
				for (const std::u16string &word : std_words) {
					// Tells the first word from the others. This works because no word is empty.
					if (!text.empty()) {
						text += u", ";
					}
					text += word;
				}
				keep(text.data());
			});
}
