/*
 * Finds the wording of a text in the current language and fills in its values. Languages matches
 * the person's locales against the folders there are and builds a Language, which reads its files
 * into a Translation; speak() makes it the app's, and Speaking overrides it for one thread. say()
 * looks up the key, falls back to English, picks a plural form and fills the places. Loaded
 * wordings are views into strings that the Translation owns, so they last only as long as it does.
 */
#include "localization/Language.h"

#include "base/Text.h"

#include <deque>
#include <fstream>
#include <mutex>
#include <sstream>
#include <unicode/localematcher.h>
#include <unicode/locid.h>
#include <unicode/plurrule.h>
#include <unordered_map>

namespace korvo {
namespace {

constexpr std::string_view english = "en-US";

// Null while the thread has no Speaking; the app's language then counts.
thread_local const Language* spoken = nullptr;

Language& languageOfApp()
{
    static Language language;
    return language;
}

std::string languageCode(const std::string& locale)
{
    return icu::Locale::createFromName(locale.c_str()).getLanguage();
}

// A place for a value: %@, %lld, %2$@ or %2$lld. A percent sign before anything else is one.
struct Place {
    std::size_t length = 0;
    std::size_t number = 0; // 0 for the next one
};

// The text must start with the percent sign. A length of 0 means that this is no place. For
// "%2$lld" the number is 2 and the length 6.
Place placeAtStart(std::string_view text)
{
    Place place;
    std::size_t end = 1;
    // Reads at most three digits, which also keeps the number from overflowing.
    for (; end < text.size() && text[end] >= '0' && text[end] <= '9' && end < 4; ++end)
        place.number = place.number * 10 + static_cast<std::size_t>(text[end] - '0');
    if (end > 1) {
        // Digits count only as a position: "%5 " has no dollar sign, and positions start at 1, so
        // "%0$@" is none either.
        if (place.number == 0 || !text.substr(end).starts_with('$'))
            return {};
        ++end;
    }
    for (const std::string_view kind : {"@", "lld"})
        if (text.substr(end).starts_with(kind))
            place.length = end + kind.size();
    return place;
}

// Only the rest of the pattern is searched, not what was filled in, so a percent sign inside a
// value stays as it is.
std::string fill(std::string_view text, std::span<const TextValue> values)
{
    std::string filled;
    filled.reserve(text.size() + 16 * values.size());
    std::size_t next = 1;
    while (true) {
        const std::size_t percent = text.find('%');
        filled += text.substr(0, percent);
        if (percent == std::string_view::npos)
            return filled;
        text.remove_prefix(percent);
        const Place place = placeAtStart(text);
        const std::size_t number = place.number ? place.number : next;
        if (place.length > 0 && number <= values.size()) {
            values[number - 1].appendTo(filled);
            text.remove_prefix(place.length);
            // Numbered places count too: after "%1$@" a plain "%@" takes the second value.
            ++next;
        } else {
            // Also for a place whose value wasn't given: it stays visible in the text. Just the
            // one character is dropped, so in "%%@" the second sign can still begin a place.
            filled += '%';
            text.remove_prefix(1);
        }
    }
}

std::string_view takeLine(std::string_view& text)
{
    const std::size_t end = std::min(text.find('\n'), text.size());
    const std::string_view line = text.substr(0, end);
    // The last line may lack its line break; the text is then simply used up.
    text.remove_prefix(std::min(end + 1, text.size()));
    return line;
}

} // namespace

struct Language::Translation {
    std::string name{english};
    std::unordered_map<std::string_view, Wording> wordings; // by key
    // A deque, because the views point into these strings: adding to its end leaves the earlier
    // ones where they are, while a growing vector would move them, and short strings with their
    // characters.
    std::deque<std::string> strings;
    std::deque<std::vector<PluralForm>> forms;

    // The rules are made at the first plural, perhaps by several threads at once, as they share
    // the app's language.
    mutable std::once_flag rulesOnce;
    mutable std::unique_ptr<const icu::PluralRules> rules;

