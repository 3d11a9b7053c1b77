// What applications ask beyond the interface, sent as their library does it, and then damaged.
#include "tests/requests.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/last_bytes.h"
#include "tests/random_seed.h"
#include "tests/resource_flags.h"
#include "tests/shaders.h"

#include <functional>
#include <random>
#include <thread>

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

// Sends tagged records of 32-bit words to a driver device, on both families, and checks what comes
// back. Answers are written into the sender's own record, so the first tests compare that record
// as a whole or from its arguments on. Later tests read the errors that a request, or an object
// created after it, leaves behind. A request about the next object waits until a fitting creation
// takes it, and Introduce must come before it for it to have an effect. The last test sends
// records of random words and sizes and accepts only four known errors.
class Requests : public DeviceTest {
protected:
    bool IsKin11() const { return GetParam() == Family::Kin11; }
};
ON_BOTH_FAMILIES(Requests);

// --- answers --------------------------------------------------------------------------------------------------------

TEST_P(Requests, TellWhatTheDriverOffers) {
    constexpr uint32_t kBuild = 1011684;
    Words question = RecordOf(kCapabilitiesTag, {kRequestInterface}, 28);
    EXPECT_THAT(Send(device, question), IsEmpty());
    // The expected record repeats the first word of the question, so the driver must fill in the
    // other two words and leave that one and the tag as they were.
    EXPECT_EQ(question, RecordOf(kCapabilitiesTag, {kRequestInterface, IsKin11() ? 0x60000u : 0x40001u, kBuild}, 28));

    question = RecordOf(kSecondCapabilitiesTag, {0x2000001}, 28);
    EXPECT_THAT(Send(device, question), IsEmpty());
    EXPECT_EQ(question, RecordOf(kSecondCapabilitiesTag, {0x2000001, IsKin11() ? 0x3010002u : 0x1000002u, kBuild}, 28));

    // The oldest question makes a buffer, and its answer ends where the record ends.
    question = RecordOf(kFirstCapabilitiesTag, {}, 64);
    // The creation takes the record as initial data, and the driver writes its answer into the
    // same memory before the buffer is filled. So the caller's words change here, and the buffer
    // must hold the answer, not the question.
    const auto buffer = device.Create(host::Buffer{.size = 64}, question.data());
    EXPECT_EQ(question, RecordOf(kFirstCapabilitiesTag,
                                 {0, 0, 0, IsKin11() ? 2u : 1u, 4, 0, 0, 0, 0, kBuild, 0x302E3033, 0x0030312E}, 64));
    EXPECT_EQ(device.Contents(buffer), question);
}

TEST_P(Requests, DescribeTheAdapter) {
    constexpr uint32_t kDescribe = 0x40040;
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    Words words;
    for (const auto field : adapter_info::kApplicationWords) {
        // Each field gets a value made from its own position, such as 0xA0000010 for a field at
        // byte 0x10, so an answer with two words swapped can't pass. The product family keeps its
        // default.
        if (field.byte != adapter_info::kProductFamily.byte) info.Set(field, 0xA0000000 + field.byte);
        words.push_back(info.Get(field));
    }
    host::Adapter described(info);
    // The values above were set after the fixture made its device, so only a device on this new
    // adapter can answer with them.
    host::Device other(described);
    for (const std::string_view tag : {kStateTag, kSecondStateTag, kFirstStateTag}) {
        // Where the arguments begin, counted in words. The request's code stands in the word
        // before, at index 7 for kFirstStateTag and at 5 for the others.
        const size_t argumentsAt = tag == kFirstStateTag ? 8 : 6;
        // Shortens the room for the answer by one word a round. The driver must fill what room
        // there is with the start of the list and report nothing. In the last round no room is
        // left, and two empty lists are compared.
        for (size_t missing = 0; missing <= words.size(); ++missing) {
            SCOPED_TRACE(std::string(tag) + ", cut by " + std::to_string(missing));
            Words record(argumentsAt + words.size() - missing);
            std::memcpy(record.data(), tag.data(), tag.size());
            record[argumentsAt - 1] = kDescribe;
            EXPECT_THAT(Send(other, record), IsEmpty());
            EXPECT_EQ(Words(record.begin() + argumentsAt, record.end()), Words(words.begin(), words.end() - missing));
        }
    }
}

