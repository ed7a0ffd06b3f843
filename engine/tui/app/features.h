#pragma once
#include <memory>
#include <string>
#include <vector>

namespace zelk::tui {

struct Face;

// What a feature keeps for as long as the program runs: a file under watch, a wait for something. It brings
// its Wakers and Jobs along; nobody else knows of it.
class Feature {
public:
    virtual ~Feature() = default;
    virtual void follow() {}                         // whatever came; often
    virtual std::string news() const { return {}; }  // for the last row, in a few words
};

// All of them, as the program starts. One that only does something then keeps nothing.
std::vector<std::unique_ptr<Feature>> start_features(Face& face);

}  // namespace zelk::tui
