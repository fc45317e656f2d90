import { accountKey, keptStorage } from '@renderer/store/kept-list'

/** What a new author is offered. The answers are what the plot blocks are made from later. */
const FIRST_PROMPT = `请完整看完这一集短剧，整理成可供拆书使用的单集剧情记录。只写画面、字幕和对白里确实出现的内容；没有看清的写“未看清”，不要猜测或补编。

一、一句话剧情：谁为了什么，做了什么，结果怎样。
二、事件经过：按先后列出 4 至 8 条，每条写清人物、行动和后果。人物第一次出现时注明身份。
三、反转与爽点：局势在哪里翻转，靠什么翻转（身份揭晓、证据、误会、外力），谁由此占了上风。
四、人物关系：本集新露出或发生变化的关系、秘密和承诺。
五、结尾钩子：最后一个画面或最后一句台词是什么，留下什么悬念，观众会急着知道什么。

直接写内容，不要开场白、评价和推荐语。`

const STORAGE_KEY = 'vane-video-analysis-prompt'

/** As the author has left it on this machine, submitted or not. An earlier version had one for all accounts. */
export const readKeptPrompt = () =>
  localStorage.getItem(accountKey(STORAGE_KEY)) || localStorage.getItem(STORAGE_KEY) || FIRST_PROMPT

export function keepPrompt(prompt: string): void {
  try {
    keptStorage.setItem(accountKey(STORAGE_KEY), prompt)
  } catch {
    // A full storage only costs the memory of it.
  }
}
