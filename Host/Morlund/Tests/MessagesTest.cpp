/*
 * Sends a hundred numbered messages and checks that they arrive complete and in order, without
 * those of another channel. It runs in two host sessions, since the second needs a new executor.
 */
#include "Morlund/Messages.h"
#include "quoncore/threads.h"
#include "Session/HostSession.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

using namespace Morlund;

TEST(Messages, ReachTheirListenersInOrder) {
    struct Numbered : Message {
        explicit Numbered(uint64_t identifier) : number(identifier) {}
        uint64_t GetIdentifier() const override { return number; }
        uint64_t number;
    };
    for (int session = 0; session < 2; ++session) {
        std::vector<uint64_t> heard;
        const Session::HostSession host;
        quoncore::threads::Gate complete(true);
        // Declared after what its function uses, so it is destroyed first and no call can reach a
        // dead vector or gate.
        const Listener listener("Preferences", [&](const Message& message) {
            heard.push_back(message.GetIdentifier());
            if (heard.size() == 100)
                complete.Open();
        });
        {
            const Listener gone("Preferences", [](const Message&) { FAIL(); });
        }
        for (uint64_t i = 0; i < 100; ++i) {
            BroadcastAsync("Preferences", std::make_shared<Numbered>(i));
            // A message that strayed from here would break the order: 0, 1000, 1 isn't sorted.
            BroadcastAsync("Others", std::make_shared<Numbered>(1000 + i));
        }
        // The vector is read only once the gate has opened. The limit turns a lost message into a
        // failure instead of a hang.
        EXPECT_TRUE(
            complete.PassThroughUntil(std::chrono::steady_clock::now() + std::chrono::seconds(60)));
        EXPECT_TRUE(std::ranges::is_sorted(heard));
        EXPECT_EQ(heard.back(), 99u);
    }
}

} // namespace
