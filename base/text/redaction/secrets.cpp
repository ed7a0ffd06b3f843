/*
 * Finds secrets in running text by their shape or by the words around them, and gives each one as
 * a start, a size and the name of a rule. next_secret walks over the bytes and asks secret_at at
 * each place where a secret may begin; that picks the finders by the first character, those for
 * known shapes before the general search for name and value. redact_secrets repeats this to the
 * end of the text. cut_before_secret and safe_cut serve callers that shorten a text, since half a
 * secret may no longer be recognized.
 */
#include "base/text/redaction/secrets.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/url.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

// What the keys of some fifty makers begin with; one with a dot goes on behind others.
struct Prefix {
    std::string_view text;
    // Goes with the finding into the trace; prefixes of key ids have a name of their own.
    std::string_view rule = "token";
};
// Upper case stands before lower case, as in ASCII. Within one letter the order is free for the
// search, and the first entry that fits wins.
constexpr Prefix kPrefixes[]{
    {"AGE-SECRET-KEY-"},
    {"AGPA", "key_id"},
    {"AIDA", "key_id"},
    {"AIza"},
    {"AKIA", "key_id"},
    {"ANPA", "key_id"},
    {"AROA", "key_id"},
    {"ASIA", "key_id"},
    {"ATATT3"},
    {"GOCSPX-"},
    {"PMAK-"},
    {"SG."},
    {"csk-"},
    {"dapi"},
    {"dckr_pat_"},
    {"dop_v1_"},
    {"dp.pt."},
    {"figd_"},
    {"gho_"},
    {"ghp_"},
    {"ghr_"},
    {"ghs_"},
    {"ghu_"},
    {"github_pat_"},
    {"glcbt-"},
    {"glpat-"},
    {"glrt-"},
    {"glsa_"},
    {"gsk_"},
    {"hf_"},
    {"hvs."},
    {"lin_api_"},
    {"nfp_"},
    {"npm_"},
    {"ntn_"},
    {"nvapi-"},
    {"pk_live_"},
    {"pplx-"},
    {"pypi-"},
    {"r8_"},
    {"rk_live_"},
    {"rk_test_"},
    {"sbp_"},
    {"shpat_"},
    {"sk-"},
    {"sk_live_"},
    {"sk_test_"},
    {"sntrys_"},
    {"tvly-"},
    {"whsec_"},
    {"xai-"},
    {"xapp-"},
    {"xoxa-"},
    {"xoxb-"},
    {"xoxe-"},
    {"xoxe."},
    {"xoxp-"},
    {"xoxr-"},
    {"xoxs-"},
    {"ya29."},
};
constexpr auto first_letter = [](const Prefix& prefix) { return prefix.text[0]; };
// equal_range in known_token_at looks entries up by their first letter, and would miss some if
// these were not in order.
static_assert(std::ranges::is_sorted(kPrefixes, {}, first_letter));

// For each byte of all that tools print.
constexpr auto kWordBytes = [] {
    std::array<bool, 256> bytes{};
    for (size_t c = 0; c < bytes.size(); ++c) bytes[c] = is_word_byte(static_cast<char32_t>(c));
    return bytes;
}();
// A byte from 0x80 on may be negative as a char, and would then index outside the table.
bool in_word(char c) { return kWordBytes[static_cast<unsigned char>(c)]; }

// What a token may be made of: no white space, quote, bracket or separator.
bool is_token_byte(char c) {
    // Bytes outside ASCII end a token too, such as those of a frame or of an ellipsis.
    return static_cast<unsigned char>(c) < 0x80 &&
           !std::string_view("\t\n\v\f\r \"'(),;<>[\\]`{|}").contains(c);
}

// Also behind a line end that is written as \n, as in JSON.
bool starts_word(std::string_view text, size_t at) {
    if (at == 0 || !is_word_byte(text[at - 1])) return true;
    // In "\tghp_" the t is a word byte, but the backslash before it makes the g a beginning.
    return at > 1 && text[at - 2] == '\\' && std::string_view("nrt").contains(text[at - 1]);
}

