/*
 * Carries out one trace command per call: Control picks the action by the request's type and
 * applies it to the tracers behind the global GT or to the level table trace::g_levels. The result
 * is 0 or an error number, and only `info` and `print` put anything into the reply. Nothing here
 * takes a lock around these changes.
 */
#include "fs/rpc/gtrace_program.h"

#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace_tables.h"
#include "fs/common/words.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gtrace.pb.h"

namespace kivo::fs {
namespace {

constexpr const char* kModes[] = {"DEFAULT", "CONTINUOUS"};  // by their numbers
constexpr uint32_t kMaxText = 64 << 10;

// An unknown name gives EINVAL and leaves the mode as it was.
int SetMode(const std::string& name) {
  for (size_t mode = 0; mode < std::size(kModes); mode++) {
    if (!SameWord(name, kModes[mode])) continue;
    GT.load()->SetMode(static_cast<GTraceMode>(mode));
    return 0;
  }
  return EINVAL;
}

int SetSize(uint64_t kilobytes) {
  uint64_t size = kilobytes << 10;
  // The largest size accepted is 2097151 KB; one more makes 2^31 bytes, which is above INT32_MAX.
  if (size == 0 || size > INT32_MAX) return EINVAL;
  for (GTraceSingleThread& tracer : GT.load()->MyTracers()) {
    // Stops at the first failure; tracers resized before it keep their new size.
    if (int err = tracer.Resize(size)) return err;
  }
  return 0;
}

// A level by its name; DEFAULT gives each module its own.
int SetLevel(const std::string& module, const std::string& level) {
  int first = 0, last = ModuleInfo.size() - 1;
  // One module narrows the range to itself. An unknown one makes `first` negative, which is
  // refused below.
  if (!SameWord(module, "all")) first = last = FindModule(module.c_str());
  int number = FindLevel(level.c_str());
  // A negative number stands for DEFAULT as well as for an unknown level, so the name decides. The
  // check precedes the loop: a refused request changes no level.
  if (first < 0 || (number < 0 && !SameWord(level, "DEFAULT"))) return EINVAL;
  for (int m = first; m <= last; m++) {
    trace::g_levels[m] = number < 0 ? static_cast<int>(ModuleInfo[m].defaultLevel) : number;
  }
  return 0;
}

void Describe(GTraceResponse* reply) {
  GTraceSingleThread* tracer = GT.load()->GetMyGT();
  auto mode = static_cast<size_t>(tracer->mode());
  // A mode without a name here is reported as "NULL" instead of reading past the table.
  reply->set_mode(mode < std::size(kModes) ? kModes[mode] : "NULL");
  reply->set_size(tracer->traceBufSize());
  reply->set_slowopsmillis(GT.load()->slowOpsThresholdMillis_);
  for (const char* level : LevelInfo) reply->add_levels(level);
  for (size_t m = 0; m < ModuleInfo.size(); m++) {
    ModuleDetail* module = reply->add_modules();
    module->set_name(ModuleInfo[m].name);
    module->set_level(LevelInfo[trace::g_levels[m]]);
  }
}

}  // namespace

const ProtoService::Procedure GTraceProgram::kProcedures[] = {
    {GTraceProc, Serve<&GTraceProgram::Control>}};

GTraceProgram::GTraceProgram() : ProtoService(GTraceProgramId, kProcedures) {}

int GTraceProgram::Control(const GTraceRequest& request, GTraceResponse* reply, RpcBinding*,
                           RpcCallContext*) {
  switch (request.reqtype()) {
    case dump:
      GT.load()->Dump();
      return 0;
    case setMode:
      return SetMode(request.mode());
    case setSize:
      return SetSize(request.size());
    case setLevel:
      return SetLevel(request.module(), request.level());
    case reset:
      for (GTraceSingleThread& tracer : GT.load()->MyTracers()) tracer.Reset();
      return 0;
    case info:
      Describe(reply);
      return 0;
    case print: {
      std::string* text = reply->mutable_tracedata();
      // Makes room first, 64 KB at most even if 100 were asked for, then cuts the text to the
      // length that Print returns. A size of 0 leaves it empty.
      text->resize(std::min<uint64_t>(uint64_t{request.size()} << 10, kMaxText));
      if (!text->empty()) text->resize(GT.load()->GetMyGT()->Print(text->data(), text->size()));
      return 0;
    }
    case setSlowOpsMillis:
      GT.load()->slowOpsThresholdMillis_ = request.slowopsmillis();
      return 0;
  }
  return EINVAL;
}

}  // namespace kivo::fs