    // Copies the text, so that the view outlasts the file it came from. A backslash followed by n
    // becomes a line break.
    std::string_view keep(std::string_view text)
    {
        std::string& kept = strings.emplace_back(text);
        for (std::size_t at = 0; (at = kept.find("\\n", at)) != std::string::npos; ++at)
            kept.replace(at, 2, "\n");
        return kept;
    }

    // An entry is a head line, a line of text and plural forms such as "[one other] ...", up to a
    // blank line. Blank lines and those with # are skipped between entries.
    void read(std::string_view file)
    {
        while (!file.empty()) {
            const std::string_view head = takeLine(file);
            if (head.empty() || head.starts_with('#'))
                continue;
            Wording wording{.text = keep(takeLine(file)), .forms = {}};
            std::vector<PluralForm> found;
            // A line that isn't of the form "[categories] text" is passed over without ending the
            // entry.
            for (std::string_view line = takeLine(file); !line.empty(); line = takeLine(file))
                if (const std::size_t end = line.find("] "); line.starts_with('[') && end != std::string_view::npos)
                    found.push_back({keep(line.substr(1, end - 1)), keep(line.substr(end + 2))});
            // The span must point to the vector in the deque, since `found` ends with this round.
            if (!found.empty())
                wording.forms = forms.emplace_back(std::move(found));
            // The key is what follows the last space of the head, or the whole head if it has
            // none. If a key comes twice, the first wording stays.
            wordings.emplace(keep(head.substr(head.rfind(' ') + 1)), wording);
        }
    }

    std::string categoryOf(std::int64_t number) const
    {
        std::call_once(rulesOnce, [this] {
            UErrorCode status = U_ZERO_ERROR;
            rules.reset(icu::PluralRules::forLocale(icu::Locale::createFromName(name.c_str()), status));
        });
        std::string category;
        if (rules)
            rules->select(static_cast<double>(number)).toUTF8String(category);
        return category;
    }

    // Joins the categories of the numbers in their order; texts don't count. In English, 1 and 5
    // give "one other ".
    std::string_view formFor(const Wording& wording, std::span<const TextValue> values) const
    {
        if (wording.forms.empty())
            return wording.text;
        std::string categories;
        for (const TextValue& value : values)
            if (value.isNumber())
                categories += categoryOf(value.number()) + ' ';
        // The first form that fits wins, and it may cover just the leading numbers: "one" also
        // fits "one other ". The longer form has to come first to be found. The space makes sure
        // that a category is matched whole.
        for (const PluralForm& form : wording.forms)
            if (categories.starts_with(form.categories) && categories[form.categories.size()] == ' ')
                return form.text;
        return wording.text;
    }
};

const Language& Language::current()
{
    return spoken ? *spoken : languageOfApp();
}

Language::Language() : translation_(std::make_unique<Translation>()) {}
// Moving passes on just the pointer, so the views into the Translation stay valid. These are
// defined here because Translation must be complete for them.
Language::Language(Language&&) noexcept = default;
Language& Language::operator=(Language&&) noexcept = default;
Language::~Language() = default;

// The folder's name becomes the language's name, from which the plural rules are chosen. If the
// folder can't be opened, there are no wordings and the texts stay English.
Language::Language(const std::filesystem::path& translation) : Language()
{
    translation_->name = translation.filename();
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(translation, ignored)) {
        std::ostringstream text;
        text << std::ifstream(entry.path()).rdbuf();
        if (entry.path().extension() == ".txt")
            translation_->read(text.view());
    }
}

const std::string& Language::name() const
{
    return translation_->name;
}

bool Language::isEnglish() const
{
    return languageCode(name()) == "en";
}

