/** These work on a given video instead of making a new one. */
export const MANAGED_VIDEO_POST_PROCESS_MODES = [
  'video-upscale',
  'video-erase-subtitles',
  'video-remove-background',
  'video-object-removal',
] as const
