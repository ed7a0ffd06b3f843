/*
 * Works out which skills a prompt asks for and joins their texts for the model. A request is a
 * slash at the start, a sentence like "use the deploy skill", or a $ before a name in plain text.
 * called_skills turns most prompts away through may_call_skills, then has a Requests object, made
 * for that one prompt, gather the names, with DollarSigns passing over code and quotes.
 * load_called_skills puts skills picked from a list first, drops repeats, and builds the model's
 * text and the person's summary in one pass. A skill that fails is reported among the others, but
 * an error from load_skill ends the whole call.
 */
#include "engine/extensions/skills/skill_calls.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/text/ascii.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "engine/conversation/mention.h"
#include "engine/conversation/reserved_tags.h"

namespace zelk::extensions {
namespace {

using std::string_view;
using Trouble = FoundSkill::Trouble;

constexpr string_view kSeparators = " \t\r\n,:";

// Behind one of these a skill isn't asked for.
constexpr string_view kRefusals[] = {"not",
                                     "don't",
                                     "without",
                                     "not use",
                                     "don't use",
                                     "not apply",
                                     "don't apply",
                                     "not invoke",
                                     "don't invoke",
                                     "not run",
                                     "don't run",
                                     "not activate",
                                     "don't activate",
                                     "not use the",
                                     "don't use the",
                                     "never",
                                     "never use",
                                     "never apply",
                                     "never invoke",
                                     "never run",
                                     "never activate",
                                     "never use the"};

bool in_word(char c) { return is_letter_or_digit(static_cast<unsigned char>(c)); }
// The signs _ and - carry a name on, so "/deploy-prod" doesn't ask for a skill called "deploy",
// while "/deploy, please" does.
bool in_name(char c) { return in_word(c) || c == '_' || c == '-'; }

bool begins_with_name(string_view text, string_view name) {
    return starts_ignoring_case(text, name) && (text.size() == name.size() || !in_name(text[name.size()]));
}

// Lower case, one blank for all that stands between letters and digits.
std::string plain_words(string_view text) {
    // Signs at the start add nothing and a run of them adds one blank: "--Deploy-Prod_2!" becomes
    // "deploy prod 2". Prompts and names both go through here, so a person needn't type a name's
    // hyphens.
    std::string words;
    for (char c : text) {
        if (in_word(c))
            words += lower_ascii({&c, 1});
        else if (!words.empty() && words.back() != ' ')
            words += ' ';
    }
    if (words.ends_with(' ')) words.pop_back();
    return words;
}

// "use the deploy skill" as its words, from the verb on; empty when the prompt begins otherwise.
std::string request_of(string_view prompt) {
    // The sentence ends before the first $ or mention. Of "use $deploy skill" just "use" is left,
    // which no verb below matches as each wants a blank behind it, so the $ alone decides.
    size_t end = 0;
    while (end < prompt.size() && prompt[end] != '$' && !conversation::read_mention(prompt, end)) ++end;
    string_view sentence = trim(prompt.substr(0, end));
    constexpr string_view kPlease = "please";
    // The check of the next sign keeps "pleased" whole. "Please, use the Deploy skill" loses
    // "Please" and then ", ", and ends up as "the deploy skill". With nothing but separators left,
    // the search finds nothing and min takes away the rest.
    if (starts_ignoring_case(sentence, kPlease) &&
        (sentence.size() == kPlease.size() || !in_word(sentence[kPlease.size()]))) {
        sentence.remove_prefix(kPlease.size());
        sentence.remove_prefix(std::min(sentence.find_first_not_of(kSeparators), sentence.size()));
    }
    // Has to come before plain_words, which would drop the quote mark and make a quoted sentence
    // look like a request.
    for (string_view quote : {"\"", "'", "`", "\u201c", "\u2018"})
        if (sentence.starts_with(quote)) return {};
    std::string words = plain_words(sentence);
    for (string_view verb : {"use ", "apply ", "activate ", "invoke ", "run "})
        if (words.starts_with(verb)) return words.substr(verb.size());
    return {};
}

bool asks_for(string_view request, string_view name) {  // both as plain words
    constexpr string_view kSkill = " skill";
    // Tried with and without a leading "the ", so that a name which itself begins with "the" is
    // found too. The word "skill" must follow the name at once and be whole: "deploy skill now"
    // fits "deploy", but "deploy skills" and "deploy the skill" don't.
    for (string_view from : {request, request.starts_with("the ") ? request.substr(4) : string_view()}) {
        if (name.empty() || !from.starts_with(name)) continue;
        const string_view after = from.substr(name.size());
        if (after == kSkill || after.starts_with(" skill ")) return true;
    }
    return false;
}

// The places of a prompt where a $ may name a skill: not in quotes, not in code.
class DollarSigns {
public:
    explicit DollarSigns(string_view text) : text_(text) {}

