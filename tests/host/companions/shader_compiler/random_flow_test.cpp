// Random programs of nested branches, loops, switches and calls: what the GPU makes of the compiler's code against what
// the program means.
#include "tests/host/companions/shader_compiler/execution_test.h"

#include <random>

namespace {

using Registers = std::array<uint32_t, 4>;

// Which fields count depends on kind. For kCalculate, form picks one of four operations; for most
// other kinds it is the number of the bit that decides, 0 to 3. Components of r0 are named by to,
// a and b, of which to matters to kCalculate alone.
struct Node {
    enum Kind { kCalculate, kIf, kLoop, kSwitch, kBreak, kContinue, kReturn, kCall } kind = kCalculate;
    // MakeNode draws each of these from 0 to 3, then overwrites b for calls. A loop can thus have
    // no turns at all.
    uint32_t form = 0, to = 0, a = 0, b = 0;  // b also: turns of a loop, number of a function
    // An if has two, the one for a set bit first. A switch has three: for 0, for 2 and 3 together,
    // and the default, which is left with 1. Text and Run both rely on this order.
    std::vector<std::vector<Node>> blocks;    // of a switch: one for each case, the default last
};
using Block = std::vector<Node>;

// Calls going only to higher numbers rule out recursion, so each program ends. The depth also has
// to fit the four components that count the turns of nested loops.
constexpr uint32_t kFunctions = 3, kMostDepth = 3;  // functions call only those behind them

// Holds one random tree of nodes and gives it two meanings: Text writes it as assembly, Run
// interprets it for the input of a single lane. A change to one of the two walks needs the same
// change in the other, or the test compares different programs.
class Program {
public:
    explicit Program(uint32_t seed) : random_(seed) {
        // Function 0 is the main function. Each starts outside a loop, since a break in a called
        // function cannot leave the loop of its caller.
        for (uint32_t i = 0; i < kFunctions; ++i) functions_.push_back(MakeBlock(0, false, i));
    }

    std::string Text() const {
        std::string text =
            "gs_5_0\ndcl_inputprimitive point\ndcl_outputtopology pointlist\ndcl_maxout 1\ndcl_output o0.xyzw\n"
            "dcl_input vGSInstanceID\nimad r0, vGSInstanceID, l(1, 3, 5, 7), l(0, 1, 2, 3)\n";
        for (uint32_t i = 0; i < kFunctions; ++i) {
            // The main function comes first and has no label; the others follow its ret, each
            // closed by its own.
            if (i) text += "label l" + std::to_string(i) + "\n";
            text += TextOf(functions_[i], i, 0);
            text += i ? "ret\n" : "mov o0, r0\nemit\nret\n";
        }
        return text;
    }

    Registers Run(uint32_t input) const {
        // Repeats the imad at the head of the text, wrapping at 32 bits: input 2 gives 2, 7, 12
        // and 17.
        Registers registers = {input, input * 3 + 1, input * 5 + 2, input * 7 + 3};
        Run(functions_[0], registers);
        return registers;
    }

private:
    // How a block was left. It travels up through the nested calls of Run until a loop, a switch
    // or the end of a function takes it.
    enum class End { None, Break, Continue, Return };

    uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }

    Block MakeBlock(uint32_t depth, bool inLoop, uint32_t function) {
        Block block(1 + Pick(4));
        for (Node& node : block) node = MakeNode(depth, inLoop, function);
        return block;
    }

