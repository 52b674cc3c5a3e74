// Java makes tables, and changes their attributes, families, replicas and upstreams.
#include "fs/client/fileclient/cc/java/admin/admin_call.h"
#include "fs/client/fileclient/cc/tableadmin/table_tools.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs::java {
namespace {

constexpr char kPathName[] = "path name ";
constexpr int kEmptyReply = EBADF;

SecurityPolicyOperation PolicyOperation(AdminCall& call, jint op) {
  if (SecurityPolicyOperation_IsValid(op)) return static_cast<SecurityPolicyOperation>(op);
  call.Refuse(", invalid security policy operation");
  return SPOP_NONE;
}

ColumnFamilyAttr Family(AdminCall& call, jbyteArray bytes) {
  return call.Message<ColumnFamilyAttr>(bytes, "SchemaFamily", ", schemaFamily");
}

TableReplicaDesc Replica(AdminCall& call, jbyteArray bytes,
                         const char* unparsable = ", TableReplicaDesc") {
  return call.Message<TableReplicaDesc>(bytes, "TableReplicaDesc", unparsable);
}

}  // namespace

// ---- Tables

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_gettablebasicattrs, jobject, jlong clntPtr,
            jstring jtablePath, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "GetTableBasicAttrs", clntPtr, errorValue);
  const Chars path = call.Path(jtablePath, "GetTableBasicAttrs failed, table path cannot be null",
                               "GetTableBasicAttrs failed, could not get table path");
  OpenBasicAttrs attrs;
  call.As(userInfo).OnTable(
      path, [&](Inode& table) { return table.getTableBasicAttrs(&attrs) ? 0 : kEmptyReply; });
  return call.Reply(attrs);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_gettableattr, jobject, jlong clntPtr,
            jstring jtpath, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "ListTableAttr", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  GetTableSchemaResponse schema;
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    if (int err = call.client().GetTableAttr(table.primaryFid_, false, false, &schema)) return err;
    if (schema.ByteSizeLong() == 0) return kEmptyReply;
    table.setTableAttr(schema.attr());
    return 0;
  });
  return call.Reply(schema);
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_createtable, jobject, jlong clntPtr,
            jstring jpath, jstring juser, jbyteArray jattr, jbyteArray jaces, jint mode,
            Array<jbyteArray> jsplitKeys, jboolean needServerInfo, jint auditValue,
            ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "CreateTable", clntPtr, errorValue);
  const Chars path = call.Name(jpath, kPathName);
  const Chars user(call.env, juser);
  const auto attr = call.Message<TableAttr>(jattr, "TableAttr", ", TableAttr");
  const auto aces = call.Message<TableAces>(jaces, "TableAces", ", TableAces");
  std::vector<std::string> keys(jni::LengthOf(call.env, jsplitKeys));
  for (size_t i = 0; i < keys.size(); ++i) {
    keys[i] = call.Bytes(jni::ElementOf(call.env, jsplitKeys, i), "split key");
  }
  const std::vector<StringRef> views(keys.begin(), keys.end());
  std::optional<std::span<const StringRef>> splitKeys;
  if (jsplitKeys) splitKeys = views;
  Fid fid;
  const int err = call.As(userInfo).Run([&] {
    return apiCommonCreateTable(call.client(), path, &fid, user.orNull(), mode, &attr, &aces,
                                splitKeys, auditValue, call.eerror());
  });
  if (err != 0 || !needServerInfo) return nullptr;
  std::string server;
  if (GetMasterOf(call.client(), fid.cid, &server) == 0 && !server.empty()) {
    return ToJava(call.env, server);
  }
  // No failure: the table is there.
  JNI_TRACE(Err, "CreateTable, Could not get server info for cid %u", fid.cid);
  return nullptr;
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_modifytableattr, jobject, jlong clntPtr,
            jstring jtpath, jbyteArray jattr, jbyteArray jaces, jboolean genUuid,
            jint jsecuritypolicyop, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "ModifyTableAttr", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const auto attr = call.Message<TableAttr>(jattr, "AttrNameValue", ", Attr");
  const auto aces = call.Message<TableAces>(jaces, "Aces", ", Aces");
  const SecurityPolicyOperation op = PolicyOperation(call, jsecuritypolicyop);
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return ChangeTableAttr(table, attr, aces, genUuid, op, call.eerror());
  });
}

