// One request that reads all a project holds and fills in what is missing.
import { requestAi } from '@renderer/ai/client'
import { castBriefFor } from '@renderer/ai/context/cast'
import { nearnessOfPeople } from '@renderer/ai/context/nearness'
import { placeInBook } from '@renderer/ai/context/place'
import { loadEnabledProjectSkillsContext } from '@renderer/ai/context/project-skills'
import { buildSelectedReferenceWorksPayload } from '@renderer/ai/context/references'
import { roomOnLine } from '@renderer/ai/context/rooms'
import { readOutcomes } from '@renderer/ai/context/told-plan'
import { trackAi } from '@renderer/ai/tracked'
import type { AppStore } from '@renderer/store'
import { highestFirst, nearestWithin, noteWithin } from '@shared/ai/context-budget'
import { refusedBy } from '@shared/ai/refusal'
import type { OpeningContext } from '@shared/ai/tasks/opening'
import { splitWritingStyle } from '@shared/ai/writing-styles'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { toldSummary } from '@shared/chapters/outline-summary'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import type { ChapterRecord } from '@shared/chapters/types'
import { toldVolume } from '@shared/fusion/outline-volumes'
import { describeAuthorChanges } from '@shared/opening/author-changes'
import { OPENING_FLOWS, openingFlowTypeOf } from '@shared/opening/flows'
import type { OpeningCounts } from '@shared/opening/merge-opening'
import { describeOpenEnds } from '@shared/opening/references'
import { toldDocuments } from '@shared/opening/told-documents'
import { type OutlineVolume, WORKFLOW_DOCUMENT_KEYS } from '@shared/outline/types'
import type { ProjectRecord } from '@shared/projects/types'
import { isDefaultSummary, isPlaceholderVolumeSummary } from '@shared/stand-ins/outline'
import { writtenText } from '@shared/stand-ins/texts'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { nameRanges } from '@shared/story-state/prompt-text'
import { type UnitWords, unitWordsOf } from '@shared/text/unit-words'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { type ManuscriptExcerpts, readManuscriptExcerpts, withoutUntold } from './manuscript-excerpts'

const DEFAULT_REQUEST =
  '请基于当前项目已有资料续建：保留已有的设定、人物和剧情，沿用它们的名称与标题，只补齐缺失的流程文件、世界观、角色、组织、关系、大纲和剧情线索，并让新内容与已有内容衔接。'

export const supplementKey = (projectId: string) => `workflow-opening:${projectId}`

/** The starter volume and chapter count only once the author has written something in them. */
export function hasMaterial(store: AppStore): boolean {
  const context = store.getChapterContext(store.selectedProjectId)
  return (
    !store.needsOpeningSupplement ||
    store.organizations.length + store.plotThreads.length > 0 ||
    store.chapters.some((each) => !isDefaultSummary(each.summary) || hasWrittenContent(each, context)) ||
    store.outlineVolumes.some(
      ({ summary, workflowDocuments }) =>
        !isPlaceholderVolumeSummary(summary) || !workflowDocuments.every(isPlaceholderWorkflowDocument),
    )
  )
}

const ROOM = {
  document: 4000,
  worldviewEntries: 10_000,
  characters: 10_000,
  characterRelationships: 5000,
  organizations: 4000,
  outlineVolumes: 6000,
  outlineItems: 12_000,
  chapters: 10_000,
  plotThreads: 5000,
}

const endOfVolume = (records: readonly { volumeId?: string }[], volume?: OutlineVolume) =>
  records.findLastIndex(({ volumeId }) => volumeId === volume?.id)

/** The open chapter, or else the last one of the volume. */
function placeIn({ chapters, authorChapterId }: AppStore, volume?: OutlineVolume): number {
  const openId = authorChapterId()
  const open = chapters.findIndex(({ id, volumeId }) => id === openId && volumeId === volume?.id)
  return open < 0 ? endOfVolume(chapters, volume) : open
}

