// The processor time of some work in a benchmark. The quickest of all rounds counts: on a busy machine the others tell of its other work.
#pragma once
#include <time.h>

#include <algorithm>

struct Quickest {
    template <class Work>
    void run(Work&& work) {
        const double start = now();
        work();
        microseconds = std::min(microseconds, now() - start);
    }

    double microseconds = 1e12;

private:
    static double now() {
        timespec time;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return 1e6 * static_cast<double>(time.tv_sec) + 1e-3 * static_cast<double>(time.tv_nsec);
    }
};