// --- codes ----------------------------------------------------------------------------------------------------------

enum Outcome : uint8_t { Refused, Accepted, NotThere };

// One request with the outcome it must have on each family. The outcomes serve as indices into
// kErrors, so the order of the enumerators and that of kErrors belong together.
struct Code {
    std::string_view tag;
    uint32_t code;
    Outcome onKin9, onKin11;
    // Empty in most rows. Code 0x40001 under kResourceTag has two rows because its argument
    // decides: 3 is accepted and 4 refused.
    Words arguments = {};
};

// clang-format off
const Code kCodes[] = {
    {kStateTag, 0x20101, Accepted, Accepted},
    {kStateTag, 0x40001, Accepted, Accepted},
    {kStateTag, 0x40002, Accepted, Accepted},
    {kStateTag, 0x40041, Accepted, Accepted},
    {kStateTag, 0x40046, Accepted, Accepted},
    {kStateTag, 0x40047, Refused, Refused},
    {kStateTag, 0xF0000001, Refused, Accepted},
    {kStateTag, 0xF0000002, Refused, Accepted},
    {kStateTag, 0xF0000003, Refused, Refused},
    {kStateTag, 0xF0000004, Refused, Accepted},
    {kStateTag, 0xF0000005, Refused, Refused},
    {kStateTag, 0xF0000006, Accepted, Accepted},
    {kStateTag, 0xF0000007, Accepted, Accepted},
    {kStateTag, 0xF0000008, Accepted, Accepted},
    {kStateTag, 0xF0000009, Accepted, Accepted},
    {kStateTag, 0xF000000A, Refused, Accepted},
    {kStateTag, 0xF000000B, Refused, NotThere},
    {kStateTag, 0xF000000C, Refused, Refused},  // the product is too old
    {kStateTag, 0xF000000D, Accepted, Accepted},
    {kStateTag, 0xF000000E, Refused, Refused},
    {kResourceTag, 0, Refused, Refused},
    {kResourceTag, 1, Accepted, Accepted},
    {kResourceTag, 2, Accepted, Accepted},
    {kResourceTag, 0x40001, Accepted, Accepted, {3}},
    {kResourceTag, 0x40001, Refused, Refused, {4}},
    {kResourceTag, 0xF0000001, Accepted, Accepted},
    {kResourceTag, 0xF0000002, Accepted, Accepted},
    {kResourceTag, 0xF0000003, Refused, Refused},
    {kResourceTag, 0xF0000005, Refused, Refused},  // the adapter has no private formats
    {kResourceTag, 0xF0000006, Refused, Refused},
    {kResourceTag, 0xF0000007, Refused, Accepted},
    {kResourceTag, 0xF0000008, Refused, Accepted},
    {kResourceTag, 0xF0000009, Accepted, Accepted},
    {kSecondStateTag, 0x40041, Accepted, Accepted},
    {kSecondStateTag, 0x40046, Accepted, Accepted},
    {kSecondStateTag, 0x40047, Refused, Refused},
    {kFirstStateTag, 0x40041, Accepted, Accepted},
    {kFirstStateTag, 0x40048, Accepted, Accepted},
    {kFirstStateTag, 0x40049, Refused, Refused},
};
// clang-format on

TEST_P(Requests, AreAcceptedWhereTheyAreOffered) {
    device.bearsAllErrors = true;
    constexpr std::array<HRESULT, 3> kErrors = {E_OUTOFMEMORY, S_OK, E_NOTIMPL};
    Introduce(device);
    for (const Code& code : kCodes) {
        SCOPED_TRACE(std::string(code.tag) + " " + std::to_string(code.code));
        const HRESULT error = kErrors[IsKin11() ? code.onKin11 : code.onKin9];
        // Holds one error or none: code 0xF000000B under kStateTag must give a single
        // E_OUTOFMEMORY on Kin9 and a single E_NOTIMPL on Kin11, while an accepted code gives an
        // empty list.
        const std::vector<HRESULT> expected(error == S_OK ? 0 : 1, error);
        EXPECT_EQ(Ask(device, code.tag, code.code, code.arguments), expected);

        // Only the newest generation has a fixed size.
        const bool isFixed = code.tag == kStateTag || code.tag == kResourceTag;
        if (!isFixed) continue;
        // With 84 as the size the same request must be refused whatever its outcome was above, so
        // the size takes precedence over the code, even over one that gives E_NOTIMPL.
        EXPECT_THAT(Ask(device, code.tag, code.code, code.arguments, 84), ElementsAre(E_OUTOFMEMORY));
    }
}

