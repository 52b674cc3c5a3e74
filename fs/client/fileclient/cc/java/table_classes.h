// The requests and results of tables, as Java keeps them. Each table is that of the object that
// comes: GetFieldsInfo::GetInfo(env, get). Puts, cells and results come in great numbers, and are
// of the class that the declarations name: PutFieldsInfo::GetInfo(env).
#pragma once

#include "fs/client/fileclient/cc/java/classes.h"

namespace kivo::fs::java {

using KivoKeyValue = Obj<"com/kivo/fs/jni/KivoKeyValue">;
using KivoPut = Obj<"com/kivo/fs/jni/KivoPut">;
using EncodedRow = Obj<"com/kivo/fs/jni/EncodedRow">;
using KivoGet = Obj<"com/kivo/fs/jni/KivoGet">;
using KivoScan = Obj<"com/kivo/fs/jni/KivoScan">;
using KivoRowConstraint = Obj<"com/kivo/fs/jni/KivoRowConstraint">;
using KivoIncrement = Obj<"com/kivo/fs/jni/KivoIncrement">;
using KivoUpdateAndGet = Obj<"com/kivo/fs/jni/KivoUpdateAndGet">;
using KivoResult = Obj<"com/kivo/fs/jni/KivoResult">;
using IndexSyncStateTracker = Obj<"com/kivo/fs/jni/IndexSyncStateTracker">;

struct KVFieldsInfo : Handles<KVFieldsInfo, KivoKeyValue> {
  using Handles::Handles;
  Field<jbyteArray> serializedKeyValue{this, "serializedKeyValue"}, value{this, "value"},
      qualifier{this, "qualifier"};
  Field<jint> columnOff{this, "columnOff"}, columnLen{this, "columnLen"},
      valueOff{this, "valueOff"}, valueLen{this, "valueLen"};
  Field<jboolean> firstCell{this, "firstCell"}, lastCell{this, "lastCell"},
      deleteColumn{this, "deleteColumn"};
  Field<jlong> timestamp{this, "timestamp"};
};

struct PutFieldsInfo : Handles<PutFieldsInfo, KivoPut> {
  using Handles::Handles;
  Field<Array<KivoKeyValue>> keyvals{this, "keyvals"};
  Field<jbyteArray> key{this, "key"}, tableUuid{this, "tableUuid"};
  Field<jintArray> families{this, "families"}, cellsPerFamily{this, "cellsPerFamily"};
  Field<jint> numCells{this, "numCells"}, numFamilies{this, "numFamilies"}, status{this, "status"};
  Field<jlong> rowTotalBytes{this, "rowTotalBytes"}, rowTimeStamp{this, "rowTimeStamp"};
  Field<jbyte> type{this, "type"};
  Field<KivoPut> next{this, "next"};
  Field<jboolean> isEncoded{this, "isEncoded"};
  Field<Array<jni::ByteBuffer>> encBuffers{this, "encBuffers"};
  Field<jintArray> encPositions{this, "encPositions"}, encLimits{this, "encLimits"};
  Method<void()> done{this, "done"};
};

struct EncodedRowFields : Handles<EncodedRowFields, EncodedRow> {
  using Handles::Handles;
  Field<jbyteArray> key{this, "key"};
  Field<jintArray> familyIdList{this, "familyIdList"};
  Field<Array<jni::ByteBuffer>> recordList{this, "recordList"};
  Field<jint> nFamilies{this, "nFamilies"};
};

struct GetFieldsInfo : Handles<GetFieldsInfo, KivoGet> {
  using Handles::Handles;
  Field<KivoRowConstraint> rowConstraint{this, "rowConstraint"};
  Field<KivoResult> result{this, "result"};
  Field<jbyteArray> key{this, "key"}, filter{this, "filter"};
  Field<jlong> arenaAddr{this, "arenaAddr"};
  Field<jboolean> isEncodedResult{this, "isEncodedResult"};
};

struct ScanFieldsInfo : Handles<ScanFieldsInfo, KivoScan> {
  using Handles::Handles;
  Field<KivoRowConstraint> rowConstraint{this, "rowConstraint"};
  Field<jbyteArray> startRow{this, "startRow"}, stopRow{this, "stopRow"}, filter{this, "filter"};
  Field<jint> batch{this, "batch"}, caching{this, "caching"};
  Field<jboolean> shouldFlush{this, "shouldFlush"}, shouldDecompress{this, "shouldDecompress"};
};

struct RCFieldsInfo : Handles<RCFieldsInfo, KivoRowConstraint> {
  using Handles::Handles;
  Field<jintArray> families{this, "families"}, columnsPerFamily{this, "columnsPerFamily"},
      componentsOrdinalProjected{this, "componentsOrdinalProjected"};
  Field<Array<jbyteArray>> columns{this, "columns"};
  Field<jint> numFamilies{this, "numFamilies"}, numColumns{this, "numColumns"},
      maxVersions{this, "maxVersions"},
      numComponentsOrdinalProjected{this, "numComponentsOrdinalProjected"};
  Field<jlong> minStamp{this, "minStamp"}, maxStamp{this, "maxStamp"};
  Field<jboolean> getDeletes{this, "getDeletes"}, idOnlyProjection{this, "idOnlyProjection"},
      readAllCfs{this, "readAllCfs"}, readAllComponents{this, "readAllComponents"};
};

struct IncFieldsInfo : Handles<IncFieldsInfo, KivoIncrement> {
  using Handles::Handles;
  Field<KivoRowConstraint> rowConstraint{this, "rowConstraint"};
  Field<jbyteArray> key{this, "key"};
  Field<jlongArray> deltas{this, "deltas"}, newValues{this, "newValues"};
  Field<jlong> timestamp{this, "timestamp"};
};

struct UpdateAndGetFieldsInfo : Handles<UpdateAndGetFieldsInfo, KivoUpdateAndGet> {
  using Handles::Handles;
  Field<jint> status{this, "status"}, numSuccess{this, "numSuccess"}, numFailed{this, "numFailed"};
  Field<jbyte> opType{this, "opType"};
  Field<jboolean> conditionSuccess{this, "conditionSuccess"};
};

struct ResultFieldsInfo : Handles<ResultFieldsInfo, KivoResult> {
  using Handles::Handles;
  Field<jbyteArray> bufBytes{this, "bufBytes"};
  Field<jint> bufSize{this, "bufSize"}, keyLength{this, "keyLength"};
  Field<jintArray> familyOffsets{this, "familyOffsets"}, cfIds{this, "cfIds"};
  Field<jboolean> isDelete{this, "isDelete"};
  Field<jni::ByteBuffer> bbuf{this, "bbuf"};
};

struct IndexSyncStateTrackerFieldsInfo
    : Handles<IndexSyncStateTrackerFieldsInfo, IndexSyncStateTracker> {
  using Handles::Handles;
  Field<jlong> estimatedWaitMs{this, "estimatedWaitMs",
                               "IndexSyncStateTrackerFieldsInfo: Unable to obtain estimatedWaitMs "
                               "field ID of the IndexSyncStateTracker class from Java"};
  Field<jlong> jniPtr{this, "jniPtr",
                      "IndexSyncStateTrackerFieldsInfo: Unable to obtain jniPtr field ID of the "
                      "IndexSyncStateTracker class from Java"};
  Field<jboolean> haveIndexesSynced{
      this, "haveIndexesSynced",
      "IndexSyncStateTrackerFieldsInfo: Unable to obtain haveIndexesSynced field ID of the "
      "IndexSyncStateTracker class from Java"};
};

}  // namespace kivo::fs::java
