// The network devices by which this host can be reached.
#pragma once

#include <google/protobuf/repeated_ptr_field.h>

#include <cstdint>
#include <string>

namespace kivo::fs {

class InterfaceInfo;
using Devices = google::protobuf::RepeatedPtrField<InterfaceInfo>;

// Appends a record for each usable address of a connected device. With
// NFS_LOOPBACK_HONOUR_SUBNETS=true only those within KIVO_SUBNETS count.
void ListDevices(uint64_t serverId, const std::string& hostname, Devices* devices);

// 0 when both describe the same address of the same device of the same host.
int CompareInterFaceInfo(const InterfaceInfo& a, const InterfaceInfo& b);
// Another order is no change.
bool ChangeInDeviceInfo(const Devices& before, const Devices& now);

}  // namespace kivo::fs
