#pragma once

#include <google/protobuf/arena.h>

#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {

// As StandInCluster::onCall, for a reply that is very many small messages: all other calls on its
// connection wait behind it.
template <class Request, class Reply>
void ServeInArena(StandInCluster* c, int procedure,
                  int (*function)(StandInCluster&, const Request&, Reply&, Call&)) {
  c->Serve(kFileServers, procedure, [=](Call& call) {
    alignas(8) char room[64 << 10];
    google::protobuf::Arena arena(room, sizeof room);
    Reply& reply = *google::protobuf::Arena::CreateMessage<Reply>(&arena);
    Request request;
    if (!request.ParseFromString(call.request.message)) call.status = EINVAL;
    c->Admit(request, &call);
    if (call.status == 0) call.status = function(*c, request, reply, call);
    reply.set_status(call.status);
    call.reply.message = reply.SerializePartialAsString();
  });
}

}  // namespace kivo::fs::standin
