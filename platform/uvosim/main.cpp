// uvosim VERB PLACE ...: the control program of simulated controllers.
#include <iostream>
#include <stdexcept>

#include "platform/uvosim/uvosim.h"

int main(int count, char** words) {
    try {
        std::cout << uvosim::control({words + 1, words + count});
        return 0;
    } catch (const std::invalid_argument& wrong) {
        std::cerr << "uvosim: " << wrong.what() << '\n';
        return 2;
    } catch (const std::exception& failure) {
        std::cerr << "uvosim: " << failure.what() << '\n';
        return 1;
    }
}