// ---- Families

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_createcolumnfamily, jobject, jlong clntPtr,
            jstring jtpath, jstring jcfname, jbyteArray jschfamily, ErrorValue errorValue,
            UserInfo userInfo) {
  AdminCall call(jniEnv, "CreateColumnFamily", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const Chars name = call.Name(jcfname, "column name ");
  const ColumnFamilyAttr attr = Family(call, jschfamily);
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return apiCommonCreateColumnFamily(call.client(), table.primaryFid_, name, attr, call.eerror());
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_modifycolumnfamily, jobject, jlong clntPtr,
            jstring jtpath, jstring jcfname, jbyteArray jcfattr, jint jsecuritypolicyop,
            ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "ModifyColumnFamily", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const Chars name = call.Name(jcfname, "column name ");
  const ColumnFamilyAttr attr = Family(call, jcfattr);
  const SecurityPolicyOperation op = PolicyOperation(call, jsecuritypolicyop);
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return apiCommonModifyColumnFamily(call.client(), table.primaryFid_, name, attr, op,
                                       call.eerror());
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_deletecolumnfamily, jobject, jlong clntPtr,
            jstring jtpath, jstring jcfname, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "DeleteColumnFamily", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const Chars name = call.Name(jcfname, "column name ");
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return apiCommonDeleteColumnFamily(call.client(), table.primaryFid_, name);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_listcolumnfamily, jobject, jlong clntPtr,
            jstring jtpath, jboolean wantAces, jboolean useCached, ErrorValue errorValue,
            UserInfo userInfo) {
  AdminCall call(jniEnv, "ListColumnFamily", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  std::string bytes;
  const auto list = [&](Inode& table) {
    if (wantAces) {
      ColumnFamilyScanResponse families;
      if (int err = call.client().ListColumnFamily(table.primaryFid_, true, false, &families))
        return err;
      table.primaryFid_.Put(families.mutable_tablefid());
      bytes = families.SerializePartialAsString();
    } else {
      bytes = table.GetSerializedSchemaBytes(useCached);
    }
    return bytes.empty() ? kEmptyReply : 0;
  };
  const int err = call.As(userInfo).OnTable(path, list, /*flush=*/false);
  return err == 0 ? jni::BytesToJava(call.env, bytes) : nullptr;
}

// ---- Replicas

// Tells, also after a failure, how far the cluster supports that kind of replica.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_addtablereplica, jobject, jlong clntPtr,
            jstring jtpath, jbyteArray jreplicadesc, jbyteArray jautosetupinfo,
            ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "AddTableReplica", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const TableReplicaDesc desc = Replica(call, jreplicadesc);
  TableReplAutoSetupInfo setup;
  if (jautosetupinfo) {
    setup = call.Message<TableReplAutoSetupInfo>(jautosetupinfo, "TableRepAutoSetupInfo",
                                                 ", TableReplAutoSetupInfo");
  }
  DirectCopyInfo dcinfo = DC_NOT_DETERMINED;
  ChangelogInfo cloginfo = CLOG_NOT_DETERMINED;
  SIInfo siInfo = SI_NOT_DETERMINED;
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    uint64_t vn = 0;
    const int err =
        call.client().AddTableReplica(table.primaryFid_, desc, jautosetupinfo ? &setup : nullptr,
                                      &vn, &dcinfo, &cloginfo, &siInfo);
    if (err == 0) call.client().RefreshSchemaOnAllTablets(table, vn);
    return err;
  });
  const DBInternalDefaults& names = DBInternalDefaults::default_instance();
  if (desc.replicaclassname() == names.replicaclassnameforchangelog()) return cloginfo;
  if (desc.replicaclassname() == names.replicaclassnameforsindex()) return siInfo;
  return dcinfo;
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_edittablereplica, jobject, jlong clntPtr,
            jstring jtpath, jstring jcname, jstring jrpath, jstring jtopicname,
            jboolean jallowallcfs, jbyteArray jreplicadesc, ErrorValue errorValue,
            UserInfo userInfo) {
  constexpr char kNoReplica[] =
      "EditTableReplica failed, either clustername or replica-path not provided";
  AdminCall call(jniEnv, "EditTableReplica", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const Chars cluster = call.Text(jcname, kNoReplica);
  const Chars replicaPath = call.Text(jrpath, kNoReplica);
  const Chars topicName = call.Text(jtopicname, "EditTableReplica failed, topic name not provided");
  const TableReplicaDesc desc = Replica(call, jreplicadesc);
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    const StringRef topic = topicName;
    uint64_t vn = 0;
    const int err =
        call.client().EditTableReplica(table.primaryFid_, cluster, replicaPath, jallowallcfs, desc,
                                       &vn, topic.empty() ? nullptr : &topic);
    if (err == 0) call.client().RefreshSchemaOnAllTablets(table, vn);
    return err;
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_removetablereplica, jobject, jlong clntPtr,
            jstring jtpath, jbyteArray jreplicadesc, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "RemoveTableReplica", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const TableReplicaDesc desc = Replica(call, jreplicadesc, ": TableReplicaDesc");
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return call.client().RemoveTableReplica(table.primaryFid_, desc);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_listtablereplicas, jobject, jlong clntPtr,
            jstring jtpath, jboolean wantStats, jboolean skipFieldsReadPermCheck,
            jboolean refreshNow, jboolean getSindexes, jboolean getCompactInfo,
            ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "ListtableReplicas", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  TableReplicaListResponse replicas;
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    const ReplicaListOptions options{.wantStats = wantStats != 0,
                                     .skipFieldsReadPermCheck = skipFieldsReadPermCheck != 0,
                                     .refreshNow = refreshNow != 0,
                                     .getSindexes = getSindexes != 0,
                                     .getCompactInfo = getCompactInfo != 0,
                                     .vn = table.schemaVersion()};
    return call.client().ListTableReplicas(table.primaryFid_, options, &replicas);
  });
  return call.Reply(replicas);
}

