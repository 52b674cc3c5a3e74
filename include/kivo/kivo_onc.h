// ONC RPC for C++ programs that serve it, such as an NFS server, over TCP and RDMA.
//
//   hdfsFS fs = hdfsConnect("default", 0);  // starts the library's threads
//   kivo::fs::ExportProgram(100003, Serve);
//   int port = kivo::fs::ListenONC(2049, 0);
//
// A call is the handler's from its arrival until the handler, or any other thread, has ended it
// with one SendONCReply or ReleaseResources. Messages go in and out from the transaction id on,
// without the mark that they have on TCP. Calls of more than 1 KiB are taken for NFS writes only. A
// call to a program that nobody has exported gets no reply: its connection closes.
//
// Callbacks come once, on a thread of the library, and must not block there. Vectors, and what they
// name, stay as they are until then. Results are 0 or an error number.
#ifndef KIVO_ONC_H_
#define KIVO_ONC_H_

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

namespace kivo::fs {

struct ServedCall;
using CallbackFunc = void (*)(void* arg, int err);
// Gets each call, on the thread that reads all connections: it must not block. The message stays
// until the call ends.
using ServeFunc = void (*)(ServedCall* call, uint32_t procedure, const uint8_t* message,
                           size_t length);

#pragma GCC visibility push(default)

// Serves a program, whose number is above 65535, as long as the process runs. Exported again, it
// goes to the new handler. ENOTCONN before the process has connected.
int ExportProgram(uint32_t program, ServeFunc serve);
// Returns the port, which is any free one for 0, or a negative error. With an RDMA port, and RDMA
// switched on (README), clients find the programs there, too.
int ListenONC(uint16_t port, uint16_t rdmaPort);
// From the next connection on, only these subnets may connect, "10.0.0.0/8,fd00::/16": the host
// itself, at its loopback addresses, for null, and everybody for "", as at first. The first four
// count, and what is no subnet is left out; EINVAL when none remains.
int AcceptONCRequestsOnlyFrom(const char* subnets);

// ---- The rest of an NFS write, which the message lacks

// How many bytes that is. By RDMA it is 0: then the message says how many there are.
uint32_t GetGetdataLen(const ServedCall* call);
// The call may end from the callback on, not before. EPROTO when the buffers are too small.
void GetData(ServedCall* call, const iovec* buffers, int numBuffers, CallbackFunc cb, void* arg);

// ---- The end of a call

// Sends the reply and ends the call, also when the callback gets an error: the client has gone, or
// the reply is too large for it. By RDMA the first vector is the reply's head, and others are data.
void SendONCReply(ServedCall* call, const iovec* reply, int numVectors, CallbackFunc cb, void* arg);
void ReleaseResources(ServedCall* call);  // without a reply: the client may send it again
// Closes the connection on which the call came. The call has yet to be ended.
void CloseIncomingConnection(ServedCall* call);

// The memory, one range for the process, from which replies send data by RDMA, and into which
// GetData reads it. EOPNOTSUPP without RDMA.
int RegisterMemory(void* start, size_t length);

#pragma GCC visibility pop

}  // namespace kivo::fs

#endif  // KIVO_ONC_H_
