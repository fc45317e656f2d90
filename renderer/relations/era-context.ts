/*
 * Turns a project's title, genre and worldview into a few labelled lines about the age and
 * materials of its clothes, by looking up fixed word lists in the text.
 */
import type { ProjectRecord } from '@shared/projects/types'
import type { WorldviewEntry } from '@shared/workspace/types'

const MAX_KEYWORDS = 12
const MAX_LENGTH = 800
const ERA_CONFLICT =
  '时代冲突处理：题材与世界观所指的时代不同，以角色资料写明的身份和处境为准，不因其中一方排除另一方的服饰。'

const PRE_MODERN =
  '东方古代 古代 古风 架空历史 历史 王朝 朝代 宫廷 权谋 宅斗 荒年 饥荒 逃荒 灾年 流民 庄户 佃户 武侠 江湖 玄幻 仙侠 修仙 东方奇幻 侯府 王府 将军府 书院 宗门'
const MODERN = '现代 当代 都市 校园 职场 娱乐圈 豪门 总裁 科幻 赛博 未来 现代悬疑 现代言情 乡村振兴 新农村 现代农业'
const MATERIALS = '皮革 棉布 丝绸 绸缎 织锦 刺绣 金属 玉石'

/**
 * A plain substring search: 现代言情 yields both 现代 and 现代言情. Hits come in the order of the list, not
 * of the text, and stop at twelve.
 */
const collectMatchedEraKeywords = (keywords: string, text: string) =>
  keywords
    .split(' ')
    .filter((word) => text.includes(word))
    .slice(0, MAX_KEYWORDS)

/** The words of a project that tell in which age its people dress. */
export function buildCharacterAppearanceEraContext(
  project: Pick<ProjectRecord, 'title' | 'genre'> | undefined,
  entries: readonly Pick<WorldviewEntry, 'title' | 'type' | 'content'>[],
): string {
  const title = project?.title.trim() ?? ''
  const genre = project?.genre.trim() ?? ''
  const heading = `${title} ${genre}`
  const world = entries.flatMap((entry) => [entry.title, entry.type, entry.content]).join(' ')
  const all = `${heading} ${world}`
  const preModern = collectMatchedEraKeywords(PRE_MODERN, all)
  const modern = collectMatchedEraKeywords(MODERN, all)
  // Works in one direction only: a genre of 都市 with 王朝 in the worldview is a conflict, while a
  // genre of 历史 with 都市 in the worldview is not.
  const conflicts = preModern.some((word) => world.includes(word)) && modern.some((word) => heading.includes(word))
  // An empty value stays an empty string, which the filter below drops together with its label.
  const line = (label: string, value: string) => value && `${label}：${value}`
  return [
    line('项目标题', title),
    line('项目题材', genre),
    line('时代信号', preModern.join('、')),
    line('现代信号', modern.join('、')),
    line('服装工艺/材质信号', collectMatchedEraKeywords(MATERIALS, all).join('、')),
    conflicts && ERA_CONFLICT,
  ]
    .filter(Boolean)
    .join('\n')
    .slice(0, MAX_LENGTH)
}
