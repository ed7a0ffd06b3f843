/*
 * Loads a skill's instructions, or another file of its folder, as tagged text for a model.
 * load_skill() finds the skill by name, opens it afresh and checks that its header still bears
 * that name, reads the file up to a limit, and checks once more that the skill did not change
 * meanwhile. Loading then formats the text, either whole or as a piece from an offset. Refusals
 * that the model should read come back as a LoadedSkill marked failed; bad paths, failed reads,
 * changes during loading and cancelling come back as errors.
 */
#include "engine/extensions/skills/skill_load.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files/file_stamp.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/extensions/skills/skill_folder.h"
#include "engine/extensions/skills/skill_words.h"

namespace zelk::extensions {
namespace {

using config::ContextLimit;
using config::ContextLimitName;
using std::string_view;
using Trouble = FoundSkill::Trouble;

// read_skill_text() applies this itself, so no file takes more memory than this for its text,
// whatever limits are set.
constexpr uint64_t kMostBytes = 64 << 20;
constexpr string_view kWarning = "<skill_discovery_warning details=\"context_notice\" />\n";

// The size is that of the file on disk, so a file_size above text.size() means that the text was
// cut. whole(), piece() and load_skill() all rely on this.
struct SkillText {
    std::string text;
    uint64_t file_size{};
};

// Whole characters, and whole lines where something is cut.
string_view cut_to(string_view text, uint64_t most) {
    const string_view some = utf8_prefix(text, std::min<uint64_t>(most, text.size()));
    const size_t line = some.rfind('\n');
    return some.size() == text.size() || line == some.npos ? some : some.substr(0, line + 1);
}

Result<SkillText> read_skill_text(int fd, uint64_t most, const Cancel& cancel) {
    constexpr size_t kPiece = 64 << 10;
    struct stat before, after;
    if (::fstat(fd, &before) != 0) return fail_errno(errno);
    SkillText read{.text = {}, .file_size = static_cast<uint64_t>(before.st_size)};
    const uint64_t wanted = std::min({read.file_size, most + 3, kMostBytes});  // 3: the last character's rest
    // pread takes its own offset, so it doesn't matter where earlier reads of this descriptor left
    // off.
    while (read.text.size() < wanted) {
        if (cancel.requested()) return fail("Cancelled");
        const size_t had = read.text.size();
        read.text.resize(std::min<uint64_t>(had + kPiece, wanted));
        const ssize_t got =
            ::pread(fd, read.text.data() + had, read.text.size() - had, static_cast<off_t>(had));
        if (got < 0 && errno != EINTR) return fail_errno(errno);
        // After an interrupted call got is -1: the text shrinks back to what it had, and the loop
        // tries again.
        read.text.resize(had + static_cast<size_t>(std::max<ssize_t>(got, 0)));
        // No more was wanted than the file had at the start, so an early end means that it has
        // shrunk.
        if (got == 0) return fail("UnexpectedEndOfFile");
    }
    // A file that was written to during the loop could give a mix of two states; comparing the
    // stamps from before and after rejects it.
    if (::fstat(fd, &after) != 0 || stamp_of(after) != stamp_of(before)) return fail("SkillResourceChanged");
    // Cutting comes before the UTF-8 check, as the extra bytes may end within a character and
    // would make good text look binary.
    read.text.resize(cut_to(read.text, most).size());
    if (!is_utf8(read.text)) return fail("BinarySkillResource");
    return read;
}

bool is_separator(char c) { return c == '/' || c == '\\'; }

// The names on a resource's way; "SKILL.md" alone is the skill's own.
Result<std::vector<std::string>> parts_of(string_view resource) {
    resource = trim(resource);
    if (resource.empty() || resource.starts_with('/')) return fail("InvalidSkillResourcePath");
    std::vector<std::string> parts;
    for (size_t at = 0; at < resource.size();) {
        const auto end = static_cast<size_t>(
            std::find_if(resource.begin() + static_cast<ptrdiff_t>(at), resource.end(), is_separator) -
            resource.begin());
        const string_view part = resource.substr(at, end - at);
        if (part == "." || part == "..") return fail("InvalidSkillResourcePath");
        if (!part.empty()) parts.emplace_back(part);
        at = end + 1;
    }
    // Reached when the path consists of backslashes alone.
    if (parts.empty()) return fail("InvalidSkillResourcePath");
    return parts;
}

// The folder is kept open along with the file, so that resources are opened from the folder that
// was checked and not by its path again.
struct OnDisk {
    Folder folder;
    Fd instructions;
};

// The skill as it is now; Trouble when it is another one, or none any more.
std::expected<OnDisk, Trouble> open_again(const Skill& skill, const std::string& links,
                                          const SkillReach& reach) {
    // The caller learns only that the skill was not found; the reason goes to the trace, except
    // for a plain missing file, which is ordinary.
    auto lost = [&](string_view why) {
        if (why != "FileNotFound") trace("skills", "{} can't be opened any more: {}", skill.folder, why);
        return std::unexpected(Trouble::not_found);
    };
    auto folder = open_skill_folder(skill.folder, links, reach);
    if (!folder) return lost(folder.error().name);
    auto file = open_skill_file(*folder, links, reach);
    if (!file) return lost(file.error().name);
    // Opening can succeed and still yield no file; this counts as missing.
    if (!*file) return lost("FileNotFound");
    struct stat status;
    if (::fstat((*file)->get(), &status) != 0) return lost("Unreadable");
    const auto text = read_header_text((*file)->get(), static_cast<uint64_t>(status.st_size));
    if (!text) return lost(text.error().name);
    const auto header = read_skill_header(*text, file_name(skill.folder));
    if (!header) return lost(header_fault_word(header.error()));
    // The folder is still there but holds a skill of another name, which gets its own answer and
    // not the one for a missing skill.
    if (header->name != skill.name) return std::unexpected(Trouble::other_name);
    return OnDisk{std::move(*folder), std::move(**file)};
}

// Turns a text that was read into the answer for the model. It keeps references to the skill and
// the request, so it must not outlive them.
class Loading {
public:
    Loading(const Skill& skill, const SkillToLoad& wanted, const SkillLimits& limits)
        : skill_(skill),
          wanted_(wanted),
          resource_(wanted.resource.empty() ? std::string(kSkillFile) : wanted.resource),
          chunk_(config::context_limit(limits.context, kChunk)),
          file_(config::context_limit(limits.context, kFile)) {}

