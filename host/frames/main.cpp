// Shows what the driver does on this machine.
#include "host/child_process.h"
#include "host/frames/effects.h"
#include "host/frames/pictures.h"
#include "host/frames/render.h"
#include "host/kernel/faults.h"

#include <csignal>
#include <exception>
#include <functional>
#include <iostream>
#include <list>
#include <new>
#include <string>

namespace {

// Wrong usage gets a code of its own. An exception, a broken rule and a crashed child all end in
// kFailed.
enum ExitCode { kDone = 0, kFailed = 1, kUsage = 2 };

// Set by the handler that Show installs and not reset after that. Succeeds reads it once the work
// has returned, so work that threw nothing still fails when a rule was broken on the way.
bool hasBrokenRule = false;

// Says on standard error why it didn't.
bool Succeeds(const std::function<void()>& work) {
    try {
        work();
        return !hasBrokenRule;
    } catch (const std::bad_alloc&) {
        std::cerr << "There is not enough memory; a smaller --size needs less.\n";
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
    }
    return false;
}

// All work goes on at the same time. Only batches, which nobody could tell apart, are printed one after the other.
bool Show(const Options& options) {
    host::SetFaultHandler([](const std::string& text) {
        std::cerr << "The driver broke a rule: " << text << "\n";
        hasBrokenRule = true;
    });
    // The folder has to be there before the first child starts, since the children write their
    // pictures into it.
    if (!Succeeds([&] { CreatePictureFolder(options); })) return false;
    std::list<host::ChildProcess> children;
    bool isRead = true;  // `./run --batches | head` has seen enough
    // With printBatches the new child's KilledBy is asked before another one starts. SIGPIPE means
    // that the reader of the output has gone, so later calls start nothing.
    const auto start = [&](void (*show)(Family, const Options&), Family family) {
        if (!isRead) return;
        host::ChildProcess& child = children.emplace_back([&] { return Succeeds([&] { show(family, options); }); });
        if (options.printBatches) isRead = child.KilledBy() != SIGPIPE;
    };
    for (const Family family : options.families) start(RenderFrames, family);
    for (const Family family : options.families) start(CompareEffects, family);
    bool isRight = true;
    for (host::ChildProcess& child : children) {
        const int signal = child.KilledBy();
        // A reader that closed the pipe is no crash, so SIGPIPE gets no message, though the result
        // of Wait still counts.
        if (signal != 0 && signal != SIGPIPE) std::cerr << "A process that rendered has crashed.\n";
        // The &= has no short cut, so Wait is called for each child even after one has failed.
        isRight &= child.Wait();
    }
    return isRight;
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const Options options = ParseOptions({arguments + 1, arguments + count});
        if (!options.help) return Show(options) ? kDone : kFailed;
        std::cout << HelpText();
        return kDone;
    } catch (const WrongUsage& error) {
        std::cerr << error.what() << "\n" << HelpText();
        return kUsage;
    }
}
