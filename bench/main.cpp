#include "bench/yardstick.h"

#include <map>
#include <string>
#include <vector>

namespace {

class Reporter : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context& context) override { return display_->ReportContext(context); }
    void Finalize() override { display_->Finalize(); }

    void ReportRuns(const std::vector<Run>& reports) override {
        std::vector<Run> runs = reports;
        for (Run& run : runs) {
            // The benchmark library would print this counter in seconds, because it is computed as an inverted rate.
            if (const auto cost = run.counters.find("memcpy_bytes"); cost != run.counters.end()) {
                cost->second.flags = benchmark::Counter::kDefaults;
            }
            compareWithOneThread(run);
        }
        display_->ReportRuns(runs);
    }

private:
    /// Reports how much faster several threads are than one, and how much more CPU time each iteration takes.
    void compareWithOneThread(Run& run) {
        if (run.aggregate_unit == benchmark::kPercentage || run.aggregate_name == "stddev") {
            return;
        }
        const Times times{run.GetAdjustedRealTime(), run.GetAdjustedCPUTime()};
        Times& one = oneThread_[run.run_name.function_name + run.run_name.args + run.aggregate_name];
        if (run.threads == 1) {
            one = times;
        } else if (one.real != 0) {
            run.counters["speed_up"] = one.real / times.real;
            run.counters["cpu_growth"] = times.cpu / one.cpu;
        }
    }

    struct Times {
        double real = 0;
        double cpu = 0;
    };
    std::map<std::string, Times> oneThread_;
    benchmark::BenchmarkReporter* display_ = benchmark::CreateDefaultDisplayReporter();  // Owned by the library.
};

}  // namespace

BENCHMARK(bench::peerMemcpy)->Name("peer/memcpy");

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) {
        return 1;
    }
    Reporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    benchmark::Shutdown();
}
