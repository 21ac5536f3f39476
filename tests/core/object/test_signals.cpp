/*
 * Emits signals and checks who hears them, in which order and with which result. Bell is the
 * source; an Ear either writes down what it hears or changes connections and objects in the middle
 * of an emission. The fixture gives each test a new bell and two ears, and first is set up to act
 * on second. Many tests look at the lists of both source and target, since a connection has to
 * vanish from both. The last one lets listeners die on another thread while the bell rings.
 */
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/reference.h"
#include "core/object/shared_lists_lock.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

class Bell : public Object {
	OBJECT_CLASS(Bell, Object);

protected:
	static void _bind_methods() { BIND_SIGNAL(MethodInfo("rung", PropertyInfo(Variant::INT, "times"))); }
};

// Runs one of its tricks on the object and id that it was given, and writes down what it heard.
class Ear : public Object {
	OBJECT_CLASS(Ear, Object);

protected:
	static void _bind_methods() {
		ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "hear", &Ear::hear, MethodInfo("hear"));
		ClassDB::bind_method({ "free_other" }, &Ear::free_other);
		ClassDB::bind_method({ "disconnect_other" }, &Ear::disconnect_other);
		ClassDB::bind_method({ "ring_again" }, &Ear::ring_again);
		ClassDB::bind_method({ "listen_again" }, &Ear::listen_again);
	}

public:
	Bell *bell = nullptr;
	Object *other = nullptr;
	Array heard;

	// Bound with a variable number of arguments, so it fits any emission and its binds. Each call
	// adds one array to heard, an empty one if there were no arguments.
	Variant hear(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
		Array call;
		for (int i = 0; i < p_argcount; ++i) {
			call.push_back(*p_args[i]);
		}
		heard.push_back(call);
		return Variant();
	}
	void free_other() { memdelete(other); }
	void disconnect_other() { bell->disconnect("rung", other, "hear"); }
	// Notes whether its own connection still stands while it is being called, then emits from
	// inside the emission. The limit of 5 stops it if the connection calls it each time.
	void ring_again() {
		heard.push_back(bell->is_connected("rung", this, "ring_again"));
		if (heard.size() < 5) {
			bell->emit_signal("rung");
		}
	}
	// Connects itself anew while its one-shot connection is being called, and writes down the
	// result: 0 is OK.
	void listen_again() { heard.push_back(bell->connect("rung", this, "listen_again", {}, Object::CONNECT_ONESHOT)); }
};

class SignalTest : public testing::Test {
protected:
	Bell *bell = memnew(Bell);
	Ear *first = memnew(Ear);
	Ear *second = memnew(Ear);

	SignalTest() {
		first->bell = second->bell = bell;
		first->other = second;
	}
	~SignalTest() override {
		for (Object *object : { static_cast<Object *>(bell), static_cast<Object *>(first), static_cast<Object *>(second) }) {
			// A test may have freed the bell or an ear through free_other, and that one must not
			// be deleted twice.
			if (ObjectDB::is_valid_instance(object)) {
				memdelete(object);
			}
		}
	}
};

} // namespace