    // The caller goes on right behind the $ it was given. That place is outside quotes and code,
    // so no state but the position has to be kept between calls.
    std::optional<size_t> next(size_t from) {
        at_ = from;
        while (at_ < text_.size()) {
            const char c = text_[at_];
            if (c == '$') return at_;
            if (c == '\\') {
                // The sign behind a backslash is passed over with it, so "\$deploy" asks for
                // nothing. At the end of the text this steps beyond it, which the loop's condition
                // allows for.
                at_ += 2;
            } else if (auto mention = conversation::read_mention(text_, at_)) {
                at_ = mention->end;
            } else if (c == '`' || c == '~') {
                skip_code();
            } else if (c == '"' || (c == '\'' && (at_ == 0 || !in_word(text_[at_ - 1])))) {
                // A straight quote without its partner is passed over as a single sign, and what
                // follows is still searched. An apostrophe behind a letter or digit, as in
                // "don't", opens no quote.
                const size_t end = text_.find(c, at_ + 1);
                at_ = end == text_.npos ? at_ + 1 : end + 1;
            } else if (!skip_curly("\u201c", "\u201d") && !skip_curly("\u2018", "\u2019")) {
                ++at_;
            }
        }
        return std::nullopt;
    }

private:
    size_t run_at(size_t at) const {
        return std::min(text_.find_first_not_of(text_[at], at), text_.size()) - at;
    }

    bool skip_curly(string_view open, string_view close) {
        if (!text_.substr(at_).starts_with(open)) return false;
        const size_t end = text_.find(close, at_);
        // Unlike a straight quote, a curly one that isn't closed takes the rest of the text with
        // it.
        at_ = end == text_.npos ? text_.size() : end + close.size();
        return true;
    }

    void skip_code() {
        const char sign = text_[at_];
        // With no line break before, rfind gives npos, and adding 1 wraps it to 0, the start of
        // the text.
        const size_t run = run_at(at_), line = at_ == 0 ? 0 : text_.rfind('\n', at_ - 1) + 1;
        const bool starts_line =
            at_ - line <= 3 && text_.substr(line, at_ - line).find_first_not_of(' ') == text_.npos;
        const size_t line_end = std::min(text_.find('\n', at_), text_.size());
        // As in Markdown, a line such as "```a```" is inline code and opens no block: a block
        // begun with backticks may have none later on its first line. One begun with ~ may.
        const bool clean = !text_.substr(at_ + run, line_end - at_ - run).contains('`');
        if (run >= 3 && starts_line && (sign == '~' || clean)) return skip_fence(sign, run, line_end);
        at_ += run;
        if (sign == '~') return;
        // Inline code ends at a run of exactly as many backticks: in "``a`b``" the single one in
        // the middle is passed over. If there is no such run, at_ stays behind the opening one and
        // the text after it counts as plain.
        for (size_t end = text_.find('`', at_); end != text_.npos; end = text_.find('`', end)) {
            const size_t closing = run_at(end);
            end += closing;
            if (closing != run) continue;
            at_ = end;
            return;
        }
    }

