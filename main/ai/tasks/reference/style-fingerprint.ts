// Takes out of a sample how its author writes, as documents that prompts for other stories can follow.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, bullets, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { isScriptKind } from '@shared/reference-library/contract'
import { inferReferenceRoute } from '@shared/reference-library/route'
import { DOCUMENT_AGENT } from './agent-prompt'
import { detectSourceFormat, formatDetectionBlock } from './source-format'

const TASK = 'style-fingerprint-extract'

interface Fingerprint {
  /** Stands in the title, so that another run replaces the document. */
  name: string
  dimensions: string[]
}

interface Variant {
  form: string
  writer: string
  documents: [Fingerprint, Fingerprint]
}

const NOVEL: Variant = {
  form: '小说',
  writer: '作者',
  documents: [
    {
      name: '语言与视角',
      dimensions: [
        '**句长与节奏**：常用的句长区间，长短句怎样交替；紧张、抒情、交代信息时各怎么变；一段通常几句，什么时候单句成段。',
        '**对白**：对白约占多少，一轮来回几句；提示语写不写、写在哪里；人物是直说、绕着说还是用动作代答；怎样让不同身份的人一开口就分得出来。',
        '**视角与距离**：第几人称，贴着谁；心理活动直接写出还是由看到的东西带出；什么时候切换，叙述者会不会跳出来评论。',
        '**描写的取舍**：场景、外貌、动作各给几笔，先写哪种感官；哪些东西从来不写。',
        '**用词与语气**：口语和书面语的比例，虚词、比喻、成语的密度，幽默或冷感从哪里来。',
      ],
    },
    {
      name: '情绪、信息与钩子',
      dimensions: [
        '**情绪怎样释放**：先压多久再放，靠动作、物件、旁人反应还是内心独白放出来；高点之后怎样收；哪类情绪从不明说。',
        '**信息怎样给**：新设定、身世、真相每次给到几分；读者比人物先知道还是后知道；解释放在冲突之前、之中还是之后。',
        '**开头**：一章从动作、对白、悬念还是后果切入，几句之内出现麻烦。',
        '**推进与回报**：多长篇幅有一次小回报，回报之后怎样立刻接上新的麻烦。',
        '**章尾钩子**：停在问题、选择、发现、威胁还是反转上，最后一句有多长，话说到几分。',
      ],
    },
  ],
}

const SCRIPT: Variant = {
  form: '剧本/短剧',
  writer: '编剧',
  documents: [
    {
      name: '剧本格式与台词',
      dimensions: [
        '**格式**：集标题、场景头、人物行、动作行、字幕和特殊标记各怎么写，顺序如何；一集几场，一场多长。',
        '**台词**：单句字数区间，一轮交锋几句，谁先开火、怎样还击；信息、威胁、示弱分别怎么说；怎样从一句话听出身份。',
        '**动作与镜头**：动作行多长，先写谁、写到多细；情绪怎样变成拍得到的表情、动作和道具。',
        '**OS/VO 与字幕**：用在哪些时刻，用多少，从不用来做什么。',
        '**句子与语气**：句长节奏、口语程度、停顿和重复的用法，笑点或狠劲从哪里来。',
      ],
    },
    {
      name: '节奏、情绪与钩子',
      dimensions: [
        '**开场**：前几行靠什么抓住人，几句台词之内亮出冲突。',
        '**视点**：观众跟着谁，比主角早知道还是晚知道；信息差怎样制造、何时捅破。',
        '**情绪怎样释放**：压、顶、爆、收各占几场；爆点落在台词、动作还是旁人的反应上；爽点之后怎样接新的压力。',
        '**信息怎样给**：身份、证据、往事每集给到几分，藏在哪类道具或台词里。',
        '**集尾钩子**：停在哪种画面或哪类台词上，悬而未决的是什么；付费点前怎样连续加码。',
      ],
    },
  ],
}

function documentGuide({ name, dimensions }: Fingerprint, title: string): string {
  return lines(`### 《${title}》｜风格指纹：${name}`, bullets(dimensions))
}

