// The provider libraries in a process of a plain C program, into which another C++ library, the simulated host, came first: each brings
// its own standard library, and nothing that one allocates is freed by the other. Unloaded and loaded again, they start anew.
#include <gtest/gtest.h>
#include <stdio.h>

#include <string>

#include "tests/util/HostFolder.h"

namespace {

std::string output(const std::string& command) {
    FILE* const pipe = popen(("cd '" LIBRARY_DIR "'; " + command + " 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(pipe)) != EOF;) text += static_cast<char>(c);
    return text + "exit " + std::to_string(pclose(pipe));
}

TEST(LoaderTest, ProvidersBearEachOther) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "sanitizer builds share one allocator";
#endif
    const std::string library = "./libqor";
    const std::string tool = library + "CLIProvider.so", raid = library + "RAIDProvider15.so";
    const std::string toolWords = " " + tool + ",qorCLIProvider,root/wyx/qor/cli,QOR_CLIExecutor";
    const std::string raidWords = " " + raid + ",qorRAIDProvider15,root/wyx/qor/smi_15,QOR_DiskDrive";
    const std::string toolFound = tool + ": loaded\nqorCLIProvider: status 0, 1 of QOR_CLIExecutor\n";
    const std::string raidFound = raid + ": loaded\nqorRAIDProvider15: status 0, 12 of QOR_DiskDrive\n";
    const std::string simulator = "platform/uvosim", host = "'" + hostFolder.path("/simulated") + "'";
    ASSERT_EQ(output(simulator + " new " + host), "exit 0");
    const std::string loader = simulator + " run " + host + " platform/cimloader";
    EXPECT_EQ(output(loader + toolWords + raidWords), toolFound + raidFound + "exit 0");
    EXPECT_EQ(output(loader + " -g" + raidWords + toolWords), raidFound + toolFound + "exit 0"); // with global symbols
    const std::string again = " -u" + raidWords + toolWords, found = raidFound + toolFound;
    EXPECT_EQ(output(loader + again + again + again), found + found + found + "exit 0");
    // Cleaned up, it stays loaded, as somebody else holds it too.
    EXPECT_EQ(output(loader + raidWords + " " + raid + " -f" + raidWords), raidFound + raid + ": loaded\n" + raidFound + "exit 0");
}

} // namespace
