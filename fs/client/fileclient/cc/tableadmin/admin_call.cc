/*
 * Picks the error code that a failed table request reports to its caller, and logs it with the
 * fid.
 */
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"

namespace kivo::fs {

int Refusal(const std::string& what, const Fid& fid, int err, const ExtendedError& told,
            ExtendedError* wanted, Module module) {
  // An extended code of 0 counts as none. A caller without a place for the extended error gets
  // `err` itself, whatever the reply holds.
  const bool extended = wanted && told.has_ecode() && told.ecode() != 0;
  if (extended) {
    *wanted = told;
    err = told.ecode();
  }
  if (!trace::Enabled(module, TraceLevel::Err)) return err;
  const std::string text = extended && err == ErrSecurityPolicyTaggingNotAllowed
                               ? KivoExtendedErrorString().strerrsecuritypolicytaggingnotallowed()
                               : STRERROR(err);
  trace::Write(module, TraceLevel::Err, __FILE__, __LINE__, "%s, %serror %s%s(%d) for fid %s",
               what.c_str(), extended ? "extended " : "", text.c_str(), extended ? " " : "", err,
               fid.Text().c_str());
  return err;
}

}  // namespace kivo::fs
