#include "bench/yardstick.h"

#include <vector>

namespace {

/// The library would print the cost in memcpy bytes as seconds, because it is computed as an inverted rate.
class PlainCostReporter : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context& context) override { return display_->ReportContext(context); }
    void Finalize() override { display_->Finalize(); }

    void ReportRuns(const std::vector<Run>& reports) override {
        std::vector<Run> runs = reports;
        for (Run& run : runs) {
            if (const auto cost = run.counters.find("memcpy_bytes"); cost != run.counters.end()) {
                cost->second.flags = benchmark::Counter::kDefaults;
            }
        }
        display_->ReportRuns(runs);
    }

private:
    benchmark::BenchmarkReporter* display_ = benchmark::CreateDefaultDisplayReporter();  // The library owns it.
};

}  // namespace

BENCHMARK(bench::peerMemcpy)->Name("peer/memcpy");

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) {
        return 1;
    }
    PlainCostReporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    benchmark::Shutdown();
}
