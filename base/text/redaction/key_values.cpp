/*
 * Finds values that stand behind sensitive names in free text and puts a mask in their place.
 * redact_key_values walks the text and asks sensitive_value_at wherever a key may start; that
 * reads key, separator and value, and drops the candidate at the first test that speaks against a
 * secret. Values without quotes go through more tests than quoted ones, since code and prose look
 * like them. displayed_arguments does the same for JSON: it masks strings by their member's key
 * and sends the other strings through the text redaction. Nothing is kept between calls, and the
 * spans are byte offsets into the caller's text.
 */
#include "base/text/redaction/key_values.h"

#include <algorithm>
#include <optional>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/redaction/secrets.h"

namespace zelk {
namespace {

constexpr std::string_view kMask = "[redacted]";
// A longer key is no key at all, which bounds the scan at each position. The limit for strings
// holds for each string in the JSON, not for the whole.
constexpr size_t kMostKeyBytes = 64, kMostStringBytes = 4096;

// Where the name ends that the text begins with, such as "this.token".
size_t name_end(std::string_view text) {
    const auto is_name = [](char c) { return is_word_byte(c) || std::string_view(".:?").contains(c); };
    return static_cast<size_t>(std::ranges::find_if_not(text, is_name) - text.begin());
}

// Without a sign in the name, npos + 1 wraps to 0 and the whole name is returned.
std::string_view last_name(std::string_view name) { return name.substr(name.find_last_of(".:") + 1); }

// A token may be a word of some text, too: nothing else that is secret is called so, nor is "api_token".
bool is_token_key(std::string_view key) {
    // This tests only what the key lacks, so the answer means something just for keys that have
    // passed may_hold_secret.
    const std::string lower = lower_ascii(key);
    return std::ranges::none_of(
        std::initializer_list<std::string_view>{"pass", "secret", "key", "api", "auth"},
        [&](std::string_view part) { return lower.contains(part); });
}

// "new_password", "user.password", "userPassword"
bool has_words(std::string_view name) {
    // Digits make it more likely a password than a variable's name, so "myPassword1" doesn't
    // count.
    if (std::ranges::any_of(name, is_digit)) return false;
    // The first and the last byte are left out: a sign there parts no words.
    for (size_t at = 1; at + 1 < name.size(); ++at)
        if (std::string_view("_.:").contains(name[at]) || (is_upper(name[at]) && is_lower(name[at - 1])))
            return true;
    return false;
}

bool is_key_byte(unsigned char c) { return is_letter_or_digit(c) || c == '.' || c == '-' || c == '_'; }

// The quote that stands there: ", ', ` or, as inside a JSON string, \", and \\\" in one within that.
std::string_view quote_at(std::string_view text, size_t at) {
    std::string_view rest = text.substr(std::min(at, text.size()));
    const size_t sign = rest.substr(0, 4).find('"');
    // Only backslashes may stand before the sign. The quote is returned with them, so its size
    // tells how deep the text is nested: 1, 2 for \" and 4 for \\\".
    if (sign != rest.npos && rest.find_first_not_of('\\') == sign) return rest.substr(0, sign + 1);
    if (!rest.empty() && std::string_view("'`").contains(rest[0])) return rest.substr(0, 1);
    return {};
}

// Where the value that starts there ends. `quote`: what opened it.
size_t value_end(std::string_view text, size_t at, std::string_view quote) {
    if (quote.empty()) return std::min(text.find_first_of("\t\n\r \"',;\\]}", at), text.size());
    // Text in text has twice the backslashes before its quotes: those with more than `quote` belong to the
    // value.
    for (; at < text.size() && text[at] != '\n'; ++at) {
        const size_t start = at;
        while (at < text.size() && text[at] == '\\') ++at;
        if (text.substr(at).starts_with(quote.back()) &&
            (at - start) % (2 * quote.size()) == quote.size() - 1)
            return at - (quote.size() - 1);
    }
    // When the text ends in backslashes, the inner loop reaches its end and ++at steps one past
    // it.
    return std::min(at, text.size());
}

// What stands before it in its line, or the end of that. `quote`: what ends the text, if the line stands in
// JSON.
struct Line {
    std::string_view before, quote;
};
// Looks back at most 1024 bytes, so a long line costs no more than that for each key.
Line line_before(std::string_view text, size_t at) {
    constexpr size_t kFar = 1024;
    constexpr std::string_view kDeepest = "\\\\\\\"";
    std::string_view line = text.substr(at - std::min(at, kFar), std::min(at, kFar));
    line.remove_prefix(line.rfind('\n') + 1);
    if (const size_t written = line.rfind("\\n"); written != line.npos) {  // \n, or \\n in text in text
        // Counts the backslashes before the written \n, which give the quote around the line: none
        // means a plain ", one means \", three mean \\\".
        const size_t deep = written - (line.substr(0, written).find_last_not_of('\\') + 1);
        return {line.substr(written + 2),
                kDeepest.substr(kDeepest.size() - 1 - std::min(deep, kDeepest.size() - 1))};
    }
    // The last member before the position may hold it: in {"cmd": "export TOKEN=x"}, "export "
    // stands before the key and the string is still open. It counts only if value_end finds no
    // closing quote up to the position.
    if (const size_t sign = line.rfind("\":"); sign != line.npos) {
        const size_t start = std::min(line.find_first_not_of(' ', sign + 2), line.size());
        const std::string_view quote = quote_at(line, start);
        if (quote.ends_with('"') && value_end(line, start + quote.size(), quote) == line.size())
            return {line.substr(start + quote.size()), quote};
    }
    return {line, {}};
}

// Whether the name behind it ends a path, as in "images/my-secret:latest".
bool is_in_path(std::string_view before) {
    while (!before.empty() && is_key_byte(before.back())) before.remove_suffix(1);
    return before.ends_with('/');
}

// What a value is part of, up to the end of its line or of the text that the line stands in: `echo "token =
// x"`.
std::string_view line_from(std::string_view text, size_t at, const Line& holds) {
    std::string_view line = text.substr(at, std::min(text.find('\n', at), text.find("\\n", at)) - at);
    if (!holds.quote.empty()) line = line.substr(0, value_end(line, 0, holds.quote));
    // An odd number of quotes before the key means that one is still open, so the next of its kind
    // ends the text around the value.
    for (const char quote : {'"', '\''})
        if (std::ranges::count(holds.before, quote) % 2) line = line.substr(0, line.find(quote));
    return trim(line, " \t\r\\");
}

// Up to the next blank, without the signs that end a list or a statement. Behind "TOKEN=word;" may stand a
// command.
size_t word_end(std::string_view text, size_t at, std::string_view separator, std::string_view quote) {
    const std::string_view ends = separator == "=" ? " \t\r\n;" : " \t\r\n";
    size_t end = at;
    while (end < text.size() && !ends.contains(text[end]) && !text.substr(end).starts_with("\\n")) ++end;
    // The word must not run over the end of the JSON string in which its line stands.
    if (!quote.empty()) end = value_end(text.substr(0, end), at, quote);
    while (end > at && std::string_view(",;)]}\\").contains(text[end - 1])) --end;
    return end;
}

// Whether a value without quotes is code or begins a sentence: "args[2]", "next()", "Permission denied". A
// secret is one word, and has digits or ends its line. `rest`: the line from the value on.
bool is_code(std::string_view key, std::string_view separator, std::string_view rest) {
    // The separator holds the blanks behind it, so "password = x" is spaced and a statement,
    // "password: x" only spaced, and "password=x" neither. Spaced values are more often code or
    // prose.
    const bool is_spaced = separator.ends_with(' '), is_statement = is_spaced && separator.contains('=');
    // A comma at the end, or a first semicolon that is also the last byte, marks a line of code.
    if (is_statement && (rest.ends_with(',') || rest.find(';') == rest.size() - 1)) return true;
    const size_t start = is_spaced ? std::min(rest.find_first_not_of("&*@!-$"), rest.size()) : 0;
    const std::string_view name = rest.substr(start, name_end(rest.substr(start))),
                           behind = rest.substr(start + name.size());
    const size_t bracket = behind.empty() ? behind.npos : std::string_view("([{<").find(behind[0]);
    // A bracket behind a name reads as a call or an index: in "args[2]" the closing one ends the
    // line. In "ab(c)d1" a letter follows it, so that isn't taken for code here.
    if (bracket != behind.npos && (is_spaced || !name.empty())) {
        const size_t close = behind.find(")]}>"[bracket]);
        if (close == behind.npos)  // text.split('\n'), of which the line end is written out
            return behind.find_first_of("\"'") != behind.npos ||
                   std::string_view("([{,").contains(behind.back());
        const bool is_type = is_spaced && behind.starts_with('[');  // map[string]int{}
        return is_type || close + 1 == behind.size() || !is_letter_or_digit(behind[close + 1]);
    }
    const std::string_view word = rest.substr(0, rest.find(' ')), next = trim(rest.substr(word.size()));
    // What looks drawn is a secret whatever stands around it, so this comes before the tests on
    // single words.
    if (is_drawn(word)) return false;
    const bool ends_item = word.ends_with(',') || word.ends_with(')');
    // Keys such as "token" are common in prose and parsers, so an ordinary word behind them counts
    // as a secret only after a bare "=", and not with "," or ")" at its end.
    if (word.ends_with(':') || (is_token_key(key) && (separator != "=" || ends_item))) return true;
    if (!is_spaced || name.empty() || std::ranges::any_of(word, is_digit)) return false;
    const bool is_member =
        name.contains('.') && std::ranges::any_of(name, [](char c) { return is_upper(c) || c == '_'; });
    // One word that ends its line is taken for a secret, even before a # comment, while
    // "Permission denied" goes on and is prose.
    const bool ends_line = next.empty() || next.starts_with('#') || word.ends_with(';');
    return !ends_line || ends_item || (is_statement && is_member);
}

// "token_type", "tokenizer", "password_file", "NOPASSWD" say something of secrets, but none.
bool is_about(std::string_view key) {
    // The first two parts count anywhere in the key, the others only at its end: "token_type" is
    // about a token, "type_token" may be one.
    const std::string lower = lower_ascii(key);
    return lower.contains("tokeniz") || lower.contains("nopass") ||
           std::ranges::any_of(
               std::initializer_list<std::string_view>{"type", "endpoint", "count", "limit", "length", "name",
                                                       "field", "supported", "file", "path", "stdin", "ref",
                                                       "uri", "existingsecret"},
               [&](std::string_view end) { return lower.ends_with(end); });
}

// "pass", "db_pass", "dbPass": may be a test's result, too.
bool is_pass(std::string_view key) {
    return key == "pass" || key.ends_with("_pass") || key.ends_with("Pass");
}

// Besides sensitive keys: those whose values say it, and "pass" beside a user.
bool may_hold_secret(std::string_view text, size_t at, std::string_view key) {
    // "user" within the 64 bytes before makes "pass" a login's: "user=ann pass=word" qualifies,
    // "12 pass: 3" doesn't.
    constexpr size_t kFar = 64;
    return is_sensitive_key(key) || key == "auth" || key.ends_with("_KEY") ||
           (at > 0 && text[at - 1] == ';' && equal_ignoring_case(key, "pwd")) ||  // Uid=me;Pwd=word
           (is_pass(key) &&
            lower_ascii(text.substr(at - std::min(at, kFar), std::min(at, kFar))).contains("user"));
}

bool is_secret_of(std::string_view key, std::string_view value) {
    constexpr size_t kLeastLogin = 8, kLeastKey = 16;
    // "auth" has many uses, so the value must have 8 bytes or more and decode from Base64 to
    // something with a colon.
    if (key == "auth")  // "auth": "bmFtZTp3b3Jk", as Docker keeps it
        return value.size() >= kLeastLogin && from_base64(value).value_or("").contains(':');
    // A key that is known only by its "_KEY" needs a drawn value of 16 bytes or more, so
    // "SORT_KEY=name" stays readable.
    return !key.ends_with("_KEY") || is_sensitive_key(key) || (value.size() >= kLeastKey && is_drawn(value));
}

// "max_tokens: 4096", "kLongestSecret = 512"; a PIN is a password's.
bool is_count(std::string_view key, std::string_view value) {
    const std::string lower = lower_ascii(key);
    // Behind "tokens" a number of any length is a count. Otherwise it must be short: "secret=512"
    // is a count, and so is "password=123", but "password=1234" is kept as a secret.
    return value.find_first_not_of("0123456789.,kM^~)") == value.npos &&
           (lower.ends_with("tokens") || value.size() < (lower.contains("pass") ? 4 : 6));
}

// What stands between a key and the start of its value or the quote before that: "= ", ": ", "=> ".
std::optional<ValueSpan> separator_at(std::string_view text, size_t at, bool is_quoted) {
    // `start` moves to the separator's own sign, past "]" or "value", and the span runs from there
    // to the value. Line feeds aren't skipped, so a key at the end of its line gets no value from
    // the next one.
    size_t start = std::min(text.find_first_not_of(" \t", at), text.size());
    // config["password"] = "word", <add key="password" value="word"/>
    if (is_quoted && text.substr(start).starts_with("] =")) start += 2;
    if (is_quoted && text.substr(start).starts_with("value=")) start += 5;
    const std::string_view rest = text.substr(start);
    if (rest.empty() || !std::string_view(is_quoted ? "=:," : "=:").contains(rest[0])) return std::nullopt;
    if (rest.starts_with("::")) return std::nullopt;  // Token::new
    // "=>" needs two bytes, since ">" is not among the signs that are skipped.
    const size_t end =
        text.find_first_not_of("= \t", start + (rest.starts_with("=>") ? 2 : 1));  // also := and ==
    return end == text.npos ? std::nullopt : std::optional(ValueSpan{start, end});
}

// Past what may stand before a text in code: password: str = "word", b"word"
size_t text_start(std::string_view text, size_t at, bool may_have_type) {
    const auto past_letters = [&](size_t from) {
        // At most two prefix letters, and only directly before a quote; otherwise the position
        // stays, so that a bare value keeps its first letters.
        const size_t end = std::min(text.find_first_not_of("bBfFLrRuU@$", from), text.size());
        return end - from <= 2 && !quote_at(text, end).empty() ? end : from;
    };
    // The first of these signs must be "= " with a quoted text behind it. In password: str =
    // "word" that leads past the type, which would be taken for the value otherwise.
    const size_t type = text.substr(at, kMostKeyBytes).find_first_of("=,;(){\"'\n\\");
    if (may_have_type && type != text.npos && text.substr(at + type).starts_with("= "))
        if (const size_t start = past_letters(at + type + 2); !quote_at(text, start).empty()) return start;
    return past_letters(at);
}

// <password>word</password>
std::optional<ValueSpan> element_at(std::string_view text, size_t start, size_t end) {
    if (start == 0 || text[start - 1] != '<' || !is_sensitive_key(text.substr(start, end - start)))
        return std::nullopt;
    // The element must close on the same line and hold something; for <password></password> there
    // is no span.
    const size_t last = text.find_first_of("<\n", end + 1);
    return last != text.npos && last > end + 1 && text.substr(last).starts_with("</")
               ? std::optional(ValueSpan{end + 1, last})
               : std::nullopt;
}

std::string displayed_string(std::string_view text) {
    // Both passes run before the cut: a secret cut in two might no longer be recognized.
    std::string shown = redact_key_values(redact_secrets(text));
    if (shown.size() <= kMostStringBytes) return shown;
    std::string cut = cut_end(shown, kMostStringBytes, "");
    // The number comes from what cut_end really kept. The note is added on top of the 4096 bytes.
    return cut + "…[" + std::to_string(shown.size() - cut.size()) + " more bytes]";
}

void write_displayed(json::Writer& out, json::Value value) {
    switch (value.kind()) {
        case json::Kind::object:
            out.begin_object();
            for (auto [key, member] : value.members()) {
                out.key(key);
                // Only a string is masked as a whole. Numbers under such a key are written as they
                // are, and objects and arrays are walked, with their strings checked one by one.
                bool is_secret = member.is(json::Kind::string) && is_sensitive_key(key);
                // The cast gives both branches the type void, as the operator requires.
                is_secret ? void(out.value(kMask)) : write_displayed(out, member);
            }
            out.end_object();
            break;
        case json::Kind::array:
            out.begin_array();
            for (json::Value item : value.items()) write_displayed(out, item);
            out.end_array();
            break;
        case json::Kind::string: out.value(displayed_string(value.text())); break;
        default: out.raw(value.raw());
    }
}

}  // namespace

bool is_sensitive_key(std::string_view name) {
    // The small copy without signs serves the search for parts; the endings below are compared
    // with the name as written, where capitals matter.
    std::string lower = lower_ascii(name);
    std::erase_if(lower, [](char c) { return c == '-' || c == '_'; });  // "X-Api-Key", "api_key", "apiKey"
    if (is_one_of(lower, {"databaseurl", "mysqlpwd"})) return true;
    // In small letters, "pass" may be a test's result.
    if (name.ends_with("_PASS") || name.ends_with("_PWD") || name == "_auth") return true;
    // Parts count anywhere, so "max_tokens" and "tokenizer" are sensitive here as well.
    // sensitive_value_at sorts those out by the value and by is_about.
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"password", "passwd", "passphrase", "apikey", "secret",
                                                "token", "privatekey", "accesskey", "accountkey",
                                                "clientkeydata"},
        [&](std::string_view part) { return lower.contains(part); });
}

