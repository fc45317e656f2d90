// People, places and props as books of all kinds name them, and what texts mean by these names. Whoever looks for names
// asks its own question of this table.

const look = (name: string) => ({ id: name, name })

export const NAMED_CAST = {
  character: [
    {
      id: '林晚',
      name: '林晚',
      aliases: ['晚晚'],
      looks: [look('日常'), look('婚纱造型'), look('八岁')],
    },
    { id: '李经理', name: '李经理' },
    { id: '周县令', name: '周县令' },
    { id: '江船长', name: '江船长' },
    { id: '小雨', name: '小雨' },
    { id: '艾米', name: '艾米', looks: [look('日常')] },
    { id: '苏晚晴', name: '苏晚晴' },
    { id: '赵侯爷', name: '赵侯爷' },
    { id: '楚云深', name: '楚云深', aliases: ['青云剑主'] },
    { id: '陈平安', name: '陈平安' },
    { id: '林照雪', name: '林照雪' },
    { id: '叶照雪', name: '叶照雪' },
    { id: '欧阳若兰', name: '欧阳若兰' },
    { id: '白衣人', name: '白衣人' },
  ],
  scene: [
    { id: '客厅', name: '客厅' },
    { id: '客厅-雨夜', name: '客厅-雨夜' },
    { id: '渡口', name: '渡口' },
  ],
  prop: [
    { id: '画', name: '画' },
    { id: '镜', name: '镜' },
    { id: '信', name: '信' },
    { id: '剑', name: '剑' },
    { id: '林晚的玉佩', name: '林晚的玉佩' },
  ],
}

/** A name that stands alone, and whom it means: nobody where there is none. */
export const MEANT_ALONE: [kind: keyof typeof NAMED_CAST, name: string, meant?: string][] = [
  ['character', '林晚', '林晚'],
  ['character', '林晚（婚纱）', '林晚'],
  ['character', '林晚-婚纱', '林晚'],
  ['character', '晚'],
  ['character', '经理'],
  ['character', '县令'],
  ['character', '船长'],
  ['character', '艾米·约翰逊'],
  ['character', '晚晴', '苏晚晴'],
  ['character', '侯爷'],
  ['character', '云深', '楚云深'],
  ['character', '雲深（冷笑）', '楚云深'],
  ['character', '平安', '陈平安'],
  ['character', '照雪'],
  ['character', '若兰', '欧阳若兰'],
  ['character', '衣人'],
  ['scene', '客厅', '客厅'],
  ['scene', '客廳（雨夜）', '客厅-雨夜'],
  ['scene', '客厅·雨夜', '客厅-雨夜'],
  ['scene', '客厅（夜）', '客厅'],
  ['scene', '客厅·废墟'],
  ['prop', '画', '画'],
]

/** Running text, who surely stands in it, and who besides where a false hit costs nothing. */
export const STANDING_IN: [text: string, sure: string, likely?: string][] = [
  ['林晚把林晚的玉佩收进抽屉，镜头推近，画面渐暗。', '林晚 林晚的玉佩'],
  ['经理不信她的表情，晚上再说。', ''],
  ['晚晴替侯爷斟茶，剑眉微皱。', '', '苏晚晴'],
  ['照雪与雲深在渡口重逢。', '渡口', '楚云深'],
  ['白云深处有人家，一路平安。', ''],
  ['平安道：“黑衣人走了。”', '', '陈平安'],
  ['青云剑主回来了。', '楚云深'],
]
