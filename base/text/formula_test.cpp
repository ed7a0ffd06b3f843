/*
 * Compares what math_text() gives with the exact text expected, blanks included. A case often
 * combines several commands, so a change to one rule of convert() can break cases that seem to be
 * about something else.
 */
#include "base/text/formula.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

// The expected blanks follow from the input: "1 & 2" gives two, as only the "&" is dropped, and
// "\text{if }" keeps its own beside the one that follows it. "x^y" stays "x^(y)" since kRaised has
// no "y", and the unfinished "\frac{a" gives "a/" because its second argument is empty.
TEST(Formula, ReadsAsText) {
    struct Case {
        std::string_view tex, text;
    };
    for (const Case& c : {Case{R"(\frac{a+b}{2} \leq \sqrt{ab})", "(a+b)/2 ≤ √(ab)"},
                          Case{R"(\sum_{i=0}^{10} x^y)", "∑ᵢ₌₀¹⁰ x^(y)"},
                          Case{R"(\left( \text{if } x \in \mathbb{R} \right))", "( if  x ∈ ℝ )"},
                          Case{R"(\alphabet \int\\ \frac{a)", "alphabet ∫; a/"},  // unknown, unfinished
                          Case{R"(\begin{cases} \hat{y} &= \dfrac{1}{n} \end{cases})", "y\u0302 = 1/n"},
                          Case{R"(\boxed{x^2} \in \mathcal{L})", "x² ∈ L"}, Case{"", ""},
                          Case{R"(S = \{1, 2\},\ \|x\| \leq 5\%)", "S = {1, 2}, ‖x‖ ≤ 5%"},
                          Case{R"(\hat y = \mathbb{E}[X] \\ \mathbb R)", "y\u0302 = E[X]; ℝ"},
                          Case{R"(x^\alpha \hat\theta)", "x^(α) θ\u0302"},
                          Case{R"(\int \mathrm d x + \frac{1}{2})", "∫ d x + 1/2"},
                          Case{R"(\mathbf\mu = \operatorname*{max}_i \text{5\%})", "μ = maxᵢ 5%"},
                          Case{R"(\displaystyle \Biggl\langle \mathit{ab} \Biggr\rangle)", "⟨ ab ⟩"},
                          Case{R"(\mathring{a} \bigm| \bm{x})", "å | x"},
                          Case{R"(\sqrt[3]{8} \sqrt[p]{x} 90^\circ X^\top)", "³√8 ^(p)√x 90° Xᵀ"},
                          Case{R"(\left\{\begin{array}{l} a \\[4pt] b \\ \end{array}\right.)", "{ a; b"},
                          Case{R"(A \xrightarrow{f} \underbrace{a+b}_n \tag{1})", "A f→ a+bₙ (1)"},
                          Case{R"(\begin{bmatrix}1 & 2 \\ 3 & 4\end{bmatrix})", "[1  2; 3  4]"},
                          Case{R"(a \not\in \binom{n}{k} \pmod{m})", "a ∈\u0338 C(n, k) (mod m)"}})
        EXPECT_EQ(math_text(c.tex), c.text) << c.tex;
}

}  // namespace
}  // namespace zelk