// Whether the program's name stands before it in its line, as far as one command reaches.
bool is_argument_of(std::string_view program, std::string_view text, size_t at) {
    // Bounds the work for each flag, however long the line is.
    constexpr size_t kFar = 4096;
    std::string_view before = text.substr(at - std::min(at, kFar), std::min(at, kFar));
    if (!before.contains(program)) return false;  // soon said, and true of most
    // A line end behind a backslash continues the command, so the search goes on to the one
    // before. If there is none, npos + 1 is 0 and nothing is removed.
    size_t line = before.rfind('\n');
    while (line != before.npos && line > 0 && before[line - 1] == '\\') line = before.rfind('\n', line - 1);
    before.remove_prefix(line + 1);
    // Only what stands behind the last separator belongs to this command: in "mysql x; tar -p" the
    // program is gone. An odd number of quotes behind the separator, or more closing than opening
    // brackets, means that it stood inside a string or a bracket, as in mysql -e "a; b" -p, and it
    // is passed over.
    for (const std::string_view end : {"&& ", "| ", "; "}) {
        const std::string_view behind = before.substr(std::min(before.rfind(end), before.size()));
        const auto count = [&](char sign) { return std::ranges::count(behind, sign); };
        const bool is_within = count('"') % 2 || count('\'') % 2 || count('`') % 2 || count(')') > count('(');
        if (!behind.empty() && !is_within) before = behind;
    }
    return before.contains(program);
}

// An empty range gives nothing, so what is found has at least one byte and a loop that goes on
// behind it moves forward.
std::optional<SecretSpan> span(size_t start, size_t end, std::string_view rule) {
    if (start >= end) return std::nullopt;
    return SecretSpan{start, end - start, rule};
}

// Prefixes must match in case, "bearer" need not. A prefix alone is not enough: is_drawn has to
// accept what follows it.
std::optional<SecretSpan> known_token_at(std::string_view text, size_t at) {
    std::string_view rest = text.substr(at);
    for (const Prefix& prefix : std::ranges::equal_range(kPrefixes, text[at], {}, first_letter)) {
        if (!rest.starts_with(prefix.text)) continue;
        // A dot belongs to the token only if its prefix has one. The full stop behind a ghp_ token
        // thus stays in the sentence.
        const auto is_part = [dotted = prefix.text.contains('.')](char c) {
            return is_word_byte(c) || c == '-' || (dotted && c == '.');
        };
        constexpr size_t kFar = 64;  // says enough of it; the next may stand just behind
        const std::string_view near = rest.substr(prefix.text.size(), kFar);
        // Only the first 64 bytes are judged, but the range takes in all that follow.
        if (is_drawn({near.begin(), std::ranges::find_if_not(near, is_part)}))
            return span(at, at + (std::ranges::find_if_not(rest, is_part) - rest.begin()), prefix.rule);
    }
    if (!starts_ignoring_case(rest, "bearer ")) return std::nullopt;
    // Seven is the length of "bearer ", which stays in the text; more blanks may follow.
    size_t start = std::min(text.find_first_not_of(' ', at + 7), text.size()), end = token_end(text, start);
    return is_drawn(text.substr(start, end - start)) ? span(start, end, "bearer") : std::nullopt;
}

// 123456789:AA…, as Telegram names a bot, in addresses behind "bot".
std::optional<SecretSpan> bot_token_at(std::string_view text, size_t at) {
    constexpr size_t kLeastDigits = 8, kLeast = 30;
    // In "/bot123456789:AA" the word begins with the b, so the digits would not be tried by
    // themselves. The range leaves "bot" out.
    const size_t start = text.substr(at).starts_with("bot") ? at + 3 : at;
    const size_t colon = std::min(text.find_first_not_of("0123456789", start), text.size());
    // Seven digits are too few: the colon has to stand at least eight places behind the start.
    if (colon < start + kLeastDigits || !text.substr(colon).starts_with(":AA")) return std::nullopt;
    size_t end = colon + 1;
    while (end < text.size() && (is_word_byte(text[end]) || text[end] == '-')) ++end;
    // The difference counts the colon, so at least 30 characters follow it, AA among them.
    return end - colon > kLeast ? span(start, end, "token") : std::nullopt;
}

