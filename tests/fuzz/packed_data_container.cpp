/*
 * Takes the input as the stored bytes of a packed container and walks through it by iteration and
 * by key.
 */
#include "core/formats/packed_data_container.h"

#include "tests/fuzz/fuzz.h"

void make_seeds() {
	Ref<PackedDataContainer> container;
	container.instance();
	Dictionary entries;
	entries[1] = Array{ "a", 0.5, "a" };
	entries["b"] = Vector2(1, 2);
	container->pack(Array{ entries, 7 });
	add_seed(Vector<uint8_t>(container->get("__data__")));
}

// Containers may hold one another without end.
static void walk(const Variant &p_value, int p_depth) {
	Variant iterator;
	bool valid;
	int count = 0;
	// Stops after nine elements a level. With depths 0 to 2 that is at most 9 + 81 + 729 = 819
	// elements, even if a container holds itself.
	for (bool more = p_value.iter_init(iterator, valid); more && ++count < 10; more = p_value.iter_next(iterator, valid)) {
		const Variant element = p_value.iter_get(iterator, valid);
		if (element.get_type() == Variant::OBJECT && p_depth < 2) {
			walk(element, p_depth + 1);
		}
		// Elements and counts serve as keys that may not exist; only the lookup matters, not its
		// answer.
		p_value.get(element, &valid);
		p_value.get(count, &valid);
	}
}

void read_input(const uint8_t *p_data, int p_size) {
	Ref<PackedDataContainer> container;
	container.instance();
	Vector<uint8_t> bytes;
	bytes.resize(p_size);
	std::copy_n(p_data, p_size, bytes.ptrw());
	container->set("__data__", bytes);
	walk(container, 0);
}