bool is_variable(std::string_view value) {
    constexpr size_t kLongestFormat = 5;  // "%3$s"
    if (value.starts_with('%')) return value.size() <= kLongestFormat;
    if (value.starts_with("{{") || value.starts_with("$(")) return true;
    std::string_view name = value.substr(std::min(value.find_first_not_of("$#"), value.size()));
    // Only closing braces may follow the name, and a colon rules it out: "${TOKEN}" is a variable,
    // "${TOKEN:word}" carries a value of its own.
    if (name.starts_with('{'))
        return name.find_first_not_of('}', name_end(name.substr(1)) + 1) == name.npos && !name.contains(':');
    // A password may begin with "$", too: "$TOKEN" and "$password" are variables, but "$hunter"
    // has small letters and no sensitive name.
    return value.starts_with('$') && std::ranges::all_of(name, is_word_byte) &&
           (is_sensitive_key(name) || std::ranges::none_of(name, is_lower));
}

bool is_drawn(std::string_view text) {
    constexpr ptrdiff_t kLeast = 8, kLongestWord = 15, kLongestNumber = 3;
    for (auto at = text.begin(); at != text.end();) {
        // Splits each run of letters and digits into letters, digits and a rest. A word has no
        // rest, at most 3 digits and an ordinary use of capitals: "password123" is one. In
        // "a1b2c3d4" letters follow the first digit, and its 8 bytes are enough to count as drawn.
        const auto digits = std::find_if_not(at, text.end(), is_letter);
        const auto behind = std::find_if_not(digits, text.end(), is_digit);
        const auto end = std::find_if_not(behind, text.end(), is_letter_or_digit);
        const auto letters = digits - at, capitals = std::count_if(at, digits, is_upper);
        const bool is_word =
            behind == end && end - digits <= kLongestNumber &&
            (capitals == 0 || capitals == letters ? letters <= kLongestWord : capitals <= letters / 3);
        if (end - at >= kLeast && !is_word) return true;
        at = std::find_if(end, text.end(), is_letter_or_digit);
    }
    return false;
}

