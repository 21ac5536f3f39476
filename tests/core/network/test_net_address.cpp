/*
 * Checks how IP addresses are read, written and compared, and how host names are looked up in the
 * background. SlowResolver replaces the system lookup with one that two semaphores control, so a
 * test can hold a lookup open while it erases, reuses and queries items. The last test asks the
 * real system about the loopback address.
 */
#include "core/network/ip.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

TEST(NetAddress, ReadsAndWritesText) {
	// Numbers out of range are cut, not refused: 300 becomes 300 - 256 = 44, -1 becomes 255, and a
	// group of five hex digits keeps its first four. An IPv4 address behind ::ffff: counts as
	// IPv4.
	const struct {
		const char *text;
		const char *result;
		bool is_ipv4;
		const char *report;
	} cases[] = {
		{ "192.168.1.20", "192.168.1.20", true, "" },
		{ "300.1.2.-1", "44.1.2.255", true, "" },
		{ "::", "0:0:0:0:0:0:0:0", false, "" },
		{ "::1", "0:0:0:0:0:0:0:1", false, "" },
		{ "1::", "1:0:0:0:0:0:0:0", false, "" },
		{ ":1", "1:0:0:0:0:0:0:0", false, "" },
		{ "FE80::0202:B3FF:FE1E:8329", "fe80:0:0:0:202:b3ff:fe1e:8329", false, "" },
		{ "1:2:3:4:5:6:7:8", "1:2:3:4:5:6:7:8", false, "" },
		{ "::ffff:1.2.3.4", "1.2.3.4", true, "" },
		{ "0:0:0:0:0:ffff:1.2.3.4", "1.2.3.4", true, "" },
		{ "12345::1", "1234:0:0:0:0:0:0:1", false, "" },
		{ "1:g::1", "0:0:0:0:0:0:0:0", false, "Invalid character in IPv6 address: 1:g::1." },
		{ "1:2:3:4:5:6:7:8:9", "", false, "Invalid character in IPv6 address: 1:2:3:4:5:6:7:8:9." },
		{ "1:2:3:4:5:6:7:1.2.3.4", "", false, "Invalid character" },
		{ "1::2::3", "", false, "Invalid character" },
		{ "::1.2.3", "0:0:0:0:0:0:0:0", false, "Invalid IP address string: 1.2.3." },
		{ "", "", false, "Invalid IP address." },
		{ "localhost", "", false, "Invalid IP address." },
		{ "*", "*", false, "" },
	};
	Reports reports;
	const Silence silence;
	for (const auto &c : cases) {
		const IP_Address address(c.text);
		EXPECT_EQ(String(address), c.result) << c.text;
		EXPECT_EQ(address.is_ipv4(), c.is_ipv4) << c.text;
		EXPECT_EQ(reports.empty(), !*c.report) << c.text;
		EXPECT_TRUE(reports.has(c.report)) << c.text << reports.take();
		reports.take();
	}
	EXPECT_TRUE(IP_Address("::1") == IP_Address(0, 0, 0, 1, true));
	// Invalid addresses are unequal even to each other, so test for them with is_valid.
	EXPECT_FALSE(IP_Address() == IP_Address());

	EXPECT_EQ(String(Variant(IP_Address("10.0.0.1"))), "10.0.0.1");
	EXPECT_EQ(String(Variant(PoolIntArray{ 10, 0, 0, 1 }).operator IP_Address()), "10.0.0.1");
	EXPECT_TRUE(Variant("*").operator IP_Address().is_wildcard());
}

// Answers when it is told to.
class SlowResolver : public IP {
public:
	Semaphore asked;
	Semaphore answer;
	// Atomic, because lookups run on the resolver's thread while the test reads it.
	std::atomic<int> count = 0;

