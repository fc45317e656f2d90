const MIB = 1024 * 1024

/** One item, unless the caller says otherwise. */
export const MANAGED_CANVAS_REFERENCE_MAX_BYTES = 50 * MIB
/** All the reference images of one request. */
export const MANAGED_CANVAS_REFERENCE_TOTAL_MAX_BYTES = 150 * MIB