TEST_F(SignalTest, TargetsHearTheArgumentsAndTheirBinds) {
	// Nobody is connected yet, which the result tells apart from an emission that was heard.
	EXPECT_EQ(bell->emit_signal("rung"), ERR_UNAVAILABLE);
	EXPECT_EQ(bell->connect("rung", first, "hear"), OK);
	// The binds come after the emitted arguments: 1 and 2 from the emission, then 10 and x.
	EXPECT_EQ(bell->connect("rung", second, "hear", { 10, "x" }), OK);
	EXPECT_EQ(bell->emit_signal("rung", 1, 2), OK);
	EXPECT_EQ(Variant(first->heard).operator String(), "[[1, 2]]");
	EXPECT_EQ(Variant(second->heard).operator String(), "[[1, 2, 10, x]]");

	bell->set_block_signals(true);
	// While signals are blocked nobody is called, so first has still heard only one emission.
	EXPECT_EQ(bell->emit_signal("rung"), ERR_CANT_ACQUIRE_RESOURCE);
	bell->set_block_signals(false);
	EXPECT_EQ(first->heard.size(), 1);

	const Reports reports;
	EXPECT_EQ(bell->connect("rung", first, "hear"), ERR_INVALID_PARAMETER);
	EXPECT_TRUE(reports.has("already connected"));
	EXPECT_EQ(bell->connect("broken", first, "hear"), ERR_INVALID_PARAMETER);
	EXPECT_TRUE(reports.has("nonexistent signal 'broken'"));
	// Connecting doesn't ask whether the target has the method. Its absence shows only in the
	// result of the emission, and the other connection of first is still served.
	EXPECT_EQ(bell->connect("rung", first, "see"), OK);
	EXPECT_EQ(bell->emit_signal("rung"), ERR_METHOD_NOT_FOUND);
	EXPECT_EQ(first->heard.size(), 2);
}

TEST_F(SignalTest, ConnectionsEndWithTheirCountOrTheirFirstEmission) {
	// The second connect raises the count to 2 instead of being refused. The first disconnect
	// lowers it to 1 and the connection stays, the second ends it.
	for (int i = 0; i < 2; ++i) {
		bell->connect("rung", first, "hear", {}, Object::CONNECT_REFERENCE_COUNTED);
	}
	bell->disconnect("rung", first, "hear");
	EXPECT_TRUE(bell->is_connected("rung", first, "hear"));
	bell->disconnect("rung", first, "hear");
	EXPECT_FALSE(bell->is_connected("rung", first, "hear"));

	bell->connect("rung", second, "hear", {}, Object::CONNECT_ONESHOT);
	bell->emit_signal("rung");
	bell->emit_signal("rung");
	EXPECT_EQ(second->heard.size(), 1);
	List<Object::Connection> left;
	// The target keeps a list of its own, from which the used connection must be gone as well.
	second->list_incoming_connections(&left);
	EXPECT_TRUE(left.empty());
}

TEST_F(SignalTest, OneShotConnectionsHearOnceThoughTheyEmitThemselves) {
	const Reports reports;
	// The second one hears the inner emission, not the outer one as well.
	bell->connect("rung", first, "ring_again", {}, Object::CONNECT_ONESHOT);
	bell->connect("rung", second, "hear", {}, Object::CONNECT_ONESHOT);
	// The outer emission calls first, which rings again. The inner one passes over first, whose
	// single call is under way, and reaches second. Back in the outer one, second has had its call
	// and is passed over. So each has heard once.
	bell->emit_signal("rung");
	EXPECT_EQ(Variant(first->heard).operator String(), "[True]");
	EXPECT_EQ(second->heard.size(), 1);
	List<Object::Connection> left;
	bell->get_all_signal_connections(&left);
	EXPECT_TRUE(left.empty());

	// Connected anew by its own call, it waits for the next emission.
	bell->connect("rung", second, "listen_again", {}, Object::CONNECT_ONESHOT);
	bell->emit_signal("rung");
	EXPECT_EQ(second->heard.size(), 2);
	bell->emit_signal("rung");
	// The empty array is from hear() further up. Each 0 is the OK from connecting anew, one for
	// each of the two emissions.
	EXPECT_EQ(Variant(second->heard).operator String(), "[[], 0, 0]");
	second->list_incoming_connections(&left);
	EXPECT_EQ(left.size(), 1);
	EXPECT_TRUE(reports.empty());
}

