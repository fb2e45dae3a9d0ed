// Which GPU the compiler builds for, and where the driver's own files are.
#pragma once

#include "hardware/zqvs_target_arch.h"
#include "platform/compiler_service/compiler.h"
#include "support/zqvs_base.h"

namespace nyxel {
class NYQBundle;
}

namespace ZQV {

inline constexpr ZQKTargetArch kQ7TRevisionA0 = 0x10020;
inline constexpr uint64_t kCompilerFlags = 0x21C;
inline constexpr char kDriverShaderResource[] = "ds";

/// The target name is empty for an architecture that this driver doesn't support.
NYQTargetDeviceInfo targetDeviceInfo(ZQKTargetArch architecture);

std::optional<ZQKTargetArch> targetArchitectureOfSubType(uint32_t subType);

/// This driver's bundle, or null if the process had not loaded it by the first call.
const NYQBundle* getBundle();

NYQCompiler::Configuration compilerConfiguration(ZQKTargetArch architecture, const std::string& resourcePath);

}  // namespace ZQV
