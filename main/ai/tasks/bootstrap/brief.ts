import { block, blocks, field, lines, optionalBlock } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList } from '@shared/values'
import { resolveProjectBootstrapPromptParts } from './strategies'

function referenceBlock({ selectedReferenceWorks }: AiTaskContext, borrowing: string): string {
  const works = asList(selectedReferenceWorks)
  if (works.length === 0) return ''
  return lines(
    field('参考资产输入', JSON.stringify(works)),
    field(
      '参考资产协议',
      `第一本（referenceRole 为 main-style）是唯一的主文风参考；第二本起（referenceRole 为 beat-pool）是桥段池的来源。${borrowing}；不得照搬人物名、设定名、台词或具体事件，也不得混入副书的文风。`,
    ),
  )
}

/** What the author has said of the new work. `borrowing` tells what this step may take from the beat pool. */
export function projectBrief(context: AiTaskContext, borrowing: string, knowledgeBlock = ''): string {
  const { genreLabel, lengthLabel, strategyBlock } = resolveProjectBootstrapPromptParts(context)
  return blocks(
    lines(
      field('项目标题', context.projectTitle),
      field('项目题材', genreLabel),
      field('作品长度', lengthLabel),
      field('小说简介', context.projectPremise),
    ),
    referenceBlock(context, borrowing),
    optionalBlock('实际注入的知识来源', knowledgeBlock),
    block('题材与长度策略', strategyBlock),
  )
}