bool is_everyday_value(std::string_view key, std::string_view value) {
    if (is_about(key)) return true;
    if (is_one_of(lower_ascii(value.substr(0, value.find(')'))),
                  {"null", "nil", "none", "undefined", "true", "false", "yes", "no", "on", "off", "string",
                   "str", "int", "bool", "bytes"}))
        return true;
    constexpr size_t kShort = 4;  // "[", "[&", "?"
    if (value.size() < kShort && std::ranges::none_of(value, is_letter_or_digit)) return true;
    if (value.starts_with('<') || is_variable(value)) return true;  // "<your token>", "</label>"
    const bool is_path = value.starts_with("./") || value.starts_with("~/") ||
                         (value.starts_with('/') && value.rfind('/') > 0);
    // A path is harmless only without a drawn part, as a key may contain slashes.
    if (is_path) return !is_drawn(value);
    const size_t end = name_end(value);
    const std::string_view name = value.substr(0, end), behind = value.substr(end);
    if (name.empty()) return false;
    // "password = user.password", "apiKey: process.env.API_KEY", "password: newPassword"
    return (behind.empty() || std::string_view("),&|").contains(behind[0])) && is_sensitive_key(name) &&
           (has_words(name) || lower_ascii(key).ends_with(lower_ascii(last_name(name))));
}

