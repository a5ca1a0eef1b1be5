// A series of values along a location, such as the qualities of base calls.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t { GRAPH_REAL = 1, GRAPH_INT, GRAPH_BYTE };

struct SeqGraph {
  char *title, *comment;
  SeqLoc* loc;
  char *title_x, *title_y;
  uint8_t flags[3];  // is there a `comp`? are there `a` and `b`? the kind: GRAPH_...
  int32_t comp;      // residues for each value
  double a, b;       // a stored value v stands for a x v + b
  int32_t numval;
  DataValue max, min, axis;  // reals, for GRAPH_INT and GRAPH_BYTE integers
  void* values;              // an array of numval doubles or integers, or a ByteStore
  SeqGraph* next;
  IndexBlock index;
};

bool SeqResAsnLoad();

SeqGraph* SeqGraphNew();
SeqGraph* SeqGraphFree(SeqGraph*);
SeqGraph* SeqGraphAsnRead(AsnIo*, AsnType*);
bool SeqGraphAsnWrite(const SeqGraph*, AsnIo*, AsnType*);
SeqGraph* SeqGraphSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SeqGraphSetAsnWrite(const SeqGraph*, AsnIo*, AsnType* set, AsnType* element);
int16_t SeqGraphLabel(const SeqGraph*, char* buffer, int16_t length);

}  // namespace quorl
