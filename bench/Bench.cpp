#include "Bench.h"

#include <cstdio>
#include <cstring>

int main(int count, char** arguments) {
    const char* const wanted = count > 1 ? arguments[1] : "";
    bool isKnown = false;
    for (const Bench& bench : Bench::All()) {
        if (bench.name.find(wanted) == std::string::npos) continue;
        isKnown = true;
        std::printf("%-40s %.2f\n", bench.name.c_str(), bench.ratio());
        std::fflush(stdout);
    }
    if (!isKnown) std::fprintf(stderr, "No benchmark has that name.\n");
    return isKnown ? 0 : 1;
}
