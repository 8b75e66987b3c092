/*
 * Builds the single JSON-RPC line that carries a prompt and its files to an ACP agent, on a thread
 * of its own so that reading files doesn't hold up the event loop. The length of the line follows
 * from the order alone and is checked before a file is opened; the files are then read in pieces
 * and compared with their expected size and hash. A job goes through a queue guarded by the mutex
 * to the worker, and its result returns through loop.post(), so `done` runs on the loop's thread.
 */
#include "host/live/input/PromptBuilder.h"

#include "base/FileDescriptor.h"
#include "base/Hash.h"
#include "base/JsonWriter.h"
#include "base/Text.h"
#include "base/EventLoop.h"
#include "host/platform/QuietThread.h"
#include "host/provider/acp/Content.h"

#include <condition_variable>
#include <deque>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <thread>

namespace korvo::host {
namespace {

// A full piece becomes 49'152 / 3 * 4 = 65'536 characters without padding. Only a file's last
// piece may be shorter and end in "=".
constexpr std::size_t pieceSize = 49'152; // a multiple of three, so that the Base64 of the pieces joins

// What stands before a file's Base64 in the line, and after it.
struct FileFrame {
    // Ends just after the quote that opens the Base64; `after` begins with the one that closes it.
    std::string before;
    std::string_view after;
};

// All of the line but the files. So its length is known before any of them is read.
struct Frame {
    std::string before;
    std::vector<FileFrame> files;
    // Of the finished line, so the Base64 of the files is counted too.
    std::size_t size = 0;

    static constexpr std::string_view end = "]}}\n";
};

// Returns the text with its quotes, ready to be pasted into the frame. Text that isn't valid UTF-8
// is refused, since JSON can't carry it.
Result<std::string> jsonString(std::string_view text)
{
    if (!isUtf8(text))
        return Error::InvalidPrompt;
    std::string json;
    json::Writer writer(json);
    TRY(writer.value(text).finish());
    return json;
}

Result<FileFrame> frameOf(const AttachedFile& file)
{
    // Whether this agent takes files of the kind was found out before.
    constexpr acp::Capabilities everything{.image = true, .audio = true, .embeddedContext = true};
    const acp::MediaClass kind = TRY(acp::classifyMime(everything, file.mime));
    const std::string mime = TRY(jsonString(file.mime));
    // An embedded file lies one object deeper than a picture or sound, so its end closes two
    // objects.
    if (kind == acp::MediaClass::Embedded)
        return FileFrame{
            fmt::format(R"(,{{"type":"resource","resource":{{"uri":"korvo-asset:{}","mimeType":{},"blob":")",
                        hexText(file.sha256), mime),
            R"("}})"};
    return FileFrame{fmt::format(R"(,{{"type":"{}","mimeType":{},"data":")",
                                 kind == acp::MediaClass::Image ? "image" : "audio", mime),
                     R"("})"};
}

Result<Frame> frameOf(const PromptOrder& order)
{
    Frame frame;
    // The text always comes first, so each file can begin with a comma. The id holds the command,
    // and a JSON-RPC answer repeats it, which ties the answer to the command.
    frame.before = fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"session/prompt","params":{{"sessionId":{},)"
                               R"("prompt":[{{"type":"text","text":{}}})",
                               TRY(jsonString("korvo-prompt-" + order.command)), TRY(jsonString(order.conversation)),
                               TRY(jsonString(order.text)));
    frame.size = frame.before.size() + Frame::end.size();
    for (const AttachedFile& file : order.files) {
        frame.files.push_back(TRY(frameOf(file)));
        if (file.size > largestPrompt) // and the sum can't overflow
            return Error::ACPPromptLimit;
        // Base64 turns every three bytes begun into four characters: 4 bytes give (4 + 2) / 3 * 4
        // = 8, and an empty file gives 0.
        frame.size += frame.files.back().before.size() + (file.size + 2) / 3 * 4 + frame.files.back().after.size();
    }
    if (frame.size > largestPrompt)
        return Error::ACPPromptLimit;
    return frame;
}

// Keeps references to the order, the clock and the flag, which must outlive it. write() moves the
// line out, so it serves for one prompt.
class PromptWriter {
public:
    PromptWriter(const PromptOrder& order, Clock& clock, const std::atomic<bool>& cancelled)
        : order_(order), clock_(clock), cancelled_(cancelled)
    {
    }

    Result<std::string> write()
    {
        // A job cancelled or overdue while it waited in the queue ends here, before any file is
        // opened.
        TRY(checkWanted());
        const Frame frame = TRY(frameOf(order_));
        // The exact length, so the line doesn't have to be moved in memory as it grows.
        line_.reserve(frame.size);
        line_ += frame.before;
        for (std::size_t place = 0; place < order_.files.size(); ++place) {
            line_ += frame.files[place].before;
            TRY(writeFile(order_.files[place]));
            line_ += frame.files[place].after;
        }
        line_ += Frame::end;
        return std::move(line_);
    }

private:
    Outcome checkWanted() const
    {
        if (cancelled_)
            return Error::ACPMediaCancelled;
        // Reaching the deadline already counts as too late.
        return clock_.monotonicNanoseconds() < order_.deadline ? Outcome() : Error::ACPMediaTimeout;
    }

