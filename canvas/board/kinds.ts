export const CARD_KINDS = ['image', 'video', 'audio'] as const
export type CardKind = (typeof CARD_KINDS)[number]

export const CARD_KIND_NAMES: Record<CardKind, string> = { image: '图片', video: '视频', audio: '音频' }