// Three parts with dots between; the first two are objects.
std::optional<SecretSpan> web_token_at(std::string_view text, size_t at) {
    // Without this bound a long line of repeated "eyJ" would be searched to its end from each of
    // them.
    constexpr size_t kFirstPart = 1024;
    const size_t first = text.substr(at, kFirstPart).find('.');
    if (first == text.npos || !text.substr(at + first).starts_with(".eyJ")) return std::nullopt;
    size_t end = at, dots = 0;
    for (; end < text.size() && (is_word_byte(text[end]) || text[end] == '-' || text[end] == '.'); ++end)
        if (text[end] == '.' && ++dots > 2) return std::nullopt;
    // The third part may be empty; the two dots decide.
    return dots == 2 ? span(at, end, "web_token") : std::nullopt;
}

// With its first and last line, or as much as there is of it.
std::optional<SecretSpan> private_key_at(std::string_view text, size_t at) {
    constexpr std::string_view kBegin = "-----BEGIN ", kEnd = "-----END ", kKey = "PRIVATE KEY";
    if (!text.substr(at).starts_with(kBegin)) return std::nullopt;
    // Leaves 16 bytes for the kind of key, such as "RSA " or "ENCRYPTED ".
    const size_t key = text.substr(at, kBegin.size() + 16 + kKey.size()).find(kKey);
    if (key == text.npos) return std::nullopt;
    // Five dashes close the first line; the body begins behind them.
    const std::string_view body = text.substr(std::min(at + key + kKey.size() + 5, text.size()), 128);
    // A line end, written out or not, or a blank is what follows in a real key, as is the end of
    // the text. Anything else has to pass is_drawn.
    if (!body.empty() && !std::string_view("\r\n\\ ").contains(body[0]) && !is_drawn(body))
        return std::nullopt;  // code that looks for keys
    const size_t last = text.find(kEnd, at);
    // Searched from behind "-----END ", or its own dashes would be found. If the closing ones are
    // missing, the range runs to the end of the text.
    const size_t end = last == text.npos ? last : text.find("-----", last + kEnd.size());
    return span(at, end == text.npos ? text.size() : end + 5, "private_key");
}

std::optional<SecretSpan> header_at(std::string_view text, size_t at) {
    std::string_view rest = text.substr(at), rule;
    // These are the first letters of the four names in both cases.
    if (!std::string_view("acpsACPS").contains(text[at])) return std::nullopt;  // soon said of most words
    for (std::string_view name : {"cookie", "set-cookie", "authorization", "proxy-authorization"})
        if (starts_ignoring_case(rest, name)) rule = name;
    if (rule.empty()) return std::nullopt;
    // Its name may be a string of its own, as in JSON.
    const size_t name_end = at + rule.size();
    const size_t colon = std::min(text.find_first_not_of("\\\"'", name_end), text.size());
    if (colon == text.size() || text[colon] != ':') return std::nullopt;
    size_t start = std::min(text.find_first_not_of(" \t", colon + 1), text.size());
    // A name in quotes needs a value in quotes. The range begins behind the opening quote, so the
    // JSON around it stays whole.
    if (colon > name_end) {
        const size_t value = std::min(text.find_first_not_of("\\\"'", start), text.size());
        if (value == start) return std::nullopt;  // null, or a variable
        start = value;
    } else if (start > colon + 1 && text.substr(start).starts_with('`')) {
        ++start;
    }
    // Up to the end of the line, written out or not, or of the string that it stands in.
    constexpr std::string_view kEnds = "\r\n\"'`\\";
    // A value is judged by its first 256 bytes only, while its end is searched for in the whole
    // text.
    constexpr size_t kLongestName = 256;
    const bool is_cookie = rule.contains("cookie");
    const std::string_view near = text.substr(start, kLongestName);
    // A cookie needs a "=" before its value ends. If neither is found both are npos, and the
    // comparison holds as well.
    if (is_cookie && near.find('=') >= near.find_first_of(kEnds)) return std::nullopt;
    const std::string_view value = near.substr(0, near.find_first_of(kEnds));
    // "Bearer $TOKEN", "Bearer <token>", "Bearer " + token, "session=%s"
    const std::string_view word = trim(value.substr(value.find(is_cookie ? '=' : ' ') + 1));
    // With nothing behind the separator, a value of letters alone is just the scheme, as in
    // "Bearer " before a quote.
    if (word.empty() ? std::ranges::all_of(trim(value), is_letter)
                     : is_variable(word) || std::string_view("$<{").contains(word[0]))
        return std::nullopt;
    // The range starts at the scheme, so "Bearer" or "Basic" is hidden together with the word.
    const size_t end = std::min(text.find_first_of(kEnds, start), text.size());
    return span(start, end, is_cookie ? "cookie" : "authorization");
}

