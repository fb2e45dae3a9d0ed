#include "compiler/zqva_compiler.h"
#include "compiler/zqva_compiler_target.h"
#include "platform/nyxel/bundle.h"
#include "platform/system/clock.h"
#include "platform/system/fork.h"
#include "platform/system/host.h"
#include "support/zqvs_diagnostics.h"

#include <algorithm>
#include <cctype>
#include <fstream>

namespace ZQV {
namespace {

struct GpuCode {
    ZQKTargetArch architecture;
    const char* name;
    uint32_t subType;
};
constexpr GpuCode kGpuCodes[] = {{kQ7TRevisionA0, "q7t_a0", 0x103}};

constexpr uint32_t kDriverVersion = 0x20001;
constexpr uint32_t kDeviceInfoVersion = 0x1000002;

/// The start of the data that tells the compiler the target GPU. After it come the compiler's resource path and
/// environment variables.
struct TargetDataHeader {
    static constexpr uint32_t kLimit = 1024;

    ZQKTargetArch architecture;
    uint32_t limitsBytes;
    uint32_t resourcePathBytes;
    std::array<uint32_t, 24> limits;
};
static_assert(sizeof(TargetDataHeader) == 108);

constexpr char kStatusFileVariable[] = "ZQK_ENABLE_STATUS_FILE";

/// The environment variables that the compiler gets if `compilerDiagnostics` of sys::host() is set.
constexpr const char* kStatusVariables[] = {
    kStatusFileVariable,
    "ZQK_STATUS_LOG_PREFIX",
    "ZQK_ENABLE_PER_OBJECT_STATUS_FILE",
    "ZQK_TEMP_REGS_IN_BYTES",
    "ZQK_SHARED_REGS_BYTES",
    "ZQK_SHARED_REGS_BYTES_COMPUTE",
    "ZQK_ENABLE_F16_FASTMATH_BUILTINS",
    "ZQK_FORCE_BINDLESS",
    "ZQK_FORCE_BINDLESS_HEAP",
    "ZQK_MAX_TEXTURE_REGISTERS",
    "ZQK_ENABLE_TG_BOUNDS_CHECKING",
    "ZQK_POS_INVARIANCE",
    "ZQK_BIAS_F2I_VARYING",
    "ZQK_ENABLE_UNSAFE_MATH",
    "ZQK_SIMD_ASYNC_COPY_EMULATE_ZQV3",
    "ZQK_DEFAULT_ROUNDING_MODE",
    "ZQK_DISABLE_STUB_MOVMSK",
    "ZQK_DISABLE_BACKEND_TEXTURE_PROMOTION",
    "ZQK_VIR_NT_DISABLE_MULTITHREAD",
    "ZQV_EXTRA_LLVM_ATTRIB",
    "ZQV_Q3T_DISABLE_PRID",
    "ZQV_Q3T_DISABLE_MUST_SHADE",
    "ZQV_IMAGE_WRITE_PERSISTANCE",
    "ZQV_Q3T_IMAGE_WRITE_CACHE_CTL",
    "ZQV_Q3T_DISABLE_TILE_FRAGMENT_SYNC",
    "ZQV_FORCE_INLINING",
    "ZQV_FORCE_OPTSIZE",
    "ZQK_ENABLE_PRECISE_MATH",
    "ZQK_CLAMP_TO_F16_LIMITS",
    "ZQK_F32_TO_F16_RTZ",
    "ZQK_FLOAT_TO_FLOAT_RTZ_HW",
    "ZQK_ENABLE_YIELD_INSERTION",
    "ZQK_LINEAR_BACKOFF_YIELD_SKIP_COUNT",
    "ZQK_TAME_YIELD_SKIP_COUNT",
    "ZQK_LINEAR_BACKOFF_YIELD_INITIAL",
    "ZQK_TAME_YIELD_INITIAL",
    "ZQK_LINEAR_BACKOFF_YIELD_MAX",
    "ZQK_TAME_YIELD_MAX",
    "ZQK_LINEAR_BACKOFF_YIELD_INCREMENT",
    "ZQK_TAME_YIELD_INCREMENT",
    "ZQK_HFP8_ENABLE_SATURATE",
    "ZQV_ENABLE_INTERSECTION_CALL",
    "ZQV2_USE_TEXTURE_HEAP_OFFSET_LEGACY_MODE",
    "ZQV_LM_SPILL_ID_MIN",
    "ZQV_LM_SPILL_ID_MAX",
    "ZQV_LM_SPILL_SIZE",
    "ZQV_LM_SPILL_SGPR",
    "ZQK_DISABLE_GIN793_SWWA",
    "ZQV_DISABLE_STACK_OOB_CHECK",
    "NYQ_COMPAT_NO_OOB_FAULT",
    "ZQK_FORCE_PIC",
    "ZQK_ENABLE_FBWRITE_CC",
    "ZQK_ENABLE_FIXED_COVERAGE",
    "ZQV_DISABLE_PBE_COMPRESSION",
    "ZQK_MS_TESSELLATION_DISABLE_VERTEX_REUSE",
    "ZQK_MS_TESSELLATION_FORCE_VERTEX_REUSE_WITH_SIDE_EFFECTS",
};

NYQHash readCompilerHash() {
    const std::string path = compilerCoreFolder() + "/zqva_compiler_hash";
    NYQHash hash{};
    std::ifstream file(path);
    if (!file) {
        ZQV_ERROR("Could not open: %s", path.c_str());
        // Take the time as a hash that no other process has, since processes with equal hashes share compiled programs.
        const uint64_t now = sys::monotonicTicks();
        std::memcpy(hash.data(), &now, sizeof now);
        return hash;
    }
    for (uint8_t& byte : hash) {
        uint16_t number = 0;
        file >> std::hex >> number;
        byte = static_cast<uint8_t>(number);  // A malformed file does no harm: the hash only tells compilers apart.
    }
    return hash;
}

std::string statusFileName() {
    constexpr size_t kLongestProcessName = 128;
    std::string name = sys::host().processName.substr(0, kLongestProcessName);
    std::ranges::replace_if(name, [](unsigned char character) { return !std::isalnum(character); }, '_');
    return "zqk_status_" + name;
}

std::string compilerStatusText() {
    std::string text;
    for (const char* name : kStatusVariables) {
        const char* value = std::getenv(name);
        if (!value) {
            continue;
        }
        if (name == kStatusFileVariable) {
            text += "ZQK_CLIENT_PROCESS_NAME\n" + statusFileName() + "\n";
        }
        text += sys::format("%s\n%s\n", name, value);
        sys::log(sys::LogLevel::Debug, sys::format("%s = %s", name, value));
    }
    return text;
}

NYQData targetData(ZQKTargetArch architecture, const std::string& resourcePath) {
    TargetDataHeader header{architecture, sizeof header.limits, narrow<uint32_t>(resourcePath.size()), {}};
    header.limits.fill(TargetDataHeader::kLimit);
    const std::string bytes = std::string(reinterpret_cast<const char*>(&header), sizeof header) + resourcePath +
                              (sys::host().compilerDiagnostics ? compilerStatusText() : "");
    return makeData(bytes.data(), bytes.size());
}

Ref<_NYQPipelineCache> openDriverShaders(const NYQBundle* bundle, const NYQTargetDeviceInfo& target) {
    const auto path =
        bundle && target.targetName ? bundle->pathForResource(kDriverShaderResource, target.targetName) : std::nullopt;
    if (!path) {
        ZQV_ERROR("FATAL: driver shader binary file not found in %s for extension %s!!!\n",
                  bundle ? bundle->bundlePath().c_str() : "(null)", target.targetName ? target.targetName : "(null)");
        return nullptr;
    }
    Ref<_NYQPipelineCache> cache = _NYQPipelineCache::initWithFilePath(*path, true, target);
    if (!cache) {
        ZQV_ERROR("unable to load precompiled driver shaders");
    }
    return cache;
}

Ref<NYQCompiler> initialize(const NYQBundle& bundle, ZQKTargetArch architecture) {
    if (!bundle.pathForResource("nyxel_rt", "nyxellib")) {
        ZQV_ERROR("FATAL: nyxel runtime couldn't be found!!!\n");
        return nullptr;
    }
    Ref<NYQCompiler> service =
        NYQCompiler::initWithTargetData(compilerConfiguration(architecture, bundle.resourcePath()));
    if (!service) {
        ZQV_ERROR("Compiler initialization failed");
    }
    return service;
}

}  // namespace

NYQTargetDeviceInfo targetDeviceInfo(ZQKTargetArch architecture) {
    NYQTargetDeviceInfo info{
        .driverVersion = kDriverVersion, .version = kDeviceInfoVersion, .targetArchitecture = architecture};
    if (const auto code = std::ranges::find(kGpuCodes, architecture, &GpuCode::architecture);
        code != std::end(kGpuCodes)) {
        info.subType = code->subType;
        info.targetName = code->name;
    }
    return info;
}

std::optional<ZQKTargetArch> targetArchitectureOfSubType(uint32_t subType) {
    const auto code = std::ranges::find(kGpuCodes, subType, &GpuCode::subType);
    return code == std::end(kGpuCodes) ? std::nullopt : std::optional(code->architecture);
}

const NYQBundle* getBundle() {
    return sys::onlyOne([] {
        const auto isDriver = [](const NYQBundle* candidate) {
            return candidate->bundleIdentifier().find("ZQVNyxel") != std::string::npos;
        };
        const std::vector<NYQBundle*> all = NYQBundle::allBundles();
        const auto found = std::ranges::find_if(all, isDriver);
        return found != all.end() ? *found : nullptr;
    });
}

NYQCompiler::Configuration compilerConfiguration(ZQKTargetArch architecture, const std::string& resourcePath) {
    const NYQHash& compilerHash = sys::onlyOne([] { return readCompilerHash(); });
    const NYQData data = targetData(architecture, resourcePath);
    sys::Sha256 cacheIdentifier;
    cacheIdentifier.update(compilerHash.data(), compilerHash.size());
    cacheIdentifier.update(data->data(), data->size());
    return {data, cacheIdentifier.finish(), compilerCoreFolder() + "/ZQVCompilerCore", kCompilerFlags,
            ZQKTargetArchToFeatureProfile(architecture)};
}

std::unique_ptr<Compiler> Compiler::create(const NYQBundle* bundle, const NYQTargetDeviceInfo& target,
                                           ZQVATelemetry* telemetry) {
    Ref<_NYQPipelineCache> driverShaders = openDriverShaders(bundle, target);
    if (!driverShaders) {
        return nullptr;
    }
    Ref<NYQCompiler> service = initialize(*bundle, target.targetArchitecture);
    if (!service) {
        ZQV_ERROR("Compiler setup failed.");
        return nullptr;
    }
    return std::make_unique<Compiler>(std::move(service), std::move(driverShaders), telemetry);
}

}  // namespace ZQV
