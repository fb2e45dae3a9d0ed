/*
 * Tests how device options and switches are decided from defaults, environment variables,
 * compatibility lists and the simulated host's settings. A test changes the host or the
 * environment, asks for the decision again and compares the resulting word or field. Host changes
 * are not undone here, and the expected values hold only if each test starts with an untouched
 * host.
 */
#include "device/zqvs_device_options.h"
#include "device/zqvs_device_switches.h"
#include "platform/system/host.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using enum DeviceOption;
using test::ScopedEnvironment;

constexpr uint32_t kLegacyVersionSet = 0x07E40600;

uint64_t optionsWord(const CompatibilityLists& lists = {}) {
    return decideDeviceOptions(lists).options.word;
}

TEST(DeviceOptions, DefaultsThenEnvironmentThenPlatform) {
    EXPECT_EQ(optionsWord(), 0x2u);
    sys::host().programVersionSet = kLegacyVersionSet;
    EXPECT_EQ(optionsWord(), 0x1A502u);

    // These three stay set to the end of the test. Together they add bit 0x1000000 and clear 0x400
    // and 0x2, which turns 0x1A502 into 0x101A100.
    const ScopedEnvironment faults("NYQ_SHADER_PAGE_FAULT_REPORTING", "1");
    const ScopedEnvironment discards("NYQ_COMPAT_DISCARD", "0");
    const ScopedEnvironment relax("ZQV_RELAX_CDM_CTXSTORE_TIMEOUT", "1");
    EXPECT_EQ(optionsWord(), 0x101A100u);
    sys::host().activePlatform = 2;
    // On this platform the 0x1A100 bits are gone, and only the bit that came from the environment
    // is left.
    EXPECT_EQ(optionsWord(), 0x1000000u);
    EXPECT_EQ(decideDeviceOptions({}).options.kernelOptions(), 0x20);

    sys::host().overriddenDeviceCreationFlags = 0x3;
    // The override replaces the whole word, including what the environment asked for.
    EXPECT_EQ(optionsWord(), 0x3u);
    EXPECT_EQ(decideDeviceOptions({}).options.kernelOptions(), 0x18);
}

TEST(DeviceOptions, ListRowsMatchByPrefixAndVersion) {
    const AppBundleInfo rows[] = {
        {.bundleIdentifier = "org.Example.", .minVersion = "1.2.3", .targets = {trackedHeap}}};
    const struct {
        const char* identifier;
        std::optional<std::string> version;
        bool matches;
    } cases[] = {{"ORG.example.game", "1.2.3", true},
                 {"org.example.game", "1.10", true},
                 {"org.example.game", "1.2.2", false},
                 {"org.example.game", std::nullopt, false},
                 {"org.example", "2", false}};
    for (const auto& c : cases) {
        sys::host().mainBundle.identifier = c.identifier;
        sys::host().mainBundle.version = c.version;
        // A match adds 0x10 to the default 0x2. The same row in the legacy list changes nothing
        // here, where programVersionSet has not been set.
        EXPECT_EQ(optionsWord({.everyProgram = rows}), c.matches ? 0x12u : 0x2u) << c.version.value_or("none");
        EXPECT_EQ(optionsWord({.legacyLinkedPrograms = rows}), 0x2u);
    }
    // A missing part counts as 0, a leading zero is ignored, and a number after a letter is
    // compared as a number too: 10 is above 9.
    EXPECT_EQ(compareToVersion("1.2", "1.2.0"), 0);
    EXPECT_EQ(compareToVersion("1.2.1", "1.2"), 1);
    EXPECT_EQ(compareToVersion("1.09b10", "1.9b9"), 1);
}

TEST(DeviceOptions, CompatibilityNameComesFromTheVariableOrARow) {
    const AppBundleInfo rows[] = {{.bundleIdentifier = "prog", .targets = {useCompatibilityName}}};
    const auto vendorFor = [&](const std::string& variable, std::span<const AppBundleInfo> list) {
        const ScopedEnvironment name("NYQ_COMPAT_DEVICE_NAME", variable.c_str());
        const GatheredOptions gathered = decideDeviceOptions({.everyProgram = list});
        EXPECT_STREQ(std::getenv("NYQ_COMPAT_DEVICE_NAME"), "");
        // A compatibility name is reported beside the options and leaves their word at its
        // default.
        EXPECT_EQ(gathered.options.word, 0x2u);
        return gathered.compatibilityName ? gathered.compatibilityName->vendor : "own";
    };
    // Makes 256 characters, which is too long to be accepted. The variable then counts for
    // nothing, and a matching row can still supply the generic name.
    const std::string tooLong = "A " + std::string(254, 'b');
    EXPECT_EQ(vendorFor("Some Other GPU", {}), "Some");
    EXPECT_EQ(vendorFor("Word ", {}), "");
    EXPECT_EQ(vendorFor(tooLong, {}), "own");
    EXPECT_EQ(vendorFor(tooLong, rows), "Generic");
}

TEST(DeviceSwitches, NumbersAreClamped) {
    EXPECT_EQ(DeviceSwitches::read().maxThreadgroupMemory, 4u);
    // The argument is cut to 32 bits before it is clamped to 0 through 63: 0x100000007 becomes 7,
    // where clamping first would give 63.
    for (const auto& [argument, pages] : {std::pair<int64_t, uint32_t>{100, 63}, {-5, 0}, {0x100000007, 7}}) {
        sys::host().bootArguments["gpu_usc_max_tgmem"] = argument;
        EXPECT_EQ(DeviceSwitches::read().maxThreadgroupMemory, pages);
    }
    sys::host().activePlatform = 2;
    const std::tuple<int, uint32_t, bool> mappings[] = {{7, 13, true}, {1, 14, false}, {-1, 13, false}, {0, 14, true}};
    for (const auto& [mode, sdk, allowed] : mappings) {
        sys::host().setPreference("CPUMappingForPrivateTexturesMode", mode);
        sys::host().programSDKVersion = sys::makeVersion(sdk);
        EXPECT_EQ(DeviceSwitches::read().privateTextureMappingsAllowed, allowed) << mode;
    }
}

TEST(DeviceSwitches, RenderTargetVariantsFallBackOnlyWhenTheFirstVariableIsUnusable) {
    using enum RenderTargetVariantMode;
    const ScopedEnvironment fallback("ZQK_LBRT", "overlap");
    // Short text that is not recognised, such as "Collapsed" with a capital, gives the defaults
    // and does not fall back. Only a missing value or one that is too long lets the second
    // variable decide.
    const std::pair<const char*, RenderTargetVariants> cases[] = {{"collapsed", {true, Collapsed}},
                                                                  {"1", {true, Translator}},
                                                                  {"Collapsed", {}},
                                                                  {nullptr, {false, Overlap}},
                                                                  {"01234567890123456789", {false, Overlap}}};
    for (const auto& [text, expected] : cases) {
        const ScopedEnvironment variable("ZQK_RTV", text);
        EXPECT_EQ(DeviceSwitches::read().renderTargetVariants, expected);
    }
}

}  // namespace
}  // namespace ZQV