    Outcome writeFile(const AttachedFile& file)
    {
        const FileDescriptor opened = openEntry(AT_FDCWD, file.path, O_RDONLY | O_NONBLOCK); // a pipe would wait
        struct stat status {};
        if (!opened || ::fstat(opened.get(), &status) != 0)
            return Error::AssetMissing;
        // The length of the line was worked out from `file.size`, so a file of another size can't
        // be used.
        if (!S_ISREG(status.st_mode) || std::cmp_not_equal(status.st_size, file.size))
            return Error::AssetContentChanged;

        Sha256 content;
        std::array<Byte, pieceSize> buffer;
        for (std::uint64_t left = file.size; left != 0;) {
            TRY(checkWanted());
            const MutableBytes piece = MutableBytes(buffer).first(std::min<std::uint64_t>(left, pieceSize));
            // The file became shorter after its size was checked.
            if (TRY(readUpTo(opened.get(), piece)) != piece.size())
                return Error::AssetContentChanged;
            content.add(piece);
            line_ += base64Text(piece);
            left -= piece.size();
        }
        // The hash is known only when the text is already in the line. On a mismatch write()
        // fails, and the unfinished line is never handed out.
        return content.finish() == file.sha256 ? Outcome() : Error::AssetHashMismatch;
    }

    const PromptOrder& order_;
    Clock& clock_;
    const std::atomic<bool>& cancelled_;
    std::string line_;
};

} // namespace

Result<std::string> buildAcpPrompt(const PromptOrder& order, Clock& clock, const std::atomic<bool>& cancelled)
{
    return PromptWriter(order, clock, cancelled).write();
}

struct PromptBuilder::Job {
    PromptOrder order;
    std::function<void(Result<std::string>)> done; // only the loop's thread touches it
    // Set on the loop's thread while the worker reads it between pieces.
    std::atomic<bool> cancelled = false;
};

struct PromptBuilder::Shared {
    Shared(EventLoop& events, Clock& time) : loop(events), clock(time) {}

    EventLoop& loop;
    Clock& clock;
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::shared_ptr<Job>> jobs; // the first is being built
    bool stopping = false;
    std::thread thread; // once there was something to build

    // Leaves the job in the queue while it is built, so that it counts towards `mostJobs` and the
    // destructor can cancel it. Stopping goes before waiting jobs, which then aren't built.
    std::shared_ptr<Job> next()
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return stopping || !jobs.empty(); });
        return stopping ? nullptr : jobs.front();
    }

    void work()
    {
        while (const std::shared_ptr<Job> job = next()) {
            // Built without the lock, so start() needn't wait for a file to be read.
            auto line = std::make_shared<Result<std::string>>(buildAcpPrompt(job->order, clock, job->cancelled));
            {
                const std::lock_guard lock(mutex);
                // Still the same job, because others only add at the back. It goes before the
                // result is posted, so `done` finds a free place if it starts another build.
                jobs.pop_front();
            }
            loop.post([job, line] {
                // Looked at again because the job may have been cancelled after it was built.
                // `done` is taken out before it runs, so a callback that cancels its own build
                // doesn't destroy itself.
                if (!job->cancelled)
                    std::exchange(job->done, nullptr)(std::move(*line));
            });
        }
    }
};

PromptBuilder::PromptBuilder(EventLoop& loop, Clock& clock) : shared_(std::make_shared<Shared>(loop, clock)) {}

PromptBuilder::~PromptBuilder()
{
    {
        // Under the lock, so that the worker can't miss the change between looking at `stopping`
        // and going to sleep. The flags end a running build at its next piece, which keeps the
        // join short.
        const std::lock_guard lock(shared_->mutex);
        shared_->stopping = true;
        for (const auto& job : shared_->jobs)
            job->cancelled = true;
    }
    shared_->changed.notify_all();
    if (shared_->thread.joinable())
        shared_->thread.join();
}

Result<PromptBuilder::Build> PromptBuilder::start(PromptOrder order, std::function<void(Result<std::string>)> done)
{
    auto job = std::make_shared<Job>();
    job->order = std::move(order);
    job->done = std::move(done);
    {
        const std::lock_guard lock(shared_->mutex);
        // The job being built counts as well. When refused, `done` is never called; the error
        // returned is the only answer.
        if (shared_->jobs.size() == mostJobs)
            return Error::ACPMediaBusy;
        shared_->jobs.push_back(job);
    }
    // `thread` isn't guarded by the mutex, so start() and the destructor must not run at the same
    // time. The bare pointer holds because the destructor joins the thread before it lets go of
    // `shared_`.
    if (!shared_->thread.joinable())
        shared_->thread = startQuietThread([shared = shared_.get()] { shared->work(); });
    shared_->changed.notify_all();
    return Build(std::move(job));
}

PromptBuilder::Build& PromptBuilder::Build::operator=(Build&& other) noexcept
{
    // A build that is still held is given up before the new one takes its place.
    cancel();
    job_ = std::move(other.job_);
    return *this;
}

// Has to be called on the loop's thread, since `done` isn't guarded. The job keeps its place in
// the queue until the worker has dropped it.
void PromptBuilder::Build::cancel()
{
    if (!job_)
        return;
    job_->cancelled = true;
    job_->done = nullptr; // what it holds goes on this thread
    job_.reset();
}

} // namespace korvo::host
