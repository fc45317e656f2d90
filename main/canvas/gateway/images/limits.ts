const MIB = 1024 * 1024

/** Of one image, wherever it comes from. */
export const MANAGED_IMAGE_OUTPUT_MAX_BYTES = 64 * MIB
/** Of all the images that the gateway holds itself. */
export const MANAGED_IMAGE_OUTPUT_CACHE_MAX_BYTES = 256 * MIB
/** After it, images and deliveries that nobody has fetched are dropped. */
export const MANAGED_IMAGE_OUTPUT_CACHE_TTL_MS = 3_600_000
