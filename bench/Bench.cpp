#include "Bench.h"

#include <cstdio>
#include <cstring>

int main(int count, char** arguments) {
    const char* const wanted = count > 1 ? arguments[1] : "";
    for (const Bench& bench : Bench::All()) {
        if (bench.name.find(wanted) == std::string::npos) continue;
        std::printf("%-40s %.2f\n", bench.name.c_str(), bench.ratio());
        std::fflush(stdout);
    }
}
