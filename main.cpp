#include <cstdio>

int main() {
    std::puts("zelk 0.0.20");
    return 0;
}
