// One chapter of a bestseller, turned back into the outline from which it could have been written.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, field, JSON_ONLY, lines, requirements, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { recordList, type UnknownRecord } from '@shared/values'
import { bookLines, formBlock, readAnswer, replyText, replyTexts } from './wording'

const ROLE =
  '你是资深网文拆书编辑，拆过上百本榜单前列的书。你拆的是手艺，不是故事：每一处都要说清作者在这里对读者做了什么，让另一位作者换一个题材也能照着做。'

const FORM = {
  summary: '',
  nodes: [{ event: '', purpose: '', emotion: '', hook: '' }],
  reusableTechniques: [''],
}

/** Some models only say what happens, in a sentence per node. */
function nodeList(nodes: unknown): UnknownRecord[] {
  const records = recordList(nodes)
  return records.length > 0 ? records : replyTexts(nodes).map((event) => ({ event }))
}

export const marketChapterHandler: AiTaskHandler<'market-chapter-deconstruct'> = {
  name: 'market-chapter-deconstruct',
  outputType: 'json',
  defaultCapabilities: [],
  buildPrompt(input) {
    const { context } = input
    return withPreamble(input, {
      system: lines(ROLE, JSON_ONLY),
      user: blocks(
        lines(
          '请把下面这一章反推成可以复用的写作细纲：假设你是作者，动笔之前手里的那张单子上写着什么。',
          bookLines(context),
          field('章节序号', context.chapterIndex),
          field('章节标题', context.chapterTitle),
        ),
        block('章节正文', textOf(context.chapterContent)),
        requirements(
          '严格按正文的叙述顺序拆，倒叙和插叙也留在它出现的位置，不按故事时间重排。',
          'nodes 写 4 到 10 个关键节点。局面、信息或读者的期待变了，才算一个新节点；只是换了地点或多说了几句，不算。',
          '每个节点写满四项，各一两句：event 是发生了什么，只写推动局面的那一下；purpose 是作者为什么把它放在这里，例如立住主角的难处、压低期待好在后面翻转、埋一条要到后文才兑现的信息；emotion 是读者此刻的感受，以及它从上一个节点怎样变过来，不写人物的心情；hook 是读者带着哪个具体的疑问或盼头往下看，这里没有就写“无”，不要硬凑。',
          'summary 用两三句话说明这一章在全书里的功能：它让读者相信了什么、欠下了什么、把什么推到了下一章。不要复述剧情。',
          'reusableTechniques 写 2 到 5 条可以借走的技法。每条先说做法，再说为什么有效，并去掉人名、地名和本书的设定，例如“先让旁人替主角算一笔必输的账，再让主角只用其中一个被忽略的条件翻盘：读者跟着算过，所以信服”。“节奏紧凑”“代入感强”这类放在哪一章都对的话，不要写。',
        ),
        formBlock(FORM),
      ),
      form: FORM,
    })
  },
  normalize(reply) {
    const { summary, nodes, reusableTechniques } = readAnswer(reply)
    return {
      summary: replyText(summary),
      nodes: nodeList(nodes)
        .map((node) => ({
          event: replyText(node.event ?? node.事件 ?? [node.title, node.content]),
          purpose: replyText(node.purpose ?? node.作用 ?? node.目的),
          emotion: replyText(node.emotion ?? node.情绪),
          hook: replyText(node.hook ?? node.钩子),
        }))
        .filter((node) => Object.values(node).some(Boolean)),
      reusableTechniques: replyTexts(reusableTechniques),
    }
  },
  texts: textsUnder('summary', 'event', 'purpose', 'reusableTechniques'),
  validate: ({ summary, nodes }) => summary !== '' || nodes.length > 0,
  describeValidationErrors: () => ['summary 和 nodes 都是空的'],
}
