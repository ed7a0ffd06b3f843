/*
 * Splits a command into one flat list of words and operators, or fails with a named error. The
 * Tokenizer ends a word at an unquoted blank or operator and lets take_character add the rest,
 * with the open quote and the unfinished word kept between calls. shell_tokens checks the text
 * before the Tokenizer sees it.
 */
#include "engine/policy/shell_tokens.h"

#include <string>
#include <utility>

#include "base/text/utf8.h"

namespace zelk::policy {
namespace {

// Longer forms first: the first that fits is taken.
constexpr std::string_view kOperators[]{"&>>", "<<<", "&>", "<<", "<&", "<>", ">>", ">|", ">&", "<",
                                        ">",   "&&",  "||", "&",  "|",  "(",  ")",  ";",  "{",  "}"};

class Tokenizer {
public:
    explicit Tokenizer(std::string_view text) : text_(text) {}

    Result<Texts> run() {
        while (at_ < text_.size()) {
            char c = text_[at_];
            if (quote_ == 0 && (c == ' ' || c == '\t' || c == '\n')) {
                end_word();
                ++at_;
            } else if (quote_ != 0 || !take_operator()) {
                TRY(take_character(c));
            }
        }
        if (quote_ != 0) return fail("UnbalancedQuote");
        end_word();
        return std::move(tokens_);
    }

private:
    bool continues_line(size_t at) const { return text_.substr(at, 2) == "\\\n"; }

    // Where the operator ends that starts here; a continued line may part its characters.
    size_t match(std::string_view form) const {
        // For `&`, a continued line and `> y`, the form `&>>` fails at the blank and `&>` fits. 0
        // can mean "no fit", as a fit ends behind at_.
        size_t at = at_;
        for (char c : form) {
            while (at != at_ && continues_line(at)) at += 2;
            if (at >= text_.size() || text_[at] != c) return 0;
            ++at;
        }
        return at;
    }

    bool take_operator() {
        if (!std::string_view("&<>|(){};").contains(text_[at_])) return false;
        for (std::string_view form : kOperators) {
            size_t end = match(form);
            if (end == 0) continue;
            end_word();
            tokens_.emplace_back(form);
            at_ = end;
            return true;
        }
        return false;
    }

    Result<void> take_character(char c) {
        if (c == '\\' && quote_ != '\'') {
            if (at_ + 1 == text_.size()) return fail("MalformedEscape");
            char next = text_[at_ + 1];
            // A continued line leaves in_word_ as it was: it joins `a` and `b` within a word, and
            // between blanks makes no empty one.
            if (next != '\n') {
                in_word_ = true;
                if (quote_ == '"' && !std::string_view("\"$\\`").contains(next)) word_ += '\\';
                word_ += next;
            }
            at_ += 2;
            return {};
        }
        // Set for a quote too, so that `''` becomes an empty token.
        in_word_ = true;
        // With no quote open, quote_ is 0, which a NUL byte would equal; check_shell_text has
        // refused those.
        if (c == quote_) {
            quote_ = 0;
        } else if (quote_ == 0 && (c == '\'' || c == '"')) {
            quote_ = c;
        } else {
            word_ += c;
        }
        ++at_;
        return {};
    }

    void end_word() {
        if (!in_word_) return;
        in_word_ = false;
        tokens_.push_back(std::exchange(word_, {}));
    }

    std::string_view text_;
    size_t at_ = 0;
    char quote_ = 0;  // the one that is open
    bool in_word_ = false;
    std::string word_;
    Texts tokens_;
};

}  // namespace

Result<void> check_shell_text(std::string_view command) {
    if (command.contains('\0')) return fail("EmbeddedNul");
    if (!is_utf8(command)) return fail("InvalidUtf8");
    return {};
}

Result<Texts> shell_tokens(std::string_view command) {
    TRY(check_shell_text(command));
    return Tokenizer(command).run();
}

}  // namespace zelk::policy
