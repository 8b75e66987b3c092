#pragma once

#include "base/FileDescriptor.h"

#include <string>

namespace korvo::host {

// The host's private state directory, held open, and the directory that it lies in, where key files are.
class StateFolder {
public:
    // `path` is absolute. The directory is made if it is missing. One that is a link, belongs to someone else or is
    // open to others is `UnsafeStateDirectory`, as is one whose place others could replace.
    static Result<StateFolder> open(std::string path);

    const std::string& path() const { return path_; }
    int folder() const { return folder_.get(); }
    int parent() const { return parent_.get(); }

    // Nobody has put another directory in the place of either; before a step that couldn't be taken back there.
    // `StateDirectoryChanged` or `UnsafeStateFile`.
    Outcome checkUnchanged() const;

    // The path of the directory that it lies in, without "/" at its end: "" for the root.
    std::string parentPath() const;

private:
    explicit StateFolder(std::string path) : path_(std::move(path)) {}

    std::string path_;
    FileDescriptor folder_;
    FileDescriptor parent_;
};

// Removes what writers of records left behind when they were cut short: files named `prefix` and 32 hexadecimal digits.
Outcome sweepStaleTemporaryFiles(int folder, std::string_view prefix);

} // namespace korvo::host
