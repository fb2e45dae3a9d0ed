/*
 * Compiles a driver program synchronously through the device's compiler and passes a successful
 * reply to the caller's callback. On an error it formats a report and ends the process, so callers
 * need no failure path.
 */
#include "programs/driver/zqvs_driver_compile.h"

#include "device/zqvs_device.h"
#include "platform/system/log.h"

namespace ZQV {

// Gives the message, the error's name in brackets, and the bytes of the serialised key in
// hexadecimal, which identify the failing program.
std::string describeCompileFailure(const ProgramKey& key, NYQCompilerError error, const std::string& message) {
    const std::vector<uint32_t> words = key.serialize();
    return sys::format("%s (%s). %s", message.c_str(), compilerErrorName(error),
                       sys::hexBytes(std::as_bytes(std::span(words))).c_str());
}

void compileDriverProgram(Device& device, const ProgramKey& key,
                          sys::FunctionRef<void(const ZQKDeserializedReply&)> use, FailureReport report,
                          BinaryArchives archives) {
    // Capturing by reference is sound only because the compile below is synchronous: the handler
    // runs while these parameters still exist.
    const auto handler = [&](const ZQKDeserializedReply& reply, NYQCompilerError error, const std::string& message) {
        if (error != NYQCompilerError::NoError) {
            sys::crash(
                "%s",
                (report == FailureReport::MessageOnly ? message : describeCompileFailure(key, error, message)).c_str());
        }
        use(reply);
    };
    device.slots.get<Compiler>().compileProgram(key, archives, handler, false);
}

}  // namespace ZQV