    Node MakeNode(uint32_t depth, bool inLoop, uint32_t function) {
        // Braces evaluate from left to right, so the five draws have a fixed order and a seed
        // gives the same program each time. The eight kinds match Pick(8).
        Node node = {static_cast<Node::Kind>(Pick(8)), Pick(4), Pick(4), Pick(4), Pick(4), {}};
        // A kind that cannot stand here turns into a calculation instead of being drawn again. At
        // the greatest depth nothing opens a block, which ends the recursion with MakeBlock.
        const bool opens = node.kind == Node::kIf || node.kind == Node::kLoop || node.kind == Node::kSwitch;
        const bool leaves = node.kind == Node::kBreak || node.kind == Node::kContinue;
        // The main function ends by writing its output.
        if ((opens && depth == kMostDepth) || (leaves && !inLoop) || (node.kind == Node::kReturn && !function))
            node.kind = Node::kCalculate;
        if (node.kind == Node::kCall && function + 1 == kFunctions) node.kind = Node::kCalculate;
        // Picks a function behind this one: from 0 it is 1 + Pick(2), so 1 or 2, and from 1 it is
        // 2 + Pick(1), so 2. The last function never gets here, where Pick(0) would divide by
        // zero.
        if (node.kind == Node::kCall) node.b = function + 1 + Pick(kFunctions - function - 1);
        if (node.kind == Node::kIf) node.blocks.resize(2);
        if (node.kind == Node::kLoop) node.blocks.resize(1);
        if (node.kind == Node::kSwitch) node.blocks.resize(3);
        // Once inside a loop, blocks stay inside it through ifs and switches, so a continue may
        // stand in a switch.
        for (Block& block : node.blocks) block = MakeBlock(depth + 1, inLoop || node.kind == Node::kLoop, function);
        return node;
    }

    // --- as text. Conditions look at single bits, so that lanes part often.

    static std::string Component(uint32_t number) { return std::string("r0.") + "xyzw"[number]; }
    // Leaves the chosen bit in r1.x, as 4 for form 2, so users may only ask whether it is zero.
    // The next condition overwrites r1.x, hence each use follows at once.
    static std::string Test(const Node& node) {
        return "and r1.x, " + Component(node.a) + ", l(" + std::to_string(1 << node.form) + ")\n";
    }

    static std::string TextOf(const Block& block, uint32_t function, uint32_t depth) {
        std::string text;
        for (const Node& node : block) text += TextOf(node, function, depth);
        return text;
    }

    static std::string TextOf(const Node& node, uint32_t function, uint32_t depth) {
        constexpr const char* kForms[] = {"iadd", "xor", "ushr", "umax"};
        const auto inner = [&](size_t i) { return TextOf(node.blocks[i], function, depth + 1); };
        // Each function has its own register and each depth its own component: a loop at depth 2
        // of function 1 counts in r3.z. Neither an inner loop nor a called function disturbs a
        // count that is still running.
        const std::string turns = "r" + std::to_string(2 + function) + "." + "xyzw"[depth];
        switch (node.kind) {
            case Node::kCalculate:
                return kForms[node.form] + (" " + Component(node.to)) + ", " + Component(node.a) + ", " +
                       Component(node.b) + "\n";
            case Node::kIf:
                return Test(node) + "if_nz r1.x\n" + inner(0) + "else\n" + inner(1) + "endif\n";
            case Node::kLoop:
                // The count rises before the body, so a continue cannot skip it. The check stands
                // first, so l(0) turns skip the body.
                return "mov " + turns + ", l(0)\nloop\nuge r1.x, " + turns + ", l(" + std::to_string(node.b) +
                       ")\nbreakc_nz r1.x\niadd " + turns + ", " + turns + ", l(1)\n" + inner(0) + "endloop\n";
            case Node::kSwitch:
                // The mask leaves 0 to 3, and 1 reaches the default. A break closes each part, so
                // none falls into the next.
                return "and r1.x, " + Component(node.a) + ", l(3)\nswitch r1.x\ncase l(0)\n" + inner(0) +
                       "break\ncase l(2)\ncase l(3)\n" + inner(1) + "break\ndefault\n" + inner(2) +
                       "break\nendswitch\n";
            case Node::kBreak:
                // Leaves when the bit is zero, the reverse of the other conditions; Run turns it
                // round likewise.
                return Test(node) + "breakc_z r1.x\n";
            case Node::kContinue:
                return Test(node) + "continuec_nz r1.x\n";
            case Node::kReturn:
                return Test(node) + "retc_nz r1.x\n";
            case Node::kCall:
                return Test(node) + "callc_nz r1.x, l" + std::to_string(node.b) + "\n";
        }
        return {};
    }

    // --- as it is meant

