// The loaders of molecular structure records, which a project may name among its items. The system
// has no such records, so there is nothing to load.
#pragma once

namespace quorl {

inline bool objorrin1AsnLoad() { return true; }
inline bool objorrin2AsnLoad() { return true; }
inline bool objorrin3AsnLoad() { return true; }

}  // namespace quorl
