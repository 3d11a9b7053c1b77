/*
 * Describes the GPU's commands in one table sorted by code: name, length on each family, pipeline,
 * handler and bit fields. FindCommand turns a header into a row, AnnouncedLength reads from the
 * header alone how many dwords the command claims, and UsedBits tells which bits of a dword have a
 * meaning. The masks behind UsedBits are worked out from the fields at compile time, so a new
 * field is accepted as soon as it stands in its row. A reader must compare the announced length
 * with the row's before it asks for bits, since UsedBits does not check its index.
 */
#include "host/gpu/commands/commands.h"

#include "host/gpu/commands/execute.h"

#include <algorithm>
#include <array>

namespace host {
namespace {

using enum Show;
constexpr auto kAny = Pipeline::Any;
constexpr auto k3D = Pipeline::Draw;
constexpr auto kCompute = Pipeline::Compute;
// For Field::On, which ties a field to one family. ComputeUsedBits leaves such a field out of the
// other family's mask, so a bit that is valid on one can be refused on the other. Where only the
// place of a field differs, as with the thread count of 3DSTATE_VS, the row holds it twice, once
// for each family.
constexpr auto k9 = Core::Kin9;
constexpr auto k11 = Core::Kin11;

using Fields = std::initializer_list<Field>;

// clang-format off

// --- what values mean -------------------------------------------------------------------------------------------------

constexpr const char* kPipelines[] = {"3D", nullptr, "compute", nullptr};
// The place in the array is the value of the field, here bits 15 to 14 of PIPE_CONTROL's second
// dword: 0x4000 is 1, "value", and 0xC000 is 3, "timestamp". Two bits need four places, so a value
// without a name keeps its place as a null pointer, which a reader of these arrays has to expect.
constexpr const char* kPostSyncWrites[] = {nullptr, "value", "depth count", "timestamp"};
// This and the next two name the parts of an MI_PREDICATE header. Low bits of 0x8A, for example,
// split into 2 in bits 7 to 6, "result", 1 in bits 4 to 3, "and", and 2 in bits 1 to 0, "sources
// equal". These bits are free for fields because the command has one dword and so no length in its
// header.
constexpr const char* kPredicateLoads[] = {nullptr, nullptr, "result", "inverted result"};
constexpr const char* kPredicateCombinations[] = {nullptr, "and", "or", nullptr};
constexpr const char* kPredicateComparisons[] = {nullptr, nullptr, "sources equal", "deltas equal"};
constexpr const char* kCulls[] = {nullptr, "none", "front", "back"};

// --- fields of commands that exist once per stage -----------------------------------------------------------------

constexpr Fields kConstants = {
    {"cache control", 0, 14, 8},
    {"registers 0", 1, 15, 0}, {"registers 1", 1, 31, 16}, {"registers 2", 2, 15, 0}, {"registers 3", 2, 31, 16},
    {"buffer 0", 3, 31, 5, Offset}, {"buffer 1", 5, 31, 5, Offset},
    {"buffer 2", 7, 31, 5, Offset}, {"buffer 3", 9, 31, 5, Offset}};
// Dword 3 stands for each entry: the commands that use this have 3 fixed dwords and 1 for an
// entry, and UsedBits maps every later dword back to it. One such dword holds two entries of 16
// bits, so the number of entries is even and the shortest list that adds a dword has two.
constexpr Fields kGather = {
    {"valid buffers", 1, 31, 16, Raw}, {"table block", 1, 15, 12}, {"pool offset", 2, 22, 6, InPlace}, {"short form", 2, 3},
    {"entry", 3, 15, 0, Raw}, {"entry", 3, 31, 16, Raw}};
// With 2 fixed dwords and 1 for an entry, dword 2 describes all entries. Its bits 31 to 24 belong
// to no field, so an entry with one of them set is refused.
constexpr Fields kTableEdit = {
    {"cleared blocks", 1, 31, 16, Raw}, {"target", 1, 1, 0}, {"index", 2, 23, 16}, {"surface / 64", 2, 15, 0, Raw}};
// The same bits on both families, but in another unit according to the labels, hence two fields of
// which one applies. A dword of 0x40 is a table at 0x40 on Kin9 and, counted in eighths, at 0x200
// on Kin11. Bits 31 to 16 have no field on either, so a larger number is refused instead of being
// cut off.
constexpr Fields kTablePointer = {
    Field{"table", 1, 15, 5, InPlace}.On(k9), Field{"table / 8", 1, 15, 5, InPlace}.On(k11)};
// Bits 4 to 0 have no field, so a table that does not start at a multiple of 32 is refused.
constexpr Fields kSamplerPointer = {{"table", 1, 31, 5, InPlace}};
// The three fields fill the dword, so no value of it can be refused for its bits. The size is
// stored less one: 0 means 1, and the nine bits reach 512.
constexpr Fields kSpacePartition = {{"start", 1, 31, 25}, {"entry size - 1", 1, 24, 16}, {"entries", 1, 15, 0}};
// The size has one bit more than the start, so it can say 32 while a start ends at 31.
constexpr Fields kPushPartition = {{"start", 1, 20, 16}, {"size", 1, 5, 0}};
// Shared by the pools for binding tables and for gathered constants. The base is a multiple of
// 4096, which leaves the low bits of its dword free for the switch and the cache control; its
// upper half fills dword 2, and so the size follows in dword 3.
constexpr Fields kPool = {
    {"base", 1, 31, 12, Address}, {"enable", 1, 11}, {"cache control", 1, 6, 0}, {"size", 3, 31, 12, InPlace}};

// --- the commands, in the order of their codes ------------------------------------------------------------------------

constexpr Command kCommands[] = {
    {0x0000, "MI_NOOP", 1, 1, kAny, Ignore, {}},
    {0x0080, "MI_SET_PREDICATE", 1, 1, kAny, SetPredicate, {{"mode", 0, 1, 0}}},
    {0x0180, "MI_WAIT_FOR_EVENT", 1, 0, kAny, Ignore, {{"pipe 1", 0, 1}, {"pipe 2", 0, 9}, {"pipe 3", 0, 15}}},
    {0x0200, "MI_WAIT_FOR_DISPLAY", 0, 1, kAny, Ignore, {{"pipe", 0, 5, 0}}},
    {0x0280, "MI_ARB_CHECK", 1, 0, kAny, Ignore, {}},
    {0x0300, "MI_RS_CONTROL", 1, 1, kAny, ControlTableEdits, {{"start", 0, 0}}},
    {0x0500, "MI_BATCH_BUFFER_END", 1, 1, kAny, Ignore, {}},
    {0x0600, "MI_PREDICATE", 1, 1, kAny, EvaluatePredicate,
        {{"load", 0, 7, 6, kPredicateLoads}, {"combine", 0, 4, 3, kPredicateCombinations},
         {"compare", 0, 1, 0, kPredicateComparisons}}},
    {0x1000, "MI_STORE_DATA_IMM", {3, 1}, {3, 1}, kAny, StoreData,
        {{"global", 0, 22}, {"qword", 0, 21}, {"clear colour", 0, 10}, {"address", 1, 31, 2, Address}, {"", 3, Raw}}},
    {0x1100, "MI_LOAD_REGISTER_IMM", 3, 3, kAny, LoadRegisterImmediate,
        {{"register", 1, 31, 2, Register}, {"value", 2, Raw}}},
    {0x1200, "MI_STORE_REGISTER_MEM", 4, 4, kAny, StoreRegister,
        {{"global", 0, 22}, {"register", 1, 31, 2, Register}, {"address", 2, 31, 2, Address}}},
    {0x1480, "MI_LOAD_REGISTER_MEM", 4, 4, kAny, LoadRegister,
        {{"global", 0, 22}, {"asynchronous", 0, 21}, {"register", 1, 25, 2, Register}, {"address", 2, 31, 2, Address}}},
    {0x1700, "MI_COPY_MEM_MEM", 5, 5, kAny, CopyMemory,
        {{"global destination", 0, 22}, {"global source", 0, 21},
         {"destination", 1, 31, 2, Address}, {"source", 3, 31, 2, Address}}},
    {0x1880, "MI_BATCH_BUFFER_START", 3, 3, kAny, Ignore,
        {{"second level", 0, 22}, {"per process", 0, 8}, {"address", 1, 31, 2, Address}}},

    {0x6101, "STATE_BASE_ADDRESS", 19, 22, kAny, SetBaseAddresses,
        {{"general state", 1, 31, 12, Offset}, {"cache", 1, 10, 4}, {"set", 1, 0},
         {"stateless cache", 3, 22, 16},
         {"surface state", 4, 31, 12, Offset}, {"cache", 4, 10, 4}, {"set", 4, 0},
         {"dynamic state", 6, 31, 12, Offset}, {"cache", 6, 10, 4}, {"set", 6, 0},
         {"indirect objects", 8, 31, 12, Offset}, {"cache", 8, 10, 4}, {"set", 8, 0},
         {"instructions", 10, 31, 12, Offset}, {"cache", 10, 10, 4}, {"set", 10, 0},
         {"general size", 12, 31, 12, InPlace}, {"set", 12, 0}, {"dynamic size", 13, 31, 12, InPlace}, {"set", 13, 0},
         {"indirect size", 14, 31, 12, InPlace}, {"set", 14, 0}, {"instruction size", 15, 31, 12, InPlace}, {"set", 15, 0},
         {"bindless surfaces", 16, 31, 12, Offset}, {"cache", 16, 10, 4}, {"set", 16, 0}, {"size", 18, 31, 12, InPlace},
         {"bindless samplers", 19, 31, 12, Offset}, {"cache", 19, 10, 4}, {"set", 19, 0}, {"size", 21, 31, 12, InPlace}}},
    {0x6102, "STATE_SIP", 3, 3, kAny, Ignore, {{"routine", 1, Offset}}},
    {0x6104, "GPGPU_CSR_BASE_ADDRESS", 3, 3, kAny, Ignore, {{"address", 1, Address}}},
    {0x680B, "3DSTATE_VF_STATISTICS", 1, 1, k3D, SetInputStatistics, {{"on", 0, 0}}},
    {0x6904, "PIPELINE_SELECT", 1, 1, kAny, SelectPipeline,
        {{"mask", 0, 15, 8, Raw}, {"clock gating", 0, 4}, {"pipeline", 0, 1, 0, kPipelines}}},

    {0x7000, "MEDIA_VFE_STATE", 9, 9, kCompute, Remember,
        {{"scratch", 1, 31, 10, Offset}, {"scratch size", 1, 3, 0},
         {"threads - 1", 3, 31, 16}, {"entries", 3, 15, 8}, Field{"reset timer", 3, 7}.On(k9),
         Field{"bit 2", 3, 2}.On(k11), Field{"slices off", 4, 1, 0}.On(k9),
         {"entry size", 5, 31, 16}, {"constant space", 5, 15, 0}}},
    {0x7002, "MEDIA_INTERFACE_DESCRIPTOR_LOAD", 4, 4, kCompute, Remember,
        {{"bytes", 2, 16, 0}, {"offset", 3, 31, 6, InPlace}}},
    {0x7004, "MEDIA_STATE_FLUSH", 2, 2, kAny, Ignore, {{"bit 7", 1, 7}}},
    {0x7105, "GPGPU_WALKER", 15, 15, kCompute, Dispatch,
        {{"predicated", 0, 8}, {"indirect", 0, 10}, {"descriptor", 1, 5, 0, Raw},
         {"constant bytes", 2, 16, 0}, {"constants", 3, 31, 6, InPlace},
         {"lanes code", 4, 31, 30}, {"threads - 1", 4, 13, 8},
         {"groups x", 7}, {"groups y", 10}, {"groups z", 12}, {"mask", 13, Raw}, {"last mask", 14, Raw}}},

    {0x7804, "3DSTATE_CLEAR_PARAMS", 3, 3, k3D, Remember, {{"depth", 1, Float}, {"valid", 2, 0}}},
    {0x7805, "3DSTATE_DEPTH_BUFFER", 8, 8, k3D, Remember,
        {{"type", 1, 31, 29}, {"write depth", 1, 28}, {"write stencil", 1, 27}, {"hierarchical", 1, 22},
         {"format", 1, 20, 18}, {"pitch - 1", 1, 17, 0}, {"address", 2, Address},
         {"height - 1", 4, 31, 18}, {"width - 1", 4, 17, 4}, {"mip", 4, 3, 0},
         {"slices - 1", 5, 31, 21}, {"first slice", 5, 20, 10}, {"cache control", 5, 6, 0},
         {"tiled-resource mode", 6, 31, 30}, {"mip tail", 6, 29, 26}, {"last slice", 7, 31, 21},
         {"slice rows / 4", 7, 14, 0}}},
    {0x7806, "3DSTATE_STENCIL_BUFFER", 5, 5, k3D, Remember,
        {{"enable", 1, 31}, {"cache control", 1, 28, 22}, {"pitch - 1", 1, 16, 0}, {"address", 2, Address},
         {"slice rows / 4", 4, 14, 0}}},
    {0x7807, "3DSTATE_HIER_DEPTH_BUFFER", 5, 5, k3D, Remember,
        {{"cache control", 1, 31, 25}, {"pitch - 1", 1, 16, 0}, {"address", 2, Address}, {"slice rows / 4", 4, 14, 0}}},
    {0x7808, "3DSTATE_VERTEX_BUFFERS", {1, 4}, {1, 4}, k3D, SetVertexBuffers,
        {{"buffer", 1, 31, 26}, {"cache control", 1, 22, 16}, {"modify", 1, 14}, {"null", 1, 13}, {"stride", 1, 11, 0},
         {"address", 2, Offset}, {"size", 4}}},
    {0x7809, "3DSTATE_VERTEX_ELEMENTS", {1, 2}, {1, 2}, k3D, SetVertexElements,
        {{"buffer", 1, 31, 26}, {"valid", 1, 25}, {"format", 1, 24, 16, Raw}, {"edge flag", 1, 15},
         Field{"offset", 1, 10, 0}.On(k9), Field{"offset", 1, 11, 0}.On(k11),
         {"x", 2, 30, 28}, {"y", 2, 26, 24}, {"z", 2, 22, 20}, {"w", 2, 18, 16}}},
    {0x780A, "3DSTATE_INDEX_BUFFER", 5, 5, k3D, SetIndexBuffer,
        {{"format", 1, 9, 8}, {"cache control", 1, 6, 0}, {"address", 2, Offset}, {"size", 4}}},
    {0x780C, "3DSTATE_VF", 2, 2, k3D, Remember, {{"packing", 0, 9}, {"cut index", 0, 8}, {"", 1, Raw}}},
    {0x780D, "3DSTATE_MULTISAMPLE", 2, 2, k3D, Remember, {{"log2 samples", 1, 3, 1}}},
    {0x780E, "3DSTATE_CC_STATE_POINTERS", 2, 2, k3D, PointToState, {{"offset", 1, 31, 6, InPlace}, {"valid", 1, 0}}},
    {0x780F, "3DSTATE_SCISSOR_STATE_POINTERS", 2, 2, k3D, PointToState,
        {Field{"offset", 1, 31, 5, InPlace}.On(k9), Field{"offset", 1, 31, 6, InPlace}.On(k11)}},
    {0x7810, "3DSTATE_VS", 9, 9, k3D, Remember,
        {{"kernel", 1, 31, 6, Offset}, {"single program flow", 3, 31}, {"samplers", 3, 29, 27}, {"entries", 3, 25, 18},
         {"accesses UAV", 3, 12}, {"scratch", 4, 31, 10, Offset}, {"scratch size", 4, 3, 0},
         {"first register", 6, 24, 20}, {"read length", 6, 16, 11}, {"read offset", 6, 9, 4},
         Field{"threads - 1", 7, 31, 23}.On(k9), Field{"threads - 1", 7, 31, 22}.On(k11),
         {"statistics", 7, 10}, Field{"single instance", 7, 9}.On(k11), {"8 lanes", 7, 2}, {"enable", 7, 0},
         {"output offset", 8, 26, 21}, {"output length", 8, 20, 16}, {"clip", 8, 15, 8, Raw}, {"cull", 8, 7, 0, Raw}}},
    {0x7811, "3DSTATE_GS", 10, 10, k3D, Remember,
        {{"kernel", 1, 31, 6, Offset}, {"single program flow", 3, 31}, {"samplers", 3, 29, 27}, {"entries", 3, 25, 18},
         {"accesses UAV", 3, 12}, {"input vertices", 3, 5, 0}, {"scratch", 4, 31, 10, Offset},
         {"scratch size", 4, 3, 0}, {"first register high", 6, 30, 29}, {"vertex size - 1", 6, 28, 23},
         {"output topology", 6, 22, 17}, {"read length", 6, 16, 11}, {"vertex handles", 6, 10}, {"read offset", 6, 9, 4},
         {"first register", 6, 3, 0}, {"header size", 7, 23, 20}, {"instances - 1", 7, 19, 15},
         {"default stream", 7, 14, 13}, {"dispatch mode", 7, 12, 11}, {"statistics", 7, 10}, {"primitive id", 7, 4},
         {"bit 3", 7, 3}, {"discard adjacency", 7, 1}, {"enable", 7, 0},
         {"control data format", 8, 31}, {"static output", 8, 30}, {"static vertices", 8, 26, 16},
         {"threads - 1", 8, 8, 0}, {"output offset", 9, 26, 21}, {"output length", 9, 20, 16}, {"clip", 9, 15, 8, Raw},
         {"cull", 9, 7, 0, Raw}}},
    {0x7812, "3DSTATE_CLIP", 4, 4, k3D, Remember,
        {{"early cull", 1, 18}, {"statistics", 1, 10}, {"enable", 2, 31}, {"D3D mode", 2, 30}, {"viewport test", 2, 28},
         {"guard band test", 2, 26}, {"positions in pixels", 2, 9}, {"non-perspective", 2, 8},
         {"provoking vertex", 2, 1, 0}, {"point minimum", 3, 27, 17}, {"point maximum", 3, 16, 6},
         {"slice 0 only", 3, 5}, {"last viewport", 3, 3, 0}}},
    {0x7813, "3DSTATE_SF", 4, 4, k3D, Remember,
        {{"line width", 1, 29, 12}, {"statistics", 1, 10}, {"viewport transform", 1, 1}, {"end caps", 2, 17, 16},
         {"provoking vertex", 3, 26, 25}, {"distance mode", 3, 14}, {"width from state", 3, 11},
         {"point width", 3, 10, 0}}},
    {0x7814, "3DSTATE_WM", 2, 2, k3D, Remember,
        {{"statistics", 1, 31}, {"clear depth", 1, 30}, {"early depth", 1, 22, 21}, {"position zw", 1, 18, 17},
         {"barycentrics", 1, 16, 11, Raw}, {"bit 9", 1, 9}, {"bit 7", 1, 7}}},
    {0x7815, "3DSTATE_CONSTANT_VS", 11, 11, k3D, Remember, kConstants},
    {0x7816, "3DSTATE_CONSTANT_GS", 11, 11, k3D, Remember, kConstants},
    {0x7817, "3DSTATE_CONSTANT_PS", 11, 11, k3D, Remember, kConstants},
    {0x7818, "3DSTATE_SAMPLE_MASK", 2, 2, k3D, Remember, {{"mask", 1, 15, 0, Raw}}},
    {0x7819, "3DSTATE_CONSTANT_HS", 11, 11, k3D, Remember, kConstants},
    {0x781A, "3DSTATE_CONSTANT_DS", 11, 11, k3D, Remember, kConstants},
    {0x781B, "3DSTATE_HS", 9, 9, k3D, Remember,
        {{"samplers", 1, 29, 27}, {"entries", 1, 25, 18}, {"enable", 2, 31}, {"statistics", 2, 29},
         {"threads - 1", 2, 16, 8}, {"instances - 1", 2, 3, 0}, {"kernel", 3, 31, 6, Offset},
         {"scratch", 5, 31, 10, Offset}, {"scratch size", 5, 3, 0}, {"first register high", 7, 28},
         {"single program flow", 7, 27}, {"accesses UAV", 7, 25}, {"vertex handles", 7, 24}, {"first register", 7, 23, 19},
         {"dispatch mode", 7, 18, 17}, {"read length", 7, 16, 11}, {"read offset", 7, 9, 4}, {"primitive id", 7, 0}}},
    {0x781C, "3DSTATE_TE", 4, 4, k3D, Remember,
        {{"enable", 1, 0}, {"mode", 1, 2, 1}, {"domain", 1, 5, 4}, {"output", 1, 9, 8}, {"partitioning", 1, 13, 12},
         {"maximum odd", 2, Float}, {"not odd", 3, Float}}},
    {0x781D, "3DSTATE_DS", 11, 11, k3D, Remember,
        {{"kernel", 1, 31, 6, Offset}, {"samplers", 3, 29, 27}, {"entries", 3, 25, 18}, {"accesses UAV", 3, 14},
         {"scratch", 4, 31, 10, Offset}, {"scratch size", 4, 3, 0}, {"first register", 6, 24, 20},
         {"read length", 6, 17, 11}, {"read offset", 6, 9, 4},
         Field{"threads - 1", 7, 29, 21}.On(k9), Field{"threads - 1", 7, 30, 21}.On(k11),
         {"statistics", 7, 10}, {"dispatch mode", 7, 4, 3}, {"compute w", 7, 2}, {"cache off", 7, 1}, {"enable", 7, 0},
         {"output offset", 8, 26, 21}, {"output length", 8, 20, 16}, {"clip", 8, 15, 8, Raw}, {"cull", 8, 7, 0, Raw},
         {"second kernel", 9, 31, 6, Offset}}},
    {0x781E, "3DSTATE_STREAMOUT", 5, 5, k3D, Remember,
        {{"enable", 1, 31}, {"rendering off", 1, 30}, {"rendered stream", 1, 28, 27}, {"statistics", 1, 25},
         {"stream 0", 2, 5, 0}, {"stream 1", 2, 13, 8}, {"stream 2", 2, 21, 16}, {"stream 3", 2, 29, 24},
         {"stride 0", 3, 11, 0}, {"stride 1", 3, 27, 16}, {"stride 2", 4, 11, 0}, {"stride 3", 4, 27, 16}}},
    {0x781F, "3DSTATE_SBE", 6, 6, k3D, Remember,
        {{"force length", 1, 29}, {"force offset", 1, 28}, {"attributes", 1, 27, 22}, {"swizzle", 1, 21},
         {"primitive id components", 1, 19, 16}, {"read length", 1, 15, 11}, {"read offset", 1, 10, 5},
         {"primitive id attribute", 1, 4, 0}, {"constant", 3, Raw}, {"components", 4, Raw}, {"components", 5, Raw}}},
    {0x7820, "3DSTATE_PS", 12, 12, k3D, Remember,
        {{"kernel 0", 1, 31, 6, Offset}, {"single program flow", 3, 31}, {"vector mask", 3, 30}, {"samplers", 3, 29, 27},
         {"denormals", 3, 26}, {"entries", 3, 25, 18}, {"scratch", 4, 31, 10, Offset}, {"scratch size", 4, 3, 0},
         {"threads - 1", 6, 31, 23}, {"push constants", 6, 11}, {"fast clear", 6, 8}, {"fast-clear resolve", 6, 7, 6},
         {"position offset", 6, 4, 3}, {"32 pixels", 6, 2}, {"16 pixels", 6, 1}, {"8 pixels", 6, 0},
         {"first register 0", 7, 22, 16}, {"first register 1", 7, 14, 8}, {"first register 2", 7, 6, 0},
         {"kernel 1", 8, 31, 6, Offset}, {"kernel 2", 10, 31, 6, Offset}}},
    {0x7821, "3DSTATE_VIEWPORT_STATE_POINTERS_SF_CLIP", 2, 2, k3D, PointToState, {{"offset", 1, 31, 6, InPlace}}},
    {0x7822, "3DSTATE_COARSE_PIXEL", 0, 9, k3D, Remember,
        {{"mode", 1, 13, 12}, {"bit 11", 1, 11}, {"value 0", 1, 10, 0}, {"value 1", 1, 26, 16}, {"value 2", 2, 10, 0},
         {"value 3", 2, 26, 16}}},
    {0x7823, "3DSTATE_VIEWPORT_STATE_POINTERS_CC", 2, 2, k3D, PointToState, {{"offset", 1, 31, 5, InPlace}}},
    {0x7824, "3DSTATE_BLEND_STATE_POINTERS", 2, 2, k3D, PointToState, {{"offset", 1, 31, 6, InPlace}, {"valid", 1, 0}}},
    {0x7826, "3DSTATE_BINDING_TABLE_POINTERS_VS", 2, 2, k3D, PointToBindingTable, kTablePointer},
    {0x7827, "3DSTATE_BINDING_TABLE_POINTERS_HS", 2, 2, k3D, PointToBindingTable, kTablePointer},
    {0x7828, "3DSTATE_BINDING_TABLE_POINTERS_DS", 2, 2, k3D, PointToBindingTable, kTablePointer},
    {0x7829, "3DSTATE_BINDING_TABLE_POINTERS_GS", 2, 2, k3D, PointToBindingTable, kTablePointer},
    {0x782A, "3DSTATE_BINDING_TABLE_POINTERS_PS", 2, 2, k3D, PointToBindingTable, kTablePointer},
    {0x782B, "3DSTATE_SAMPLER_STATE_POINTERS_VS", 2, 2, k3D, PointToState, kSamplerPointer},
    {0x782C, "3DSTATE_SAMPLER_STATE_POINTERS_HS", 2, 2, k3D, PointToState, kSamplerPointer},
    {0x782D, "3DSTATE_SAMPLER_STATE_POINTERS_DS", 2, 2, k3D, PointToState, kSamplerPointer},
    {0x782E, "3DSTATE_SAMPLER_STATE_POINTERS_GS", 2, 2, k3D, PointToState, kSamplerPointer},
    {0x782F, "3DSTATE_SAMPLER_STATE_POINTERS_PS", 2, 2, k3D, PointToState, kSamplerPointer},
    {0x7830, "3DSTATE_URB_VS", 2, 2, k3D, Remember, kSpacePartition},
    {0x7831, "3DSTATE_URB_HS", 2, 2, k3D, Remember, kSpacePartition},
    {0x7832, "3DSTATE_URB_DS", 2, 2, k3D, Remember, kSpacePartition},
    {0x7833, "3DSTATE_URB_GS", 2, 2, k3D, Remember, kSpacePartition},
    {0x7834, "3DSTATE_GATHER_CONSTANT_VS", {3, 1}, {3, 1}, k3D, SetConstantGathering, kGather},
    {0x7835, "3DSTATE_GATHER_CONSTANT_GS", {3, 1}, {3, 1}, k3D, SetConstantGathering, kGather},
    {0x7836, "3DSTATE_GATHER_CONSTANT_HS", {3, 1}, {3, 1}, k3D, SetConstantGathering, kGather},
    {0x7837, "3DSTATE_GATHER_CONSTANT_DS", {3, 1}, {3, 1}, k3D, SetConstantGathering, kGather},
    {0x7838, "3DSTATE_GATHER_CONSTANT_PS", {3, 1}, {3, 1}, k3D, SetConstantGathering, kGather},
    {0x7843, "3DSTATE_BINDING_TABLE_EDIT_VS", {2, 1}, {2, 1}, k3D, EditBindingTable, kTableEdit},
    {0x7844, "3DSTATE_BINDING_TABLE_EDIT_GS", {2, 1}, {2, 1}, k3D, EditBindingTable, kTableEdit},
    {0x7845, "3DSTATE_BINDING_TABLE_EDIT_HS", {2, 1}, {2, 1}, k3D, EditBindingTable, kTableEdit},
    {0x7846, "3DSTATE_BINDING_TABLE_EDIT_DS", {2, 1}, {2, 1}, k3D, EditBindingTable, kTableEdit},
    {0x7847, "3DSTATE_BINDING_TABLE_EDIT_PS", {2, 1}, {2, 1}, k3D, EditBindingTable, kTableEdit},
    {0x7849, "3DSTATE_VF_INSTANCING", 3, 3, k3D, SetInstancing,
        {{"element", 1, 5, 0}, {"per instance", 1, 8}, {"step", 2}}},
    {0x784A, "3DSTATE_VF_SGVS", 2, 2, k3D, Remember,
        {{"instance id", 1, 31}, {"its component", 1, 30, 29}, {"its element", 1, 21, 16},
         {"vertex id", 1, 15}, {"its component", 1, 14, 13}, {"its element", 1, 5, 0}}},
    {0x784B, "3DSTATE_VF_TOPOLOGY", 2, 2, k3D, Remember, {{"topology", 1, 5, 0, Raw}}},
    {0x784D, "3DSTATE_PS_BLEND", 2, 2, k3D, Remember,
        {{"alpha to coverage", 1, 31}, {"writable target", 1, 30}, {"blend", 1, 29}, {"source alpha", 1, 28, 24, Raw},
         {"destination alpha", 1, 23, 19, Raw}, {"source colour", 1, 18, 14, Raw}, {"destination colour", 1, 13, 9, Raw},
         {"alpha test", 1, 8}, {"independent alpha", 1, 7}}},
    {0x784E, "3DSTATE_WM_DEPTH_STENCIL", 4, 4, k3D, Remember,
        {{"fail", 1, 31, 29}, {"depth fail", 1, 28, 26}, {"pass", 1, 25, 23}, {"back function", 1, 22, 20},
         {"back fail", 1, 19, 17}, {"back depth fail", 1, 16, 14}, {"back pass", 1, 13, 11}, {"function", 1, 10, 8},
         {"depth function", 1, 7, 5}, {"two sides", 1, 4}, {"test stencil", 1, 3}, {"write stencil", 1, 2},
         {"test depth", 1, 1}, {"write depth", 1, 0},
         {"test mask", 2, 31, 24, Raw}, {"write mask", 2, 23, 16, Raw}, {"back test mask", 2, 15, 8, Raw},
         {"back write mask", 2, 7, 0, Raw}, {"reference", 3, 15, 8}, {"back reference", 3, 7, 0}}},
    {0x784F, "3DSTATE_PS_EXTRA", 2, 2, k3D, Remember,
        {{"valid", 1, 31}, {"writes no target", 1, 30}, {"bit 29", 1, 29}, {"kills pixels", 1, 28},
         {"computes depth", 1, 27, 26}, {"uses depth", 1, 24}, {"uses w", 1, 23}, Field{"flags", 1, 22, 18, Raw}.On(k11),
         Field{"bit 9", 1, 9}.On(k11), {"has inputs", 1, 8}, {"writes mask", 1, 7}, {"per sample", 1, 6},
         {"computes stencil", 1, 5}, Field{"bit 4", 1, 4}.On(k11), {"pulls barycentrics", 1, 3}, {"accesses UAV", 1, 2},
         {"input coverage", 1, 1, 0}}},
    {0x7850, "3DSTATE_RASTER", 5, 5, k3D, Remember,
        {{"depth clip", 1, 26}, {"conservative", 1, 24}, {"API mode", 1, 23, 22}, {"front counter-clockwise", 1, 21},
         {"forced samples", 1, 20, 18}, {"cull", 1, 17, 16, kCulls}, {"multisampled", 1, 12}, {"solid offset", 1, 9},
         {"wireframe offset", 1, 8}, {"point offset", 1, 7}, {"front fill", 1, 6, 5}, {"back fill", 1, 4, 3},
         {"smooth lines", 1, 2}, {"scissor", 1, 1}, {"near depth clip", 1, 0},
         {"depth offset", 2, Float}, {"slope scale", 3, Float}, {"offset clamp", 4, Float}}},
    {0x7851, "3DSTATE_SBE_SWIZ", 11, 11, k3D, Remember,
        {{"", 1, 4, 0}, {"", 1, 20, 16}, {"", 2, 4, 0}, {"", 2, 20, 16}, {"", 3, 4, 0}, {"", 3, 20, 16},
         {"", 4, 4, 0}, {"", 4, 20, 16}, {"", 5, 4, 0}, {"", 5, 20, 16}, {"", 6, 4, 0}, {"", 6, 20, 16},
         {"", 7, 4, 0}, {"", 7, 20, 16}, {"", 8, 4, 0}, {"", 8, 20, 16}, {"wrap", 9, Raw}, {"wrap", 10, Raw}}},
    {0x7852, "3DSTATE_WM_HZ_OP", 5, 5, k3D, OperateOnDepth,
        {{"clear stencil", 1, 31}, {"clear depth", 1, 30}, {"scissor", 1, 29}, {"resolve depth", 1, 28},
         {"resolve hierarchical", 1, 27}, {"pixel offset", 1, 26}, {"full surface", 1, 25}, {"stencil", 1, 23, 16},
         {"log2 samples", 1, 15, 13}, {"left", 2, 15, 0}, {"top", 2, 31, 16}, {"right", 3, 15, 0}, {"bottom", 3, 31, 16},
         {"sample mask", 4, 15, 0, Raw}}},
    {0x7855, "3DSTATE_VF_COMPONENT_PACKING", 5, 5, k3D, Remember, {{"", 1, Raw}, {"", 2, Raw}, {"", 3, Raw}, {"", 4, Raw}}},
    {0x786C, "3DSTATE_EXTRA", 0, 6, k3D, Ignore, {}},

    {0x7900, "3DSTATE_DRAWING_RECTANGLE", 4, 0, k3D, Remember,
        {{"core", 0, 15, 14}, {"left", 1, 15, 0}, {"top", 1, 31, 16}, {"right", 2, 15, 0}, {"bottom", 2, 31, 16},
         {"origin x", 3, 15, 0}, {"origin y", 3, 31, 16}}},
    {0x7911, "3DSTATE_MONOFILTER_SIZE", 2, 2, k3D, Ignore, {{"width", 1, 5, 3}, {"height", 1, 2, 0}}},
    {0x7912, "3DSTATE_PUSH_CONSTANT_ALLOC_VS", 2, 2, k3D, Remember, kPushPartition},
    {0x7913, "3DSTATE_PUSH_CONSTANT_ALLOC_HS", 2, 2, k3D, Remember, kPushPartition},
    {0x7914, "3DSTATE_PUSH_CONSTANT_ALLOC_DS", 2, 2, k3D, Remember, kPushPartition},
    {0x7915, "3DSTATE_PUSH_CONSTANT_ALLOC_GS", 2, 2, k3D, Remember, kPushPartition},
    {0x7916, "3DSTATE_PUSH_CONSTANT_ALLOC_PS", 2, 2, k3D, Remember, kPushPartition},
    {0x7917, "3DSTATE_SO_DECL_LIST", {3, 2}, {3, 2}, k3D, SetOutputDeclarations,
        {{"buffers", 1, 15, 0, Raw}, {"counts", 2, Raw}, {"", 3, 15, 0, Raw}, {"", 3, 31, 16, Raw}, {"", 4, 15, 0, Raw},
         {"", 4, 31, 16, Raw}}},
    {0x7918, "3DSTATE_SO_BUFFER", 8, 8, k3D, SetOutputBuffer,
        {{"enable", 1, 31}, {"buffer", 1, 30, 29}, {"cache control", 1, 28, 22}, {"write offset", 1, 21},
         {"offset address", 1, 20}, {"address", 2, Offset}, {"size / 4 - 1", 4, 29, 0}, {"fill record", 5, Offset},
         {"start", 7, Raw}}},
    {0x7919, "3DSTATE_BINDING_TABLE_POOL_ALLOC", 4, 4, kAny, SetBindingTablePool, kPool},
    {0x791A, "3DSTATE_GATHER_POOL_ALLOC", 4, 4, kAny, SetGatherPool, kPool},
    {0x791C, "3DSTATE_SAMPLE_PATTERN", 9, 9, k3D, Remember,
        {{"", 1, Raw}, {"", 2, Raw}, {"", 3, Raw}, {"", 4, Raw}, {"", 5, Raw}, {"", 6, Raw}, {"", 7, Raw}, {"", 8, Raw}}},
    {0x791E, "3DSTATE_3D_MODE", 0, 2, k3D, Ignore, {{"mask", 1, 31, 16, Raw}, {"value", 1, 15, 0, Raw}}},
    {0x7A00, "PIPE_CONTROL", 6, 6, kAny, ControlPipe,
        {{"depth flush", 1, 0}, {"scoreboard stall", 1, 1}, {"state invalidate", 1, 2}, {"constant invalidate", 1, 3},
         {"vertex-fetch invalidate", 1, 4}, {"data flush", 1, 5}, {"state pointers off", 1, 9},
         {"texture invalidate", 1, 10}, {"instruction invalidate", 1, 11}, {"target flush", 1, 12},
         {"depth stall", 1, 13}, {"write", 1, 15, 14, kPostSyncWrites}, {"media clear", 1, 16}, {"TLB invalidate", 1, 18},
         {"CS stall", 1, 20}, {"global", 1, 24}, {"bit 27", 1, 27}, Field{"tile cache", 1, 28}.On(k11),
         {"address", 2, 31, 2, Address}, {"data", 4, Raw}, {"data high", 5, Raw}}},
    {0x7B00, "3DPRIMITIVE", 7, 10, k3D, DrawPrimitive,
        {{"predicated", 0, 8}, {"UAV coherent", 0, 9}, {"indirect", 0, 10}, {"indexed", 1, 8}, {"draw auto", 1, 9},
         {"vertices", 2}, {"start", 3}, {"instances", 4}, {"first instance", 5},
         {"base vertex", 6, Signed}}},
};

// clang-format on

static_assert(std::ranges::is_sorted(kCommands, {}, &Command::code));

// The masks are kept in arrays of kLongestCommand dwords, and UsedBits does not check its index. A
// row that needs more room therefore stops the build here. STATE_BASE_ADDRESS needs the most, 22
// dwords on Kin11.
static_assert(std::ranges::all_of(kCommands, [](const Command& command) {
    // One entry behind the fixed part is enough, however many a batch holds, because UsedBits
    // folds later entries onto the first. A length of 0, for a family that lacks the command,
    // passes as well.
    const auto fits = [](CommandLength length) { return length.fixed + length.entry <= kLongestCommand; };
    return fits(command.kin9) && fits(command.kin11);
}));

// The top three bits. In the table they are 0 for the MI commands and 3 for the others; 0x7A00,
// for example, begins with the bits 011. The two kinds keep their code in different bits, so this
// has to be asked first.
constexpr uint32_t Type(uint32_t header) {
    return header >> 29;
}
// The number by which the table is sorted: the upper half of the header without bits that are
// fields.
constexpr uint32_t Code(uint32_t header) {
    // MI commands have their code in bits 31 to 23, and flags may follow from bit 22 down.
    // Shifting down by 23 drops the flags, and shifting up by 7 puts the code back where it stands
    // in the upper half: 0x10400002, with the flag in bit 22 set, gives 0x20 and then 0x1000,
    // MI_STORE_DATA_IMM. With a plain shift by 16 it would be 0x1040, which is not in the table.
    return Type(header) == 0 ? header >> 23 << 7 : header >> 16;
}

// The bits of a header that hold its length; 0 for commands of one dword.
constexpr uint32_t LengthMask(uint32_t header) {
    // Works on codes, not on rows, so that AnnouncedLength needs nothing but the header. A new
    // command whose length has an unusual number of bits has to be added here as well as to the
    // table.
    const uint32_t code = Code(header);
    // MI commands below 0x0800 are a single dword, and their low bits can be fields.
    // MI_STORE_DATA_IMM counts with ten bits, up to its flag in bit 10; the others here have
    // eight, so that bit 8 of MI_BATCH_BUFFER_START stays a flag.
    if (Type(header) == 0) return code < 0x0800 ? 0 : code == 0x1000 ? 0x3FF : 0xFF;
    // Codes from 0x6800 to 0x6FFF, in the table 3DSTATE_VF_STATISTICS and PIPELINE_SELECT, are one
    // dword too. Without this line the low bits of PIPELINE_SELECT would be taken for a length:
    // 0x69040302, which selects "compute", would claim 2 + 2 = 4 dwords and swallow the three that
    // follow.
    if ((header >> 27 & 3) == 1) return 0;
    // Edits of binding tables and lists of output declarations can be long and count with nine
    // bits. With eight, a low part of 0x100 would be read as 2 dwords instead of 258. For the
    // others bit 8 has to stay out, since some use it as a flag, such as "predicated" in
    // 3DPRIMITIVE.
    return (code >= 0x7843 && code <= 0x7847) || code == 0x7917 ? 0x1FF : 0xFF;
}

// Of an address's second dword.
constexpr uint32_t kHighAddressBits = 0xFFFF;

// Collects the bits that may be set in one dword of a command on one family. What it leaves out is
// refused when a batch is read, so a field missing from the table shows up as a refusal and not as
// a silent loss. A dword without fields gives 0 and must then be 0 in the batch.
constexpr uint32_t ComputeUsedBits(const Command& command, Core core, uint32_t dword) {
    // Codes keep their bits where the header has them, so a shift restores a header without flags
    // and length, good enough for Type and LengthMask.
    const uint32_t header = uint32_t{command.code} << 16;
    // Nine bits of code for MI commands and sixteen for the others, as in Code. Bits 22 to 16 of
    // an MI header are left to the fields, so a flag there that the row does not list is refused.
    const uint32_t codeBits = Type(header) == 0 ? 0xFF800000 : 0xFFFF0000;
    // The header's length has no field in the rows, so its bits are added here; otherwise a
    // nonzero length would be refused as unknown. For MI_STORE_DATA_IMM the code gives 0xFF800000,
    // the length 0x3FF and the flags in bits 22, 21 and 10 the rest: 0xFFE007FF in all.
    uint32_t bits = dword == 0 ? codeBits | LengthMask(header) : 0;
    for (const Field& field : command.fields) {
        // In dword 7 of 3DSTATE_VS the thread count starts at bit 23 on Kin9 and at bit 22 on
        // Kin11, which also has a flag in bit 9. The masks become 0xFF800405 and 0xFFC00605.
        if (!Includes(field.cores, core)) continue;
        if (field.dword == dword) bits |= field.Mask();
        // An address goes on in the next dword, where the table has no field of its own for it.
        // Only the lower 16 bits count there, 48 in all, so an address whose sign has been
        // extended into the upper bits is refused.
        if (field.IsWide() && field.dword + 1u == dword) bits |= kHighAddressBits;
    }
    return bits;
}

// By command, family and dword.
constexpr auto kUsedBits = [] {
    // Worked out by the compiler, so that reading a batch costs one lookup for a dword instead of
    // a walk through the fields. The first index is the row in kCommands, which is why UsedBits
    // needs a reference into that very table.
    std::array<std::array<std::array<uint32_t, kLongestCommand>, 2>, std::size(kCommands)> bits{};
    for (size_t i = 0; i < bits.size(); ++i) {
        // Runs past the end of shorter commands too. On Kin9 dwords 19 to 21 of STATE_BASE_ADDRESS
        // get masks although the command has 19 dwords there; this does no harm as long as the
        // length is checked first, and it spares those fields an On(k11).
        for (uint32_t dword = 0; dword < kLongestCommand; ++dword) {
            // Kin9 comes first and Kin11 second. UsedBits picks by a comparison that is 0 or 1, so
            // the order must stay the same in both places.
            bits[i][0][dword] = ComputeUsedBits(kCommands[i], Core::Kin9, dword);
            bits[i][1][dword] = ComputeUsedBits(kCommands[i], Core::Kin11, dword);
        }
    }
    return bits;
}();

}  // namespace

// Takes the field out of a command whose header is dwords[0]. It looks neither at the family nor
// at the length: the caller has to skip fields of the other family, and a wide field needs the
// dword behind it as well. For a command with entries the field's number leads to the first entry.
uint64_t Field::Value(CommandDwords dwords) const {
    // A narrow field moves down to bit 0: with "buffer" in bits 31 to 26, 0x08000000 gives 2. An
    // address stays in place, since its missing low bits are zeros of the address itself and a
    // shift would make it too small.
    const uint64_t value = (dwords[dword] & Mask()) >> (IsWide() ? 0 : low);
    // The upper dword is masked before it is widened, so bits 31 to 16 never reach the result.
    // Dwords 0x23456000 and 0x00008001 make 0x800123456000.
    return IsWide() ? value | uint64_t{dwords[dword + 1] & kHighAddressBits} << 32 : value;
}

// Returns null for a header that the table does not know. Otherwise the pointer leads into the
// table, stays valid for the whole run and can be handed to UsedBits.
const Command* FindCommand(uint32_t header) {
    // A binary search, which finds rows only while they are sorted by code; the assertion below
    // the table sees to that when it is compiled.
    const auto* command = std::ranges::lower_bound(kCommands, Code(header), {}, &Command::code);
    // The search stops at the first code that is not smaller, which may be another command's or
    // the end of the table. The end has to be ruled out first, as there is no row to read there.
    return command != std::end(kCommands) && command->code == Code(header) ? command : nullptr;
}

// This is what the header claims, not what is right: it may differ from the row's length or run
// past the batch, and the caller has to check both. An unknown header yields a number too, so
// FindCommand should have accepted it first.
uint32_t AnnouncedLength(uint32_t header) {
    const uint32_t mask = LengthMask(header);
    // Headers count the dwords after the first two: MI_LOAD_REGISTER_IMM has three and says 1. A
    // command with a length field is thus never shorter than 2 dwords, and MI_STORE_DATA_IMM can
    // announce up to 0x3FF + 2 = 1025.
    return mask ? (header & mask) + 2 : 1;
}

// Expects a row of kCommands itself, not a copy, because its place in the table is taken from its
// address. For a command without entries `dword` must lie within its length.
uint32_t UsedBits(const Command& command, Core core, uint32_t dword) {
    const CommandLength length = command.Length(core);
    // Entries repeat one pattern, of which the masks hold a single copy behind the fixed part.
    // 3DSTATE_VERTEX_BUFFERS has 1 fixed dword and 4 for an entry, so dword 7 becomes 1 + 6 % 4 =
    // 3, the upper half of the second buffer's address. Dwords of the fixed part stay as they are,
    // and without entries the remainder would divide by zero, hence the test.
    if (length.entry && dword >= length.fixed) dword = length.fixed + (dword - length.fixed) % length.entry;
    return kUsedBits[&command - kCommands][core == Core::Kin11][dword];
}

}  // namespace host