    // Goes line by line to one that closes the block: at most three blanks, then at least `run` of
    // the same sign, then nothing but white space. A block opened with four backticks thus isn't
    // closed by three. Without such a line the block reaches to the end of the text.
    void skip_fence(char sign, size_t run, size_t line_end) {
        while (line_end < text_.size()) {
            const size_t line = line_end + 1;
            line_end = std::min(text_.find('\n', line), text_.size());
            const string_view whole = text_.substr(line, line_end - line);
            const size_t indent = std::min(whole.find_first_not_of(' '), whole.size());
            const string_view rest = whole.substr(indent);
            const size_t closing = std::min(rest.find_first_not_of(sign), rest.size());
            if (indent <= 3 && closing >= run && trim(rest.substr(closing)).empty()) break;
        }
        at_ = line_end;
    }

    string_view text_;
    size_t at_ = 0;
};

bool is_refused(string_view before) {
    while (!before.empty() && kSeparators.contains(before.back())) before.remove_suffix(1);
    // Just the end of the text is compared, which is why the table spells out each verb with its
    // refusal. "Do not use: $deploy" is cut to "Do not use" and ends in "not use". The phrase must
    // begin at a word's start, so "knot $deploy" is no refusal.
    return std::ranges::any_of(kRefusals, [&](string_view phrase) {
        if (before.size() < phrase.size()) return false;
        const size_t at = before.size() - phrase.size();
        return equal_ignoring_case(before.substr(at), phrase) && (at == 0 || !in_word(before[at - 1]));
    });
}

// All that a prompt asks for, each once.
class Requests {
public:
    // Keeps pointers into skills.all, so the Skills must outlive this object. Skills that models
    // don't hear of can't be asked for by name.
    explicit Requests(const Skills& skills) {
        for (const uint32_t place : skills.told) all_.push_back(&skills.all[place]);
    }

    std::vector<SkillName> in(string_view prompt) {
        const std::string request = request_of(prompt);
        const string_view start = trim(prompt);
        if (start.starts_with('/') || !request.empty())
            for (const Skill* skill : all_)
                if ((start.starts_with('/') && begins_with_name(start.substr(1), skill->name)) ||
                    (!request.empty() && asks_for(request, plain_words(skill->name))))
                    add(*skill);
        DollarSigns signs(prompt);
        for (auto at = signs.next(0); at; at = signs.next(*at + 1))
            if (const Skill* skill = longest_name(prompt.substr(*at + 1));
                skill && !is_refused(prompt.substr(0, *at)))
                add(*skill);
        // found_ is moved out, so an object serves for one prompt.
        return std::move(found_);
    }

private:
    const Skill* longest_name(string_view text) const {
        // Several names can fit at one $, since a sign such as a dot ends a name: "a" and "a.b"
        // would both fit "$a.b", and the longer one is taken. Of equally long ones the first
        // stays, and add deals with names that several skills share.
        const Skill* longest = nullptr;
        for (const Skill* skill : all_)
            if ((!longest || skill->name.size() > longest->name.size()) &&
                begins_with_name(text, skill->name))
                longest = skill;
        return longest;
    }

    void add(const Skill& skill) {
        auto has_name = [&](const Skill* other) { return equal_ignoring_case(other->name, skill.name); };
        // A name that one skill alone has, whatever the case of its letters, is kept with its
        // location. If two skills are called "deploy", "$deploy" and "$Deploy" together leave a
        // single entry with no location, which load_called_skills reports as ambiguous.
        const bool clear = std::ranges::count_if(all_, has_name) == 1;
        auto same = [&](const SkillName& other) {
            return clear ? other.location == skill.location : equal_ignoring_case(other.name, skill.name);
        };
        if (std::ranges::none_of(found_, same))
            found_.push_back({.name = skill.name, .location = clear ? skill.location : std::string()});
    }