// --- objects --------------------------------------------------------------------------------------------------------

constexpr uint32_t kNameObject = 0xF0000009;

// Each kind of object is created once with a name that is free, then twice with names that must
// fail. All rounds use the name 7, 1, so the first creation of the next round also shows that
// Destroy has given the name back.
TEST_P(Requests, GiveObjectsNamesUntilTheyAreDestroyed) {
    device.bearsAllErrors = true;
    const host::Texture texture{.width = 4, .height = 4, .bind = kTarget | kSampled};
    const host::Texture depth{.width = 4, .height = 4, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth};
    const auto target = device.Create(texture), depthTarget = device.Create(depth);
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = kAccessed});
    // Wraps a description in two layers of calls: the first creates the object and returns the
    // second, which destroys it. Both keep copies of the description or handle, so neither depends
    // on the locals it was made from.
    const auto make = [&](const auto& what) {
        return [this, what] {
            const auto object = device.Create(what);
            return std::function<void()>([this, object] { device.Destroy(object); });
        };
    };
    std::vector<std::function<std::function<void()>()>> creations = {
        make(host::kDefaultBlend),
        make(host::kDefaultDepthStencil),
        make(host::kDefaultRasterizer),
        make(host::kDefaultSampler),
        make(D3D10DDIARG_CREATEQUERY{.Query = D3D10DDI_QUERY_OCCLUSION}),
        make(host::ShaderResourceView{.resource = target}),
        make(host::RenderTargetView{.resource = target}),
        make(host::DepthStencilView{.resource = depthTarget}),
        make(host::UnorderedAccessView{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .count = 16}),
        make(texture),
    };
    for (const char* const code : kShaderOfStage) creations.push_back(make(ShaderFromText(code)));

    Introduce(device);
    for (size_t i = 0; i < creations.size(); ++i) {
        SCOPED_TRACE("creation " + std::to_string(i));
        Ask(device, kStateTag, kNameObject, {7, 1});
        const std::function<void()> destroy = creations[i]();
        EXPECT_THAT(device.TakeErrors(), IsEmpty());
        // The name 7, 1 is still held by the living object, and 0, 0 is no name. Either must make
        // the creation after it fail, with exactly one error.
        for (const Words& number : {Words{7, 1}, Words{0, 0}}) {
            Ask(device, kStateTag, kNameObject, number);
            creations[i]();
            EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
        }
        destroy();
    }
}

TEST_P(Requests, WaitForTheirThreadAndTheirObject) {
    device.bearsAllErrors = true;
    // Sent without arguments, so a creation that takes the name fails with kErrNullArgument and
    // one that passes it by stays silent. The errors thus tell which creation took it.
    const auto name = [&] { return Ask(device, kStateTag, kNameObject); };  // 0 is no name, so that it shows
    name();
    device.Create(host::kDefaultBlend);
    EXPECT_THAT(device.TakeErrors(), IsEmpty()) << "nobody has asked what there is";

    Introduce(device);
    name();
    // Neither a creation on another thread nor that of an input layout on this one may take the
    // name: the next blend state on this thread must find it still waiting and fail. Joining at
    // once keeps the two threads from using the device at the same time.
    std::thread([&] { device.Create(host::kDefaultBlend); }).join();
    device.Create(std::vector<D3D10DDIARG_INPUT_ELEMENT_DESC>{});
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
    device.Create(host::kDefaultBlend);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));

    name();
    Ask(device, kStateTag, 0x40001);  // takes its place
    device.Create(host::kDefaultBlend);
    EXPECT_THAT(device.TakeErrors(), IsEmpty());

    constexpr uint32_t kOwnMemoryDirectAccess = 0xF0000002;  // no texture can have it
    const host::Texture distances{.format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth};
    const auto depth = device.Create(distances);
    // A request about resources waits for a resource: the view created next leaves it alone, and
    // the texture after that takes it and fails.
    Ask(device, kResourceTag, kOwnMemoryDirectAccess);
    device.Create(host::DepthStencilView{depth});
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
    device.Create(distances);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
}

