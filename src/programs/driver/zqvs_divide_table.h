// The table by which kernels divide without a division: a multiplier and a shift for each divisor from 1 to 1,024.
#pragma once

namespace ZQV {

class Device;
class ZQVBuffer;

/// Null when there is no memory; a later call tries again.
ZQVBuffer* createFastIntegerDivideBufferIfNeeded(Device& device);
/// Null before the first call of createFastIntegerDivideBufferIfNeeded().
ZQVBuffer* fastIntegerDivideBuffer(Device& device);

}  // namespace ZQV