/** Of a long book, what is nearest to the open chapter, or else to the end of the volume, and whom it names there. */
export function buildGenerationContext(store: AppStore, project: ProjectRecord, volume?: OutlineVolume) {
  const { chapters, outlineItems, plotThreads } = store
  const outlineVolumes = store.outlineVolumes.map((each) => toldVolume(each, store.currentWorkspace))
  const chapterPlace = placeIn(store, volume)
  const itemPlace = outlineItems.findIndex(({ id }) => id === bookOf(store).itemOf(chapters[chapterPlace])?.id)
  const volumePlace = outlineVolumes.findIndex(({ id }) => id === volume?.id)
  const work = placeInBook(store, chapters[chapterPlace]?.id ?? '').work
  const nearnessOf = nearnessOfPeople([work.join('\n')], store.characters)
  const cast = highestFirst(store.characters, ({ id }) => nearnessOf(id))
  const nameOf = (characterId: string) => store.characters.find(({ id }) => id === characterId)?.name ?? ''
  return {
    projectTitle: project.title,
    projectGenre: project.genre,
    projectKind: project.projectKind,
    projectNovelLength: project.projectKind === 'short-drama' ? 'short' : project.novelLength,
    projectPlatform: project.targetPlatform || '未指定',
    projectPhase: '全部阶段',
    stageId: 'reference',
    stageLabel: '全局生成',
    volumeId: volume?.id ?? '',
    volumeTitle: volume?.title ?? '',
    volumeSummary: outlineVolumes[volumePlace]?.summary ?? '',
    volumeWordTarget: outlineVolumes[volumePlace]?.wordTarget ?? '',
    requestedDocuments: WORKFLOW_DOCUMENT_KEYS,
    selectedReferenceWorks: buildSelectedReferenceWorksPayload(
      project.selectedReferenceWorkIds,
      store.referenceWorks,
      store.fusionWorkspace,
    ),
    referenceSelectionMode: project.selectedReferenceWorkIds.length > 0 ? 'manual' : 'none',
    workflowDocuments: toldDocuments(store.getProjectWorkspace(project.id), project, volume?.id).map(
      ({ key, title, content, when }) => ({
        key,
        title,
        content: noteWithin(content, roomOnLine(ROOM.document)),
        when,
      }),
    ),
    worldviewEntries: nearestWithin(
      pickFields(store.worldviewEntries, 'type', 'title', 'content'),
      0,
      roomOnLine(ROOM.worldviewEntries),
    ),
    worldviewTitles: store.worldviewEntries.map(({ title }) => title),
    characters: nearestWithin(castBriefFor(cast), 0, roomOnLine(ROOM.characters)),
    characterNames: store.characters.map(({ name }) => name),
    // The files that it writes tell how things stand after the last one.
    chapterIndex: chapters.length + 1,
    characterRelationships: nearestWithin(
      highestFirst(
        store.characterRelationships,
        (tie) => nearnessOf(tie.fromCharacterId) + nearnessOf(tie.toCharacterId),
      ).map(({ fromCharacterId, toCharacterId, type, description, intensity }) => ({
        fromName: nameOf(fromCharacterId),
        toName: nameOf(toCharacterId),
        type,
        description,
        intensity,
      })),
      0,
      roomOnLine(ROOM.characterRelationships),
    ),
    organizations: nearestWithin(
      pickFields(store.organizations, 'name', 'type', 'description'),
      0,
      roomOnLine(ROOM.organizations),
    ),
    outlineVolumes: nearestWithin(
      pickFields(outlineVolumes, 'title', 'wordTarget', 'summary'),
      volumePlace,
      roomOnLine(ROOM.outlineVolumes),
    ),
    outlineItems: nearestWithin(
      outlineItems.map(({ id, volumeId, title, conflict, summary, status }) => ({
        id,
        volumeTitle: outlineVolumes.find(({ id }) => id === volumeId)?.title,
        title,
        conflict,
        summary,
        status,
      })),
      itemPlace < 0 ? endOfVolume(outlineItems, volume) : itemPlace,
      roomOnLine(ROOM.outlineItems),
    ),
    chapters: nearestWithin(
      chapters.map(({ id, title, summary, status }) => ({ id, title, summary, status })),
      chapterPlace,
      roomOnLine(ROOM.chapters),
    ),
    plotThreads: nearestWithin(
      pickFields(plotThreads, 'title', 'description', 'status', 'tags'),
      plotThreads.length,
      roomOnLine(ROOM.plotThreads),
    ),
  } satisfies OpeningContext
}

