// Shows what the driver does on this machine.
#include "host/frames/offer.h"
#include "host/frames/options.h"

#include <exception>
#include <iostream>
#include <stdexcept>

namespace {

enum ExitCode { kDone = 0, kDriverFailed = 1, kWrongUsage = 2 };

void Run(const Options& options) {
    for (const Family family : options.families) {
        const host::Adapter adapter(family);
        std::cout << DescribeOffer(adapter);
    }
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const Options options = ParseOptions({arguments + 1, arguments + count});
        options.help ? void(std::cout << HelpText()) : Run(options);
        return kDone;
    } catch (const std::invalid_argument& error) {
        std::cerr << error.what() << "\n" << HelpText();
        return kWrongUsage;
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return kDriverFailed;
    }
}