std::string Language::say(const Text& text, std::span<const TextValue> values) const
{
    const Wording* wording = &text.english;
    if (!translation_->wordings.empty())
        if (const auto found = translation_->wordings.find(text.key); found != translation_->wordings.end())
            wording = &found->second;
    // Without values the text is taken as it is: no plural form is chosen and percent signs mean
    // nothing.
    return values.empty() ? std::string(wording->text) : fill(translation_->formFor(*wording, values), values);
}

void speak(Language language)
{
    languageOfApp() = std::move(language);
}

// Remembers the one before, so that these can be nested. It keeps only a pointer: the language
// must outlive it.
Speaking::Speaking(const Language& language) : outer_(std::exchange(spoken, &language)) {}

Speaking::~Speaking()
{
    spoken = outer_;
}

// English is listed without a folder, as its texts are built in. Sorting makes the choice
// independent of the order in which the system lists the folders.
Languages::Languages(std::filesystem::path translations) : folder_(std::move(translations)), names_{std::string(english)}
{
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(folder_, ignored))
        if (entry.is_directory(ignored))
            names_.push_back(entry.path().filename());
    std::ranges::sort(names_);
}

// Of the languages with the same code, the one of exactly this name, else the nearest.
std::optional<std::string> Languages::match(const std::string& locale) const
{
    // "de_DE.UTF-8" becomes "de-DE", as the folders are named.
    std::string name = locale.substr(0, locale.find_first_of(".@"));
    std::ranges::replace(name, '_', '-');
    const std::string code = languageCode(name);
    if (code.empty())
        return std::nullopt;

    std::vector<icu::Locale> near;
    for (const std::string& candidate : names_) {
        if (equalsIgnoringCase(candidate, name))
            return candidate;
        // Only names with the same code go to the matcher, which might otherwise settle on a
        // related language.
        if (languageCode(candidate) == code)
            near.push_back(icu::Locale::createFromName(candidate.c_str()));
    }
    if (near.empty())
        return std::nullopt;

    UErrorCode status = U_ZERO_ERROR;
    // Without a default the matcher gives null when nothing fits, rather than some language nobody
    // asked for.
    const icu::LocaleMatcher matcher = icu::LocaleMatcher::Builder()
                                           .setSupportedLocales(near.begin(), near.end())
                                           .setNoDefaultLocale()
                                           .build(status);
    const icu::Locale* best = matcher.getBestMatch(icu::Locale::createFromName(name.c_str()), status);
    if (U_FAILURE(status) || !best)
        return std::nullopt;
    // The matcher answers with a locale; this finds the folder name it was made from.
    for (const std::string& candidate : names_)
        if (icu::Locale::createFromName(candidate.c_str()) == *best)
            return candidate;
    return std::nullopt;
}

// The first locale with a match decides: for "fr_FR" and "de_DE", with a folder for German only,
// it is German. English needs no folder to be read.
Language Languages::choose(std::span<const std::string> locales) const
{
    for (const std::string& locale : locales)
        if (const auto name = match(locale))
            return *name == english ? Language() : Language(folder_ / *name);
    return {};
}

std::optional<std::string> Languages::dictationHint(std::string_view locale) const
{
    const std::string code = languageCode(std::string(locale));
    // Compares codes, so "de_AT" gives "de" also if the only German folder is "de-DE".
    if (code.empty() || std::ranges::find(names_, code, languageCode) == names_.end())
        return std::nullopt;
    return code;
}

std::vector<std::string> preferredLocales()
{
    // A variable that is set but empty counts as unset. The first with a value is the sole answer;
    // LANGUAGE isn't read then.
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* locale = std::getenv(variable); locale && *locale)
            return {locale};
    std::vector<std::string> locales;
    const char* list = std::getenv("LANGUAGE");
    // LANGUAGE is a list with colons, "de:fr"; empty parts are dropped. The empty string stands in
    // for null, from which no view may be made.
    for (const auto part : std::views::split(std::string_view(list ? list : ""), ':'))
        if (!part.empty())
            locales.emplace_back(part.begin(), part.end());
    return locales;
}

} // namespace korvo
