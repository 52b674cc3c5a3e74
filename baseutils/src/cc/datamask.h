// Dynamic data masks: they turn the value of a field into one of the same type that shows less, for
// readers who may see that the field exists but not what it holds. A table's columns name their
// mask by its id.
#pragma once

#include <array>
#include <cstddef>

#include "fs/common/rowfmt/field_type.h"

namespace kivo::fs {

// Masks the value at `indata` into `outdata`, both as FIELDTYPE tells. Returns 0, or
//   -1      the mask does not handle the type
//   EINVAL  no input
//   ENOSPC  too little room for the masked string
//
// A masked string goes to the buffer that the StringValue at `outdata` names, with its size in
// `len`; `len` becomes the length of the result. Without a buffer the mask only tells that length.
using MaskFunction = int (*)(FIELDTYPE datatype, const void* indata, void* outdata);

int kvoddm_redact(FIELDTYPE datatype, const void* indata, void* outdata);
int kvoddm_last4(FIELDTYPE datatype, const void* indata, void* outdata);
int kvoddm_first4(FIELDTYPE datatype, const void* indata, void* outdata);
int kvoddm_first6last4(FIELDTYPE datatype, const void* indata, void* outdata);
int kvoddm_email(FIELDTYPE datatype, const void* indata, void* outdata);
int kvoddm_hash(FIELDTYPE datatype, const void* indata, void* outdata);
int kvoddm_date(FIELDTYPE datatype, const void* indata, void* outdata);

struct datamask {
  int id;
  const char* name;
  const char* descr;
  std::array<bool, kFieldTypes> app;  // the types it applies to; arrays element by element
  MaskFunction ddm_ptr;
};
using datamask_t = datamask;

// The built-in masks, a table that lives as long as the process. The functions return 0, or -1 when
// there is no such mask.
int getAllDataMasks(const datamask** masks, size_t* count);
[[nodiscard]] int getDataMask(const char* name, const datamask** mask);
[[nodiscard]] int getDataMask(int id, const datamask** mask);
bool isValidDataMask(const char* name);
bool isValidDataMask(int id);
const char* getDataMaskNameFromId(int id);  // null when there is none

}  // namespace kivo::fs
