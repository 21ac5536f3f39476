// Every call of the rendering server, in any order and with any arguments. The sanitizers tell what goes wrong.
//
//	RandomCaller caller;
//	caller.call_any(RANDOM_CALLS);
#pragma once

#include "servers/visual/visual_server.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <tuple>

class RandomCaller {
	std::minstd_rand random{ uint32_t(testing::UnitTest::GetInstance()->random_seed() + 1) };
	// Of everything that was made, also of what is gone, by the call that made it: "canvas_item" for `canvas_item_create`.
	std::map<std::string, std::vector<RID>> rids;
	// What the call is mostly about, which begins like the call; empty for the arguments behind the first one.
	std::string family;
	// What calls fill for their callers.
	List<VisualServer::TextureInfo> texture_infos;
	List<PropertyInfo> properties;
	Vector<String> strings;

	int get_int(int p_below) { return int(random() % uint32_t(p_below)); }

	template <typename T>
	struct Tag {};

	int make(Tag<int>) {
		constexpr int VALUES[] = { -1, 0, 1, 2, 3, 20, 32, 8, 5, 1000, 70000 };
		return VALUES[get_int(get_int(4) ? 7 : 11)];
	}
	float make(Tag<float>) {
		constexpr float VALUES[] = { 1, 0, -1, 0.5, 3, 40, -100, 1e30, NAN, INFINITY };
		return get_int(2) ? 1 : VALUES[get_int(get_int(4) ? 7 : 10)];
	}
	uint32_t make(Tag<uint32_t>) { return make(Tag<int>()); }
	uint64_t make(Tag<uint64_t>) { return make(Tag<int>()); }
	uint8_t make(Tag<uint8_t>) { return get_int(256); }
	double make(Tag<double>) { return make(Tag<float>()); }
	bool make(Tag<bool>) { return get_int(5); }
	RID make(Tag<RID>) {
		// Afterwards something that can be in it or around it.
		const std::string other = family == "viewport" ? "canvas" : partners[get_int(partners.size())];
		auto found = rids.find(std::exchange(family, other));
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
	Variant make(Tag<Variant>) { return get_int(2) ? Variant(make(Tag<int>())) : Variant(); }
	Array make(Tag<Array>) { return Array(); }
	Ref<Image> make(Tag<Ref<Image>>) {
		return get_int(8) ? Ref<Image>(memnew(Image(1 + get_int(20), 1 + get_int(20), get_int(2), Image::Format(get_int(20)))))
						  : Ref<Image>();
	}
	Object *make(Tag<Object *>) { return VisualServer::get_singleton(); }
	List<VisualServer::TextureInfo> *make(Tag<List<VisualServer::TextureInfo> *>) { return &texture_infos; }
	List<PropertyInfo> *make(Tag<List<PropertyInfo> *>) { return &properties; }
	Vector<String> *make(Tag<Vector<String> *>) { return &strings; }
	void *make(Tag<void *>) { return nullptr; }
	VisualServer::TextureDetectCallback make(Tag<VisualServer::TextureDetectCallback>) { return nullptr; }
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
	// The families that calls are about besides their own.
	std::vector<std::string> partners{ "canvas", "canvas", "canvas_item" };

	template <typename R, typename... A>
	void call(const std::string &p_name, R (VisualServer::*p_method)(A...)) {
		VisualServer *server = VisualServer::get_singleton();
		if constexpr (std::is_same_v<R, RID> && sizeof...(A) == 0) {
			rids[p_name.substr(0, p_name.rfind("_create"))].push_back((server->*p_method)());
			return;
		}
		family.clear();
		for (const auto &made : rids) {
			if (p_name.starts_with(made.first) && made.first.size() > family.size()) {
				family = made.first;
			}
		}
		// In braces they are made in order.
		const std::tuple<std::decay_t<A>...> arguments{ make(Made<A>())... };
		std::apply([&](const auto &...p_arguments) { (server->*p_method)(p_arguments...); }, arguments);
		texture_infos.clear();
		properties.clear();
		strings.clear();
	}
	template <typename R, typename... A>
	void call(const std::string &p_name, R (VisualServer::*p_method)(A...) const) {
		call(p_name, reinterpret_cast<R (VisualServer::*)(A...)>(p_method));
	}
	void add(const char *p_family, const RID &p_rid) { rids[p_family].push_back(p_rid); }
	int pick(int p_count) { return get_int(p_count); }
	template <size_t COUNT>
	void call_any(void (*const (&p_calls)[COUNT])(RandomCaller &p_caller)) {
		p_calls[get_int(COUNT)](*this);
	}
	RID pick(const std::string &p_family) {
		family = p_family;
		return make(Tag<RID>());
	}
};

#define CALL(m_name) [](RandomCaller &p_caller) { p_caller.call(#m_name, &VisualServer::m_name); },
#define CALL_create CALL
#define CALL_send CALL
#define CALL_lend CALL
#define CALL_ask CALL
#define CALL_direct CALL
#define CALL_frame(m_name)
inline constexpr void (*RANDOM_CALLS[])(RandomCaller &p_caller) = {
#define VISUAL_CALL(m_component, m_route, m_result, m_name, m_parameters, m_arguments) CALL_##m_route(m_name)
#include "servers/visual/visual_server_calls.inc"
};

inline constexpr void (*RANDOM_SCENE_CALLS[])(RandomCaller &p_caller) = {
#define SCENE_CALL(m_route, m_result, m_name, m_parameters, m_arguments) CALL_##m_route(m_name)
#define STORAGE_CALL SCENE_CALL
#include "servers/visual/visual_server_calls.inc"
};