// The name and password before the host. `git@host` is no secret.
std::optional<SecretSpan> url_user_at(std::string_view text, size_t at) {
    size_t start = at + 3, end = start;
    while (end < text.size() && is_token_byte(text[end]) && !std::string_view("/?#").contains(text[end]))
        ++end;
    // The last @ counts, since a password may hold one: of "me:a@b@host" the part "me:a@b" is
    // taken.
    size_t mark = text.substr(start, end - start).rfind('@');
    if (mark == text.npos) return std::nullopt;
    std::string_view user = text.substr(start, mark);
    // Judges the password, or the whole name if there is no colon.
    if (is_variable(user.substr(user.find(':') + 1))) return std::nullopt;
    // In a web address a name alone may be a token, so it is hidden even without a password.
    bool is_web = text.substr(0, at).ends_with("http") || text.substr(0, at).ends_with("https");
    return user.contains(':') || is_web ? span(start, start + mark, "url_credentials") : std::nullopt;
}

// ?key=WORD, &sig=WORD
std::optional<SecretSpan> url_parameter_at(std::string_view text, size_t at) {
    constexpr size_t kLeast = 8, kLongestName = 64;
    const std::string_view rest = text.substr(at + 1, kLongestName);
    const size_t sign = rest.find_first_of("=&?#/ \t\r\n\"'");
    // The name has to be followed by its "=" within 64 bytes. In "&&" the first sign finds the
    // second at once and gives up.
    if (sign == rest.npos || sign == 0 || rest[sign] != '=' || !is_secret_parameter(rest.substr(0, sign)))
        return std::nullopt;
    const size_t start = at + 1 + sign + 1;
    if (text.substr(start).starts_with('=')) return std::nullopt;  // a && b.token == c
    size_t end = start;
    while (end < text.size() && is_token_byte(text[end]) && text[end] != '&' && text[end] != '#') ++end;
    // Values of fewer than eight bytes are left as they are.
    return end - start >= kLeast ? span(start, end, "url_parameter") : std::nullopt;
}

std::optional<SecretSpan> argument(std::string_view text, size_t at) {
    const ValueSpan word = argument_at(text, at);
    const std::string_view value = text.substr(word.start, word.end - word.start);
    // "8080" and "8080:80" are ports, "123456" is a password. An empty word passes as a port too,
    // and so gives nothing.
    const bool is_port =
        value.find_first_not_of("0123456789:") == value.npos && (value.size() < 6 || value.contains(':'));
    return is_port || is_variable(value) ? std::nullopt : span(word.start, word.end, "argument");
}

