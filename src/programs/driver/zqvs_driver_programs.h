// Finds, by key, the driver's own programs that encoders bind directly. Any thread may call these functions. A program
// is compiled on first use and lives as long as the device. Only uber programs are deleted earlier, when no command
// buffer has used them for a while. If a compile fails while the caller waits for it, the process ends.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/zqva_compiler.h"

namespace ZQV {

class BackgroundObjectProgramVariant;
class BlitComputeProgramVariant;
class BlitFragmentProgramVariant;
class BlitVertexFastClearProgramVariant;
class BlitVertexProgramVariant;
class ComputeProgramVariant;
class Device;
class EndOfTileProgramVariant;
class SWEndOfTileProgramVariant;
class TileDispatchVertexProgramVariant;

/// The codes of the trace events at the start of a compile or look-up. The event at its end has the same code plus 1.
enum class DriverProgramTrace : uint32_t {
    BackgroundObjectCompile = 544,
    EndOfTileCompile = 546,
    BackgroundObjectLookup = 548,
    EndOfTileLookup = 550,
};

/// Emits a trace event before and after a pass looks its programs up.
class DriverProgramLookupTrace {
public:
    DriverProgramLookupTrace(Device& device, DriverProgramTrace code, uint64_t tag)
        : device_(device), code_(code), tag_(tag) {
        emit(0);
    }
    ~DriverProgramLookupTrace() { emit(1); }
    DriverProgramLookupTrace(const DriverProgramLookupTrace&) = delete;

private:
    void emit(uint32_t codeOffset) const;

    Device& device_;
    DriverProgramTrace code_;
    uint64_t tag_;
};

void setupDriverProgramCaches(Device& device);

// Before you ask for an uber program, call UberVariants::addUse(), so that it isn't purged while you use it.
const BackgroundObjectProgramVariant& findOrCreateDriverProgramVariant(Device& device,
                                                                       const BackgroundObjectProgramKey& key,
                                                                       BinaryArchives archives = {});
const EndOfTileProgramVariant& findOrCreateDriverProgramVariant(Device& device, const EndOfTileProgramKey& key,
                                                                BinaryArchives archives = {});
/// Never waits for a compile. Null until the program is ready, and for good once its compile has failed.
const BackgroundObjectProgramVariant* tryFindOrCreateDriverProgramVariant(Device& device,
                                                                          const BackgroundObjectProgramKey& key,
                                                                          BinaryArchives archives = {});

struct EndOfTileVariants {
    const EndOfTileProgramVariant* main;
    const EndOfTileProgramVariant* second;  ///< For partial renders.
    /// If true, UberVariants::addUse() has been called, so that the programs aren't purged. The caller must then add an
    /// UberVariantUse to the submission, which ends the use when the GPU is done.
    bool usesUber = false;
};

/// Returns the key's own programs, or an uber program in place of one that is still being compiled.
EndOfTileVariants populateEndOfTileProgramVariants(Device& device, const EndOfTileProgramKey& key,
                                                   BinaryArchives archives = {}, uint64_t tag = 0);
const SWEndOfTileProgramVariant& findOrCreateSWEndOfTileProgramVariant(Device& device, const EndOfTileProgramKey& key,
                                                                       BinaryArchives archives = {});

const BlitFragmentProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitFragmentProgramKey& key);
const BlitVertexProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitVertexProgramKey& key);
const BlitComputeProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitComputeProgramKey& key);
const BlitComputeProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitSparseProgramKey& key);
const BlitComputeProgramVariant& findOrCreateBlitProgramVariant(Device& device, const BlitFastClearProgramKey& key);
const BlitVertexFastClearProgramVariant& findOrCreateBlitProgramVariant(Device& device,
                                                                        const BlitVertexFastClearProgramKey& key);

const TileDispatchVertexProgramVariant& findOrCreateTileDispatchVertexProgram(Device& device,
                                                                              const TileDispatchVertexProgramKey& key);
const ComputeProgramVariant& findOrCreateComputeControlFlowPredicateProgram(
    Device& device, const ComputeControlFlowPredicateProgramKey& key);

}  // namespace ZQV
