/*
 * Pins down how keys, hashes and device identifiers turn into text, bytes and numbers and back,
 * and which texts are refused. The last test follows the ownership of memory through a buffer.
 */
#include "driver/shadercache/keys.h"
#include "driver/shadercache/shader_records.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

namespace {

using testing::ElementsAre;

TEST(Keys, TextsAndBytesLeadBackToTheKey) {
    CacheKeyRecord record;
    record.SetFromText("a shader");
    Profiler::Key key{record.key, 0x1F};

    EXPECT_NE(record.key, ShaderCache::Key());
    EXPECT_EQ(ShaderCache::Key::FromString(record.key.ToString()), record.key);
    EXPECT_EQ(key.ToString(), record.key.ToString() + ":000000000000001f");
    EXPECT_EQ(Profiler::Key::FromString(key.ToString()).extra, 0x1Fu);
    EXPECT_EQ(Profiler::Key::FromString(record.key.ToString()).extra, 0u);
    EXPECT_EQ(ShaderCache::ReadRecord<Profiler::Key>(ShaderCache::BytesOf(key))->extra, 0x1Fu);
    // A key without the extra value is too short for the record, so nothing is read.
    EXPECT_FALSE(ShaderCache::ReadRecord<Profiler::Key>(ShaderCache::BytesOf(record.key)));
    EXPECT_EQ(key, (Profiler::Key{record.key, 0x20})) << "the value doesn't count";
}

TEST(Keys, TextThatIsNoHashIsRefused) {
    EXPECT_EQ(ShaderCache::Hash64::FromString("00000000000000ff").value, 0xFFu);
    // A short text fills the hash from its upper end, as if zeros followed it: "ff" becomes
    // 0xFF00000000000000.
    EXPECT_EQ(ShaderCache::Hash64::FromString("ff").value, 0xFFull << 56);
    // Neither a prefix, a space, a sign nor a 17th digit is accepted.
    for (const char* text : {"0x", "f ", "-1", "00000000000000ff0"}) {
        EXPECT_THROW(ShaderCache::Hash64::FromString(text), std::invalid_argument) << text;
    }
    EXPECT_THROW(Profiler::Key::FromString("ff:"), std::invalid_argument);
    // The extra value is 2 to the power of 64 here, one more than fits.
    EXPECT_THROW(Profiler::Key::FromString("ff:10000000000000000"), std::out_of_range);
}

TEST(Keys, ADeviceHasOneTextAndSevenBytes) {
    const ShaderCache::DeviceIdentifier device{0x12AB, 5, {0, 2, 0}};
    EXPECT_EQ(device.ToString(), "DeviceId=12AB_DeviceRevisionId=0005_DevicePciAddr=0.2.0");
    EXPECT_THAT(ShaderCache::BytesOf(device), ElementsAre(std::byte{0xAB}, std::byte{0x12}, std::byte{5}, std::byte{0},
                                                          std::byte{0}, std::byte{2}, std::byte{0}));
    // The number is the seven bytes read with the lowest first: AB, 12, 05, 00, 00, 02, 00 give
    // 0x0200000512AB.
    EXPECT_EQ(device.ToNumber(), 0x200'0005'12ABu);
    EXPECT_EQ(ShaderCache::DeviceIdentifier::FromNumber(device.ToNumber()), device);
    // The first part of the PCI address outweighs the larger device and revision numbers.
    EXPECT_LT(device, (ShaderCache::DeviceIdentifier{0, 0, {1, 2, 0}}));
}

TEST(ShaderBuffer, OwnsWhatItHoldsAndReturnsWhatItAdopted) {
    char given[] = "abcd";
    int returned = 0;
    {
        // Counts only calls that bring back the very pointer that was handed over.
        ShaderCache::Buffer buffer(given, 4, [&](void* data) { returned += data == given; });
        const ShaderCache::Buffer copy = buffer;
        buffer.Resize(8);
        // Growing moves the content to new memory and returns the old at once, though the copy
        // still lives: the copy has its own bytes.
        EXPECT_EQ(returned, 1);
        EXPECT_EQ(std::memcmp(buffer.GetData(), "abcd\0\0\0\0", 8), 0);
        buffer.Resize(4);
        EXPECT_EQ(buffer, copy);
    }
    EXPECT_EQ(returned, 1);
}

}  // namespace
