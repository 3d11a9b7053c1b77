/*
 * Turns a compiled program into one block of bytes and back. The block holds a header, the bytes
 * of the program itself and then its data, with offsets in place of pointers, since addresses mean
 * nothing in another process. Reading compares the header with the blob and checks the offsets
 * before it builds a new program with its own copy of the data.
 */
#include "host/companions/shader_compiler/serialize.h"

#include "host/companions/shader_compiler/owned_program.h"

namespace host::compiler {
namespace {

// Before a program, whose pointers have become offsets into the data that follows it.
struct BlobHeader {
    static constexpr uint32_t kMagic = 0x42485358;

    uint32_t magic = kMagic;
    uint32_t stage = 0;
    uint32_t programBytes = 0;  // differs between versions of the library
    // Has to equal what is left of the blob behind the program, so one that was cut short is
    // refused.
    uint32_t dataBytes = 0;
};

const void* AsPointer(size_t offset) {
    return reinterpret_cast<const void*>(offset);
}

template <class Program>
std::vector<std::byte> SerializeAs(const OwnedProgram<Program>& owned) {
    const std::vector<std::byte>& data = owned.Data();
    // The offsets go into a copy, and the owned program keeps its addresses. An address 64 bytes
    // into the data becomes 64; a part without bytes points nowhere and gets 0.
    Program program = owned;
    MoveData(program, [&](const void* address, size_t bytes) {
        return AsPointer(bytes ? static_cast<size_t>(static_cast<const std::byte*>(address) - data.data()) : 0);
    });
    const BlobHeader header = {BlobHeader::kMagic, owned.stage, sizeof program, static_cast<uint32_t>(data.size())};
    std::vector<std::byte> blob(sizeof header + sizeof program + data.size());
    std::memcpy(blob.data(), &header, sizeof header);
    std::memcpy(blob.data() + sizeof header, &program, sizeof program);
    std::memcpy(blob.data() + sizeof header + sizeof program, data.data(), data.size());
    return blob;
}

template <class Program>
ProgramPointer DeserializeAs(std::span<const std::byte> blob) {
    BlobHeader header;
    Program program;
    if (blob.size() < sizeof header + sizeof program) return nullptr;
    // Header and program are copied out, as the bytes of a blob needn't be aligned for them.
    std::memcpy(&header, blob.data(), sizeof header);
    std::memcpy(static_cast<void*>(&program), blob.data() + sizeof header, sizeof program);
    const auto data = blob.subspan(sizeof header + sizeof program);
    if (header.magic != BlobHeader::kMagic || header.programBytes != sizeof program || header.dataBytes != data.size())
        return nullptr;

    bool isWhole = true;
    MoveData(program, [&](const void* offset, size_t bytes) -> const void* {
        const auto at = reinterpret_cast<size_t>(offset);
        // Subtracting keeps a huge offset from wrapping around, as it could in a sum. With 96
        // bytes of data, 32 bytes at 64 fit and 33 don't.
        const bool fits = at <= data.size() && bytes <= data.size() - at;
        isWhole &= fits;
        return fits ? data.data() + at : nullptr;
    });
    // The constructor copies the data while the pointers still lead into the blob; afterwards the
    // program no longer needs the blob.
    return isWhole && program.stage == header.stage ? ProgramPointer(new OwnedProgram<Program>(program)) : nullptr;
}

}  // namespace

// The program must really be an OwnedProgram of its stage's type, because the casts don't check
// it.
std::vector<std::byte> Serialize(const CompiledProgram& program) {
    return ForStage(program.stage, [&]<class Program>(const Program*) {
        return SerializeAs(static_cast<const OwnedProgram<Program>&>(static_cast<const Program&>(program)));
    });
}

ProgramPointer Deserialize(std::span<const std::byte> blob, tokens::Program stage) {
    BlobHeader header;
    if (blob.size() < sizeof header) return nullptr;
    std::memcpy(&header, blob.data(), sizeof header);
    // Compared before it chooses a type, since ForStage takes any number above 4 for compute.
    if (header.stage != static_cast<uint32_t>(stage)) return nullptr;
    return ForStage(header.stage, [&]<class Program>(const Program*) { return DeserializeAs<Program>(blob); });
}

}  // namespace host::compiler
