// A program that hangs says nothing itself. So the failure reporter is told what a thread waits for if that takes long.
#pragma once

namespace nyxel {

class TravikNyxelCommandBuffer;

/// On the stack of a thread, for as long as it waits for the command buffer.
class TravikLongWait {
public:
    explicit TravikLongWait(TravikNyxelCommandBuffer& awaited);
    ~TravikLongWait();
    TravikLongWait(const TravikLongWait&) = delete;

private:
    struct All;

    static void lookAtAll();

    TravikNyxelCommandBuffer& awaited_;
    TravikLongWait* next_ = nullptr;
    TravikLongWait** link_ = nullptr;
    int timesSeen_ = 0;
};

}  // namespace nyxel
