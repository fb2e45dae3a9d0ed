#include "platform/kernex/kernex.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>

#include "platform/kernex/kernel.h"
#include "platform/system/fork.h"
#include "platform/system/work_queue.h"

namespace nyxel {

using namespace ZQV;

struct KernexNotificationPort::Mailbox {
    explicit Mailbox(sys::WorkQueue& deliveryQueue) : queue(deliveryQueue) {}

    sys::WorkQueue& queue;
    std::mutex delivering;
    bool open = true;
};

namespace {

using Input = std::span<const std::byte>;
using Output = std::span<std::byte>;

struct Registration {
    std::weak_ptr<KernexNotificationPort::Mailbox> mailbox;
    KernexAsyncReference reference;
};

// What the kernel holds on behalf of one connection.
struct Client {
    std::vector<Registration> registrations;
    std::vector<uint32_t> deadlineProfiles;
    bool holdsAssertion = false;
};

struct Controls {
    kernel::Replies replies;
    std::map<uint32_t, KernexReturn> failures;
    bool refuseConnections = false;
    bool refusePorts = false;
};

struct Kernel {
    sys::ProcessLock<std::mutex> mutex;
    Controls controls;
    std::map<const KernexConnection*, Client> clients;
    uint32_t lastDeadlineProfile = 0;
    std::optional<std::vector<kernel::Call>> calls;  ///< Empty unless there is a CallRecorder.
};

template <class Function>
auto withKernel(Function&& function) {
    Kernel& kernel = sys::onlyOne<Kernel>();
    const std::lock_guard guard(kernel.mutex);
    return function(kernel);
}

template <class Record>
Record receive(Input input) {
    Record record;
    std::memcpy(&record, input.data(), sizeof record);
    return record;
}

template <class Record>
KernexReturn answer(Output output, const Record& record) {
    std::memcpy(output.data(), &record, sizeof record);
    return kKernexSuccess;
}

template <auto reply>
KernexReturn answerFixed(Kernel& kernel, Client&, Input, Output output) {
    return answer(output, kernel.controls.replies.*reply);
}

KernexReturn readProfileControl(Kernel& kernel, Client&, Input input, Output output) {
    if (receive<KernelProfileControl>(input).request != KernelProfileControl::kReadState) {
        return kKernexBadArgument;
    }
    return answer(output, kernel.controls.replies.profileControl);
}

KernexReturn performanceRequest(Kernel& kernel, Client&, Input input, Output output) {
    using enum KernelPerformanceRequest::Operation;
    const auto request = receive<KernelPerformanceRequest>(input);
    KernelPerformanceState& state = kernel.controls.replies.performanceState;
    switch (request.operation) {
        case SwitchConsistentMode: state.consistentMode = request.argument != 0; return answer(output, state);
        case SetLevel:
            if (!state.consistentMode || request.argument >= kPerformanceLevelCount) {
                return kKernexBadArgument;
            }
            state.level = request.argument;
            return answer(output, state);
        case ReadState:
            answer(output, state);
            state.maintained |= request.argument != 0;
            return kKernexSuccess;
        case ReadMapping: return answer(output, kernel.controls.replies.performanceMapping);
    }
    return kKernexBadArgument;
}

// Several connections may assert a performance level at the same time, but not different levels.
KernexReturn performanceAssertion(Kernel& kernel, Client& client, Input input, Output output) {
    const auto request = receive<KernelPerformanceAssertion>(input);
    const bool release = request.level == KernelPerformanceAssertion::kRelease;
    if (request.version != KernelPerformanceAssertion{}.version ||
        (release ? !client.holdsAssertion : request.level >= kPerformanceLevelCount)) {
        return kKernexBadArgument;
    }
    if (!release) {
        uint8_t& level = kernel.controls.replies.performanceState.level;
        const auto heldByOther = [&](const auto& other) {
            return &other.second != &client && other.second.holdsAssertion;
        };
        if (level != request.level && std::ranges::any_of(kernel.clients, heldByOther)) {
            return kKernexExclusiveAccess;
        }
        level = request.level;
    }
    client.holdsAssertion = !release;
    return answer(output, request);
}

KernexReturn createDeadlineProfile(Kernel& kernel, Client& client, Input input, Output output) {
    auto profile = receive<KernelDeadlineProfile>(input);
    profile.identifier = client.deadlineProfiles.emplace_back(++kernel.lastDeadlineProfile);
    profile.token = uint64_t{profile.identifier} << 32 | profile.executionSize;
    return answer(output, profile);
}

KernexReturn destroyDeadlineProfile(Kernel&, Client& client, Input input, Output) {
    const uint32_t identifier = receive<KernelDeadlineProfile>(input).identifier;
    return std::erase(client.deadlineProfiles, identifier) != 0 ? kKernexSuccess : kKernexBadArgument;
}

struct StructMethod {
    KernelMethod selector;
    size_t inputSize;
    size_t outputSize;
    KernexReturn (*perform)(Kernel&, Client&, Input, Output);
};

constexpr StructMethod kStructMethods[] = {
    {kKernelMethodCoreConfig, 0, sizeof(ZQVGPUCoreConfig), answerFixed<&kernel::Replies::coreConfig>},
    {kKernelMethodDriverInfo, 0, sizeof(KernelDriverInfo), answerFixed<&kernel::Replies::driverInfo>},
    {kKernelMethodProfileControl, sizeof(KernelProfileControl), sizeof(KernelProfileControl), readProfileControl},
    {kKernelMethodPerformanceState, sizeof(KernelPerformanceRequest), sizeof(KernelPerformanceState),
     performanceRequest},
    {kKernelMethodCreateDeadlineProfile, sizeof(KernelDeadlineProfile), sizeof(KernelDeadlineProfile),
     createDeadlineProfile},
    {kKernelMethodDestroyDeadlineProfile, sizeof(KernelDeadlineProfile), 0, destroyDeadlineProfile},
    {kKernelMethodPerformanceAssertion, sizeof(KernelPerformanceAssertion), sizeof(KernelPerformanceAssertion),
     performanceAssertion},
    {kKernelMethodPoolStatistics, 0, sizeof(KernelPoolStatistics), answerFixed<&kernel::Replies::poolStatistics>},
    {kKernelMethodTlbStatistics, 0, sizeof(KernelTlbStatistics), answerFixed<&kernel::Replies::tlbStatistics>},
};

template <class Perform>
KernexReturn call(KernexConnect connect, uint32_t selector, Input input, Perform&& perform) {
    return withKernel([&](Kernel& kernel) {
        const auto failure = kernel.controls.failures.find(selector);
        KernexReturn result = failure != kernel.controls.failures.end() ? failure->second : kKernexSuccess;
        const auto client = kernel.clients.find(connect);
        if (client == kernel.clients.end()) {
            result = kKernexNoDevice;
        } else if (result == kKernexSuccess) {
            result = perform(kernel, client->second);
        }
        if (kernel.calls) {
            kernel.calls->push_back({selector, {input.begin(), input.end()}, result});
        }
        return result;
    });
}

}  // namespace

const char* KernexErrorString(KernexReturn code) {
    switch (code) {
        case kKernexSuccess: return "success";
        case kKernexError: return "general error";
        case kKernexNoDevice: return "no such device";
        case kKernexNotPrivileged: return "privilege violation";
        case kKernexBadArgument: return "invalid argument";
        case kKernexExclusiveAccess: return "held by another client";
        case kKernexUnsupported: return "unsupported method";
        default: return "unknown error";
    }
}

std::unique_ptr<KernexConnection> KernexServiceOpen(uint32_t port) {
    return withKernel([&](Kernel& kernel) {
        std::unique_ptr<KernexConnection> connection;
        if (port == kKernexAcceleratorPort && !kernel.controls.refuseConnections) {
            connection.reset(new KernexConnection);
            kernel.clients.try_emplace(connection.get());
        }
        return connection;
    });
}

KernexConnection::~KernexConnection() {
    withKernel([&](Kernel& kernel) { kernel.clients.erase(this); });
}

KernexReturn KernexConnectCallStructMethod(KernexConnect connect, uint32_t selector, Input input, Output output) {
    return call(connect, selector, input, [&](Kernel& kernel, Client& client) {
        const auto method = std::ranges::find(kStructMethods, selector, &StructMethod::selector);
        if (method == std::end(kStructMethods)) {
            return kKernexUnsupported;
        }
        if (input.size() != method->inputSize || output.size() != method->outputSize) {
            return kKernexBadArgument;
        }
        return method->perform(kernel, client, input, output);
    });
}

KernexReturn KernexConnectCallAsyncScalarMethod(KernexConnect connect, uint32_t selector,
                                                KernexNotificationPort* wakePort,
                                                const KernexAsyncReference& reference) {
    return call(connect, selector, {}, [&](Kernel&, Client& client) {
        if (selector != kKernelMethodRegisterNotifications) {
            return kKernexUnsupported;
        }
        if (!wakePort || !reference.callback) {
            return kKernexBadArgument;
        }
        client.registrations.push_back({wakePort->mailbox(), reference});
        return kKernexSuccess;
    });
}

std::unique_ptr<KernexNotificationPort> KernexNotificationPort::create(sys::WorkQueue& queue) {
    if (withKernel([](Kernel& kernel) { return kernel.controls.refusePorts; })) {
        return nullptr;
    }
    return std::unique_ptr<KernexNotificationPort>(new KernexNotificationPort(std::make_shared<Mailbox>(queue)));
}

KernexNotificationPort::~KernexNotificationPort() {
    const std::lock_guard guard(mailbox_->delivering);
    mailbox_->open = false;
}

namespace kernel {

Replies::Replies() {
    std::strcpy(driverInfo.features, "release");
    coreConfig.coreMask = {0xFF, 0};
    coreConfig.revision = GpuRevision::A0;
    coreConfig.gpuCoreCount = 8;
    coreConfig.corePairCount = 4;
    coreConfig.clusterCount = 2;
    coreConfig.coresPerCluster = 4;
    profileControl.settings = 0x0202;
    performanceState.maintained = 1;
    performanceMapping = {.minimum = 1, .middle = 3, .maximum = 5};
}

Replies replies() {
    return withKernel([](Kernel& kernel) { return kernel.controls.replies; });
}

void setReplies(const Replies& replies) {
    withKernel([&](Kernel& kernel) { kernel.controls.replies = replies; });
}

void failSelector(uint32_t selector, KernexReturn code) {
    withKernel([&](Kernel& kernel) { kernel.controls.failures[selector] = code; });
}

void refuseConnections(bool refuse) {
    withKernel([&](Kernel& kernel) { kernel.controls.refuseConnections = refuse; });
}

void refuseNotificationPorts(bool refuse) {
    withKernel([&](Kernel& kernel) { kernel.controls.refusePorts = refuse; });
}

void postNotification(int32_t result, uint64_t type, uint64_t value) {
    std::vector<Registration> receivers;
    withKernel([&](Kernel& kernel) {
        for (const auto& [connection, client] : kernel.clients) {
            receivers.insert(receivers.end(), client.registrations.begin(), client.registrations.end());
        }
    });
    for (const Registration& receiver : receivers) {
        const auto mailbox = receiver.mailbox.lock();
        if (!mailbox) {
            continue;
        }
        const auto delivery = makeRef<sys::WorkGroup>();
        delivery->async(mailbox->queue, [=, reference = receiver.reference] {
            if (const std::lock_guard guard(mailbox->delivering); mailbox->open) {
                reference.callback(reference.argument, result, type, value);
            }
        });
        delivery->wait();
    }
}

CallRecorder::CallRecorder() {
    withKernel([](Kernel& kernel) { kernel.calls.emplace(); });
}

CallRecorder::~CallRecorder() {
    withKernel([](Kernel& kernel) { kernel.calls.reset(); });
}

std::vector<Call> CallRecorder::calls(uint32_t selector) const {
    auto matching = withKernel([](Kernel& kernel) { return *kernel.calls; });
    std::erase_if(matching, [&](const Call& call) { return call.selector != selector; });
    return matching;
}

size_t openConnectionCount() {
    return withKernel([](Kernel& kernel) { return kernel.clients.size(); });
}

void reset() {
    withKernel([](Kernel& kernel) { kernel.controls = {}; });
}

}  // namespace kernel
}  // namespace nyxel