const LISTS = ['worldviewEntries', 'characters', 'organizations', 'outlineItems', 'chapters', 'plotThreads'] as const
const PARTLY_SHOWN =
  '项目资料很多，这里只附上离当前位置最近的部分：没有列出的章节、大纲、角色和设定都已经存在，不要重写，也不要另起同样的内容。'

const TOLD_BY_TEXT =
  '有些章节还没有剧情摘要，chapters 里附有它们的正文（text）：这些剧情已经写成，请照正文归纳大纲和摘要，不要改编；附有正文的每一章都要有一条大纲和一段摘要，标题照抄，不受条数限制；没有正文的旧章节不要猜它的剧情。'

/** The working files tell how things stand after these, wherever the author is. */
const LATEST_CHAPTERS = 6

function latestWritten({ chapters, getChapterContext }: AppStore, projectId: string): ChapterRecord[] {
  const context = getChapterContext(projectId)
  return chaptersOfBook(chapters)
    .filter((chapter) => hasWrittenContent(chapter, context))
    .slice(-LATEST_CHAPTERS)
}

/** The task's own rules speak of a work that begins. */
function describeProgress(store: AppStore, { id, projectKind }: ProjectRecord) {
  const { outlineItems } = store
  const { unit, counter } = unitWordsOf(projectKind)
  const written = latestWritten(store, id).at(-1)
  const planned = outlineItems.at(-1)
  const places = [
    written && `正文已经写到《${written.title}》`,
    planned && `大纲已经排到《${planned.title}》，每${counter} ${planned.wordTarget} 字`,
  ]
  const told = places.filter(Boolean).join('，')
  const rule = `流程文件里的进度以此为准。执行要求里的“第1${counter}”和“前 10 ${counter}”是对新作品说的：这里已有的大纲和${unit}不要重写，只补空缺或往后续写。`
  return told && `${told}，${rule}`
}

function describeSupplement(counts: OpeningCounts, { volume, unit }: UnitWords): string {
  const kinds: [number, string][] = [
    [counts.worldviewEntries, '条世界观'],
    [counts.characters, '个角色'],
    [counts.organizations, '个组织'],
    [counts.characterRelationships, '条关系'],
    [counts.outlineVolumes, `个${volume}`],
    [counts.outlineItems, '条大纲'],
    [counts.chapters, `个${unit}`],
    [counts.plotThreads, '条线索'],
    [counts.workflowDocuments, '份流程文件'],
  ]
  const list = kinds.flatMap(([count, noun]) => (count > 0 ? `${count} ${noun}` : [])).join('、')
  return list ? `已补齐开书资料：新增/更新 ${list}` : '已生成补齐结果，但当前项目没有可写入的新差异'
}

/** The working files that the volume still lacks. */
function missingDocuments(book: ProjectWorkspace, project: ProjectRecord, volumeId?: string): string[] {
  const known = new Set(toldDocuments(book, project, volumeId).map(({ key }) => key))
  const volume = book.outlineVolumes.find(({ id }) => id === volumeId) ?? book.outlineVolumes[0]
  return volume?.workflowDocuments.flatMap(({ key, title }) => (known.has(key) ? [] : `《${title}》`)) ?? []
}

/** What was made of a text tells it, and no longer what was planned. */
function keepSources(store: AppStore, projectId: string, { texts }: ManuscriptExcerpts): void {
  const workspace = store.getProjectWorkspace(projectId)
  for (const chapter of workspace.chapters) {
    const summary = writtenText(chapter.summary) || bookOf(workspace).plotOf(chapter)
    const source = texts.get(chapter.id)
    if (source && summary)
      store.updateChapter(chapter.id, { summary, summarySource: source.summarySource }, { projectId })
  }
}

