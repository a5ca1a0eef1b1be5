/*
 * Lets callbacks watch the values that pass through a stream, chosen by paths in the type tree.
 * Options hang in a list on the stream and share one context, which exists as long as there are
 * options. For a value, the matching options are collected first and called afterwards, because
 * reading changes the open levels that the match depends on. The search for the nth record builds
 * on this by running a writer just for its callbacks.
 */
#include "runtime/asn/explore.h"

#include "runtime/asn/stream.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/type_tree.h"
#include "runtime/lists/free_where.h"
#include "runtime/memory.h"

namespace quorl {
namespace {

// Is `type`, whose structure or list is open at level `parent` of the stream, what the path means?
bool matches(const AsnExpOpt& option, const AsnIo* stream, AsnType* type, int parent) {
  // The path is compared from its inner end outwards, and may begin at any depth. For A.b.c with
  // parent 4, the type must be c, level 4 must be b, and level 3 must be A or have A as its base
  // type. A path of one type matches at any place, an empty one matches everything.
  const int length = option.path_length;
  AsnType* const* path = option.path_types;
  const auto is_or_has_base = [](AsnType* one, const AsnType* wanted) {
    return one == wanted || AsnFindBaseType(one) == wanted;
  };
  if (length == 0) return true;
  if (length == 1) return is_or_has_base(type, path[0]);
  if (path[length - 1] != type || parent < length - 2) return false;
  for (int i = length - 2; i > 0; --i) {
    if (stream->type_stack[parent--].type != path[i]) return false;
  }
  return is_or_has_base(stream->type_stack[parent].type, path[0]);
}

}  // namespace

AsnExpOpt* AsnExpOptNew(AsnIo* stream, const char* path, void* user_data,
                        AsnExpOptCallback callback) {
  int16_t length = 0;
  AsnType** types = nullptr;
  if (path) {
    types = AsnTypePathFind(nullptr, path, &length);
    // An unknown path returns before anything on the stream has changed.
    if (!types) return nullptr;
  }
  if (!stream->explore_context) {
    stream->explore_context =
        new AsnExpOptContext{stream, nullptr, nullptr, kAsnNoChoice, nullptr, nullptr};
  }
  // New options go to the end, so callbacks run in the order in which they were added.
  AsnExpOpt** link = &stream->explore_options;
  while (*link) link = &(*link)->next;
  return *link = new AsnExpOpt{length, types, user_data, callback, nullptr};
}

AsnExpOpt* AsnExpOptFree(AsnIo* stream, AsnExpOpt* option) {
  const auto is_meant = [=](const AsnExpOpt& one) { return !option || &one == option; };
  free_where(&stream->explore_options, is_meant, [](AsnExpOpt* one) {
    Qel_MemFree(one->path_types);
    delete one;
  });
  if (!stream->explore_options) {
    delete stream->explore_context;
    stream->explore_context = nullptr;
  }
  return nullptr;
}

std::vector<const AsnExpOpt*> asn_matching_options(const AsnIo* stream, AsnType* type,
                                                   bool is_end) {
  // At its end a structure is still the innermost open level, so its parent lies one further down:
  // with type_level 3 that is level 1, at a start level 2.
  const int parent = stream->type_level - (is_end ? 2 : 1);
  std::vector<const AsnExpOpt*> matching;
  for (const AsnExpOpt* option = stream->explore_options; option; option = option->next) {
    // These pointers lead into the stream's list, so no option may be freed before the last of its
    // callbacks has run.
    if (matches(*option, stream, type, parent)) matching.push_back(option);
  }
  return matching;
}

void asn_call_options(AsnIo* stream, const std::vector<const AsnExpOpt*>& options, AsnType* type,
                      const DataValue* value) {
  AsnExpOptContext* context = stream->explore_context;
  for (const AsnExpOpt* option : options) {
    // Set again for each option, so that changes by one callback don't reach the next. The record
    // and the choice come from the writing functions.
    context->type = type;
    context->value = value;
    context->user_data = option->user_data;
    option->callback(context);
  }
}

void AsnCheckExpOpt(AsnIo* stream, AsnType* type, const DataValue* value) {
  const bool is_end = asn_is_structure(AsnFindBaseIsa(type)) && value->int_value == kAsnEnd;
  asn_call_options(stream, asn_matching_options(stream, type, is_end), type, value);
}

// Counts from 1 and gives null if there are fewer than n pieces, or if the path is unknown. Only
// starts of structures count: with n = 2 the first start leaves 1, the second leaves 0 and its
// record is kept, and later ones go below zero and change nothing.
const void* asn_nth_piece(AsnPass write, const char* path, int n) {
  struct Search {
    int left;
    const void* found = nullptr;
  } search{n};
  AsnIo* stream =
      AsnIoNew(kAsnText | kAsnOutput | kAsnNoOutput, nullptr, nullptr, nullptr, nullptr);
  const auto count_down = [](AsnExpOptContext* context) {
    auto* searched = static_cast<Search*>(context->user_data);
    const bool is_start =
        asn_is_structure(AsnFindBaseIsa(context->type)) && context->value->int_value == kAsnStart;
    if (is_start && --searched->left == 0) searched->found = context->record;
  };
  if (AsnExpOptNew(stream, path, &search, count_down)) write(stream);
  AsnIoClose(stream);
  return search.found;
}

}  // namespace quorl
