// The kinds that the panels offer and the prompts ask for. A stored record may have any other.

export const WORLDVIEW_TYPES = ['地理', '法则', '物种', '势力', '历史'] as const

export const INSPIRATION_FOCUSES = ['标题灵感', '开篇钩子', '场景火花', '剧情转折', '设定补完', '人物动机'] as const

export const DEFAULT_INSPIRATION_FOCUS = '场景火花'
