// Paths that more than one module knows: the allow-list, the routes, and whoever hands out an address.

const IMAGE_FILE = String.raw`result\.(png|jpg|webp|gif)`

/** Task token and extension. */
export const MANAGED_IMAGE_OUTPUT_ROUTE = new RegExp(`^/output/managed-image/([A-Za-z\\d-]{1,128})/${IMAGE_FILE}$`)

/** Delivery token, index and extension. */
export const MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE = new RegExp(
  `^/output/managed-cloud-image/([\\da-f]{64})/(\\d{1,2})/${IMAGE_FILE}$`,
)

/** Line, task token, and the number of every output but the first. */
export const MANAGED_SEEDANCE_OUTPUT_ROUTE =
  /^\/output\/managed-seedance\/([A-Za-z][A-Za-z\d-]{0,63})\/([\w-]{1,128})\/result(?:-(\d+))?\.mp4$/

export const MANAGED_STORYBOARD_ROUTE = /^\/api\/v2\/vq\/storyboard\/([a-z-]+)$/
export const MANAGED_PROMPT_ASSISTANT_ROUTE = /^\/api\/v2\/vq\/prompt-assistant\/([a-z-]+)$/

/** The task type. */
export const MANAGED_SEEDANCE_VIDEO_SUBMIT_ROUTE =
  /^\/api\/v2\/dreamina\/(text2video|image2video|frames2video|multimodal2video|video-tools)$/
