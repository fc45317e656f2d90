const MIB = 1024 * 1024

/** Of one output. A video of Jimeng can be that large. */
export const MAX_PLAN_A_LOCAL_OUTPUT_BYTES = 500 * MIB

/** Of a text in a diagnostic. */
export const MAX_DIAGNOSTIC_TEXT = 2000
/** Inputs that a diagnostic tells of. */
export const MAX_INPUTS = 20
export const MAX_PENDING_OUTBOX_ENTRIES = 100
/** A larger video goes straight to the storage, where the backend offers that. */
export const DIRECT_VIDEO_UPLOAD_THRESHOLD = 32 * MIB
