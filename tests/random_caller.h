// Calls of a server in any order and with any arguments. The sanitizers tell what goes wrong.
//
//	RandomCaller<VisualServer> caller;
//	caller.call_any(RANDOM_CALLS);
#pragma once

#include "core/image/image.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <random>
#include <tuple>

template <typename S>
class RandomCaller {
	std::minstd_rand random;
	// Of everything that was made, also of what is gone, by family: "canvas_item".
	std::map<std::string, std::vector<RID>> rids;
	// What is left of the call's name. Its handles are mostly what that speaks of, one after the other, and then what goes with it.
	std::string subject;
	// What calls fill for their callers, and for how many there is room when a count follows.
	static constexpr int ROOM = 16;
	std::vector<std::shared_ptr<void>> filled;
	bool is_room_given = false;

	int get_int(int p_below) { return int(random() % uint32_t(p_below)); }

	std::string _take_family() {
		size_t first = std::string::npos;
		std::string family;
		for (const auto &[name, made] : rids) {
			const size_t at = subject.find(name);
			if (at != std::string::npos && (at < first || (at == first && name.size() > family.size()))) {
				first = at;
				family = name;
			}
		}
		if (family.empty()) {
			return partners[get_int(partners.size())];
		}
		subject.erase(0, first + family.size());
		return family;
	}

	template <typename T>
	struct Tag {};

	int make(Tag<int>) {
		if (std::exchange(is_room_given, false)) {
			// The server may write two for each.
			return get_int(ROOM / 2 + 1);
		}
		constexpr int VALUES[] = { 0, 1, 2, -1, 3, 20, 32, 8, 5, 1000, 70000 };
		return VALUES[get_int(get_int(2) ? 3 : 11)];
	}
	float make(Tag<float>) {
		constexpr float VALUES[] = { 1, 0, -1, 0.5, 3, 40, -100, 1e30, NAN, INFINITY };
		switch (get_int(4)) {
			case 0: return VALUES[get_int(get_int(4) ? 7 : 10)];
			case 1: return get_int(1000) / 100.f - 5;
			default: return 1;
		}
	}
	uint32_t make(Tag<uint32_t>) { return make(Tag<int>()); }
	uint64_t make(Tag<uint64_t>) { return make(Tag<int>()); }
	uint8_t make(Tag<uint8_t>) { return get_int(256); }
	double make(Tag<double>) { return make(Tag<float>()); }
	bool make(Tag<bool>) { return get_int(5); }
	RID make(Tag<RID>) {
		auto found = rids.find(_take_family());
		if (found == rids.end() || get_int(20) == 0) {
			found = std::next(rids.begin(), get_int(rids.size()));
		}
		// The records that came last mostly still live.
		const std::vector<RID> &made = found->second;
		return get_int(20) ? made[made.size() - 1 - get_int(std::min<int>(made.size(), 12))] : RID();
	}
	Vector2 make(Tag<Vector2>) { return Vector2(make(Tag<float>()), make(Tag<float>())); }
	Vector3 make(Tag<Vector3>) { return Vector3(make(Tag<float>()), make(Tag<float>()), make(Tag<float>())); }
	Rect2 make(Tag<Rect2>) { return Rect2(make(Tag<Vector2>()), make(Tag<Vector2>())); }
	AABB make(Tag<AABB>) { return AABB(make(Tag<Vector3>()), make(Tag<Vector3>())); }
	Plane make(Tag<Plane>) { return Plane(make(Tag<Vector3>()), make(Tag<float>())); }
	Color make(Tag<Color>) { return Color(make(Tag<float>()), make(Tag<float>()), make(Tag<float>()), make(Tag<float>())); }
	Basis make(Tag<Basis>) { return Basis(make(Tag<Vector3>()), make(Tag<float>())); }
	Transform make(Tag<Transform>) { return Transform(make(Tag<Basis>()), make(Tag<Vector3>())); }
	Transform2D make(Tag<Transform2D>) { return Transform2D(make(Tag<Vector2>()), make(Tag<Vector2>()), make(Tag<Vector2>())); }
	String make(Tag<String>) { return get_int(2) ? "a" : "shader_type canvas_item; uniform float a; uniform sampler2D t;"; }
	StringName make(Tag<StringName>) { return get_int(2) ? "a" : "t"; }
	Variant make(Tag<Variant>) {
		switch (get_int(10)) {
			case 0: return make(Tag<float>());
			case 1: return make(Tag<Vector2>());
			case 2: return make(Tag<Vector3>());
			case 3: return make(Tag<Transform2D>());
			case 4: return make(Tag<Transform>());
			case 5: return make(Tag<PoolVector<Vector2>>());
			case 6: return make(Tag<PoolVector<Vector3>>());
			case 7: return make(Tag<bool>());
			case 8: return make(Tag<int>());
			default: return Variant();
		}
	}
	Array make(Tag<Array>) { return Array(); }
	Ref<Image> make(Tag<Ref<Image>>) {
		return get_int(8) ? Ref<Image>(memnew(Image(1 + get_int(20), 1 + get_int(20), get_int(2), Image::Format(get_int(20)))))
						  : Ref<Image>();
	}
	template <typename T>
	Ref<T> make(Tag<Ref<T>>) {
		return Ref<T>();
	}
	Object *make(Tag<Object *>) { return receiver; }
	void *make(Tag<void *>) { return nullptr; }
	template <typename T>
	T *make(Tag<T *>) {
		if constexpr (requires { T(); }) {
			const auto room = std::make_shared<std::array<T, ROOM>>();
			filled.push_back(room);
			is_room_given = true;
			return room->data();
		} else {
			return nullptr;
		}
	}
	template <typename T>
	Vector<T> make(Tag<Vector<T>>) {
		Vector<T> elements;
		for (int i = get_int(4) * 3; i > 0; --i) {
			elements.push_back(make(Tag<T>()));
		}
		return elements;
	}
	template <typename T>
	PoolVector<T> make(Tag<PoolVector<T>>) {
		PoolVector<T> elements;
		for (int i = get_int(4) * 24; i > 0; --i) {
			elements.push_back(make(Tag<T>()));
		}
		return elements;
	}
	template <typename T>
	std::enable_if_t<std::is_enum_v<T>, T> make(Tag<T>) {
		return T(get_int(12) ? get_int(4) : make(Tag<int>()));
	}

