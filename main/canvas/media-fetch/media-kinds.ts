export type MediaKind = 'image' | 'video' | 'audio'

const image = ['image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/bmp']
const video = ['video/mp4', 'video/webm', 'video/quicktime', 'video/x-matroska']
const audio = ['audio/mpeg', 'audio/mp4', 'audio/wav', 'audio/ogg', 'audio/flac']

/** The types that are taken for each kind; `media` is any of them. */
export const ALLOWED_MIMES = { image, video, audio, media: [...image, ...video, ...audio] }

/** What stores call the same types. */
export const OTHER_MIME_NAMES = new Map([
  ['image/jpg', 'image/jpeg'],
  ['video/x-m4v', 'video/mp4'],
  ['audio/mp3', 'audio/mpeg'],
  ['audio/x-m4a', 'audio/mp4'],
  ['audio/x-wav', 'audio/wav'],
  ['audio/wave', 'audio/wav'],
  ['audio/vnd.wave', 'audio/wav'],
  ['audio/x-flac', 'audio/flac'],
])
