// Compiles function descriptions and driver programs through the compiler service, without a device.
#pragma once

#include "compiler/reply/zqvs_compiler_reply.h"
#include "compiler/zqva_compiler.h"

namespace nyxel::test {

/// Creates the function that this JSON object describes. An invalid description ends the process.
Ref<NYQFunction> newFunction(const std::string& description, NYQDevice* device = nullptr);

/// Creates a compiler that takes the driver's own programs from the build's driver-shader file.
ZQV::Compiler newCompiler(ZQV::ZQVATelemetry* telemetry = nullptr);

/// A compiled image and its parsed form. If compiling fails, the process ends.
class CompiledFunction {
public:
    /// Compiles one of the driver's own programs.
    explicit CompiledFunction(const ZQV::ProgramKey& key);
    CompiledFunction(const ZQV::ProgramKey& key, const std::string& description,
                     const std::vector<std::string>& linkedDescriptions = {});

    const NYQData& image() const { return image_; }
    const ZQV::ZQKDeserializedReply& reply() const { return reply_; }

private:
    NYQData image_;
    ZQV::ZQKDeserializedReply reply_;
};

}  // namespace nyxel::test
