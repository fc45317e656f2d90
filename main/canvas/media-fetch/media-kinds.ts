export type MediaKind = 'image' | 'video' | 'audio'

const image = ['image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/bmp']
const video = ['video/mp4', 'video/webm', 'video/quicktime', 'video/x-matroska']
const audio = ['audio/mpeg', 'audio/mp4', 'audio/wav', 'audio/ogg', 'audio/flac']

/** The types that are taken for each kind; `media` is any of them. */
export const ALLOWED_MIMES = { image, video, audio, media: [...image, ...video, ...audio] }
