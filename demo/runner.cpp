// Runs the examples, or those named as arguments, on the loaded driver, and prints what each one sends to the kernel.
#include "tests/support/builder_decoder.h"
#include "tests/support/submission_printer.h"
#include "tests/support/texture_printer.h"
#include "texture/zqva_family_texture.h"

#include <nyxel/device.h>

#include <algorithm>
#include <iostream>

// The list is included twice with different meanings of EXAMPLE: here it declares the functions,
// and below it fills the table with their names and addresses. They are declared outside any
// namespace, hence the `::name` there.
#define EXAMPLE(name) bool name(nyxel::NYQDevice& device);
#include "example_list.inc"
#undef EXAMPLE

/// For the examples, to which the interface does not show the words.
void printHardwareDescriptor(const nyxel::NYQTexture& texture) {
    nyxel::test::printReadDescriptor(nyxel::test::WordPrinter(std::cout, 1),
                                     ZQV::ZQVQ7TFamilyTexture::implOf(texture).readDescriptor);
}

namespace {

using namespace nyxel;

struct Example {
    std::string_view name;
    bool (*run)(NYQDevice& device);
};

constexpr Example kExamples[] = {
#define EXAMPLE(name) {#name, ::name},
#include "example_list.inc"
#undef EXAMPLE
};

// Reports a DecodeError as a failure of this example. Other exceptions pass through.
bool run(const Example& example, NYQDevice& device) {
    std::cout << "\n== " << example.name << " ==\n";
    try {
        return example.run(device);
    } catch (const test::DecodeError& error) {
        std::cerr << "Malformed submission: " << error.what() << '\n';
        return false;
    }
}

}  // namespace

int main(int argc, char** argv) {
    std::vector<Example> chosen;
    // Skips the program's own name. All names are checked before a device is created, so a
    // misspelt one stops the program before any example runs. A name given twice runs twice.
    for (const std::string_view name : std::span(argv, argc).subspan(1)) {
        const Example* example = std::ranges::find(kExamples, name, &Example::name);
        if (example == std::end(kExamples)) {
            std::cerr << "There is no example named " << name << '\n';
            return EXIT_FAILURE;
        }
        chosen.push_back(*example);
    }
    if (chosen.empty()) {
        chosen.assign(std::begin(kExamples), std::end(kExamples));
    }

    Ref<NYQError> error;
    const Ref<NYQDevice> device = NYQCreateSystemDefaultDevice(&error);
    if (!device) {
        std::cerr << error->localizedDescription() << '\n';
        return EXIT_FAILURE;
    }
    std::cout << device->name() << ", " << device->gpuCoreCount() << " cores\n";

    // Added once the device exists and before the first example runs. A submission that
    // printBuilderPasses does not handle, for which it returns false, is printed in the general
    // form instead.
    travikControl().submissionObservers.push_back([&](const TravikSubmission& submission) {
        const test::WordPrinter printer(std::cout, 1);
        if (!test::printBuilderPasses(printer, *device, submission)) {
            test::printSubmission(printer, submission);
        }
    });
    // The first failure ends the program, so later examples do not run.
    for (const Example& example : chosen) {
        if (!run(example, *device)) {
            std::cerr << example.name << " failed\n";
            return EXIT_FAILURE;
        }
    }
    return EXIT_SUCCESS;
}
