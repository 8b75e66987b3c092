/*
 * Keeps one text for each service and account in the desktop's keyring, through libsecret. Each
 * call opens its own session, and the service object behind it is a subclass whose prompt methods
 * fail at once with SECRET_ERROR_IS_LOCKED, so an operation that would need a dialog comes back as
 * an error. Reading and deleting search for the items first and look at their lock themselves,
 * while writing learns of a lock only from the error of the store call. Failure holds that error
 * and turns it into a SecretAnswer.
 */
#include "host/platform/SecretStore.h"

#include <memory>

#include <libsecret/secret.h>

// A keyring service whose prompts are refused before they are shown.
struct SilentService {
    SecretService parent;
};
struct SilentServiceClass {
    SecretServiceClass parent;
};
G_DEFINE_TYPE(SilentService, silent_service, SECRET_TYPE_SERVICE)

static void silent_service_init(SilentService*) {}

static void silent_service_class_init(SilentServiceClass* type)
{
    // libsecret calls this when the keyring wants a prompt. An error set together with a null
    // result is GLib's way to report failure, and the error code is what Failure later turns into
    // `locked`.
    type->parent.prompt_sync = [](SecretService*, SecretPrompt*, GCancellable*, const GVariantType*, GError** error) {
        g_set_error_literal(error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED, "nobody is asked");
        // The cast gives the lambda the return type GVariant*. A bare nullptr would make it
        // nullptr_t, and the lambda wouldn't fit the method's pointer.
        return static_cast<GVariant*>(nullptr);
    };
    // The same refusal for callers that don't wait: the callback still runs, and gets the error
    // through prompt_finish.
    type->parent.prompt_async = [](SecretService* self, SecretPrompt*, const GVariantType*, GCancellable* cancellable,
                                   GAsyncReadyCallback callback, gpointer data) {
        GTask* const task = g_task_new(self, cancellable, callback, data);
        g_task_return_new_error(task, SECRET_ERROR, SECRET_ERROR_IS_LOCKED, "nobody is asked");
        // Gives up only the reference made here; the task keeps itself alive until its callback
        // has run.
        g_object_unref(task);
    };
    type->parent.prompt_finish = [](SecretService*, GAsyncResult* result, GError** error) {
        // Hands the task's error over to the caller and returns null, as prompt_async never
        // returns a value.
        return static_cast<GVariant*>(g_task_propagate_pointer(G_TASK(result), error));
    };
}

namespace korvo::host {
namespace {

// The release function is part of the type, so the deleter has no state and the pointer stays as
// small as a plain one. unique_ptr doesn't call it for null.
template <class Type, auto release>
struct Release {
    void operator()(Type* object) const { release(object); }
};

// g_object_unref takes an untyped pointer, hence Release<void, ...>, which fits every GObject
// type.
template <class Object>
using Owned = std::unique_ptr<Object, Release<void, g_object_unref>>;
using OwnedValue = std::unique_ptr<SecretValue, Release<void, secret_value_unref>>;
using Attributes = std::unique_ptr<GHashTable, Release<GHashTable, g_hash_table_unref>>;

// An error of a call, and what it means.
class Failure {
public:
    ~Failure() { g_clear_error(&error_); }
    // GLib wants the place to hold null before a call, so each Failure serves one call only.
    GError** place() { return &error_; }
    // Meaningful only after a call has failed: without an error it says `failed` too.
    SecretAnswer answer() const
    {
        const bool locked = g_error_matches(error_, SECRET_ERROR, SECRET_ERROR_IS_LOCKED);
        return locked ? SecretAnswer::locked : SecretAnswer::failed;
    }

private:
    GError* error_ = nullptr;
};

// Null when no session could be opened; the reason is dropped, and callers answer `failed`.
Owned<SecretService> openService()
{
    // Passing the type makes libsecret build a SilentService instead of its ordinary service,
    // which would show prompts.
    return Owned<SecretService>(
        secret_service_open_sync(silent_service_get_type(), nullptr, SECRET_SERVICE_OPEN_SESSION, nullptr, nullptr));
}

SecretSchema schemaOf(const char* service)
{
    // The service's name becomes the schema's name, and without the flag to ignore names a search
    // compares it too. So account "one" of two services is two items. The schema only points to
    // the name, which must outlive it. Attributes after the first are zeroed, and the null name
    // ends the list.
    return {service, SECRET_SCHEMA_NONE, {{"profile", SECRET_SCHEMA_ATTRIBUTE_STRING}}, 0, {}, {}, {}, {}, {}, {}, {}};
}

Attributes attributesOf(const SecretSchema& schema, const std::string& account)
{
    // The last nullptr ends the variadic list of names and values.
    return Attributes(secret_attributes_build(&schema, "profile", account.c_str(), nullptr));
}

// The items of this account, found even in a locked keyring.
class Items {
public:
    Items(SecretService* from, const char* service, const std::string& account)
    {
        const SecretSchema schema = schemaOf(service);
        const Attributes attributes = attributesOf(schema, account);
        // Without SECRET_SEARCH_ALL at most one item would come back. Neither unlocking nor
        // loading of secrets is asked for, so locked items are listed as they are and read loads
        // the text itself.
        items_ = secret_service_search_sync(from, &schema, attributes.get(), SECRET_SEARCH_ALL, nullptr,
                                            failure_.place());
        // An empty list is a null pointer, just as after a failure, so only the error tells the
        // two apart.
        failed_ = *failure_.place() != nullptr;
    }
    ~Items() { g_list_free_full(items_, g_object_unref); }
    // A copy would release the same list twice.
    Items(const Items&) = delete;
    Items& operator=(const Items&) = delete;