    std::vector<const Skill*> all_;
    std::vector<SkillName> found_;
};

}  // namespace

// A cheap test before the real search. It must let through whatever Requests could find, so
// another way to ask for a skill needs its sign here as well.
bool may_call_skills(string_view prompt) {
    return prompt.contains('$') || trim(prompt).starts_with('/') || lower_ascii(prompt).contains("skill");
}

std::vector<SkillName> called_skills(const Skills& skills, string_view prompt) {
    if (skills.told.empty() || !may_call_skills(prompt)) return {};
    return Requests(skills).in(prompt);
}

Result<CalledSkills> load_called_skills(const Skills& skills, const std::vector<std::string>& chosen,
                                        string_view prompt, const SkillReach& reach,
                                        const config::ContextLimits& limits, const Cancel& cancel) {
    constexpr size_t kMostBytes = 64 << 20, kMostAnswer = 4096;
    std::vector<SkillName> wanted;
    for (const std::string& location : chosen) {
        // A location that leads to no skill stays in the list with itself as the name, so that its
        // failure can be told to the person.
        const FoundSkill found = find_skill(skills, {.name = {}, .location = location});
        const SkillName name{.name = found.skill ? found.skill->name : location, .location = location};
        if (!contains(wanted, location, &SkillName::location)) wanted.push_back(name);
    }
    for (SkillName& one : called_skills(skills, prompt)) {
        // A name without a location is settled by a picked skill of that name: with one of two
        // "deploy" skills chosen from the list, "$deploy" adds nothing and isn't reported as
        // ambiguous.
        const bool known = one.location.empty() ? contains(wanted, one.name, &SkillName::name)
                                                : contains(wanted, one.location, &SkillName::location);
        if (!known) wanted.push_back(std::move(one));
    }
    CalledSkills called;
    if (wanted.empty()) return called;
    called.text =
        std::string(kCalledSkillsOpening) +
        "Use every successfully loaded skill for this query. Report blocked or ambiguous requests.\n"
        "Follow each skill's complete instructions and required resources before substantive work.\n"
        "If a skill cannot be followed, state the blocker instead of silently substituting another "
        "workflow.\n";
    std::string tree;
    size_t loaded = 0;
    for (const SkillName& one : wanted) {
        // The last entry is known by its address, which works because `one` is a reference into
        // `wanted`. With a copy the closing branch would never be drawn.
        tree += &one == &wanted.back() ? "\n└ " : "\n├ ";
        LoadedSkill skill;
        if (one.location.empty()) {
            skill = {.text = words_for_trouble(skills, one, Trouble::ambiguous, kMostAnswer),
                     .notice = {},
                     .failed = true,
                     .trouble = Trouble::ambiguous};
        } else {
            auto read = load_skill(skills, {.skill = one, .resource = {}, .offset = {}}, reach,
                                   {.context = limits}, cancel);
            // Cancelling is passed on as it is by TRY below. Other errors get the skill's name in
            // their words, as the person may have asked for several.
            if (!read && read.error() != "Cancelled")
                return fail(read.error().name, fmt::format("The skill {} could not be loaded: {}.", one.name,
                                                           error_reason(read.error().name)));
            skill = TRY(std::move(read));
        }
        // The 64 MiB are for all skills together with the opening words. Going over them fails the
        // call instead of leaving a skill out unnoticed.
        if (called.text.size() + skill.text.size() > kMostBytes) return fail("SkillContextTooLarge");
        // Comes before the check for failure, so the model also reads why a skill is missing.
        called.text += conversation::escape_reserved_tags(skill.text) + "\n";
        if (!skill.notice.empty()) called.notices.push_back(std::move(skill.notice));
        if (skill.failed) {
            called.details += fmt::format("Could not load {}: {}\n", one.name, skill.text);
            tree += "Could not load " + one.name;
            if (skill.trouble == Trouble::ambiguous) tree += ": ambiguous name";
        } else {
            tree += "Loaded skill " + one.name;
            ++loaded;
        }
    }
    called.failed = loaded < wanted.size();
    // With three wanted and one of them ambiguous this gives "Requested skills · 2 loaded · 1
    // failed (ctrl+o for details)", and the tree adds a line for each of the three.
    called.summary = called.failed
                         ? fmt::format("Requested skills · {} loaded · {} failed (ctrl+o for details)",
                                       loaded, wanted.size() - loaded)
                         : fmt::format("{} loaded", counted(loaded, "requested skill"));
    called.summary += tree;
    return called;
}

}  // namespace zelk::extensions
