// Benchmarks: each measures our code and a known tool in the same run and answers the ratio of their speeds,
// above 1 when ours is the faster.
//
//     BENCHMARK_RATIO("start-codes") { return Seconds(theirs) / Seconds(ours); }
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <functional>
#include <string>
#include <vector>

struct Bench {
    std::string name;
    std::function<double()> ratio;

    static std::vector<Bench>& All() {
        static std::vector<Bench> all;
        return all;
    }
    Bench(std::string benchName, std::function<double()> measure)
        : name(std::move(benchName)), ratio(std::move(measure)) {
        All().push_back(*this);
    }
};

#define BENCH_JOIN2(a, b) a##b
#define BENCH_JOIN(a, b) BENCH_JOIN2(a, b)
#define BENCHMARK_RATIO(name)                                                             \
    static double BENCH_JOIN(Measure, __LINE__)();                                        \
    static const Bench BENCH_JOIN(kBench, __LINE__)(name, BENCH_JOIN(Measure, __LINE__)); \
    static double BENCH_JOIN(Measure, __LINE__)()

/// The shortest of several runs, in seconds: what the machine can do when nothing else disturbs it.
template <class Action>
double Seconds(Action action, int runs = 5) {
    double best = 1e9;
    for (int i = 0; i < runs; ++i) {
        const auto start = std::chrono::steady_clock::now();
        action();
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

/// Processor time of the whole process: other programs hardly disturb it.
inline double GetProcessorSeconds() {
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}
inline double GetWallSeconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

/// How many times faster `ours` is. Both take turns, so that a busy machine slows both down; the shortest
/// runs count.
template <class Ours, class Theirs>
double CompareSpeed(Ours ours, Theirs theirs, double (*clock)() = GetWallSeconds, int rounds = 9) {
    double best[2] = {1e9, 1e9};
    const auto measure = [&](double& shortest, auto& action) {
        const double start = clock();
        action();
        shortest = std::min(shortest, clock() - start);
    };
    for (int i = 0; i < rounds; ++i) {
        measure(best[0], ours);
        measure(best[1], theirs);
    }
    std::printf("# %.1f ms against %.1f\n", best[0] * 1000, best[1] * 1000);
    return best[1] / best[0];
}
