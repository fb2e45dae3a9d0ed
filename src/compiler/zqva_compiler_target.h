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

/// The first bundle of this driver that the process has opened; fixed on first use.
const NYQBundle* getBundle();

/// The compiler service's configuration at its start.
NYQCompiler::Configuration compilerConfiguration(ZQKTargetArch architecture, const std::string& resourcePath);

}  // namespace ZQV
