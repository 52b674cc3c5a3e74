// Extended attributes and security policies with a callback.
#include <optional>

#include "fs/client/fileclient/cc/client/kivclient.h"

namespace kivo::fs {
namespace {

// Keeps a copy of a text for as long as the task that make(text) returns.
template <class Make>
Task<int> WithCopy(Op&, std::string text, Make make) {
  // The view is taken once the text sits at its final place in this frame. One taken earlier could
  // point into a string that has since been moved from, as short strings keep their characters
  // inside the object. The co_await holds the frame, and so the text, until the inner task has
  // ended.
  co_return co_await make(text);
}

// WithCopy carries a single text, so the name, the value and the optional hint get a task of their
// own. The pointer to the hint leads into this frame and is null if none was given.
Task<int> SetCopied(Op& op, Fid fid, std::string name, std::string value, std::optional<Fid> hint) {
  const Fid* const hintAce = hint ? &*hint : nullptr;
  co_return co_await ops::SetXAttr(op, fid, name, value, hintAce);
}

}  // namespace

void AsyncNames::GetXAttr(const Fid& fid, std::string_view name, GetXAttrResponse* resp,
                          const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                          GetXAttrWA* wa) {
  // Captures by value, which for the reference `fid` means a copy of the Fid itself. `*wa` is not
  // evaluated until the task calls the lambda, so building it ahead of Begin does no harm with a
  // null wa.
  const auto get = [=](std::string_view copy) { return ops::GetXAttr(*wa, fid, copy, resp); };
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  // The name is copied into a string before this call returns, while resp stays the caller's
  // pointer and must last until the callback.
  wa->Start(QueueOf(fid), WithCopy(*wa, std::string(name), get), cb, cbArg);
}

void AsyncNames::SetXAttr(const Fid& fid, std::string_view name, std::string_view value,
                          const Fid* hintAce, const CredentialsMsg* creds, CallbackFunc cb,
                          void* cbArg, SetXAttrWA* wa) {
  // Copies the fid behind the pointer, so that the task does not lean on the caller's hint. A null
  // hint stays "none" and reaches ops::SetXAttr as null.
  const std::optional<Fid> hint = hintAce ? std::optional(*hintAce) : std::nullopt;
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  // Both views become strings here, before the task can run on another queue.
  wa->Start(QueueOf(fid), SetCopied(*wa, fid, std::string(name), std::string(value), hint), cb,
            cbArg);
}

void AsyncNames::ListXAttr(const Fid& fid, ListXAttrResponse* resp, const CredentialsMsg* creds,
                           CallbackFunc cb, void* cbArg, ListXAttrWA* wa) {
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  // With no text to keep, the operation's own task is started without WithCopy around it.
  wa->Start(QueueOf(fid), ops::ListXAttr(*wa, fid, resp), cb, cbArg);
}

void AsyncNames::RemoveXAttr(const Fid& fid, std::string_view name, const CredentialsMsg* creds,
                             CallbackFunc cb, void* cbArg, RemoveXAttrWA* wa) {
  // Like `get` in GetXAttr, this holds the Fid by value and touches wa no sooner than the task
  // runs.
  const auto remove = [=](std::string_view copy) { return ops::RemoveXAttr(*wa, fid, copy); };
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), WithCopy(*wa, std::string(name), remove), cb, cbArg);
}

void AsyncNames::FillSecurityPolicyIds(std::string_view names, std::vector<uint32_t>* ids,
                                       const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                       SecurityPolicyIdsWA* wa) {
  // `names` is one text for the whole list and gets copied; `ids` is captured as a pointer, so the
  // vector must outlive the operation.
  const auto fill = [=](std::string_view copy) {
    return ops::FillSecurityPolicyIds(*wa, copy, ids);
  };
  // The pointer itself serves as the check: a null `ids` is refused before anything is started.
  if (!Begin(ids, creds, cb, cbArg, wa)) return;
  // Policy ids belong to no fid that could pick the queue, so the one for hash 0 is offered to
  // MyQueueOr instead. The other entries here that work without a fid do the same.
  wa->Start(MyQueueOr(GetYormCpuQid(0)), WithCopy(*wa, std::string(names), fill), cb, cbArg);
}

