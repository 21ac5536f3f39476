// The stored forms of values: JSON against another library, the binary form against the speed of memory.
#include "benchmarks/benchmark.h"
#include "core/formats/json.h"
#include "core/formats/marshalls.h"
#include "core/text/string_name.h"

#include <nlohmann/json.hpp>

// Records as a game or a service would send them.
static std::string make_document() {
	std::string text = "[";
	for (int i = 0; i < 2000; ++i) {
		const std::string number = std::to_string(i);
		text += (i ? ",\n" : "") + std::string("{\"id\": ") + number + ", \"name\": \"Player " + number + "\", \"position\": [" + number +
				".25, -" + number + ".125, 0.333333], \"alive\": " + (i % 2 ? "true" : "false") +
				", \"items\": {\"sword\": 1, \"bow\": null, \"note\": \"line one\\nline two\"}}";
	}
	return text + "]";
}

BENCHMARK(json) {
	const std::string document = make_document();
	const String text = document.c_str();
	Variant value;
	String error_text;
	int error_line;
	// Several times in a row: the first finds the heap as the other library left it.
	constexpr int REPEATS = 5;
	compare(
			"parse 2000 records, against nlohmann", 1.0,
			[&] {
				for (int i = 0; i < REPEATS; ++i) {
					JSON::parse(text, value, error_text, error_line);
					value = Variant();
				}
			},
			[&] {
				for (int i = 0; i < REPEATS; ++i) {
					keep(nlohmann::json::parse(document));
				}
			});

	JSON::parse(text, value, error_text, error_line);
	const nlohmann::json other = nlohmann::json::parse(document);
	compare(
			"print them", 1.0, [&] { keep(JSON::print(value)); }, [&] { keep(other.dump()); });
	compare(
			"print them indented", 1.0, [&] { keep(JSON::print(value, "\t")); }, [&] { keep(other.dump(1, '\t')); });
}

BENCHMARK(binary_form) {
	constexpr int COUNT = 1 << 20;
	PoolVector3Array points;
	points.resize(COUNT);
	std::fill_n(points.write().ptr(), COUNT, Vector3(1, 2, 3));
	const Variant value = points;
	const size_t size = COUNT * sizeof(Vector3);
	std::vector<uint8_t> buffer(size + 8);
	std::vector<uint8_t> copy(size);
	int length;
	compare(
			"encode 12 MiB of vectors, against a copy", 1.2, [&] { encode_variant(value, buffer.data(), length); },
			[&] {
				memcpy(copy.data(), buffer.data(), size);
				keep(copy[0]);
			});
	// Both operations need new memory for the result.
	compare(
			"decode them, against a copy into new memory", 1.2,
			[&] {
				Variant decoded;
				decode_variant(decoded, buffer.data(), int(buffer.size()));
			},
			[&] {
				void *memory = Memory::alloc_static(size);
				memcpy(memory, buffer.data(), size);
				keep(memory);
				Memory::free_static(memory);
			});
}