ValueSpan argument_at(std::string_view text, size_t at) {
    const size_t start = std::min(text.find_first_not_of(' ', at), text.size());
    const std::string_view quote = quote_at(text, start);
    if (quote.empty()) return {start, token_end(text, start)};
    const size_t behind = start + quote.size();
    // Without a blank before it, it may end what the command stands in: "`mysql -p` asks for it"
    if (start > 0 && text[start - 1] != ' ' && behind < text.size() &&
        std::string_view(" ,.:;)]}\\").contains(text[behind]))
        return {start, start};
    return {behind, value_end(text, behind, quote)};
}

std::optional<ValueSpan> sensitive_value_at(std::string_view text, size_t at) {
    std::string_view key_quote = quote_at(text, at);
    // The loop reads one byte more than a key may have, so a key that is too long shows in its
    // size and is dropped, not cut.
    size_t start = at + key_quote.size(), end = start;
    while (end < text.size() && end - start <= kMostKeyBytes && is_key_byte(text[end])) ++end;
    std::string_view key = text.substr(start, end - start);
    if (key.empty() || key.size() > kMostKeyBytes) return std::nullopt;
    if (!key_quote.empty() && quote_at(text, end) != key_quote) return std::nullopt;
    if (text.substr(end).starts_with('>')) return element_at(text, start, end);
    auto separator = separator_at(text, end + key_quote.size(), !key_quote.empty());
    if (!separator || !may_hold_secret(text, at, key)) return std::nullopt;

    // From here on the separator also covers a type or a text prefix, so `sign` is ":" or "=" only
    // if the value follows directly.
    separator->end = text_start(text, separator->end, text[separator->start] == ':');
    const Line line = line_before(text, at);
    const std::string_view sign = text.substr(separator->start, separator->end - separator->start),
                           before = line.before;
    if (sign == ":" && is_in_path(before)) return std::nullopt;
    if (sign.starts_with(',') &&  // define('DB_PASSWORD', 'word')
        (std::ranges::any_of(key, is_lower) || !trim(before).ends_with('(')))
        return std::nullopt;
    const std::string_view quote = quote_at(text, separator->end);
    start = separator->end + quote.size();
    // The tests see at most 256 bytes of the value. The span returned is measured again in the
    // whole text, so a longer value is masked to its end.
    constexpr size_t kFar = 256;  // says enough of it; the next key may stand just behind
    const std::string_view near = text.substr(0, start + kFar);
    // With no opening sign before the key, the value has the line to itself and may contain
    // commas: password=ab,cd is masked whole. Inside a list or a quoted text it ends at the comma.
    const bool is_line = quote.empty() && before.find_first_of("\"'`([{<,;") == text.npos;
    const auto end_in = [&](std::string_view part) {
        return is_line ? word_end(part, start, sign, line.quote) : value_end(part, start, quote);
    };
    const std::string_view value = near.substr(start, end_in(near) - start);
    // These tests hold for quoted and bare values alike. The last one leaves a masked value alone,
    // so a text may be redacted twice. From here on the value has at least two bytes, which makes
    // value[0] valid below.
    if (value.size() < 2 || is_count(key, value) || is_about(key) || is_variable(value) ||
        !is_secret_of(key, value) || equal_ignoring_case(text.substr(start, kMask.size()), kMask))
        return std::nullopt;
    if (sign == "=" && quote == "`") return std::nullopt;       // what a command prints
    if (value.starts_with("-----BEGIN ")) return std::nullopt;  // a secret by itself, of many lines
    if (sign.starts_with("==") && is_token_key(key) && !is_drawn(value)) return std::nullopt;
    if (!quote.empty()) {
        // With an odd number of such quotes before the key, this one closes the text that holds
        // the key and opens no value.
        const bool ends_text = key_quote.empty() && !is_letter_or_digit(value[0]) &&  // "Password: "
                               std::ranges::count(before, quote.back()) % 2;
        return ends_text ? std::nullopt : std::optional(ValueSpan{start, end_in(text)});
    }
    // "password":{"type":"string"}, config["password"] = word
    const bool is_object = sign == ":" && std::string_view("{[").contains(value[0]);
    if (is_object || (!key_quote.empty() && sign.contains('='))) return std::nullopt;
    if (!key_quote.empty() && is_token_key(key) && std::ranges::all_of(value, is_digit))
        return std::nullopt;  // "token_expires_at":1700000000
    const std::string_view rest = line_from(near, start, line);
    // Functions, tests' results and lists have none.
    if (sign.starts_with("=>") || sign.starts_with("==") || sign.starts_with(',') || is_pass(key) ||
        is_everyday_value(key, value) || is_code(key, sign, rest))
        return std::nullopt;
    return ValueSpan{start, end_in(text)};
}