/** Answers what to tell the author, or nothing when the project was deleted meanwhile. */
export async function supplementOpening(
  store: AppStore,
  project: ProjectRecord,
  volume: OutlineVolume | undefined,
  userPrompt: string,
): Promise<{ notice: string; isCut: boolean; hasOpenEnds: boolean } | undefined> {
  const isDrama = project.projectKind === 'short-drama'
  const { skillId, quickTask: task } = OPENING_FLOWS[openingFlowTypeOf(project)]
  const key = supplementKey(project.id)

  const material = buildGenerationContext(store, project, volume)
  const isPartial = LISTS.some((list) => material[list].length < store[list].length)
  const allChapters = chaptersOfBook(store.chapters)
  const book = store.getProjectWorkspace(project.id)
  const { withOutcomes } = bookOf(book)
  const told = new Set([...material.chapters, ...latestWritten(store, project.id)].map(({ id }) => id))
  const buildContext = ({ texts }: ManuscriptExcerpts, toldOf: Awaited<ReturnType<typeof readOutcomes>>) => {
    const request = [
      userPrompt.trim() || DEFAULT_REQUEST,
      describeProgress(store, project),
      describeAuthorChanges(book),
      isPartial && PARTLY_SHOWN,
      texts.size > 0 && TOLD_BY_TEXT,
    ]
    return {
      ...material,
      outlineItems: withOutcomes(material.outlineItems, toldOf).map(({ id, ...item }) => item),
      // Those that are told by their text may lie beyond all that have their plots from earlier runs.
      chapters: allChapters
        .filter(({ id }) => told.has(id) || texts.has(id))
        .map((chapter) => ({
          ...pickFields([chapter], 'title', 'status')[0],
          volumeTitle: book.outlineVolumes.find(({ id }) => id === chapter.volumeId)?.title,
          summary: toldSummary(toldOf(chapter) ?? chapter),
          text: texts.get(chapter.id)?.text,
        })),
      knowledgeDocuments: store.getProjectConstraints(project.id),
      ...splitWritingStyle(project),
      projectId: project.id,
      forcedSkillIds: [skillId],
      openingExecutionMode: isDrama ? 'quick' : undefined,
      dramaMode: isDrama ? project.dramaMode : undefined,
      userPrompt: request.filter(Boolean).join('\n'),
    } satisfies OpeningContext
  }
  const label = isDrama ? '补齐短剧资料' : '补齐开书资料'
  const description = `正在基于当前项目资料补齐 ${WORKFLOW_DOCUMENT_KEYS.length} 份流程文件和结构化设定`
  // A slow model needs many minutes for this much, and the author can stop it.
  const tracked = { key, kind: 'workflow', panel: 'workflow', label, description, timeoutMs: 0, isOneOrder: true }
  const { result, read } = await trackAi(tracked, async (run) => {
    const [read, toldOf, projectSkills] = await Promise.all([
      readManuscriptExcerpts(store, project.id, placeIn(store, volume)),
      readOutcomes(store, project.id),
      loadEnabledProjectSkillsContext(project),
    ])
    const answer = await requestAi(
      {
        task,
        context: { ...buildContext(read, toldOf), projectSkills },
        settings: { aiDeadlineMode: 'client-controlled' },
        clientKey: key,
        failureText: '全流程开书续建失败',
      },
      run,
    )
    return { ...answer, read }
  })
  const { chapters } = store.getProjectWorkspace(project.id)
  const { refusal } = result
  const outcome = store.applyStoryOpeningResult(withoutUntold(result, chapters, read), project.id, volume?.id)
  if (!outcome) return undefined
  keepSources(store, project.id, read)
  const words = unitWordsOf(project.projectKind)
  const unread = chapters.flatMap(({ id }, place) => (read.untold.some((each) => each.id === id) ? place : []))
  const missing = refusal ? missingDocuments(store.getProjectWorkspace(project.id), project, volume?.id) : []
  const open = [
    refusal && `${missing.join('') || '有的内容'}没有写出，${refusedBy(refusal).message}`,
    describeOpenEnds(outcome.openEnds, project.projectKind),
    outcome.leftOut.length > 0 && `你删除过的没有再写入：${outcome.leftOut.join('、')}`,
    unread.length > 0 &&
      `正文太长，还有 ${unread.length} ${words.counter}没有读（${nameRanges(unread, (place) => `《${chapters[place]?.title}》`)}），再补齐一次会接着读`,
  ].filter(Boolean)
  return {
    notice: [`《${project.title}》${describeSupplement(outcome.counts, words)}`, ...open].join('。'),
    isCut: result.truncated === true,
    hasOpenEnds: open.length > 0,
  }
}