	IP_Address _resolve_hostname(const String &p_hostname, Type p_type) override {
		++count;
		asked.post();
		answer.wait();
		return p_hostname == "bad" ? IP_Address() : IP_Address(10, 0, 0, p_type);
	}
	void get_local_interfaces(Map<String, Interface_Info> *r_interfaces) const override {
		(*r_interfaces)["b"] = { "b", "", "2", { IP_Address("10.0.0.3") } };
		(*r_interfaces)["a"] = { "a", "", "1", { IP_Address("10.0.0.1"), IP_Address("10.0.0.2") } };
	}
	ResolverStatus wait_for(int p_id) {
		while (get_resolve_item_status(p_id) == RESOLVER_STATUS_WAITING) {
			std::this_thread::yield();
		}
		return get_resolve_item_status(p_id);
	}
};

TEST(NetAddress, ResolvesWithoutHoldingAnybodyUp) {
	Reports reports;
	const Silence silence;
	SlowResolver *ip = memnew(SlowResolver);
	const int erased = ip->resolve_hostname_queue_item("old");
	ip->asked.wait();
	// The lookup is under way: nothing here waits for it, and its late answer is not taken for the new name's.
	EXPECT_EQ(ip->get_resolve_item_status(erased), IP::RESOLVER_STATUS_WAITING);
	ip->erase_resolve_item(erased);
	// The freed id is given out again while the old lookup still runs.
	EXPECT_EQ(ip->resolve_hostname_queue_item("bad"), erased);
	const int other = ip->resolve_hostname_queue_item("good", IP::TYPE_IPV4);
	// One answer for each lookup: old, bad and good.
	for (int i = 0; i < 3; ++i) {
		ip->answer.post();
	}
	EXPECT_EQ(ip->wait_for(erased), IP::RESOLVER_STATUS_ERROR);
	EXPECT_EQ(ip->wait_for(other), IP::RESOLVER_STATUS_DONE);
	EXPECT_EQ(String(ip->get_resolve_item_address(other)), "10.0.0.1");
	EXPECT_EQ(reports.take(), "");
	EXPECT_FALSE(ip->get_resolve_item_address(erased).is_valid());
	EXPECT_TRUE(reports.has("Resolve of 'bad'' didn't complete yet."));

	// Known names are answered at once, by type.
	EXPECT_EQ(String(ip->resolve_hostname("good", IP::TYPE_IPV4)), "10.0.0.1");
	const int known = ip->resolve_hostname_queue_item("good", IP::TYPE_IPV4);
	EXPECT_EQ(ip->get_resolve_item_status(known), IP::RESOLVER_STATUS_DONE);
	// Still three, as both repeated requests were answered from the cache.
	EXPECT_EQ(ip->count, 3);
	ip->clear_cache("good");
	// Posted beforehand, because resolve_hostname waits for the answer on this very thread.
	ip->answer.post();
	EXPECT_EQ(String(ip->resolve_hostname("good", IP::TYPE_IPV6)), "10.0.0.2");
	EXPECT_EQ(ip->count, 4);

	// Fills every place; the cached name needs no further answers.
	while (ip->resolve_hostname_queue_item("good", IP::TYPE_IPV6) != IP::RESOLVER_INVALID_ID) {
	}
	EXPECT_TRUE(reports.has("Out of resolver queries"));
	ip->erase_resolve_item(5);
	EXPECT_EQ(ip->resolve_hostname_queue_item("good", IP::TYPE_IPV6), 5);

	// Each address goes to the front of the list, so the order is reversed: a gives 1 and 2, then
	// b puts 3 before them.
	EXPECT_EQ(String(ip->call("get_local_addresses")), "[10.0.0.3, 10.0.0.2, 10.0.0.1]");
	EXPECT_EQ(String(ip->call("get_local_interfaces").operator Array()[1].get("addresses")), "[10.0.0.2, 10.0.0.1]");
	memdelete(ip);
}

TEST(NetAddress, TheSystemKnowsThisMachine) {
	EXPECT_EQ(String(IP::get_singleton()->resolve_hostname("127.0.0.1", IP::TYPE_IPV4)), "127.0.0.1");
	// The brackets are removed before the address is read.
	EXPECT_EQ(IP::get_singleton()->resolve_hostname("[fd00::2]"), IP_Address("fd00::2"));
	List<IP_Address> addresses;
	IP::get_singleton()->get_local_addresses(&addresses);
	EXPECT_TRUE(addresses.has(IP_Address("127.0.0.1")));
}