void AsyncNames::FillCompositePolicyIds(uint32_t compositePolicyId, std::vector<uint32_t>* retIds,
                                        const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                        CompositePolicyIdsWA* wa) {
  // The id is a plain number and needs no copy kept for it; the result vector is what has to
  // exist.
  if (!Begin(retIds, creds, cb, cbArg, wa)) return;
  wa->Start(MyQueueOr(GetYormCpuQid(0)),
            ops::FillCompositePolicyIds(*wa, compositePolicyId, retIds), cb, cbArg);
}

// The span is handed on as a view, not copied here as the names are in FillSecurityPolicyIds, so
// the array behind it has to stay until the callback.
void AsyncNames::FillSecurityPolicyNames(std::span<const uint32_t> ids, std::string* names,
                                         uint32_t* numNames, const CredentialsMsg* creds,
                                         CallbackFunc cb, void* cbArg, SecurityPolicyNamesWA* wa) {
  // Both results are required: a null for either one refuses the whole request.
  if (!Begin(names && numNames, creds, cb, cbArg, wa)) return;
  wa->Start(MyQueueOr(GetYormCpuQid(0)), ops::FillSecurityPolicyNames(*wa, ids, names, numNames),
            cb, cbArg);
}

// Takes one composite policy id where the overload above takes a list of ids; checks and queue are
// the same.
void AsyncNames::FillSecurityPolicyNames(uint32_t compositePolicyId, std::string* names,
                                         uint32_t* numNames, const CredentialsMsg* creds,
                                         CallbackFunc cb, void* cbArg, CompositePolicyNamesWA* wa) {
  if (!Begin(names && numNames, creds, cb, cbArg, wa)) return;
  wa->Start(MyQueueOr(GetYormCpuQid(0)),
            ops::FillSecurityPolicyNames(*wa, compositePolicyId, names, numNames), cb, cbArg);
}

void AsyncNames::SetSecurityPolicy(const Fid& fid, std::string_view value,
                                   const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                   SetPolicyNamesWA* wa) {
  // The value is copied through WithCopy like an attribute's name, and the Fid is captured by
  // value.
  const auto set = [=](std::string_view copy) { return ops::SetSecurityPolicy(*wa, fid, copy); };
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  // Asks for postFirst, as GetSecurityPolicyNames does, while the attribute calls above start
  // without it.
  wa->Start(QueueOf(fid), WithCopy(*wa, std::string(value), set), cb, cbArg, {.postFirst = true});
}

void AsyncNames::GetSecurityPolicyNames(const Fid& fid, GetXAttrResponse* resp,
                                        const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                        GetPolicyNamesWA* wa) {
  if (!Begin(resp, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::GetSecurityPolicyNames(*wa, fid, resp), cb, cbArg,
            {.postFirst = true});
}

// The request is passed on by reference, so the caller's object has to stay as it is until the
// callback.
void AsyncNames::CreateCompositePolicy(const Fid& fid, const CompositePolicyInfo* reqCpInfo,
                                       uint32_t* compositePolicyId, uint32_t* failedPolicyId,
                                       const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                       CreateCompPolicyWA* wa) {
  // Must come before Start, because `*reqCpInfo` is evaluated among its arguments.
  if (!Begin(reqCpInfo, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid),
            ops::CreateCompositePolicy(*wa, fid, *reqCpInfo, compositePolicyId, failedPolicyId), cb,
            cbArg);
}

void AsyncNames::DoExternalAudit(const Fid& fid, ExternalAuditRequest* req,
                                 const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                 AuditRequestWA* wa) {
  // `req` is not const and is passed on as the caller's own object, so it must not be shared with
  // another call before the callback.
  if (!Begin(req, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::DoExternalAudit(*wa, fid, req), cb, cbArg);
}

}  // namespace kivo::fs