	template <typename T>
	using Made = Tag<std::decay_t<T>>;

public:
	// The families that go with all others.
	std::vector<std::string> partners{ "canvas", "canvas", "canvas_item" };
	// Whether each call that makes something stands for a family, as `canvas_item_create` does. Otherwise there are just those that were
	// added.
	bool makes_families = true;
	// Who hears callbacks.
	Object *receiver = S::get_singleton();

	explicit RandomCaller(int p_seed = 1) : random(uint32_t(testing::UnitTest::GetInstance()->random_seed() + p_seed)) {}

	template <typename R, typename... A>
	void call(const std::string &p_name, R (S::*p_method)(A...)) {
		const bool is_making = std::is_same_v<R, RID> && p_name.find("create") != std::string::npos;
		subject = is_making ? "" : p_name;
		// In braces they are made in order.
		std::tuple<std::decay_t<A>...> arguments{ make(Made<A>())... };
		std::apply(
				[&](auto &...p_arguments) {
					if constexpr (std::is_same_v<R, RID>) {
						const RID result = (S::get_singleton()->*p_method)(p_arguments...);
						if (is_making && result.is_valid()) {
							subject = p_name;
							add(makes_families ? p_name.substr(0, p_name.rfind("_create")) : _take_family(), result);
						}
					} else {
						(S::get_singleton()->*p_method)(p_arguments...);
					}
				},
				arguments);
		filled.clear();
		is_room_given = false;
	}
	template <typename R, typename... A>
	void call(const std::string &p_name, R (S::*p_method)(A...) const) {
		call(p_name, reinterpret_cast<R (S::*)(A...)>(p_method));
	}
	template <typename T>
	T make() {
		return make(Tag<T>());
	}
	void add(const std::string &p_family, const RID &p_rid) { rids[p_family].push_back(p_rid); }
	// For servers that don't free what is left.
	void free_all() {
		for (const auto &[name, made] : rids) {
			for (const RID &rid : made) {
				S::get_singleton()->free(rid);
			}
		}
	}
	int pick(int p_count) { return get_int(p_count); }
	template <size_t COUNT>
	void call_any(void (*const (&p_calls)[COUNT])(RandomCaller &p_caller)) {
		p_calls[get_int(COUNT)](*this);
	}
	RID pick(const std::string &p_family) {
		subject = p_family;
		return make(Tag<RID>());
	}
};
