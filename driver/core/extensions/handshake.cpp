// Reads what applications pass in place of a new resource's contents.
#include "driver/core/extensions/extensions.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace CORE {
namespace {

// The last two parts of kDriverVersion as one number: 101 * 10000 + 1684.
constexpr uint32_t kBuild = 1011684;
constexpr std::string_view kDriverVersion = "30.0.101.1684";

// --- what the driver offers -----------------------------------------------------------------------------------------

// Words of the records, whose places depend on the generation.
constexpr size_t kVersionAt = 4;

constexpr uint32_t kKnownVersions[] = {0x10000, 0x10100, 0x20000, 0x20100, 0x30000,   0x40000,
                                       0x40001, 0x50000, 0x60000, 0x70000, 0xF0000000};
constexpr uint32_t kSecondKnownVersions[] = {0x1000000, 0x1000001, 0x1000002, 0x2000000, 0x2000001,
                                             0x2000002, 0x3010000, 0x3010001, 0x3010002};

template <size_t count>
bool Knows(const uint32_t (&versions)[count], const RequestRecord& record) {
    return std::ranges::find(versions, record.Word(kVersionAt)) != std::end(versions);
}

// AnswerCapabilities asks for 28 bytes and Obey for 88. A record of another size is refused even
// when its version is known.
bool HasForm(const RequestRecord& record, size_t size) {
    return record.Size() == size && Knows(kKnownVersions, record);
}

bool AnswerCapabilities(Device& device, RequestRecord& record) {
    constexpr size_t kSize = 28;
    // All checks come before the first answer, so a refused record isn't written to and
    // keepsRequests stays as it was.
    if (!HasForm(record, kSize) || !record.TakesAnswers()) return false;
    record.Answer(5, kRequestVersion);
    record.Answer(6, kBuild);
    device.extensions->keepsRequests = true;
    return true;
}

// Unlike AnswerCapabilities, this one doesn't compare the record's size, only its version.
bool AnswerSecondCapabilities(Device& device, RequestRecord& record) {
    if (!Knows(kSecondKnownVersions, record) || !record.TakesAnswers()) return false;
    record.Answer(5, ByFamily(0x1000002u, 0x3010002u));
    record.Answer(6, kBuild);
    device.extensions->keepsEarlyRequests = true;
    return true;
}

void AnswerFirstCapabilities(Device& device, RequestRecord& record) {
    if (!record.TakesAnswers()) return;
    constexpr std::array kGeneration = {ByFamily(1u, 2u), 4u, 0u};
    // The three generation words go to places 7, 8 and 9.
    for (size_t i = 0; i < kGeneration.size(); ++i) record.Answer(7 + i, kGeneration[i]);
    record.Answer(13, kBuild);
    record.AnswerText(14, kDriverVersion);
    device.extensions->keepsEarlyRequests = true;
}

bool DescribeAdapter(const AdapterInfo& info, RequestRecord& record) {
    if (!record.TakesAnswers()) return false;
    for (size_t i = 0; i < std::size(adapter_info::kApplicationWords); ++i)
        record.AnswerArgument(i, info.Get(adapter_info::kApplicationWords[i]));
    return true;
}

// --- requests -------------------------------------------------------------------------------------------------------

Request Read(const RequestRecord& record) {
    // The target stays Nothing until Accept copies it from the table's row.
    Request request{.code = record.Code()};
    for (size_t i = 0; i < request.arguments.size(); ++i) request.arguments[i] = record.Argument(i);
    return request;
}

// The next object finds it, unless the device obeys at once. False when nobody can ask for that.
bool Accept(Device& device, const RequestRecord& record, const std::atomic<bool>& isKept) {
    Request request = Read(record);
    // The lookup comes before the test of isKept, so a code that isn't offered is refused even
    // when requests aren't kept, while one that is offered is then accepted without effect.
    const RequestRow* const row = FindRequest(device.info, record.Tag(), request);
    if (!row) return false;
    if (!isKept) return true;
    request.target = row->target;
    // Put comes before run, and also for requests that no object will take, since it drops what
    // this thread still has waiting under the same tag.
    device.extensions->pending.Put(record.Tag(), request);
    const HRESULT hr = row->run ? row->run(device, request) : S_OK;
    // The record itself was in order, so the result stays true and TakeRequestRecord doesn't
    // report a second error.
    if (Failed(hr)) ReportError(device, hr, ErrorSite::CreateResource);
    return true;
}

// False when the record is not as it should be.
bool Obey(Device& device, RequestRecord& record) {
    constexpr size_t kSize = 88;
    Extensions& extensions = *device.extensions;
    if (record.Tag() == RequestTag::Capabilities) return AnswerCapabilities(device, record);
    if (record.Tag() == RequestTag::SecondCapabilities) return AnswerSecondCapabilities(device, record);
    // A Resource record with the same code goes on to the table instead.
    if (record.Tag() != RequestTag::Resource && record.Code() == state_request::kDescribeAdapter)
        return DescribeAdapter(device.info, record);

    // A FirstState record switches its own keeping on. A SecondState record is kept only if that
    // or one of the two early capability questions came before.
    if (record.Tag() == RequestTag::FirstState) extensions.keepsEarlyRequests = true;
    const bool isEarly = record.Tag() == RequestTag::FirstState || record.Tag() == RequestTag::SecondState;
    if (isEarly) return Accept(device, record, extensions.keepsEarlyRequests);
    return HasForm(record, kSize) && Accept(device, record, extensions.keepsRequests);
}

}  // namespace

bool TakeRequestRecord(Device& device, const D3D10_DDIARG_SUBRESOURCE_UP& contents) {
    RequestRecord record(contents.pSysMem, contents.SysMemPitch);
    if (record.Tag() == RequestTag::None) [[likely]]
        return false;

    // The oldest question makes a resource all the same, with the answer as its contents.
    if (record.Tag() == RequestTag::FirstCapabilities) {
        AnswerFirstCapabilities(device, record);
        return false;
    }
    // A record that is malformed or asks for something not offered ends here, and still counts as
    // taken.
    if (!Obey(device, record)) ReportError(device, E_OUTOFMEMORY, ErrorSite::Request);
    return true;
}

}  // namespace CORE
