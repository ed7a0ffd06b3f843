/*
 * Turns the composer's buffer into the content of a prompt with its images, and such content back
 * into a passage for the buffer. On the way out, paths in the text that name images are first
 * replaced by image passages, then the text is expanded, and each image gets a number that no
 * typed label uses. On the way back, to_passage matches labels to images by that number.
 * read_image_path decides what counts as a path, whether quoted, escaped or behind an @, and
 * open_image resolves and loads it.
 */
#include "engine/tui/composer/prompt_images.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/conversation/attach_image.h"
#include "engine/conversation/image.h"
#include "engine/tui/composer/mention.h"

namespace zelk::tui {
namespace {

using conversation::ImageAttachment;
using std::string_view;

constexpr size_t kLongestPath = 4096;

bool is_image_name(string_view name) {
    // An escaped dot is part of the name before it.
    size_t dot = string_view::npos;
    for (size_t i = 0; i < name.size(); ++i) {
        if (name[i] == '\\')
            ++i;
        else if (name[i] == '.')
            dot = i;
    }
    if (dot == string_view::npos) return false;
    constexpr string_view kEndings[] = {".png", ".jpg", ".jpeg", ".gif", ".webp"};
    return std::ranges::any_of(
        kEndings, [&](string_view ending) { return equal_ignoring_case(name.substr(dot), ending); });
}

// At least two characters are needed, or a lone quote would be its own partner.
bool is_quoted(string_view text) {
    return text.size() >= 2 && (text[0] == '"' || text[0] == '\'') && text.back() == text[0];
}

// To the next blank that is neither quoted nor escaped.
size_t word_end(string_view text, size_t at) {
    char quote = 0;
    for (; at < text.size(); ++at) {
        char c = text[at];
        if (c == '\\')
            ++at;
        else if (quote)
            quote = c == quote ? 0 : quote;
        else if (c == '"' || c == '\'')
            quote = c;
        else if (kPromptBlanks.contains(c))
            break;
    }
    return std::min(at, text.size());
}

// What the person wrote, with the images that it names in place of their paths. Words with a label in them
// are left alone.
Result<TextBuffer> with_named_images(const TextBuffer& buffer, const std::string& workspace,
                                     std::string& note) {
    const std::string& text = buffer.text();
    const std::vector<Placeholder>& labels = buffer.placeholders();
    TextBuffer out;
    out.number_images_from(buffer.first_image());
    out.set({text, labels});
    size_t moved = 0;  // wraps around where the text got shorter
    for (size_t at = 0; (at = text.find_first_not_of(kPromptBlanks, at)) != std::string::npos;) {
        const size_t start = at;
        at = word_end(text, start);
        if (std::ranges::any_of(
                labels, [&](const Placeholder& label) { return label.start < at && start < label.end; }))
            continue;
        auto named = read_image_path(string_view(text).substr(start, at - start));
        if (!named) continue;
        auto image = open_image(workspace, named->path, &note);
        // An image that is too large fails the whole prompt; after other errors the path stays as
        // text.
        if (!image && image.error() == "ImageTooLarge") return std::unexpected(std::move(image).error());
        if (!image) {
            trace("images", "{} stays text: {}", named->path, image.error().name);
            continue;
        }
        const size_t before = out.text().size();
        // Offsets come from the text as it was, and moved maps them into out. When a 20-byte path
        // becomes an 11-byte passage, moved holds -9 as a wrapped size_t, and start + moved still
        // comes out right.
        out.move(start + moved);
        out.move(start + moved + named->size, true);
        out.insert(image_passage(std::move(*image)));
        moved += out.text().size() - before;
    }
    return out;
}

}  // namespace

std::optional<ImagePath> read_image_path(string_view text) {
    // Leading blanks are counted, so that the size returned reaches from the start of what the
    // caller passed in.
    const size_t blanks = std::min(text.find_first_not_of(kPromptBlanks), text.size());
    text = trim(text.substr(blanks), kPromptBlanks);
    if (text.empty() || text.size() > 2 * kLongestPath) return std::nullopt;
    if (text.starts_with("@\"")) {
        auto mention = read_mention(text, 0);
        // A quoted mention has to be closed and the last word: with a blank anywhere behind it, it
        // is no path.
        if (!mention || !mention->closed || !mention->ends_word ||
            text.find_first_of(kPromptBlanks, mention->end) != string_view::npos)
            return std::nullopt;
        string_view path = text.substr(mention->path, mention->end - 1 - mention->path);
        if (!is_image_name(path)) return std::nullopt;
        return ImagePath{without_escapes(path), blanks + mention->end};
    }
    const size_t start = text[0] == '@' ? 1 : 0;
    if (text.substr(start).starts_with('@')) return std::nullopt;
    // A sentence may end right behind the path.
    size_t end = text.size();
    char quote = 0;
    // last is the position behind the latest character that isn't a sentence mark outside quotes.
    // In pic.png?! the dot doesn't count but the p after it does, so end becomes 7 and ?! is left
    // out. An escaped mark counts as part of the path.
    for (size_t i = start, last = start; i < text.size(); ++i) {
        char c = text[i];
        const bool counts = quote || !string_view("!,.:;?").contains(c);
        if (c == '\\')
            ++i;
        else if (quote)
            quote = c == quote ? 0 : quote;
        else if (c == '"' || c == '\'')
            quote = c;
        if (counts) last = std::min(i + 1, text.size());
        end = last;
    }
    string_view token = text.substr(start, end - start), name = token;
    if (is_quoted(token)) name = token.substr(1, token.size() - 2);
    if (!is_image_name(name)) return std::nullopt;
    // The size takes in the @ and the quotes, which the path lacks, but not the sentence marks
    // behind it.
    return ImagePath{without_escapes(name), blanks + end};
}

std::string written_path(string_view text) {
    if (auto named = read_image_path(text)) return std::move(named->path);
    // Text that names no image is still freed of its quotes and backslashes.
    text = trim(text, kPromptBlanks);
    if (is_quoted(text)) text = text.substr(1, text.size() - 2);
    return std::string(trim(without_escapes(text), kPromptBlanks));
}

Result<ImageAttachment> open_image(const std::string& workspace, string_view path, std::string* note) {
    std::string real = TRY(resolve_path(workspace, path, {.reach = Reach::by_name}));
    // The id 1 is provisional: prompt_content sets the one that goes with the prompt.
    return conversation::attach_image(1, std::move(real), note);
}

Result<UserContent> prompt_content(const TextBuffer& buffer, const std::string& workspace,
                                   std::string& note) {
    TextBuffer named = TRY(with_named_images(buffer, workspace, note));
    size_t end = named.text().size();
    // The blank that belongs to an image at the very end is left out of the prompt.
    if (end > 0 && image_before_blank(named.placeholders(), end - 1)) --end;
    Passage prompt = named.expanded({0, end});

    // Numbers that stand for something else: typed by the person, or sent before.
    std::set<uint64_t> taken;
    for (size_t at = 0; (at = prompt.text.find("[Image #", at)) != std::string::npos; ++at) {
        // A label at a placeholder's start is written anew below, so it takes no number away.
        if (placeholder_starting_at(prompt.placeholders, at)) continue;
        taken.insert(conversation::read_image_label(string_view(prompt.text).substr(at)).id);
    }
    // Starts above the images' own numbers, so that a new number can't meet one that comes later.
    // With first_image 3, an image numbered 3 and a typed [Image #3], taken holds 3 and the image
    // becomes 4.
    uint64_t next = buffer.first_image();
    for (const Placeholder& image : prompt.placeholders) next = std::max(next, image.number + 1);
    UserContent content;
    size_t at = 0;
    for (const Placeholder& placeholder : prompt.placeholders) {
        ImageAttachment image = *placeholder.image;
        image.id = placeholder.number;
        if (image.id < buffer.first_image() || taken.contains(image.id)) {
            while (taken.contains(next)) ++next;
            image.id = next++;
        }
        // The name holds the final id, so it has to follow the renumbering.
        if (image.path.empty()) image.path = fmt::format("{}{}", conversation::kInlineImage, image.id);
        content.text.append(prompt.text, at, placeholder.start - at);
        content.text += conversation::image_label(image.id);
        at = placeholder.end;
        content.images.push_back(std::move(image));
    }
    content.text.append(prompt.text, at);
    return content;
}

Passage to_passage(const conversation::UserContent& content) {
    Passage passage;
    // A copy to cross images off from, so that each is placed once. A repeated label with no image
    // left for it stays text.
    std::vector<ImageAttachment> left = content.images;
    auto add = [&](const ImageAttachment& image) {
        Passage label = image_passage(image);
        for (Placeholder& placeholder : label.placeholders) {
            // Offsets count from the label's own start, so they are shifted by the length of the
            // text so far, before label.text is added to it.
            placeholder.start += passage.text.size();
            placeholder.end += passage.text.size();
            passage.placeholders.push_back(std::move(placeholder));
        }
        passage.text += label.text;
    };
    const string_view text = content.text;
    size_t from = 0;
    for (size_t at = 0; !left.empty() && (at = text.find("[Image #", at)) != string_view::npos; ++at) {
        const auto [id, size] = conversation::read_image_label(text.substr(at));
        auto image = std::ranges::find(left, id, &ImageAttachment::id);
        if (size == 0 || image == left.end()) continue;
        passage.text += text.substr(from, at - from);
        add(*image);
        left.erase(image);
        from = at + size;
    }
    passage.text += text.substr(from);
    for (const ImageAttachment& image : left) {  // that the text never mentions
        // A blank parts the image from what precedes it, unless that is nothing or a line feed.
        if (!passage.text.empty() && !passage.text.ends_with('\n')) passage.text += ' ';
        add(image);
    }
    return passage;
}

}  // namespace zelk::tui