TEST_F(SignalTest, TargetsComeAndGoInAnyOrder) {
	constexpr int COUNT = 40;
	Ear *ears[COUNT];
	for (Ear *&ear : ears) {
		ear = memnew(Ear);
		bell->connect("rung", ear, "hear");
	}
	const auto get_connection_count = [&] {
		List<Object::Connection> connections;
		bell->get_signal_connection_list("rung", &connections);
		return connections.size();
	};
	// Some leave, and one comes back to its place.
	for (int i = 0; i < COUNT; i += 3) {
		bell->disconnect("rung", ears[i], "hear");
	}
	EXPECT_FALSE(bell->is_connected("rung", ears[3], "hear"));
	EXPECT_EQ(bell->connect("rung", ears[3], "hear"), OK);
	bell->emit_signal("rung");
	EXPECT_EQ(get_connection_count(), 27);
	for (int i = 0; i < COUNT; ++i) {
		EXPECT_EQ(ears[i]->heard.size(), i % 3 != 0 || i == 3) << i;
	}
	for (Ear *ear : ears) {
		memdelete(ear);
	}
	// Deleting a target ends its connections, so the bell ends as if nobody had ever been
	// connected.
	EXPECT_EQ(get_connection_count(), 0);
	EXPECT_EQ(bell->emit_signal("rung"), ERR_UNAVAILABLE);
}

TEST_F(SignalTest, MethodsOfOneTargetAreCalledInTheOrderOfConnecting) {
	// Nothing is emitted in this test. Only the order of the list matters, so it is no trouble
	// that "see" isn't a method of Ear.
	for (const char *method : { "see", "hear", "disconnect_other", "ring_again", "free_other" }) {
		bell->connect("rung", first, method);
	}
	const auto list = [&] {
		List<Object::Connection> connections;
		bell->get_signal_connection_list("rung", &connections);
		std::string methods;
		for (const Object::Connection &c : connections) {
			methods += String(c.method).utf8().get_data() + std::string(" ");
		}
		return methods;
	};
	EXPECT_EQ(list(), "see hear disconnect_other ring_again free_other ");
	// Whoever comes back is the last one, whether others have left or not.
	for (const char *method : { "hear", "see", "ring_again" }) {
		bell->disconnect("rung", first, method);
		bell->connect("rung", first, method);
	}
	EXPECT_EQ(list(), "disconnect_other free_other hear see ring_again ");
	// Takes the first, one from the middle and the last, and the two that remain keep their order.
	for (const char *method : { "disconnect_other", "hear", "ring_again" }) {
		bell->disconnect("rung", first, method);
	}
	EXPECT_EQ(list(), "free_other see ");
	EXPECT_EQ(bell->connect("rung", first, "hear"), OK);
	EXPECT_EQ(list(), "free_other see hear ");
	EXPECT_FALSE(bell->is_connected("rung", first, "ring_again"));
}

TEST_F(SignalTest, EmissionKeepsItsTargetsAndSkipsTheDead) {
	bell->connect("rung", first, "disconnect_other");
	bell->connect("rung", second, "hear");
	bell->emit_signal("rung");
	// It was disconnected by first during the emission, but the targets are settled when the
	// emission begins, so it still hears this one.
	EXPECT_EQ(second->heard.size(), 1);
	bell->disconnect("rung", first, "disconnect_other");

	bell->connect("rung", first, "free_other", {}, Object::CONNECT_ONESHOT);
	// Can be connected again because disconnect_other has ended the earlier connection.
	bell->connect("rung", second, "hear", {}, Object::CONNECT_ONESHOT);
	// first deletes second before its turn comes. The dead target is skipped and doesn't spoil the
	// result, and its one-shot connection is gone too.
	EXPECT_EQ(bell->emit_signal("rung"), OK);
	EXPECT_FALSE(ObjectDB::is_valid_instance(second));
	List<Object::Connection> left;
	bell->get_all_signal_connections(&left);
	EXPECT_TRUE(left.empty());
}

TEST_F(SignalTest, SourceMayDieInItsOwnEmission) {
	// Now free_other deletes the bell itself, in the middle of its emission.
	first->other = bell;
	bell->connect("rung", first, "free_other");
	bell->connect("rung", second, "hear", {}, Object::CONNECT_ONESHOT);
	const Reports reports;
	bell->emit_signal("rung");
	// The deletion is reported but not prevented. The rest of the emission has to do without the
	// source, and second must not keep a connection from it.
	EXPECT_TRUE(reports.has("freed or unreferenced while a signal is being emitted"));
	EXPECT_FALSE(ObjectDB::is_valid_instance(bell));
	List<Object::Connection> left;
	second->list_incoming_connections(&left);
	EXPECT_TRUE(left.empty());
}