std::string redact_key_values(std::string_view text) {
    std::string result;
    size_t copied = 0;
    for (size_t at = 0; at < text.size();) {
        // A key starts only behind a byte that can't be part of one, so "my_token" is tried from
        // "m" and not again from "token". Quotes and backslashes may open a quoted key.
        bool starts = (at == 0 || !is_key_byte(text[at - 1])) &&
                      (is_key_byte(text[at]) || text[at] == '"' || text[at] == '\'' || text[at] == '\\');
        auto secret = starts ? sensitive_value_at(text, at) : std::nullopt;
        if (!secret) {
            ++at;
            continue;
        }
        result.append(text.substr(copied, secret->start - copied)).append(kMask);
        // Goes on behind the value, so nothing in it is read as a key. `copied` marks where the
        // text begins that isn't in the result yet; quotes around the value are kept.
        at = copied = secret->end;
    }
    return result.append(text.substr(copied));
}

std::string displayed_arguments(std::string_view arguments_json) {
    // The depth limit also bounds the recursion in write_displayed.
    auto arguments = json::Document::parse(std::string(arguments_json), {.max_depth = 64});
    if (!arguments || !arguments->root().is(json::Kind::object)) return {};
    std::string shown;
    json::Writer out(shown);
    write_displayed(out, arguments->root());
    return shown;
}

}  // namespace zelk
