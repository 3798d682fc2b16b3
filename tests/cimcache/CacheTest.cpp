// The repository of view instances, and what clients see of it while it is renewed.
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "CIM_Providers/cache/QorCacheManager.h"

using namespace qor::cim::fwf;

namespace {

// Checks QorCacheManager as a store of instances by object type, first with direct calls and then
// through CacheBuild. While a build is open, getInstance(true) on the thread that opened it leads
// to the build's own content, and other threads go on reading the old one until publish(). A build
// that ends without publish() leaves nothing behind. Return codes tell the outcomes apart: 0 done,
// 1 no match, 2 keys already there, 3 nothing held for the type.
CIMProperty key(const char* name, const std::string& value) { return property<std::string>(name, value, true, true); }

CIMInstance job(const std::string& id, int percent) {
    CIMInstance instance;
    instance.addProperty(key("InstanceID", id));
    instance.addProperty(property<std::uint16_t>("PercentComplete", static_cast<std::uint16_t>(percent)));
    return instance;
}

class CacheTest : public testing::Test {
protected:
    // The cache is one object for the whole process, so each test empties it before and after
    // itself.
    CacheTest() { cache.flushCache(); }
    ~CacheTest() override { cache.flushCache(); }

    // Joins the ids in stored order, so "ac" checks both content and order. It asks for the cache
    // anew on the calling thread, and so shows an open build there and the published content
    // elsewhere.
    static std::string ids(_eQORObjectType type = QOR_JOB) {
        std::string text;
        for (const auto& stored : QorCacheManager::getInstance(true).instances(type))
            text += stored->getPropertyByName("InstanceID")->text();
        return text;
    }

    QorCacheManager& cache = QorCacheManager::getInstance(true);
};

TEST_F(CacheTest, StoreFindChangeDelete) {
    std::vector<CIMInstance> found;
    EXPECT_EQ(cache.getRepositoryObject(QOR_JOB, "", {}, found), 3);
    for (const char* id : {"a", "b", "c"}) EXPECT_EQ(cache.addObjInstance(QOR_JOB, job(id, 1)), 0);
    EXPECT_EQ(cache.addObjInstance(QOR_JOB, job("b", 2)), 2);
    EXPECT_EQ(cache.addObjInstance(QOR_JOB, CIMInstance()), 2); // without keys it is like any other
    // Holds the instances as they are now, with b at index 1; the change below must leave this
    // object at 1 percent while the cache already gives 7.
    const auto before = cache.instances(QOR_JOB);

    EXPECT_EQ(cache.modifyObjectInstance(QOR_JOB, {key("InstanceID", "b")}, {property<std::uint16_t>("PercentComplete", 7)}), 0);
    EXPECT_EQ(cache.modifyObjectInstance(QOR_JOB, {key("InstanceID", "x")}, {property<std::uint16_t>("PercentComplete", 7)}), 1);
    EXPECT_EQ(cache.modifyObjectInstance(QOR_JOB, {key("InstanceID", "b")}, {property<std::uint16_t>("Missing", 7)}), 1);
    EXPECT_EQ(cache.getRepositoryObject(QOR_JOB, "", {key("InstanceID", "b")}, found), 0);
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].getPropertyByName("PercentComplete")->first<std::uint16_t>(), 7);
    EXPECT_EQ(before[1]->getPropertyByName("PercentComplete")->first<std::uint16_t>(), 1); // who read it keeps what it read

    EXPECT_EQ(cache.deleteObjectInstance(QOR_JOB, {key("InstanceID", "x")}), 1);
    EXPECT_EQ(cache.deleteObjectInstance(QOR_JOB, {key("InstanceID", "b")}), 0);
    EXPECT_EQ(ids(), "ac");
    // An empty key list matches everything, so the first call removes a and c and the second finds
    // nothing held for the type.
    EXPECT_EQ(cache.deleteObjectInstance(QOR_JOB, {}), 0);
    EXPECT_EQ(cache.deleteObjectInstance(QOR_JOB, {}), 3);

    std::vector<CIMInstance> instances = {job("d", 1)};
    cache.addObjInstance(QOR_JOB, job("e", 1));
    // The swap goes both ways: the cache takes d and the vector comes back with e.
    EXPECT_EQ(cache.swapObjectInstance(QOR_JOB, instances), 0);
    EXPECT_EQ(ids(), "d");
    ASSERT_EQ(instances.size(), 1U);
    EXPECT_EQ(instances[0].keys()[0].text(), "e");
    instances.clear();
    cache.swapObjectInstance(QOR_JOB, instances);
    found.clear();
    EXPECT_EQ(cache.getRepositoryObject(QOR_JOB, "", {}, found), 0); // there, though empty
}

TEST_F(CacheTest, BuildsArriveWholeOrNotAtAll) {
    cache.addObjInstance(QOR_JOB, job("old", 1));
    cache.addObjInstance(QOR_FIXED_SETTING, job("setting", 1));
    {
        const CacheBuild abandoned;
        QorCacheManager::getInstance(true).flushCache();
    }
    EXPECT_EQ(ids(), "old");
    {
        CacheBuild build;
        QorCacheManager& target = QorCacheManager::getInstance(true);
        target.deleteObjectInstance(QOR_JOB, {});
        target.addObjInstance(QOR_JOB, job("new", 1));
        std::thread([] { EXPECT_EQ(ids(), "old"); }).join();
        build.publish();
        std::thread([] { EXPECT_EQ(ids(), "new"); }).join();
    }
    EXPECT_EQ(ids() + ids(QOR_FIXED_SETTING), "newsetting");
    // getInstance(false) gives the content from before the last publish().
    EXPECT_EQ(QorCacheManager::getInstance(false).instances(QOR_JOB)[0]->keys()[0].text(), "old");
}

TEST_F(CacheTest, ReadersSeeFinishedBuilds) {
    for (const char* id : {"a", "b"}) cache.addObjInstance(QOR_JOB, job(id, 0));
    std::atomic<bool> done = false;
    const auto read = [&] {
        while (!done) {
            std::vector<CIMInstance> found;
            ASSERT_EQ(cache.getRepositoryObject(QOR_JOB, "", {}, found), 0);
            ASSERT_EQ(found.size(), 2U);
            ASSERT_TRUE(found[0].getPropertyByName("PercentComplete")->equals(*found[1].getPropertyByName("PercentComplete")));
        }
    };
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) readers.emplace_back(read);
    for (int percent = 1; percent < 300; ++percent) {
        CacheBuild build;
        // Between this flush and the second add the build holds none or one of the two jobs. A
        // reader that saw it would fail on the size, or on the equal percentages if jobs of two
        // builds were mixed.
        QorCacheManager::getInstance(true).flushCache();
        for (const char* id : {"a", "b"}) QorCacheManager::getInstance(true).addObjInstance(QOR_JOB, job(id, percent));
        build.publish();
    }
    done = true;
    for (std::thread& reader : readers) reader.join();
}

} // namespace