    uint64_t most_of_file() const { return file_.most(kMostBytes); }

    // What a text may be is the person's to say: a limit that nobody set holds only for pieces.
    LoadedSkill whole(const SkillText& read, uint64_t most) const {
        // Without an offset the model expects complete instructions, so a file over the limit is
        // refused and not given in part.
        if (read.file_size > read.text.size()) return blocked(remainder(read.file_size));
        if (chunk_.from != ContextLimit::From::default_ && read.text.size() > chunk_.most(kMostBytes))
            return blocked(too_long(read.text.size(), 0));
        LoadedSkill loaded;
        loaded.text = fmt::format(
            "<skill_content name=\"{}\" location=\"{}\" resource=\"{}\" "
            "complete=\"true\">\n{}\n</skill_content>",
            escape_markup(skill_.name), escape_markup(skill_.location), escape_markup(resource_), read.text);
        // A zero byte is valid UTF-8 and passes the check made while reading, so it is caught
        // here. The number given is the size of the text with its tags, taken before it is
        // replaced.
        if (read.text.contains('\0')) {
            loaded.text =
                fmt::format("binary or non-utf8 tool output omitted ({} bytes)", loaded.text.size());
            loaded.notice = "zelk removed unsafe characters from the skill before the model read it\n";
        }
        // The tags count too, as the limit is for the complete answer.
        if (loaded.text.size() <= most) return loaded;
        return {.text = fmt::format("Complete skill content exceeds max_tool_result_bytes ({} bytes). No "
                                    "complete instructions were loaded.",
                                    most),
                .notice = {},
                .failed = true};
    }

