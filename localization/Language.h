#pragma once

#include "localization/Text.h"

#include <filesystem>
#include <memory>
#include <optional>

namespace korvo {

// A language that the app speaks: English, as the texts are written, or a translation. That is a folder named "pt-BR", say,
// of files like those in texts/, with the same keys. What it leaves out stays English.
class Language {
public:
    static const Language& current(); // of the calling thread: the one of its `Speaking`, else the app's

    Language();
    explicit Language(const std::filesystem::path& translation);
    Language(Language&&) noexcept;
    Language& operator=(Language&&) noexcept;
    ~Language();

    const std::string& name() const; // "en-US"
    bool isEnglish() const;          // of any country

    std::string say(const Text& text, std::span<const TextValue> values) const;

private:
    struct Translation;
    std::unique_ptr<Translation> translation_;
};

// Chooses the app's language, once, before there are other threads.
void speak(Language language);

// Has this thread speak another language for one operation. Never held across a wait, where others would speak it too.
class Speaking {
public:
    explicit Speaking(const Language& language);
    Speaking(const Speaking&) = delete;
    Speaking& operator=(const Speaking&) = delete;
    ~Speaking();

private:
    const Language* outer_;
};

// The languages that there are: English and each folder beside the app's translations.
class Languages {
public:
    explicit Languages(std::filesystem::path translations);

    // For locales such as "de_DE.UTF-8", best first. English if there is none for any of them.
    Language choose(std::span<const std::string> locales) const;

    // The code ("de") of a locale's language, if the app speaks it: what dictation is told to expect.
    std::optional<std::string> dictationHint(std::string_view locale) const;

private:
    std::optional<std::string> match(const std::string& locale) const;

    std::filesystem::path folder_;
    std::vector<std::string> names_;
};

// What the person set for this session: the first of LC_ALL, LC_MESSAGES and LANG that says something, else LANGUAGE.
std::vector<std::string> preferredLocales();

} // namespace korvo
