// The story state as the panel lists it.
import type { ForeshadowingState, StoryStateContext, Told } from '@shared/story-state/types'
import { finiteNumber, recordList, scalarText, scalarTextList } from '@shared/values'

interface StateTag {
  text: string
  tone: 'default' | 'info' | 'success' | 'warning' | 'error'
}

interface StateItem {
  title: string
  tag?: StateTag
  place?: string
  lines?: string[]
  bullets?: string[]
  tags?: StateTag[]
}

export interface StateList {
  name: string
  items: StateItem[]
}

const FORESHADOWING_STATUS = new Map<string, StateTag>([
  ['active', { text: '埋设中', tone: 'warning' }],
  ['advanced', { text: '已推进', tone: 'info' }],
  ['resolved', { text: '已回收', tone: 'success' }],
  ['abandoned', { text: '已废弃', tone: 'default' }],
])

interface StateNames {
  counter: string
  characters: readonly { id: string; name: string }[]
}

const line = (label: string, value: string) => (value ? [`${label}${value}`] : [])
const tagsOf = (texts: string[], tone: StateTag['tone'], label = '') =>
  texts.filter(Boolean).map((text) => ({ text: label + text, tone }))

/** The lists that have something to show. */
export function buildStateLists(state: StoryStateContext, names: StateNames): StateList[] {
  /** By its title: in a book with a prologue, the 33rd chapter is 第32章. The page's chapters may have moved since. */
  function at(index?: number | null): string {
    if (index === null || index === undefined || index < 0) return '—'
    return index === 0 ? '起始' : state.chapterTitles[index - 1] || `第 ${index} ${names.counter}`
  }
  const chapterTag = (index: number | null): StateTag => ({ text: at(index), tone: 'info' })
  const nameOf = (key: string) => names.characters.find(({ id }) => id === key)?.name || key || '未知角色'

  function foreshadowing(entry: ForeshadowingState): StateItem {
    const clues = recordList(entry.clues).map(
      ({ chapter, clue }) => `${at(finiteNumber(chapter))}：${scalarText(clue)}`,
    )
    return {
      title: entry.description,
      tag: FORESHADOWING_STATUS.get(entry.status) ?? { text: entry.status, tone: 'warning' },
      lines: [
        `类型：${entry.type || '未分类'}`,
        `埋设：${at(entry.plantedChapter)}`,
        ...line('预计回收：', entry.payoffChapter ? at(entry.payoffChapter) : ''),
        ...line('已回收：', entry.resolvedChapter ? at(entry.resolvedChapter) : ''),
      ],
      tags: [...tagsOf(clues, 'info'), ...tagsOf(scalarTextList(entry.connections), 'default')],
    }
  }

  function listOf<Entry extends Told>(name: string, entries: readonly Entry[], itemOf: (entry: Entry) => StateItem) {
    const items = entries.map((entry): StateItem => {
      const item = itemOf(entry)
      const { rewrittenIn } = entry
      const marks = rewrittenIn ? tagsOf([`据改写前的${at(rewrittenIn)}`], 'warning') : []
      return { ...item, tags: [...marks, ...(item.tags ?? [])] }
    })
    return { name, items }
  }

  const lists: StateList[] = [
    listOf('角色状态', state.characterStates, (entry) => ({
      title: nameOf(entry.characterId),
      tag: chapterTag(entry.chapterIndex),
      place: entry.location,
      lines: [
        ...line('身体：', entry.physicalState),
        ...line('心理：', entry.mentalState),
        ...line('成长阶段：', entry.arcStage),
        ...line('能力：', entry.powerLevel),
      ],
      tags: [
        ...tagsOf(entry.goals, 'warning', '目标：'),
        ...tagsOf(entry.inventory, 'default', '物品：'),
        ...tagsOf(entry.knowledge, 'success', '已知：'),
      ],
    })),
    listOf('伏笔', state.activeForeshadowing, foreshadowing),
    listOf('人物关系', state.relationships, (entry) => ({
      title: `${nameOf(entry.participantA)} - ${nameOf(entry.participantB)}`,
      tag: chapterTag(entry.lastInteractionChapter),
      lines: [
        ...line('', entry.currentStatus),
        ...(entry.disguises ?? []).map(({ name, person }) => `“${name}”就是${person}`),
      ],
      tags: [...tagsOf([entry.trajectory], 'success', '走向：'), ...tagsOf(entry.tensionPoints, 'warning')],
    })),
    listOf('近期时间线', state.recentTimeline, (entry) => ({
      title: at(entry.chapterIndex),
      tag: tagsOf([entry.storyDate], 'default')[0],
      bullets: entry.events,
      tags: tagsOf(entry.worldStateChanges, 'warning'),
    })),
    listOf('世界规则', state.worldRules, (entry) => ({
      title: entry.ruleContent,
      tag: entry.mustComply ? { text: '必须遵守', tone: 'error' } : { text: '参考规则', tone: 'default' },
      lines: [`确立：${at(entry.establishedChapter)}`],
      tags: tagsOf(entry.exceptions, 'default'),
    })),
    listOf('倒计时', state.activeClocks, (entry) => ({
      title: entry.eventDescription,
      tag: { text: entry.urgency || entry.status, tone: 'warning' },
      lines: [`截止：${at(entry.deadlineChapter)}`, `状态：${entry.status}`],
    })),
    {
      name: '记录之后改过的句子',
      items: state.untoldChapters.flatMap(({ place, edits }) => (edits ? { title: at(place), bullets: edits } : [])),
    },
  ]
  return lists.filter(({ items }) => items.length > 0)
}