    // Needs an offset in the request. A reader goes on by passing next_offset back until no limit
    // is reported: with "abcd\nefghi" and 7 bytes a piece, offset 0 gives "abcd\n" and 5 as the
    // next offset, and 5 gives the rest.
    LoadedSkill piece(const SkillText& read) const {
        const uint64_t offset = *wanted_.offset;
        // The byte at the offset continues a character, such as offset 1 in "é". An offset equal
        // to the size is allowed and yields an empty piece, if the file has no more.
        const bool inside = offset < read.text.size() && (read.text[offset] & 0xc0) == 0x80;
        if (offset > read.text.size() || inside)
            return {.text = "skill offset must be at a valid UTF-8 boundary within the selected resource",
                    .notice = {},
                    .failed = true};
        const bool more_in_file = read.file_size > read.text.size();
        if (offset == read.text.size() && more_in_file) return blocked(remainder(read.file_size));
        const string_view rest = string_view(read.text).substr(offset);
        const string_view some = cut_to(rest, chunk_.most(kMostBytes));
        // Not even one character fits. An empty piece would name its own offset as the next one,
        // and a reader that follows it would never get on.
        if (some.empty() && !rest.empty()) return blocked(too_long(rest.size(), offset));
        const uint64_t next = offset + some.size();
        LoadedSkill loaded;
        loaded.text = fmt::format(
            "<skill_content name=\"{}\" resource=\"{}\" offset=\"{}\" "
            "next_offset=\"{}\">\n{}",
            escape_markup(skill_.name), escape_markup(resource_), offset, next, some);
        const std::string file =
            fmt::format("skill file \"{}/{}\"", escape_markup(skill_.name), escape_markup(resource_));
        if (some.size() < rest.size()) {
            loaded.text += fmt::format(
                "\n<context_limit name=\"skill_chunk_bytes\" action=\"truncated\" observed_bytes=\"{}\" "
                "effective_bytes=\"{}\" source=\"{}\" next_offset=\"{}\" override=\"{}\" />",
                rest.size(), chunk_.most(kMostBytes), chunk_.source(), next,
                config::context_limit_override(kChunk));
            // The first letter is replaced by a capital, as the phrase begins the sentence here
            // and stands within it below.
            loaded.notice =
                fmt::format("S{} was cut: it is {} bytes, over {}; the model can read the rest from byte {}",
                            file.substr(1), rest.size(),
                            config::context_limit_notice(kChunk, chunk_, chunk_.most(kMostBytes)), next);
        } else if (more_in_file) {
            // The piece reaches the end of what was read but not of the file. Its text is still
            // given, with a note that the remainder is held back by the limit for files.
            loaded.text += "\n" + remainder(read.file_size);
            loaded.notice =
                fmt::format("The rest of {} was not loaded: it is {} bytes, over {}", file, read.file_size,
                            config::context_limit_notice(kFile, file_, most_of_file()));
        }
        loaded.text += "\n</skill_content>";
        return loaded;
    }

private:
    static constexpr auto kChunk = ContextLimitName::skill_chunk_bytes;
    static constexpr auto kFile = ContextLimitName::skill_file_bytes;

    // The model and the person get the same words, since a limit is something the person can
    // change.
    static LoadedSkill blocked(const std::string& text) {
        return {.text = text, .notice = text, .failed = true};
    }
    std::string remainder(uint64_t size) const {
        return fmt::format(
            "<context_limit name=\"skill_file_bytes\" action=\"blocked_remainder\" observed_bytes=\"{}\" "
            "effective_bytes=\"{}\" source=\"{}\" resource=\"{}\" override=\"{}\" />",
            size, most_of_file(), file_.source(), escape_markup(resource_),
            config::context_limit_override(kFile));
    }
    std::string too_long(size_t size, uint64_t offset) const {
        return fmt::format(
            "<context_limit name=\"skill_chunk_bytes\" action=\"blocked\" skill=\"{}\" resource=\"{}\" "
            "observed_bytes=\"{}\" effective_bytes=\"{}\" source=\"{}\" offset=\"{}\" override=\"{}\" />",
            escape_markup(skill_.name), escape_markup(resource_), size, chunk_.most(kMostBytes),
            chunk_.source(), offset, config::context_limit_override(kChunk));
    }