// `sshpass -p word`, `mysql -pword`, `curl -u name:word`
std::optional<SecretSpan> command_word_at(std::string_view text, size_t at) {
    struct Flag {
        std::string_view program, flag;
        char mark{};       // what stands before the word
        bool is_joined{};  // else what follows is no password
    };
    // Flags of two characters also match at the end of a bundle; longer ones must match as
    // written, with their blank.
    constexpr Flag kFlags[]{
        {"sshpass ", "-p"},   {"docker login ", "-p"},     {"podman login ", "-p"},
        {"redis-cli ", "-a"}, {"mongosh ", "-p"},          {"ldapsearch ", "-w"},
        {"sqlcmd ", "-P"},    {"mysql", "-p", '\0', true}, {"mariadb", "-p", '\0', true},
        {"curl ", "-u", ':'}, {"curl ", "--user ", ':'},   {"curl ", "--proxy-user ", ':'},
        {"curl ", "-b", '='}, {"curl ", "--cookie ", '='}};
    const std::string_view rest = text.substr(at);
    // Skips letters that are taken to have no value of their own: in "-sSu me:word" it stops at
    // the u.
    const size_t letter = std::min(rest.find_first_not_of("sSkLvfigN", 1), rest.size());  // -su is -s -u
    for (const auto& [program, flag, mark, is_joined] : kFlags) {
        const bool is_letter = flag.size() == 2;
        const size_t end = is_letter ? letter + 1 : flag.size();
        if (is_letter ? !rest.substr(letter).starts_with(flag[1]) : !rest.starts_with(flag)) continue;
        // In "mysql -p shop" the blank means that the password is asked for, and "shop" is
        // something else. The search for the program comes last because it costs most.
        if ((is_joined && rest.substr(end).starts_with(' ')) || !is_argument_of(program, text, at)) continue;
        if (!mark) return argument(text, at + end);
        const ValueSpan word = argument_at(text, at + end);
        // The name before the mark stays readable, as in "curl -u me:[redacted]". If the mark is
        // missing, npos + 1 makes start 0.
        const size_t start = text.substr(0, word.end).find(mark, word.start) + 1;
        const bool is_secret = start > 0 && !is_variable(text.substr(start, word.end - start));
        return is_secret ? span(start, word.end, "argument") : std::nullopt;
    }
    return std::nullopt;
}

// `--password word`
std::optional<SecretSpan> flag_at(std::string_view text, size_t at) {
    // Comes first because short flags mean a password only with certain programs, and do not begin
    // with two dashes.
    if (auto word = command_word_at(text, at)) return word;
    if (!text.substr(at).starts_with("--")) return std::nullopt;
    size_t end = at;
    while (end < text.size() && (is_word_byte(text[end]) || text[end] == '-')) ++end;
    const std::string_view name = text.substr(at + 2, end - at - 2);
    if (end + 1 >= text.size() || text[end] != ' ' || !is_sensitive_key(name)) return std::nullopt;
    if (std::string_view(" -").contains(text[end + 1]))
        return std::nullopt;  // a list of options, or the next one
    const ValueSpan word = argument_at(text, end);
    const std::string_view value = text.substr(word.start, word.end - word.start);
    // The blank is at end, so a word that begins later than end + 1 has a quote before it.
    const bool is_quoted = word.start > end + 1,
               is_number = value.find_first_not_of("0123456789") == value.npos;
    // In quotes only a variable is let through; a bare word may also be a number or an everyday
    // value.
    if (is_quoted ? is_variable(value) : is_number || is_everyday_value(name, value)) return std::nullopt;
    return span(word.start, word.end, "password_flag");
}

