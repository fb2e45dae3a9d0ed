// Compiling one of the driver's own programs. The driver cannot work without them, so a failure ends the process.
#pragma once

#include "compiler/zqva_compiler.h"
#include "platform/system/callable.h"

namespace ZQV {

class Device;

/// What a failed compile reports as it ends the process.
enum class FailureReport { MessageAndKey, MessageOnly };

std::string describeCompileFailure(const ProgramKey& key, NYQCompilerError error, const std::string& message);

/// Compiles the program, and calls `use` with the compiler's reply before it returns.
void compileDriverProgram(Device& device, const ProgramKey& key,
                          sys::FunctionRef<void(const ZQKDeserializedReply&)> use,
                          FailureReport report = FailureReport::MessageAndKey, BinaryArchives archives = {});

template <class Variant, class Key>
std::unique_ptr<Variant> makeDriverVariant(Device& device, const ZQKDeserializedReply& reply, const Key& key) {
    if constexpr (std::is_constructible_v<Variant, Device&, const ZQKDeserializedReply&, const Key&>) {
        return std::make_unique<Variant>(device, reply, key);
    } else {
        return std::make_unique<Variant>(device, reply);
    }
}

}  // namespace ZQV
