// Shows what the driver does on this machine.
#include "host/frames/effects.h"
#include "host/frames/offer.h"
#include "host/frames/options.h"
#include "host/frames/render.h"
#include "host/kernel/faults.h"

#include <exception>
#include <iostream>
#include <new>
#include <string>

namespace {

enum ExitCode { kDone = 0, kFailed = 1, kUsage = 2 };

ExitCode Run(const Options& options) {
    static ExitCode result = kDone;
    host::SetFaultHandler([](const std::string& text) {
        std::cerr << "The driver broke a rule: " << text << "\n";
        result = kFailed;
    });
    for (const Family family : options.families) {
        host::Adapter adapter(family);
        std::cout << DescribeOffer(adapter);
        RenderFrames(adapter, options);
        CompareEffects(family, options);
    }
    return result;
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const Options options = ParseOptions({arguments + 1, arguments + count});
        if (!options.help) return Run(options);
        std::cout << HelpText();
        return kDone;
    } catch (const WrongUsage& error) {
        std::cerr << error.what() << "\n" << HelpText();
        return kUsage;
    } catch (const std::bad_alloc&) {
        std::cerr << "There is not enough memory; a smaller --size needs less.\n";
        return kFailed;
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return kFailed;
    }
}
