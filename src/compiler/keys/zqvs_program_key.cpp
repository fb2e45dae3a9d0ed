/*
 * Builds the word stream that identifies a program in compile requests and archives. A stream
 * opens with the program's own header word, continues with the records that the key's
 * addToSerializeStream() appends, and closes with an End word. The archive form drops the
 * statistics switches and may carry the compile settings after that End word.
 */
#include "compiler/keys/zqvs_program_key.h"

#include <bit>
#include <cstring>

namespace ZQV {

namespace {

uint32_t headerWord(_ZQKStreamToken token, size_t streamWords) {
    return std::bit_cast<uint32_t>(KeyStreamHeader{token, narrow<uint32_t>(streamWords)});
}

}  // namespace

KeyStreamWriter::KeyStreamWriter(_ZQKStreamToken program, bool withStatisticsSwitches)
    : words_{headerWord(program, 1)}, withStatisticsSwitches_(withStatisticsSwitches) {}

void KeyStreamWriter::textRecord(_ZQKStreamToken token, std::string_view text) {
    if (!text.empty()) {
        append(token, text.data(), text.size());
    }
}

void KeyStreamWriter::append(_ZQKStreamToken token, const void* payload, size_t bytes) {
    const size_t start = words_.size();
    // Resizing first zeroes any bytes that the payload leaves unused in its last word, so equal
    // payloads give equal words. The header then holds the stream's length up to the end of this
    // record, not the record's own size.
    words_.resize(start + keyRecordWords(bytes));
    words_[start] = headerWord(token, words_.size());
    std::memcpy(&words_[start + 1], payload, bytes);
}

std::vector<uint32_t> KeyStreamWriter::finish() && {
    words_.push_back(headerWord(_ZQKStreamToken::End, 0));
    return std::move(words_);
}

std::vector<uint32_t> ProgramKey::serialize(bool withStatisticsSwitches) const {
    KeyStreamWriter stream(streamType_, withStatisticsSwitches);
    addToSerializeStream(stream);
    return std::move(stream).finish();
}

/// Adds the compile settings only if there are any, so that keys without them match those in older archives.
std::vector<uint32_t> ProgramKey::serializeForArchive() const {
    std::vector<uint32_t> words = serialize(false);
    if (const CompileSettings settings = compileSettings(); settings != CompileSettings()) {
        words.push_back(static_cast<uint32_t>(settings.instrumentation));
        words.push_back(static_cast<uint32_t>(settings.instrumentation >> 32));
        words.insert(words.end(), settings.switches.begin(), settings.switches.end());
    }
    return words;
}

}  // namespace ZQV