TEST_F(SignalTest, UserSignalsBelongToOneObject) {
	Array arguments;
	Dictionary argument;
	argument["name"] = "loudness";
	argument["type"] = Variant::INT;
	arguments.push_back(argument);
	// Takes the way of a script, where each argument of the signal is a dictionary with name and
	// type.
	bell->call("add_user_signal", "cracked", arguments);
	EXPECT_TRUE(bell->has_user_signal("cracked"));
	// A signal added by the user gives OK even when nobody is connected, unlike "rung" in the
	// first test of this fixture.
	EXPECT_EQ(bell->emit_signal("cracked"), OK);
	bell->connect("rung", first, "hear");
	EXPECT_FALSE(bell->has_user_signal("rung"));
	EXPECT_TRUE(bell->has_signal("rung"));

	List<MethodInfo> signals;
	bell->get_signal_list(&signals);
	// Asserted because the next lines read index 2, where the added signal stands behind the
	// others.
	ASSERT_EQ(signals.size(), 3);
	EXPECT_EQ(signals[2].args[0].name, "loudness");
	EXPECT_EQ(signals[2].args[0].type, Variant::INT);

	const Reports reports;
	// The class has a signal of this name already, so the object can't add its own.
	bell->add_user_signal(MethodInfo("rung"));
	EXPECT_TRUE(reports.has("conflicts with a built-in signal"));
}

TEST_F(SignalTest, ScriptsReachTheSameThroughNames) {
	bell->call("connect", "rung", first, "hear");
	bell->call("emit_signal", "rung", 3);
	EXPECT_EQ(Variant(first->heard).operator String(), "[[3]]");
	const Array incoming = first->call("get_incoming_connections");
	ASSERT_EQ(incoming.size(), 1);
	EXPECT_EQ(incoming[0].get("signal_name"), Variant("rung"));

	Variant::CallError error;
	const Variant number = 1;
	const Variant *arg = &number;
	const Reports reports;
	// The first argument has to be the name of the signal. A number there is an error of the call,
	// not of the emission.
	bell->call("emit_signal", &arg, 1, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_INVALID_ARGUMENT);
	EXPECT_EQ(error.expected, Variant::STRING);
}

TEST_F(SignalTest, ListenersMayGoOnOtherThreads) {
	// Comes before the second thread starts, which will end connections while this thread uses the
	// same lists.
	SharedListsLock::expect_threads();
	std::vector<Ref<Reference>> listeners(3000);
	for (Ref<Reference> &listener : listeners) {
		listener.instance();
	}
	std::atomic<int> connected = 0;
	std::thread other([&] {
		for (int i = 0; i < int(listeners.size()); ++i) {
			// Listener i is let go only once it is connected, that is when connected is above i.
			while (connected <= i) {
				std::this_thread::yield();
			}
			listeners[i].unref();
		}
	});
	for (const Ref<Reference> &listener : listeners) {
		bell->connect("rung", listener.ptr(), "get_class");
		// From here on the other thread may destroy this listener, so it isn't touched again in
		// this turn.
		++connected;
		for (int i = 0; i < 5; ++i) {
			bell->emit_signal("rung");
		}
		const Array connections = bell->call("get_signal_connection_list", "rung");
		for (const Variant &connection : connections) {
			// Listeners may go while the list is being made, but a connection in it must not have
			// an empty target.
			EXPECT_TRUE(Dictionary(connection)["target"].operator Object *());
		}
	}
	other.join();
	List<Object::Connection> left;
	bell->get_all_signal_connections(&left);
	EXPECT_TRUE(left.empty());
}
