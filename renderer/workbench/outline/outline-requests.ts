// What the outline's AI entries send. All of it is read from the project that is open at the call.
import type { AiRequest } from '@renderer/ai/client'
import { BOOK_ROOM, bookMaterial } from '@renderer/ai/context/book'
import { placeOfNode } from '@renderer/ai/context/node-place'
import { formInPlan, placeInBook } from '@renderer/ai/context/place'
import { buildSkillSwitches, loadEnabledProjectSkillsContext } from '@renderer/ai/context/project-skills'
import { buildSelectedReferenceWorksPayload } from '@renderer/ai/context/references'
import { roomOnLine } from '@renderer/ai/context/rooms'
import { readToldPlan } from '@renderer/ai/context/told-plan'
import type { AppStore } from '@renderer/store'
import { chapterWithin, nearestWithin } from '@shared/ai/context-budget'
import type { WorkTexts } from '@shared/ai/nearness'
import { projectBasics } from '@shared/ai/project-basics'
import type { SelectedReferenceWork } from '@shared/ai/tasks/common'
import type { OutlineContext } from '@shared/ai/tasks/outline'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { linkNewcomers } from '@shared/chapters/plan-links'
import type { ChapterRecord } from '@shared/chapters/types'
import { asidesOf } from '@shared/episodes/asides'
import { toldPlot } from '@shared/episodes/told-plot'
import { toldVolume } from '@shared/fusion/outline-volumes'
import { inVolumeOrder } from '@shared/outline/items'
import { hasLowerNumber, insertIntoStory } from '@shared/outline/next-number'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { isPlaceholderVolumeSummary } from '@shared/stand-ins/outline'
import { getChapterPreviewText, getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { placeAsInFile } from '@shared/transfer/place-as-in-file'
import { pickFields } from '@shared/values'
import { itemsOfVolume } from './outline-rules'

const CHAPTER_TEXT_LIMIT = 6000
const UNPLANNED_CHAPTERS = 8
const UNPLANNED_TEXT_LIMIT = 160
const PREVIOUS_ITEMS = 6
const FOLLOWING_ITEMS = 3
const WORK_ITEMS = 12
const NEW_ITEMS = 5
const ROOM = { titles: 10_000, items: 20_000, cast: 30_000, book: { ...BOOK_ROOM, documents: 6000 } }
const BEAT_POOL_RULE =
  '请从桥段池抽象借鉴冲突组织、支线结构、反转铺垫、爽点释放、信息差和章尾钩子，并改造成当前项目自己的角色、设定和事件。禁止复制原书人物名、设定名、台词或具体事件。'

type Plot = Pick<OutlineItem, 'id' | 'title' | 'volumeId' | 'wordTarget' | 'conflict' | 'summary' | 'status'>

const titlesOf = (records: readonly { title: string }[]) => records.map(({ title }) => title)
const volumeNoun = (store: AppStore) => unitWordsOf(store.currentProject?.projectKind).volume

function buildBeatPoolPrompt(request: string, works: readonly SelectedReferenceWork[]): string {
  const isPoolOnly = works[0]?.referenceRole === 'beat-pool'
  const roles = isPoolOnly
    ? '已选参考资产都只作为桥段池。'
    : '已选参考资产中，第 1 本只作为主文风；第 2 本及以后作为桥段池。'
  return isPoolOnly || works.length > 1 ? `${request}\n\n${roles}${BEAT_POOL_RULE}` : request
}

const toldVolumes = ({ currentWorkspace: held }: AppStore) => held.outlineVolumes.map((each) => toldVolume(each, held))

/** A volume that is not there yet comes after all others. */
function volumeBefore(store: AppStore, volumeId: string | undefined): OutlineVolume | undefined {
  const volumes = toldVolumes(store)
  const at = volumes.findIndex(({ id }) => id === volumeId)
  return volumes[at < 0 ? volumes.length - 1 : at - 1]
}

/** How the volume before ended. Without it, a new one would begin a story of its own. */
function endingOf(volume: OutlineVolume | undefined, plots: readonly Plot[]) {
  const last = plots.filter(({ volumeId }) => volumeId === volume?.id).slice(-PREVIOUS_ITEMS)
  if (!volume || (last.length === 0 && isPlaceholderVolumeSummary(volume.summary))) return undefined
  return {
    title: volume.title,
    summary: volume.summary,
    lastOutlineItems: pickFields(last, 'title', 'wordTarget', 'conflict', 'summary'),
  }
}

/** What is being planned: the author's words first, then the volume's plots from the last to the first. */
function workOf(words: string[], plots: readonly Pick<Plot, 'title' | 'conflict' | 'summary'>[]): WorkTexts {
  const latest = plots.slice(-WORK_ITEMS).toReversed()
  return [words.join('\n'), ...latest.map(({ title, conflict, summary }) => `${title}\n${conflict}\n${summary}`)]
}

/** How the next volume begins, which the new plots must lead to. */
function beginningOf(volume: OutlineVolume | undefined, plots: readonly Plot[]) {
  const first = plots.filter(({ volumeId }) => volumeId === volume?.id).slice(0, FOLLOWING_ITEMS)
  if (!volume || first.length === 0) return undefined
  const { title, summary } = volume
  return { title, summary, firstOutlineItems: pickFields(first, 'title', 'conflict', 'summary') }
}

const volumeBehind = (store: AppStore, volumeId: string) =>
  toldVolumes(store)[store.outlineVolumes.findIndex(({ id }) => id === volumeId) + 1]

/** Where new plots of the volume are written. */
const endOfVolume = (store: AppStore, volumeId: string) => placeOfNode(store, { id: '', volumeId, title: '' }).place

function projectContext(store: AppStore, request: string, work: WorkTexts, place: ReturnType<typeof endOfVolume>) {
  const project = store.currentProject
  const around = [...work, ...placeInBook(store, store.authorChapterId()).work]
  const material = bookMaterial(store, store.selectedProjectId, around, { ...place, isPlan: true }, ROOM.book)
  const workIds = project?.selectedReferenceWorkIds ?? []
  const works = buildSelectedReferenceWorksPayload(workIds, store.referenceWorks, store.fusionWorkspace)
  return {
    ...projectBasics(project),
    workForm: project && formInPlan(project, { ...store.currentWorkspace, ...place }, place.chapterId, NEW_ITEMS),
    dramaMode: project?.dramaMode,
    dramaLanguage: project?.dramaLanguage,
    ...material,
    characters: nearestWithin(material.characters, 0, roomOnLine(ROOM.cast)),
    selectedReferenceWorks: works,
    projectSkills: project ? buildSkillSwitches(project, 'outline') : [],
    forcedSkillIds: project?.projectKind === 'short-drama' ? [SHORT_DRAMA_SKILL_ID] : undefined,
    userPrompt: buildBeatPoolPrompt(request, works),
  } satisfies OutlineContext
}

/** Of a chapter that was read with its text. */
const textOf = ({ content }: ChapterRecord) => getPlainTextFromEditorContent(content)
const plotOf = (store: AppStore, chapter: ChapterRecord): string =>
  toldPlot(store.currentWorkspace, chapter, textOf(chapter))

/** The latest chapters that no item has planned. Without them, the AI would plan a manuscript that was brought in anew. */
async function writtenWithoutPlan(store: AppStore, volume: OutlineVolume): Promise<Plot[]> {
  const { isNotice } = asidesOf(store.currentWorkspace)
  const isOfStory = (chapter: ChapterRecord) => chapter.volumeId === volume.id && !isNotice(chapter)
  const unplanned = bookOf(store).unplannedChapters().filter(isOfStory)
  const latest = await store.ensureChapterBodiesLoaded(unplanned.slice(-UNPLANNED_CHAPTERS).map(({ id }) => id))
  return latest.flatMap((chapter) => {
    const { id, title, volumeId, wordTarget, content } = chapter
    const text = getChapterPreviewText(content).slice(0, UNPLANNED_TEXT_LIMIT)
    const summary = plotOf(store, chapter) || text
    const isTold = text && !isNotice(chapter, textOf(chapter))
    return isTold ? { id, title, volumeId, wordTarget, conflict: '', summary, status: 'done' } : []
  })
}

async function volumeContext(store: AppStore, volume: OutlineVolume, request: string) {
  const before = volumeBefore(store, volume.id)
  const written = [
    ...(before ? await writtenWithoutPlan(store, before) : []),
    ...(await writtenWithoutPlan(store, volume)),
  ]
  const plan: Plot[] = await readToldPlan(store)
  const byId = new Map([...plan, ...written].map((plot) => [plot.id, plot]))
  const inBook = store.chapters.flatMap(({ id, outlineItemId }) => byId.get(outlineItemId) ?? byId.get(id) ?? [])
  // Where no chapter of a volume was planned, its plan goes on from them. Lower numbers may have been written elsewhere.
  const behind = plan.filter(({ title }) => !written.every((plot) => hasLowerNumber(title, plot.title)))
  const plots = inVolumeOrder(placeAsInFile(plan, [...inBook, ...behind]), store.outlineVolumes)
  const own = plots.filter(({ volumeId }) => volumeId === volume.id)
  const planned = pickFields(own, 'title', 'wordTarget', 'conflict', 'summary', 'status')
  const previousVolume = endingOf(before, plots)
  const place = plots.findLastIndex(({ volumeId }) => volumeId === volume.id || volumeId === before?.id)
  const { summary, wordTarget } = toldVolume(volume, store.currentWorkspace)
  const work = workOf([volume.title, volume.summary], plots.slice(0, place + 1))
  return {
    ...projectContext(store, request, work, endOfVolume(store, volume.id)),
    previousVolume,
    nextVolume: beginningOf(volumeBehind(store, volume.id), plots),
    chapterVolumeTitle: volume.title,
    chapterVolumeSummary: summary,
    chapterVolumeWordTarget: wordTarget,
    outlineTitles: nearestWithin(titlesOf(plots), place, roomOnLine(ROOM.titles)),
    currentVolumeOutlineItems: nearestWithin(planned, planned.length, roomOnLine(ROOM.items)),
  } satisfies OutlineContext
}

/** The chapter that new plots go on from, with how it ends: the last of these that tells the story. */
async function chapterFields(store: AppStore, chapterIds: string[]) {
  const { isNotice } = asidesOf(store.currentWorkspace)
  const read = await store.ensureChapterBodiesLoaded(chapterIds)
  const chapter = read.findLast((each) => !isNotice(each, textOf(each)))
  return {
    chapterTitle: chapter?.title ?? '',
    chapterWordTarget: chapter?.wordTarget ?? '',
    chapterSummary: chapter ? plotOf(store, chapter) : '',
    chapterContent: chapter ? chapterWithin(textOf(chapter), CHAPTER_TEXT_LIMIT) : '',
  }
}

export async function buildItemRequest(store: AppStore, volume: OutlineVolume): Promise<AiRequest<'outline-item'>> {
  const context = await volumeContext(store, volume, `请为当前${volumeNoun(store)}补充一个能承接已有内容的新剧情节点。`)
  const current = store.findAuthorChapter()
  return {
    task: 'outline-item',
    failureText: 'AI 扩写大纲失败，请检查模型配置',
    context: { ...context, ...(await chapterFields(store, current?.volumeId === volume.id ? [current.id] : [])) },
  }
}

/** The last chapters that are written, in the volume or before it. */
function lastWritten(store: AppStore, volume: OutlineVolume): string[] {
  const { isNotice, isSideStory } = asidesOf(store.currentWorkspace)
  const counts = store.getChapterWordCounts()
  const volumes = store.outlineVolumes.map(({ id }) => id)
  const until = volumes.slice(0, volumes.indexOf(volume.id) + 1)
  const written = chaptersOfBook(store.chapters).filter(
    (each) => counts.get(each.id) && until.includes(each.volumeId) && !isNotice(each) && !isSideStory(each.title),
  )
  return written.slice(-UNPLANNED_CHAPTERS).map(({ id }) => id)
}

export async function buildBatchRequest(store: AppStore, volume: OutlineVolume): Promise<AiRequest<'outline-batch'>> {
  const noun = volumeNoun(store)
  const context = await volumeContext(store, volume, `请优先补足当前${noun}从现有节点往后最需要的 3 到 5 个剧情节点。`)
  const skills = await loadEnabledProjectSkillsContext(store.currentProject, 'outline')
  return {
    task: 'outline-batch',
    failureText: `${noun}批量大纲生成失败，请检查模型配置`,
    context: {
      ...context,
      ...(await chapterFields(store, lastWritten(store, volume))),
      projectSkills: [...context.projectSkills, ...skills],
    },
  }
}

export async function buildItemEnhanceRequest(
  store: AppStore,
  form: Omit<OutlineItem, 'id' | 'sortOrder'>,
  itemId = '',
  behindId = '',
): Promise<AiRequest<'outline-enhance'>> {
  const { volumeId, title, wordTarget, conflict, summary } = form
  const outlineItems = await readToldPlan(store)
  const volume = toldVolumes(store).find(({ id }) => id === volumeId)
  const item = { ...form, id: itemId || 'new', sortOrder: 0 }
  const held = store.currentWorkspace
  const behind = held.outlineItems.findIndex(({ id }) => id === behindId) + 1
  // A new one finds its place and its chapter as it will once it is saved.
  const added = () =>
    behind > 0 ? held.outlineItems.toSpliced(behind, 0, item) : insertIntoStory(held.outlineItems, item)
  const saved = itemId ? held : { ...held, outlineItems: added() }
  const planned = itemsOfVolume(saved.outlineItems, volumeId)
  const next = planned[planned.findIndex(({ id }) => id === 'new') + 1]
  const own = itemsOfVolume(outlineItems, volumeId)
  const at = own.findIndex(({ id }) => id === (itemId || next?.id))
  const place = at < 0 ? own.length : at
  // The form may hold an older number than the list, by which another node would be taken for it.
  const [before, after] = [own[place - 1], own[itemId ? place + 1 : place]]
  const around = [before && `《${before.title}》之后`, after && `《${after.title}》之前`].filter(Boolean).join('、')
  const request = `请补充或优化当前大纲节点${around && `（在${around}）`}，优先让新情节与本${volumeNoun(store)}已有节点连续。`
  const book = linkNewcomers(saved, store.getChapterContext(store.selectedProjectId), (id) => id === 'new', true)
  const { own: chapter, lastTold, place: position } = placeOfNode(book, item)
  const asked = [title, conflict, summary].join('\n')
  const endOfOwn = outlineItems.findLastIndex((each) => each.volumeId === volumeId)
  const told = pickFields(own, 'title', 'wordTarget', 'conflict', 'summary')
  return {
    task: 'outline-enhance',
    context: {
      ...projectContext(store, request, workOf([asked, volume?.summary ?? ''], own.slice(0, place)), position),
      passagesAbout: {
        plan: lastTold ? asked : '',
        chapterId: chapter?.id,
        until: lastTold?.id,
      },
      previousVolume: endingOf(volumeBefore(store, volumeId), outlineItems),
      nextVolume: beginningOf(volumeBehind(store, volumeId), outlineItems),
      mode: 'item',
      currentForm: { title, wordTarget, conflict, summary },
      volumeTitle: volume?.title ?? '',
      volumeSummary: volume?.summary ?? '',
      outlineTitles: nearestWithin(titlesOf(outlineItems), endOfOwn, roomOnLine(ROOM.titles)),
      currentVolumeOutlineItems: nearestWithin(told, place, roomOnLine(ROOM.items)),
    },
  }
}

export async function buildVolumeEnhanceRequest(
  store: AppStore,
  currentForm: Pick<OutlineVolume, 'title' | 'wordTarget' | 'summary'>,
  volumeId = '',
): Promise<AiRequest<'outline-enhance'>> {
  const previousVolume = endingOf(volumeBefore(store, volumeId), await readToldPlan(store))
  const work = [currentForm.title + currentForm.summary, JSON.stringify(previousVolume)]
  const request = `请补充或优化当前${volumeNoun(store)}规划，优先让桥段池转译为本项目自己的冲突和钩子。`
  return {
    task: 'outline-enhance',
    context: {
      ...projectContext(store, request, work, endOfVolume(store, volumeId)),
      previousVolume,
      mode: 'volume',
      currentForm,
      volumeTitles: titlesOf(store.outlineVolumes),
    },
  }
}
