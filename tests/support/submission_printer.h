// Prints submissions as named words, for the demo and for messages of failing tests.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "tests/support/submission_decoder.h"

#include <ostream>

namespace nyxel::test {

/// Prints lines that consist of a name and fields, indented by depth.
class WordPrinter {
public:
    struct Field {
        /// Prints small values in decimal, and probable addresses or masks in hexadecimal.
        Field(std::string_view name, uint64_t value);
        Field(std::string_view name, std::string text) : name(name), text(std::move(text)) {}
        /// Prints an enumerator by its name, or as a number if it has none. `names` begin with value 0.
        Field(std::string_view name, uint64_t value, std::initializer_list<std::string_view> names);

        std::string_view name;
        std::string text;
    };

    explicit WordPrinter(std::ostream& out, unsigned depth = 0) : out_(out), depth_(depth) {}

    void line(std::string_view name, std::initializer_list<Field> fields = {}) const;
    WordPrinter nested() const { return WordPrinter(out_, depth_ + 1); }

private:
    std::ostream& out_;
    unsigned depth_;
};

/// The names of the flags that are set, as in "flush+invalidate", or "none".
std::string flagNames(std::initializer_list<std::pair<std::string_view, bool>> flags);

/// Prints where the GPU writes a command's timestamps. `side` is "vertex" or "fragment" for that work of a render pass.
void printCounterSamples(const WordPrinter& printer, std::string_view side, const ZQV::CounterSampleRec& samples);
void printCommand(const WordPrinter& printer, const KernelCommand& command);
void printSubmission(const WordPrinter& printer, const TravikSubmission& submission);

}  // namespace nyxel::test
