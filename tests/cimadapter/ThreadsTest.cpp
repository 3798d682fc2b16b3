// Clients that enumerate, subscribe and cancel side by side while the provider delivers from threads of its own.
#include <gtest/gtest.h>

#include <thread>

#include "CIM_Providers/framework/FrameworkFacade.h"
#include "tests/cimadapter/ProviderProgram.h"

using namespace qor::cim::fwf;

namespace {

// Runs eight client threads, each making 25 rounds of enumerate, subscribe, associatorNames and
// unsubscribe on one provider, while two more threads push indications through FrameworkFacade.
// The threads share the atomic counter `wrong` and the flag `over`; the totals are compared on the
// main thread once all have been joined.
TEST(ThreadsTest, RequestsAndDeliveriesAtOnce) {
    ProviderProgram program;
    CimProvider& provider = program.provider;
    const CimObject modified = object(smi, "CIM_InstModification"), profiles = object(interop, "QOR_RegisteredProfile");
    const CimObject server = object(interop, "QOR_RegisteredProfile", {{"InstanceID", "SNIA+Server+1.5.0"}});
    ASSERT_EQ(provider.subscribe(modified).rc, CMPI_RC_OK); // stays to the end
    provider.associators(server);

    std::atomic<int> wrong = 0;
    std::atomic<bool> over = false;
    const auto client = [&] {
        for (int i = 0; i < 25; ++i) {
            wrong += provider.enumerate(profiles).objects.size() != 3;
            wrong += provider.subscribe(modified).rc != CMPI_RC_OK;
            wrong += provider.associatorNames(server).rc != CMPI_RC_OK;
            wrong += provider.unsubscribe(modified).rc != CMPI_RC_OK;
        }
    };
    const auto events = [&] {
        CIMInstance indication;
        indication.setPath({"h", smi, "CIM_InstModification"});
        std::size_t sent = 0;
        // Goes on until the clients are through, but for at least 25 rounds even if they finish
        // early.
        for (; !over || sent < 25; ++sent) wrong += !FrameworkFacade::getInstance().notify(indication);
        return sent;
    };
    std::size_t sent[2];
    std::vector<std::thread> deliverers, clients;
    // `count` refers to an element of `sent`, so the thread may write to it after this loop has
    // moved on.
    for (std::size_t& count : sent) deliverers.emplace_back([&] { count = events(); });
    for (int i = 0; i < 8; ++i) clients.emplace_back(client);
    for (std::thread& thread : clients) thread.join();
    // Must come before the join below, or the deliverers would loop for ever.
    over = true;
    for (std::thread& thread : deliverers) thread.join();

    EXPECT_EQ(wrong, 0);
    // Up to nine subscriptions, 1 + 8, exist at once, yet each notify counts as one indication.
    EXPECT_EQ(program.host.indications().size(), sent[0] + sent[1]);
    EXPECT_EQ(program.refusals(), "");
}

} // namespace
