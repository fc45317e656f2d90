import type { SqliteDatabase } from '@main/support/sqlite'
import { nameOfRecord } from '@shared/changes/record-texts'
import { groupBy } from '@shared/values'
import { recordWorkspaceSyncRunLog } from '../state/logs'

/**
 * Deleted elsewhere and kept for what was written here; deleted by anybody and brought back by another; deleted here
 * since the team has deleted it; changed or deleted here and by the team, so that the author must decide; deleted by the
 * team alone, so that he must, too; overwritten in a field that was changed here, too, or in the text of a chapter;
 * deleted with relations that were written here; passed over, since it cannot be read; published from here, and by now
 * replaced or deleted by a teammate; moved in its list, as elsewhere to another place; added here, under a number that has
 * to follow the team's; a volume that has another name here than the team gives it now; a card of a name that another one
 * has here; a card that a teammate has renamed, with both names; a chapter that one has written and another planned anew; the
 * plot of a script, published from here, and by now replaced by a teammate.
 */
const SENTENCES = {
  kept: (names) => `${names}已在别处删除；本机还有未同步的修改，因此保留下来并重新同步`,
  returned: (names) => `${names}曾被删除，现已按云端的版本恢复`,
  deleted: (names) => `${names}已从团队云删除，可以从“云端历史版本”找回`,
  disputed: (names) => `${names}在本机和团队版里都有改动；请在“我的作品”点“有内容差异”，决定以哪一份为准`,
  abandoned: (names) => `${names}已由队友从团队云删除，而本机改过；请在“我的作品”点“有内容差异”，决定是否保留`,
  replaced: (names) => `${names}的同一处内容在别处也改过，已采用云端的版本；本机原来的内容在“同步日志”里`,
  rewritten: (names) => `${names}的正文在别处也改过，已采用云端的版本；本机原来的正文在“历史版本”里`,
  untied: (names) => `${names}已在别处删除，本机写的关系随之删除；关系的内容在“同步日志”里`,
  superseded: (names, by) => `${names}的团队版已由${by}换成另一份；原来的那一份在“历史版本”里`,
  copied: (names, by) => `${names}已由${by}从团队云删除；本机的正文作为“冲突副本”留在章节列表里`,
  moved: (names) => `${names}的位置在别处也调整过，已采用云端的顺序；其余调整不变`,
  renumbered: (names) => `团队的集数有变，本机新增的分集随之改为${names}`,
  named: (names) => `${names}在两处都改过名；本机仍用自己的名字，队友看到的是团队版`,
  namesake: (names) => `${names}在别处也建了一张，两张都已保留；说的是同一个时，请把内容并到一张，再删去另一张`,
  renamed: (names) => `${names}已在别处改名；你写的正文里若还是原来的名字，请用编辑器的“查找”把它替换掉`,
  replanned: (names) => `${names}的剧情改过，而正文是按原来的剧情写的；两者都已保留，请看看是否还相符`,
  retold: (names, by) => `${names}的剧情描述已由${by}换成另一份；原来的那一份在“历史版本”里`,
  unread: (names) => `云端的${names}无法读取，已跳过；本机原有的内容不变，其余内容照常同步`,
} satisfies Record<string, (names: string, by: string) => string>

/** What a pull has done with a record that its author would not expect. */
export interface PullNews {
  kind: keyof typeof SENTENCES
  payload: unknown
  /** The teammate, where his name is known. */
  by?: string | undefined
}

/** Their texts have entries of their own. */
const LOGGED_ALREADY: readonly string[] = ['replaced', 'untied'] satisfies PullNews['kind'][]
const MOST_NAMES = 3

/** Keeps it in the sync log, where a replaced text has entries of its own, and answers what to tell the author now. */
export function tellNews(db: SqliteDatabase, projectId: string, news: readonly PullNews[]): string | undefined {
  const named = news.filter(({ payload }) => nameOfRecord(payload))
  const sentences = [...groupBy(named, ({ kind }) => kind)].map(([kind, records]) => {
    const all = [...new Set(records.map(({ payload }) => `“${nameOfRecord(payload)}”`))]
    const names = all.slice(0, MOST_NAMES)
    const rest = all.length > MOST_NAMES ? `等 ${all.length} 项` : ''
    const makers = new Set(records.flatMap(({ by }) => by || []))
    const error = SENTENCES[kind](names.join('') + rest, [...makers].join('、') || '队友')
    if (!LOGGED_ALREADY.includes(kind))
      recordWorkspaceSyncRunLog(db, { projectId, phase: '', status: 'conflict', error })
    return error
  })
  return sentences.join('\n') || undefined
}
