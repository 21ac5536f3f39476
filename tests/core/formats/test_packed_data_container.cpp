/*
 * Checks the packed words of arrays and dictionaries, reading them in place, and damaged data.
 * get_words() and set_words() reach the bytes through the __data__ property, so a test can see the
 * layout or put in words that pack() would not write. walk() uses the iteration calls of Variant
 * and works alike on the container and on the nested views it hands out.
 */
#include "core/formats/marshalls.h"
#include "core/formats/packed_data_container.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

class PackedDataContainerTest : public testing::Test {
protected:
	Ref<PackedDataContainer> container{ memnew(PackedDataContainer) };

	std::vector<uint32_t> get_words() const {
		const PoolByteArray bytes = container->get("__data__");
		std::vector<uint32_t> words(bytes.size() / 4);
		// Copies all bytes although the word count is rounded down, so the data has to be a
		// multiple of four long.
		memcpy(words.data(), bytes.read().ptr(), bytes.size());
		return words;
	}
	void set_words(const std::vector<uint32_t> &p_words) {
		PoolByteArray bytes;
		bytes.resize(int(p_words.size() * 4));
		memcpy(bytes.write().ptr(), p_words.data(), bytes.size());
		container->set("__data__", bytes);
	}

	// The elements of an array, the keys of a dictionary; as scripts walk them.
	static Array walk(const Variant &p_container) {
		Array elements;
		Variant iterator;
		bool valid;
		for (bool more = p_container.iter_init(iterator, valid); more; more = p_container.iter_next(iterator, valid)) {
			elements.push_back(p_container.iter_get(iterator, valid));
		}
		return elements;
	}
};

TEST_F(PackedDataContainerTest, PacksAnArrayToTheByte) {
	EXPECT_EQ(container->pack(Array{ 1, 2 }), OK);
	// The first word marks an array, then come the count and the byte offset of each element: 16
	// is word 4, which holds type 2 and the value 1. Below, equal elements share one offset, and
	// an RID or an object is packed as nil.
	EXPECT_EQ(get_words(), (std::vector<uint32_t>{ 0xFFFFFFFE, 2, 16, 24, 2, 1, 2, 2 }));
	container->pack(Array{ "a", "a" });
	EXPECT_EQ(get_words(), (std::vector<uint32_t>{ 0xFFFFFFFE, 2, 16, 16, 4, 1, 'a' }));
	container->pack(Array{ RID(), Variant(container) });
	EXPECT_EQ(get_words(), (std::vector<uint32_t>{ 0xFFFFFFFE, 2, 16, 20, 0, 0 }));
}

TEST_F(PackedDataContainerTest, IsReadInPlace) {
	Dictionary inner;
	for (int i = 0; i < 100; ++i) {
		inner[i] = i * i;
	}
	inner["name"] = Color(1, 0, 0);
	container->pack(Array{ inner, 0.5, Array{ 7 } });
	const Variant root = container;
	EXPECT_EQ(container->size(), 3);
	EXPECT_TRUE(root.get(1.0) == Variant(0.5));

	const Variant dictionary = root.get(0);
	EXPECT_TRUE(Object::cast_to<PackedDataContainerRef>(dictionary)->_is_dictionary());
	EXPECT_EQ(Object::cast_to<PackedDataContainerRef>(dictionary)->size(), 101);
	for (int i = 0; i < 100; ++i) {
		EXPECT_TRUE(dictionary.get(i) == Variant(i * i)) << i;
	}
	EXPECT_TRUE(Object::cast_to<PackedDataContainerRef>(dictionary)->get_keyed("name") == Variant(Color(1, 0, 0)));
	const Array keys = walk(dictionary);
	ASSERT_EQ(keys.size(), 101);
	for (int i = 1; i < keys.size(); ++i) {
		// Keys lie in the order of their hashes, not of insertion, and equal hashes may be
		// neighbours.
		EXPECT_LE(keys[i - 1].hash(), keys[i].hash());
	}
	EXPECT_TRUE(walk(root.get(2)) == Array{ 7 });

	for (const Variant &key : { Variant(3), Variant(-1), Variant(), Variant(Vector2()) }) {
		bool valid = true;
		root.get(key, &valid);
		EXPECT_FALSE(valid);
	}
	bool valid = true;
	dictionary.get(100, &valid);
	EXPECT_FALSE(valid);

	// A plain value has no elements, so its size is -1. The root variant refers to the same
	// container and sees the new content.
	container->pack(5);
	EXPECT_EQ(container->size(), -1);
	EXPECT_TRUE(walk(root).empty());
}

TEST_F(PackedDataContainerTest, SurvivesDamage) {
	const Silence silence;
	EXPECT_EQ(container->size(), 0);
	container->pack(Array{ Array{ "a" }, 2 });
	const std::vector<uint32_t> words = get_words();
	for (size_t i = 0; i < words.size(); ++i) {
		for (uint32_t change : { 0x1u, 0x10u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu }) {
			std::vector<uint32_t> damaged = words;
			damaged[i] ^= change;
			set_words(damaged);
			// A damaged count can be huge, and walking it would take too long.
			if (container->size() < 1000) {
				for (const Variant &element : walk(container)) {
					bool valid;
					element.get(0, &valid);
				}
			}
		}
	}
	for (size_t i = 1; i < words.size(); ++i) {
		set_words(std::vector<uint32_t>(words.begin(), words.begin() + i));
		walk(container);
	}

	Array endless;
	endless.push_back(endless);
	EXPECT_EQ(container->pack(endless), OK);
	endless.clear();
}
