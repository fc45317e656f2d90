export interface BgmGuideSource {
  id: string
  kind: string
  title: string
  note: string
  url?: string
  checkedAt?: string
}

// These are the guide's own notes. Nothing here was looked up outside, so none has a link or a date of checking.
export const BGM_GUIDE_SOURCES = {
  S1: {
    id: 'S1',
    kind: '曲目说明',
    title: '古典作品按通行曲名和作品编号标注',
    note: '不同演奏的速度和长度相差很大，所以只写乐段，不写秒数。请用作品编号确认找到的是同一首。',
  },
  S2: {
    id: 'S2',
    kind: '曲目说明',
    title: '民族器乐曲的传谱与改编',
    note: '同名乐曲有多种传谱，段落划分并不一致。近现代的整理、改编和配器可能另有著作权。',
  },
  S3: {
    id: 'S3',
    kind: '授权提醒',
    title: '乐曲进入公有领域，不等于录音可以随意使用',
    note: '演奏者和录音制作者另有权利。成片请用已获授权的录音，或自行录制，并留存凭证。',
  },
} satisfies Record<string, BgmGuideSource>

export type BgmSourceId = keyof typeof BGM_GUIDE_SOURCES