    const Skill& skill_;
    const SkillToLoad& wanted_;
    const std::string resource_;
    const ContextLimit chunk_, file_;
};

Result<Fd> open_resource(const Folder& skill, const std::vector<std::string>& parts) {
    const Folder* in = &skill;
    Folder inner;
    for (size_t i = 0; i + 1 < parts.size(); ++i) {
        // The next folder is opened through the current one before it replaces it, so the parent
        // stays open for as long as it is needed.
        inner = TRY(in->folder(parts[i]));
        in = &inner;
    }
    auto file = in->file(parts.back(), O_RDONLY);
    // Only this error is renamed, and only for the last name; others are passed on as they are.
    if (!file && file.error() == "DurablePathUnsafe") return fail("InvalidSkillResource");
    return file;
}

}  // namespace

Result<LoadedSkill> load_skill(const Skills& skills, const SkillToLoad& wanted, const SkillReach& reach,
                               const SkillLimits& limits, const Cancel& cancel) {
    if (cancel.requested()) return fail("Cancelled");
    // What is missing in the list may be what was asked for.
    const bool warn = !skills.problems.empty();
    // Room for the text once the warning is in front: an output limit of 1000 leaves 947. The
    // minimum keeps a limit below the warning's 53 bytes from wrapping around, so that room is 0
    // then. The greatest value means no limit and is left alone.
    const uint64_t room = !warn || limits.output == UINT64_MAX
                              ? limits.output
                              : limits.output - std::min<uint64_t>(limits.output, kWarning.size());
    auto answer = [&](LoadedSkill loaded) {
        // A very small limit cuts the warning itself.
        if (warn) loaded.text.insert(0, kWarning.substr(0, limits.output));
        return loaded;
    };
    auto refuse = [&](Trouble trouble) {
        return answer({.text = words_for_trouble(skills, wanted.skill, trouble, room),
                       .notice = {},
                       .failed = true,
                       .trouble = trouble});
    };
    const FoundSkill found = find_skill(skills, wanted.skill);
    if (!found.skill) return refuse(found.trouble);
    const Skill& skill = *found.skill;
    auto there = open_again(skill, skills.roots[skill.root].reach, reach);
    if (!there) return refuse(there.error());

    const Loading loading(skill, wanted, limits);
    std::vector<std::string> parts{std::string(kSkillFile)};
    if (!wanted.resource.empty()) parts = TRY(parts_of(wanted.resource));
    // Naming "SKILL.md" as the resource is the same as naming none: the file that open_again() has
    // checked is used, and not opened a second time.
    const bool instructions = parts.size() == 1 && parts[0] == kSkillFile;
    const Fd file = instructions ? std::move(there->instructions) : TRY(open_resource(there->folder, parts));
    const SkillText read = TRY(read_skill_text(file.get(), loading.most_of_file(), cancel));
    // It may have become another skill meanwhile.
    if (instructions) {
        const auto header = read_skill_header(read.text, file_name(skill.folder));
        // Only a complete text is judged, since a cut one may end within its header and would then
        // look like a fault.
        if (read.text.size() == read.file_size && (!header || header->name != skill.name))
            return fail("SkillResourceChanged");
    } else if (!open_again(skill, skills.roots[skill.root].reach, reach)) {
        // A resource has no header of its own, so the skill is opened once more to see that it
        // still bears its name.
        return fail("SkillResourceChanged");
    }
    // An offset of 0 differs from none: it asks for the first piece, which may be cut, while none
    // asks for the whole text or a refusal.
    return answer(wanted.offset ? loading.piece(read) : loading.whole(read, room));
}

}  // namespace zelk::extensions