TEST_P(Requests, LetPixelShadersHaveProgramsOfTheirOwn) {
    constexpr uint32_t kCountedShaders = 0x40002;
    host::CompilerControl& compiler = TheCompiler();
    const host::Shader shader = PixelShader(GetParam() == Family::Kin9 ? 9009 : 9011);
    const auto compiles = [&] {
        const uint32_t before = compiler.Compiles();
        device.Create(shader);
        return compiler.Compiles() - before;
    };
    Introduce(device);
    Ask(device, kStateTag, kCountedShaders, {3});
    // The same shader is created three times, matching the 3 in the request. A creation that
    // reused an earlier program would count 0 compilations, so 1 each time shows that the program
    // is new.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(compiles(), 1u);
}

// --- damage ---------------------------------------------------------------------------------------------------------

// Records of every size, with anything in them.
TEST_P(Requests, BearAnyRecord) {
    device.bearsAllErrors = true;
    constexpr std::string_view kTags[] = {kCapabilitiesTag,       kStateTag,      kResourceTag,   kFirstCapabilitiesTag,
                                          kSecondCapabilitiesTag, kFirstStateTag, kSecondStateTag};
    const uint32_t seed = RandomSeed();
    std::mt19937 random(seed);
    std::array<uint32_t, 64> target{};
    LastBytes memory;
    // Out of eight draws, one each gives a low address, all ones, an address inside target, a code
    // from 0x40040 to 0x40049 and kRequestInterface. The other three, cases 4, 6 and 7, give a
    // number from 0 to 4.
    const auto anyWord = [&]() -> uint32_t {
        switch (random() % 8) {
            case 0:
                return random() % 0xFFFF;  // as an address, one where nothing is
            case 1:
                return 0xFFFFFFFF;
            case 2:
                // The index is 31 at most, so at least 33 of the 64 words lie between the address
                // and the end of target. A word keeps only the low 32 bits of it.
                return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(&target[random() % 32]));
            case 3:
                return 0x40040 + random() % 10;
            case 5:
                return kRequestInterface;
            default:
                return random() % 5;
        }
    };
    Introduce(device);
    for (int step = 0; step < 300; ++step) {
        const std::string_view tag = kTags[random() % std::size(kTags)];
        Words words(40);
        std::ranges::generate(words, anyWord);
        // By chance alone only one first word in eight would be kRequestInterface; this raises the
        // share to more than half.
        if (random() % 2) words[0] = kRequestInterface;
        if (random() % 8 == 0) words[1] = 0xF0000001 + random() % 14;  // further on, this may be somebody's address
        // Overrides the line above half of the time, and takes the code from any row, so a code
        // may also arrive under a tag that it doesn't belong to.
        if (random() % 2) words[1] = kCodes[random() % std::size(kCodes)].code;
        // Two times in three the record is cut to between 1 and 120 bytes, otherwise to 88. Both
        // stay below the 176 bytes asked of RecordOf, so the copy doesn't run past the record.
        const UINT bytes = random() % 3 ? 1 + random() % 120 : 88;
        const auto buffer =
            device.Create(host::Buffer{.size = bytes}, memory.Put(RecordOf(tag, words, 176).data(), bytes));
        if (buffer.pDrvPrivate) device.Destroy(buffer);

        // Whatever waits now, objects can be created.
        const uint32_t contents[] = {1, 2, 3, 4};
        // Whatever the record left waiting may hit this creation, so it may fail too, but only
        // with an error from the list below.
        const auto other = device.Create(host::Buffer{.size = sizeof contents, .bind = kVertices}, contents);
        if (other.pDrvPrivate) device.Destroy(other);
        for (const HRESULT error : device.TakeErrors())
            ASSERT_TRUE(error == E_OUTOFMEMORY || error == E_INVALIDARG || error == E_NOTIMPL ||
                        error == kErrNullArgument)
                << "step " << step << ": " << error;
        // Happens at steps 0, 100 and 200, when random requests may still be waiting.
        if (step % 100 == 0) device.Finish();
    }
}

}  // namespace