    bool failed() const { return failed_; }
    SecretAnswer answer() const { return failure_.answer(); }
    // Borrowed: it's valid as long as this object lives.
    SecretItem* first() const { return items_ ? SECRET_ITEM(items_->data) : nullptr; }
    GList* all() const { return items_; }

private:
    Failure failure_;
    bool failed_ = false;
    GList* items_ = nullptr;
};

} // namespace

bool korvo_host_secret_available()
{
    return openService() != nullptr;
}

SecretAnswer korvo_host_secret_read(const char* service, const std::string& account, SecretBytes& secret)
{
    const Owned<SecretService> keyring = openService();
    if (!keyring)
        return SecretAnswer::failed;
    const Items items(keyring.get(), service, account);
    if (items.failed())
        return items.answer();
    if (!items.first())
        return SecretAnswer::missing;
    if (secret_item_get_locked(items.first()))
        return SecretAnswer::locked;

    Failure failure;
    if (!secret_item_load_secret_sync(items.first(), nullptr, failure.place()))
        return failure.answer();
    // A new reference, or null if the item holds no loaded secret, which is answered as `locked`.
    const OwnedValue value(secret_item_get_secret(items.first()));
    if (!value)
        return SecretAnswer::locked;
    gsize length = 0;
    const gchar* text = secret_value_get(value.get(), &length);
    // The length is passed along, so a zero byte within the text doesn't cut it short.
    secret = SecretBytes(asBytes({text, length}));
    return SecretAnswer::done;
}

SecretAnswer korvo_host_secret_write(const char* service, const std::string& account, const SecretBytes& secret)
{
    const Owned<SecretService> keyring = openService();
    if (!keyring)
        return SecretAnswer::failed;
    const SecretSchema schema = schemaOf(service);
    const Attributes attributes = attributesOf(schema, account);
    const OwnedValue value(
        secret_value_new(secret.text().data(), static_cast<gssize>(secret.size()), "text/plain"));
    Failure failure;
    // Replaces an item with the same attributes. A locked collection would need a prompt, which
    // SilentService refuses, so `locked` comes out of the error here.
    if (!secret_service_store_sync(keyring.get(), &schema, attributes.get(), SECRET_COLLECTION_DEFAULT, "Korvo",
                                   value.get(), nullptr, failure.place()))
        return failure.answer();
    return SecretAnswer::done;
}

SecretAnswer korvo_host_secret_delete(const char* service, const std::string& account)
{
    const Owned<SecretService> keyring = openService();
    if (!keyring)
        return SecretAnswer::failed;
    const Items items(keyring.get(), service, account);
    if (items.failed())
        return items.answer();
    // Nothing found means no pass at all, and `done`. Otherwise every match goes, until one is
    // locked or fails: with the first item free and the second locked, the first is gone and the
    // answer is `locked`.
    for (GList* item = items.all(); item; item = item->next) {
        if (secret_item_get_locked(SECRET_ITEM(item->data)))
            return SecretAnswer::locked;
        Failure failure;
        if (!secret_item_delete_sync(SECRET_ITEM(item->data), nullptr, failure.place()))
            return failure.answer();
    }
    return SecretAnswer::done;
}

} // namespace korvo::host
