import { block, field, lines, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { MARKET_PLATFORM_NAMES } from '@shared/market/types'
import { scalarTextList } from '@shared/values'

type Context = AiTaskContext<'market-chapter-deconstruct' | 'market-novel-deconstruct'>

export function bookLines({ platform, novelTitle, novelAuthor, novelTags }: Context): string {
  const site = textOf(platform)
  return lines(
    field('平台', Object.entries(MARKET_PLATFORM_NAMES).find(([id]) => id === site)?.[1] ?? site),
    field('作品', novelTitle),
    field('作者', novelAuthor),
    field('标签', scalarTextList(novelTags).join('、'), '暂无'),
  )
}

export const replyTemplate = (template: object) => block('返回 JSON 格式', JSON.stringify(template, null, 2))
