/** What assistants are told and can propose no change of, each with the page where its author makes it. */
const BY_HAND: readonly [material: string, page: string][] = [
  ['开书资料（流程文档）', '开书资料'],
  ['剧情线索', '剧情线索'],
  ['分卷（短剧为分组）的摘要', '大纲（短剧为集纲）'],
  ['角色关系和组织归属', '关系'],
  ['灵感', '灵感'],
]

export const CHANGED_BY_HAND = BY_HAND.map(([material, page]) => `${material}在“${page}”页`).join('，')
