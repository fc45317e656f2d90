// Why the opening of a bestseller sells, worked out from the outlines of its first chapters.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, field, JSON_ONLY, lines, requirements, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { asList } from '@shared/values'
import { bookLines, formBlock, readAnswer, replyText, replyTexts } from './wording'

const ROLE =
  '你是网文市场分析师，也是拆书编辑：既看得出一本书为什么能上榜，也说得清另一位作者能从中借走什么、借不走什么。'

const FORM = {
  genre: '',
  openingHook: '',
  coreSellingPoint: '',
  pacingStructure: '',
  targetReaders: [''],
  reusablePatterns: [''],
  risks: [''],
}

export const marketNovelHandler: AiTaskHandler<'market-novel-deconstruct'> = {
  name: 'market-novel-deconstruct',
  outputType: 'json',
  defaultCapabilities: [],
  buildPrompt(input) {
    const { context } = input
    const count = textOf(context.chapterLimit)
    return withPreamble(input, {
      system: lines(ROLE, JSON_ONLY),
      user: blocks(
        lines(
          `请根据简介和前 ${count} 章的细纲，对这本书的开篇做一次商业拆解：读者为什么点进来，为什么读完这 ${count} 章还肯往下翻。`,
          bookLines(context),
          field('简介', context.description, '暂无'),
        ),
        block('章节细纲 JSON', JSON.stringify(asList(context.chapterOutlines), null, 2)),
        requirements(
          'genre：题材和细分类型，写到能在平台上找到同类书的程度，例如“都市·鉴宝捡漏”，不要只写“都市”。',
          'openingHook：开篇的钩子。指出它落在第几章的哪件事上，在读者心里留下哪个非知道不可的问题，又是在哪里第一次给了甜头。',
          'coreSellingPoint：金手指或核心卖点。说清它给主角什么、限制什么，以及它能不断生出哪一类情节；没有金手指，就写真正留住读者的那样东西。',
          `pacingStructure：前 ${count} 章的节奏。按章写出压抑、转折、兑现各落在哪里，两次兑现之间隔多久，每章停在什么地方。`,
          'targetReaders：目标读者，每条写一类人和他们来这里要的那种满足，不写“喜欢爽文的读者”。',
          'reusablePatterns：3 到 6 条可以借鉴的套路。每条写成去掉人名和设定的步骤，换一个题材也能照做，并点明第几章用到了它。',
          'risks：2 到 5 条风险。写照搬会在哪里失灵：同类书已经写滥的地方、要靠作者功力才撑得住的地方、往后容易塌的地方。',
        ),
        '只依据上面的简介和细纲下结论。细纲里看不出来的，不凭对这本书的印象补写；不要复述剧情。',
        formBlock(FORM),
      ),
      form: FORM,
    })
  },
  normalize(reply) {
    const fields = readAnswer(reply)
    return {
      genre: replyText(fields.genre),
      openingHook: replyText(fields.openingHook),
      coreSellingPoint: replyText(fields.coreSellingPoint),
      pacingStructure: replyText(fields.pacingStructure),
      targetReaders: replyTexts(fields.targetReaders),
      reusablePatterns: replyTexts(fields.reusablePatterns),
      risks: replyTexts(fields.risks),
    }
  },
  texts: textsUnder('coreSellingPoint', 'pacingStructure', 'reusablePatterns', 'risks'),
  validate: ({ genre, openingHook, coreSellingPoint, pacingStructure }) =>
    [genre, openingHook, coreSellingPoint, pacingStructure].some(Boolean),
  describeValidationErrors: () => ['genre、openingHook、coreSellingPoint 和 pacingStructure 都是空的'],
}