// machine HOST login NAME password WORD; AWS Secret Access Key [None]: WORD; IDENTIFIED BY 'WORD'
std::optional<SecretSpan> named_word_at(std::string_view text, size_t at) {
    constexpr std::string_view kName = "password ", kAsked = "Secret Access Key", kBy = "by ";
    if (!std::string_view("pPbBS").contains(text[at])) return std::nullopt;
    const std::string_view rest = text.substr(at),
                           before = text.substr(at - std::min<size_t>(at, 256), std::min<size_t>(at, 256));
    if (rest.starts_with(kAsked)) {
        // The colon has to come in the same line, within 64 bytes; "[None]" may stand before it.
        const size_t sign = rest.substr(0, 64).find_first_of(":\n");
        return sign == rest.npos || rest[sign] == '\n' ? std::nullopt : argument(text, at + sign + 1);
    }
    const bool is_name = starts_ignoring_case(rest, kName);
    if (!is_name && !starts_ignoring_case(rest, kBy)) return std::nullopt;
    const size_t start = at + (is_name ? kName.size() : kBy.size());
    // "password" is enough before a quoted word, while "by" needs "identified" in the 256 bytes
    // before it.
    if (text.substr(start).starts_with('\''))
        return is_name || lower_ascii(before).contains("identified ") ? argument(text, start) : std::nullopt;
    const size_t end = token_end(text, start);
    const std::string_view login = trim(before);
    const bool ends_line = end == text.size() || std::string_view("\r\n\\\"'").contains(text[end]);
    // A bare word is taken only at the end of its line and in the order "login NAME password
    // WORD": once NAME is cut off, what is left has to end in "login". Otherwise prose with
    // "password" in it would be hit.
    return is_name && ends_line && trim(login.substr(0, login.find_last_of(" \t\n") + 1)).ends_with("login")
               ? span(start, end, "named_word")
               : std::nullopt;
}

std::optional<SecretSpan> secret_at(std::string_view text, size_t at) {
    char c = text[at];
    // These signs stand between words, so they are handled before the test for the beginning of a
    // word.
    if (c == ':') return text.substr(at).starts_with("://") ? url_user_at(text, at) : std::nullopt;
    if (c == '?' || c == '&') return url_parameter_at(text, at);
    if (!is_word_byte(c) && c != '-' && c != '"' && c != '\'' && c != '\\') return std::nullopt;
    if (!starts_word(text, at)) return std::nullopt;
    // Before the flags, because a key's first line begins with dashes too. A finder that finds
    // nothing lets the next one try.
    if (c == '-')
        if (auto key = private_key_at(text, at)) return key;
    if (c == 'e' && text.substr(at).starts_with("eyJ"))
        if (auto token = web_token_at(text, at)) return token;
    // At the second dash of "--word" the flag has already been tried from the first.
    if (c == '-') return at > 0 && text[at - 1] == '-' ? std::nullopt : flag_at(text, at);
    if (c == 'b' || is_digit(c))
        if (auto token = bot_token_at(text, at)) return token;
    if (is_word_byte(c)) {
        if (auto token = known_token_at(text, at)) return token;
        if (auto header = header_at(text, at)) return header;
        if (auto password = named_word_at(text, at)) return password;
    }
    // Last, so that a known shape keeps the name of its own rule.
    const auto value = sensitive_value_at(text, at);
    return value ? span(value->start, value->end, "assignment") : std::nullopt;
}

}  // namespace

// Gives back the given place if no token byte stands there, which callers take for an empty word.
size_t token_end(std::string_view text, size_t at) {
    while (at < text.size() && is_token_byte(text[at])) ++at;
    return at;
}

// A secret begins at from or later, but the bytes before it still count, for instance as the
// program that a flag belongs to.
std::optional<SecretSpan> next_secret(std::string_view text, size_t from) {
    for (size_t at = from; at < text.size(); ++at) {
        // Most stand within a word, where none begins.
        if (at > 1 && in_word(text[at]) && in_word(text[at - 1]) && text[at - 2] != '\\') continue;
        // "\nTOKEN=word" names no "nTOKEN".
        const bool is_written_end =
            at > 0 && text[at - 1] == '\\' && in_word(text[at]) && at + 1 < text.size();
        // Behind a backslash the next byte is tried first; if nothing begins there, the letter
        // itself is tried.
        auto secret = is_written_end ? secret_at(text, at + 1) : std::nullopt;
        if (!secret) secret = secret_at(text, at);
        // What is hidden already is passed over, and the search goes on with the next byte.
        if (secret && text.substr(secret->start, secret->size) != "[redacted]") return secret;
    }
    return std::nullopt;
}

