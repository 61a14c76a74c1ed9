#include "library/text_input/text_field.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "library/core/text.h"

using namespace library;

namespace {

// Types a script into the field. Key names are enclosed in < and >, with the prefix "S-" for Shift and "C-" for Ctrl.
void TypeKeys(TextField& field, std::string_view script) {
    constexpr struct {
        const char* name;
        EditCode code;
    } keys[] = {{"left", CodeLeft},     {"right", CodeRight},    {"up", CodeUp},         {"down", CodeDown},
                {"home", CodeHome},     {"end", CodeEnd},        {"enter", CodeEnter},   {"escape", CodeEscape},
                {"delete", CodeDelete}, {"back", CodeBackspace}, {"all", CodeSelectAll}, {"tab", CodeTab},
                {"page", CodePageUp}};
    for (size_t position = 0; char32_t code = ReadCharCode(script, position);) {
        bool shift = false, control = false;
        if (code == '<') {
            const size_t end = script.find('>', position);
            std::string_view name = script.substr(position, end - position);
            position = end + 1;
            if (name.starts_with("C-")) control = true, name.remove_prefix(2);
            if (name.starts_with("S-")) shift = true, name.remove_prefix(2);
            const auto key = std::ranges::find(keys, name, [](const auto& row) { return std::string_view(row.name); });
            ASSERT_NE(key, std::end(keys)) << name;
            code = key->code;
        }
        field.Type(code, shift, control);
    }
}

// Returns the text, with "|" at the cursor and brackets around the selection.
std::string Describe(const TextField& field) {
    const auto [from, to] = field.Selection();
    std::string shown;
    for (int i = 0; i <= field.Length(); ++i) {
        if (from < to && i == to) shown += ']';
        if (i == field.Cursor()) shown += '|';
        if (from < to && i == from) shown += '[';
        if (i < field.Length()) shown += field.Substring(i, i + 1);
    }
    return shown;
}

}  // namespace

TEST(TextField, KeysEditTheText) {
    constexpr TextInputOptions Plain = {.maxLength = 20}, Lines = {.maxLength = 20, .multiLine = true};
    const struct {
        TextInputOptions options;
        const char *script, *shown;
    } cases[] = {
        {Plain, "abc<left><left>x<end>y", "axbcy|"},
        {Plain, "abc<home><delete><right><back>", "|c"},
        {Plain, "abcd<left><S-left><S-left>", "a|[bc]d"},
        {Plain, "abcd<left><S-left><S-left>勇<S-right>", "a勇[d]|"},
        {Plain, "abcd<S-home><back>", "|"},
        {Plain, "abcd<all><delete>𠮷<left>", "|𠮷"},
        {Plain, "ab<S-left><S-right><back>", "a|"},  // the selection is empty again
        {Plain, "<tab>a<page>", "a|"},
        {Lines, "abc<enter>d<enter>efg<up>", "abc\nd|\nefg"},
        {Lines, "abc<enter>d<enter>efg<up><up>", "a|bc\nd\nefg"},
        {Lines, "abc<enter>d<enter>efg<up><home><down>", "abc\nd\n|efg"},
        {Lines, "ab<enter>cd<S-up><up>", "ab|\ncd"},
        {Lines, "ab<enter>cd<C-home>x<end>y<C-end>z", "xaby\ncdz|"},
        {Lines, "ab<enter>cd<home><back>", "ab|cd"},
        {{.maxLength = 6}, "abcd勇", "abc勇|"},  // a full field drops characters from the end
        {{.maxLength = 6}, "abcdef<home>勇", "勇|abc"},
        {{.maxLength = 2}, "a勇", "a|"},
        {{.maxLength = 9, .numericOnly = true}, "-1.5.-x2", "-1.52|"},
        {{.maxLength = 9, .numericOnly = true}, "－１２．５ａ", "-12.5|"},
        {{.maxLength = 9, .singleByteOnly = true}, "a勇b", "ab|"},
        {{.maxLength = 3, .singleByteOnly = true}, "ａ　～", "a ~|"},
        {{.maxLength = 9, .multiByteOnly = true}, "a勇b者", "勇者|"},
    };
    for (const auto& c : cases) {
        TextField field;
        field.options = c.options;
        TypeKeys(field, c.script);
        EXPECT_EQ(Describe(field), c.shown) << c.script;
    }
}

TEST(TextField, EndsWithEnterOrEscape) {
    const struct {
        TextInputOptions options;
        const char* script;
        TextInputState state;
    } cases[] = {
        {{.maxLength = 9}, "a<enter>b", TextInputState::Entered},
        {{.maxLength = 9}, "a<escape>b", TextInputState::Editing},
        {{.maxLength = 9, .cancelAllowed = true}, "a<escape>b", TextInputState::Cancelled},
        {{.maxLength = 9, .multiLine = true}, "a<enter>b", TextInputState::Editing},
    };
    for (const auto& c : cases) {
        TextField field;
        field.options = c.options;
        TypeKeys(field, c.script);
        EXPECT_EQ(field.state, c.state) << c.script;
        EXPECT_EQ(field.Text().substr(0, 1), "a");
        EXPECT_EQ(field.Length() == 1, c.state != TextInputState::Editing) << "a finished field ignores input";
    }
}