    End Run(const Block& block, Registers& registers) const {
        // Anything but None skips the rest of the block and goes to whoever ran it.
        for (const Node& node : block)
            if (const End end = Run(node, registers); end != End::None) return end;
        return End::None;
    }

    End Run(const Node& node, Registers& registers) const {
        const uint32_t a = registers[node.a], b = registers[node.b % 4];
        // The shift binds tighter than the mask, so this is bit number form, the one that Test
        // masks with 1 << form.
        const bool test = a >> node.form & 1;
        switch (node.kind) {
            case Node::kCalculate: {
                // Both operands were read before the write, so to may equal a or b. Like ushr, the
                // shift uses the low five bits alone; a shift by 32 or more would be undefined in
                // C++.
                const uint32_t results[] = {a + b, a ^ b, a >> (b & 31), std::max(a, b)};
                registers[node.to] = results[node.form];
                return End::None;
            }
            case Node::kIf:
                return Run(node.blocks[!test], registers);
            case Node::kLoop:
                // None and Continue both lead to the next turn. Break ends here, while Return has
                // to go on to the function.
                for (uint32_t i = 0; i < node.b; ++i) {
                    const End end = Run(node.blocks[0], registers);
                    if (end == End::Break) break;
                    if (end == End::Return) return end;
                }
                return End::None;
            case Node::kSwitch: {
                // Follows the order of blocks: 0 takes block 0, 1 takes the default in block 2,
                // and 2 and 3 share block 1.
                const size_t chosen = (a & 3) == 0 ? 0 : (a & 3) == 1 ? 2 : 1;
                const End end = Run(node.blocks[chosen], registers);
                // A switch takes a break for itself, even within a loop; Continue and Return pass
                // through.
                return end == End::Break ? End::None : end;
            }
            case Node::kBreak:
                return test ? End::None : End::Break;
            case Node::kContinue:
                return test ? End::Continue : End::None;
            case Node::kReturn:
                return test ? End::Return : End::None;
            case Node::kCall:
                // The result is dropped, since a return in the called function ends that function
                // alone.
                if (test) Run(functions_[node.b], registers);
                return End::None;
        }
        return End::None;
    }

    std::mt19937 random_;
    std::vector<Block> functions_;
};

// Looks at the only vertex of each lane.
class Meeting : public host::StageWork {
public:
    // Set after construction, because the core needs this object for its own constructor.
    host::ShaderCore* core = nullptr;
    host::LaneMask lanes = 0;
    std::array<Registers, host::kLanes> vertices{};

    void Emit(host::LaneMask together, uint32_t) override {
        constexpr uint32_t kFirstRegister = 2;
        // Each call overwrites the last, so if lanes emit in separate groups, the mask left at the
        // end lacks some of them.
        lanes = together;
        for (uint32_t lane = 0; lane < host::kLanes; ++lane) vertices[lane] = core->Output(kFirstRegister).Of(lane);
    }
};

}  // namespace

// Checks two things for each program: that all lanes reach the emit together after parting, and
// that each lane holds what the interpreter computes from its input.
TEST_F(ExecutionTest, LanesGoTheirOwnWaysAndMeetAgain) {
    constexpr uint32_t kPrograms = 100;
    for (uint32_t seed = 1; seed <= kPrograms && !HasFailure(); ++seed) {
        const Program program(seed);
        const host::Kernel kernel = Load(functions.compileGeometry, program.Text().c_str());
        Meeting meeting;
        host::ShaderCore core(kernel, resources, meeting);
        meeting.core = &core;
        std::mt19937 random(seed);
        // A reference into the core, so the inputs are in place before Start and can be read again
        // for the comparison.
        host::Lanes& inputs = core.System(host::isa::SystemValue::InstanceId)[0];
        for (uint32_t& input : inputs.value) input = random();
        core.Start(host::kAllLanes, host::kAllLanes);
        ASSERT_TRUE(core.Run());
        EXPECT_EQ(meeting.lanes, host::kAllLanes) << program.Text();
        for (uint32_t lane = 0; lane < host::kLanes; ++lane)
            EXPECT_EQ(meeting.vertices[lane], program.Run(inputs[lane])) << "seed " << seed << "\n" << program.Text();
    }
}
