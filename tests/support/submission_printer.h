// Prints what the kernel received as named words, for the demo and for the messages of failing tests.
#pragma once

#include "hardware/commands/zqvs_render_command.h"
#include "tests/support/submission_decoder.h"

#include <ostream>

namespace nyxel::test {

/// Writes lines of a name and its fields, indented by their depth.
class WordPrinter {
public:
    struct Field {
        /// Small values are printed in decimal, and those that are likely addresses or masks in hexadecimal.
        Field(std::string_view name, uint64_t value);
        Field(std::string_view name, std::string text) : name(name), text(std::move(text)) {}
        /// An enumerator, by the names of the values from 0 on. One that has none is printed as a number.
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

/// The names that apply, as "flush+invalidate", or "none".
std::string flagNames(std::initializer_list<std::pair<std::string_view, bool>> flags);

/// The timestamps that the classic interface asks for. `side` is empty, or the stages that they are taken around.
void printCounterSamples(const WordPrinter& printer, std::string_view side, const ZQV::CounterSampleRec& samples);
void printCommand(const WordPrinter& printer, const KernelCommand& command);
void printSubmission(const WordPrinter& printer, const TravikSubmission& submission);

}  // namespace nyxel::test