// ---- Upstreams

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_addtableupstream, jobject, jlong clntPtr,
            jstring jtpath, jbyteArray jupstreamdesc, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "AddTableUpstream", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const auto desc =
      call.Message<TableUpstreamDesc>(jupstreamdesc, "TableUpstreamDesc", ", TableUpstreamDesc");
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    uint64_t vn = 0;
    return call.client().AddTableUpstream(table.primaryFid_, desc, &vn);
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_removetableupstream, jobject, jlong clntPtr,
            jstring jtpath, jbyteArray jupstreamdesc, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "RemoveTableUpstream", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  const auto desc =
      call.Message<TableUpstreamDesc>(jupstreamdesc, "TableUpstreamDesc", ": TableUpstreamDesc");
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return call.client().RemoveTableUpstream(table.primaryFid_, desc);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_listtableupstreams, jobject, jlong clntPtr,
            jstring jtpath, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "ListtableUpstreams", clntPtr, errorValue);
  const Chars path = call.Name(jtpath, kPathName);
  TableUpstreamListResponse upstreams;
  call.As(userInfo).OnTable(path, [&](Inode& table) {
    return call.client().ListTableUpstreams(table.primaryFid_, &upstreams);
  });
  return call.Reply(upstreams);
}

}  // namespace kivo::fs::java