const TRANSFERABLE = (writer: string) =>
  lines(
    '## 怎样看，怎样写',
    numbered(
      `先通读样本，再下结论。同一种写法在开头、中段和后段都出现过，才算这位${writer}的习惯；只出现一次的，多半是那段情节的需要，不写。样本里看不出的维度写“样本未体现”，不要推测。`,
      '能数的用数说话：句长、段长、对白比例给出区间。剧本的行数和比例直接采用下面的本地统计；小说的句长和对白占比不在统计里，在样本里数出来。',
      '每条结论都写成“在什么情形下，怎么写，起什么作用”。不写“文笔细腻”“节奏紧凑”“张力十足”这类换谁都成立的评语。',
      '检验标准：另一个人没有读过原作，只照这份文档写一个完全不同的故事，读者也会觉得出自同一只手。',
    ),
  )

const NOT_TO_COPY = lines(
  '## 不能带走的东西',
  bullets([
    '正文里不出现原作的人名、地名、门派、组织、招式、道具名，一律写成主角、对手、盟友、信物等功能称呼。',
    '不摘录原作的句子和台词。需要示范时，换一个无关的情境自己写一句，并注明“自拟示例”。',
    '不写剧情梗概，不总结人物设定：这里学的是怎么写，不是写了什么。',
  ]),
)

const DOCUMENT_FIELDS = lines(
  '## 每份文档怎么填',
  bullets([
    'title：照抄上面给出的标题，一个字都不要改。',
    'sourceType：reference-style-profile。',
    'content：Markdown，每个维度一个小标题；最后两节固定为“## 必须遵守的规则”（6 到 10 条，动词开头，可以直接执行）和“## 不要照搬的东西”（3 到 6 条，写明这部作品里哪些桥段、口头禅和独有设计一用就会露馅，仍用功能称呼）。',
    'summary：以后写正文时，提示词里只带这一段，所以它不是简介，而是最要紧的写法本身。写 600 到 800 字，一行一条，每行以“句长：”“对白：”“台词：”“视角：”“情绪：”“信息：”“钩子：”“禁用：”这类标签开头。工具说明里 200 字的限制不适用于本任务。',
    'keywords：3 到 8 个，必须包含“风格指纹”，其余写体裁和手法，不写专有名词。',
  ]),
)

export const styleFingerprintHandler: AiTaskHandler<typeof TASK> = {
  ...DOCUMENT_AGENT,
  name: TASK,
  // The documents are the result, and the whole sample would be sent once more for a closing word.
  documentCount: SCRIPT.documents.length,
  validate: () => true,
  buildPrompt(input) {
    const { context } = input
    const sourceText = textOf(context.sourceText)
    const { workKind } = inferReferenceRoute({ sourceText, requestedWorkKind: context.requestedWorkKind })
    const { form, writer, documents } = isScriptKind(workKind) ? SCRIPT : NOVEL
    const title = textOf(context.referenceTitle) || '未命名参考作品'
    return withPreamble(input, {
      system: blocks(
        `你是专门拆解成名网文和爆款短剧的资深编辑，这一次只做一件事：从样本里提取${writer}的“风格指纹”，让别的故事也能写出同样的手感。`,
        TRANSFERABLE(writer),
        lines(
          '## 要保存的文档（共两份，在同一次回复里各保存一次）',
          ...documents.map((each) => documentGuide(each, title)),
        ),
        DOCUMENT_FIELDS,
        NOT_TO_COPY,
        lines(
          '## 怎样算完成',
          '两份文档都必须用 `knowledge_save_document` 保存，写在回复里的内容不会留下来。样本已经给全，不需要再读取别的资料。两份都保存成功就结束，不要复述文档内容。',
        ),
      ),
      user: blocks(
        lines(
          field('参考作品', title),
          field('体裁', form),
          field('源文件', context.referenceFileName, '未指定'),
          field('题材关键词', context.referenceGenre, '未指明'),
        ),
        formatDetectionBlock(detectSourceFormat(sourceText)),
        '这些数字只看每行怎样开头：小说里引号中的对白没有算进去，以“某某说：”起行的对白多了又会像剧本。体裁以上面写明的为准。',
        block('作品样本', sourceText, '（未提供原文。请直接说明缺少原文，不要保存任何文档。）'),
        '现在开始提取，并在同一次回复里保存两份。',
      ),
    })
  },
}