std::string redact_secrets(std::string_view text) {
    std::string result;
    size_t copied = 0;
    while (auto secret = next_secret(text, copied)) {
        // Only the rule and the size go into the trace, never the secret.
        trace("redaction", "{}: {} bytes", secret->rule, secret->size);
        result.append(text.substr(copied, secret->start - copied)).append("[redacted]");
        // The place is both the end of what is copied and the start of the next search, so ranges
        // cannot overlap.
        copied = secret->start + secret->size;
    }
    return result.append(text.substr(copied));
}

// Only a secret that reaches the very last byte counts; one with a blank behind it is complete.
bool may_end_in_secret(std::string_view text) {
    constexpr size_t kWindow = 1024, kLongestToken = 16384;
    // A long token at the end counts from its start.
    size_t start = text.size();
    while (start > 0 && text.size() - start < kLongestToken && is_token_byte(text[start - 1])) --start;
    // Takes 64 bytes before the token for words such as "Bearer ", and at least the last 1024
    // bytes. With 5000 bytes that end in a token of 2000, it starts at 2936, not at 3976.
    start = std::min(start > 64 ? start - 64 : 0, text.size() > kWindow ? text.size() - kWindow : 0);
    std::string_view end = text.substr(start);
    size_t at = 0;
    while (auto secret = next_secret(end, at)) {
        at = secret->start + secret->size;
        if (at == end.size()) return true;
    }
    return false;
}

size_t cut_before_secret(std::string_view text, size_t cut) {
    constexpr size_t kLongestWord = 512, kPrefixWindow = 64;
    // A cut at either end of the text or beside a byte that belongs to no token splits none, and
    // stays.
    if (cut == 0 || cut >= text.size() || !is_token_byte(text[cut]) || !is_token_byte(text[cut - 1]))
        return cut;
    size_t start = cut;
    while (start > 0 && cut - start < kLongestWord && is_token_byte(text[start - 1])) --start;
    // The word's beginning was reached, so the whole word goes. Otherwise it is longer than 512
    // bytes, and dropping all of it would lose too much text.
    if (start == 0 || !is_token_byte(text[start - 1])) return start;
    size_t window = cut - std::min(cut, kPrefixWindow), earliest = cut;
    // In such a long word only a known prefix in the last 64 bytes moves the cut, to the earliest
    // of the places where each one stands last. Without one the cut stays.
    for (const Prefix& prefix : kPrefixes)
        earliest = std::min(earliest, text.substr(window, cut - window).rfind(prefix.text) == text.npos
                                          ? cut
                                          : window + text.substr(window, cut - window).rfind(prefix.text));
    return earliest;
}

size_t safe_cut(std::string_view text, size_t most) {
    if (text.size() <= most) return text.size();
    // Shortened to whole characters first, then to before a token, so the result is never more
    // than most.
    const size_t cut = cut_before_secret(text, utf8_prefix(text, most).size());
    const size_t blank = text.substr(0, cut).find_last_of(" \t\n\v\f\r");
    const size_t word = blank == text.npos ? 0 : blank + 1;
    const size_t colon = text.substr(word, cut - word).rfind("://");
    // Without one of these signs behind "://" the cut may lie within a name and password.
    // url_user_at needs the @ to know them, so the address is dropped from its scheme on.
    if (colon == text.npos || text.substr(0, cut).find_first_of("#/?@", word + colon + 3) != text.npos)
        return cut;
    size_t scheme = word + colon;
    while (scheme > word && is_letter(static_cast<unsigned char>(text[scheme - 1]))) --scheme;
    // The scheme may itself stand within a longer token, so the new cut is checked again.
    return cut_before_secret(text, scheme);
}

}  // namespace zelk
