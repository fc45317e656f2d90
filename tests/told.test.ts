// Each kind of request is made for a book with a mark in every section, and its prompt is held to the table.
import { createKnowledge } from '@main/ai/knowledge/service'
import { getTaskHandler } from '@main/ai/tasks/registry'
import { buildPromptInput } from '@main/skills/prompt-input'
import { openSeededWorkspace } from '@main/workspace/testing'
import { appearanceContext } from '@renderer/ai/context/appearance'
import { auditMaterial } from '@renderer/ai/context/audit-material'
import { BOOK_ROOM } from '@renderer/ai/context/book'
import { cardMaterial } from '@renderer/ai/context/card'
import { screenplayMaterial } from '@renderer/ai/context/screenplay-material'
import { buildInspirationContext } from '@renderer/ai/inspiration-pack'
import { buildTurnRequest, readTurnMaterial } from '@renderer/assistant/chapter/request'
import { projectFacts, projectMaterial } from '@renderer/assistant/global/contexts'
import { createDraftForm, toDraftConfig } from '@renderer/chapter-studio/first-draft/config'
import { useChapterFirstDraft } from '@renderer/chapter-studio/first-draft/use-first-draft'
import { createOutlineGeneration } from '@renderer/fusion/generation/outlines'
import { createScriptGeneration } from '@renderer/fusion/generation/scripts'
import { relationshipRequest } from '@renderer/relations/requests'
import { orderOf } from '@renderer/scenes/description'
import { captureSceneGenerationInput } from '@renderer/scenes/generation-input'
import type { AppStore } from '@renderer/store'
import { contextOf as directorContext } from '@renderer/storyboard/director-script'
import { buildSplitContext, readPreviousEpisode } from '@renderer/storyboard/split/source'
import { startStore } from '@renderer/testing/store-fixture'
import {
  buildBatchRequest,
  buildItemEnhanceRequest,
  buildItemRequest,
} from '@renderer/workbench/outline/outline-requests'
import { supplementOpening } from '@renderer/workbench/workflow/opening-supplement'
import { normalizeSettings } from '@shared/ai/settings'
import { type AiTaskKind, isAiTaskKind } from '@shared/ai/task-kinds'
import { BOOK_SECTIONS, type BookSection, UNTOLD } from '@shared/ai/tasks/told'
import type { AiStreamEventBody, AiTaskContext, AiTaskPayload } from '@shared/ai/types'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { ALL_CONTEXT_MODULES } from '@shared/assistant/context-modules'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { createFusionWorkspaceState } from '@shared/fusion/state'
import type { ProjectKind } from '@shared/projects/types'
import { sceneArtGenerationContext } from '@shared/scenes/art-context'
import { normalizeSceneLocations } from '@shared/scenes/normalize'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import {
  aChapter,
  aCharacter,
  aKnowledgeDocument,
  anOutlineItem,
  aPayload,
  aProject,
  aVolume,
} from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { expect, test, vi } from 'vitest'

const MARKS: Record<BookSection, string> = {
  constraints: '不得出现枪械',
  documents: '官秤一斤十八两',
  world: '盐引过期作废',
  people: '司秤七年',
  looks: '披银线缝补的斗篷',
  ties: '欠着一船盐的人情',
  organizations: '场署管盐课',
  threads: '铜铃是谁的',
  planBefore: '验出一船空盐',
  planBehind: '灯船沉没',
  textBefore: '信纸没有烧尽',
  textBehind: '胸口插着校秤刀',
  passages: '少了两根手指',
}
const HERE = 8
const DELETED = '假死在江里'

function bookOf(projectKind: ProjectKind) {
  const unit = projectKind === 'novel' ? '章' : '集'
  const numbers = Array.from({ length: 10 }, (_, at) => at + 1)
  const plots: Record<number, string> = {
    [HERE - 1]: MARKS.planBefore,
    [HERE]: '沈砚和闻度在渡口设伏。',
    [HERE + 1]: MARKS.planBehind,
  }
  const texts: Record<number, string> = {
    1: `沈砚是个老秤匠，${MARKS.passages}。`,
    [HERE - 1]: MARKS.textBefore,
    [HERE]: '',
    [HERE + 1]: MARKS.textBehind,
  }
  const chapters = numbers.map((number) => {
    const text = texts[number] ?? `第${number}次涨潮。`
    return aChapter({
      id: `c${number}`,
      title: `第${number}${unit}：潮${number}`,
      outlineItemId: `o${number}`,
      content: text && `<p>${text}</p>`,
    })
  })
  const [copy, last] = ['copy', 'last'].map((id) =>
    aChapter({ id, title: conflictCopyTitle(DELETED), content: `<p>${DELETED}</p>` }),
  )
  const document = { key: 'novel_setting', title: '世界设定', content: MARKS.documents, updatedAt: '' } as const
  return aPayload(
    {
      chapters: [...chapters.toSpliced(HERE - 1, 0, copy!), last!],
      outlineVolumes: [aVolume({ workflowDocuments: [document] })],
      outlineItems: numbers.map((number) =>
        anOutlineItem({ id: `o${number}`, title: `第${number}${unit}：潮${number}`, summary: plots[number] ?? '' }),
      ),
      characters: [
        aCharacter({ id: 'shen', name: '沈砚' }),
        aCharacter({ id: 'wen', name: '闻度', description: MARKS.people, appearanceDescription: MARKS.looks }),
      ],
      characterRelationships: [
        {
          id: 't',
          fromCharacterId: 'shen',
          toCharacterId: 'wen',
          type: '旧识',
          description: MARKS.ties,
          intensity: 70,
        },
      ],
      organizations: [{ id: 'g', name: '场署', type: '官府', description: MARKS.organizations }],
      worldviewEntries: [{ id: 'w', type: '法则', title: '盐引', content: MARKS.world }],
      plotThreads: [{ id: 'p', title: '铜铃', description: MARKS.threads, openedInChapterId: 'c2' }],
    },
    {
      projects: [aProject({ projectKind })],
      knowledgeDocuments: [
        aKnowledgeDocument({ title: '禁忌', sourceLabel: 'global-constraint', content: MARKS.constraints }),
      ],
    },
  )
}

type Contexts = Partial<Record<AiTaskKind, AiTaskContext>>

const FAULT = { severity: 'critical', category: 'payoff', ref: '过江', hint: '写出来' }
const REPLIES: Partial<Record<AiTaskKind, object>> = {
  'chapter-memo': { memo: { currentTask: '过江', emotionArc: '', payoffs: [], doNotDo: [] } },
  'chapter-audit': { audit: { pass: false, wordCount: 2, issues: [FAULT] } },
  'short-drama-audit': { audit: { pass: false, wordCount: 2, issues: [FAULT] } },
}

/** Whatever is asked of the host on the way, by its kind. */
async function requestsFor(projectKind: ProjectKind): Promise<Contexts> {
  const payload = bookOf(projectKind)
  const asked: Contexts = {}
  const note = ({ task, context }: AiTaskPayload) => {
    asked[task] = context
  }
  const { store, bridge } = await startStore(payload, {
    async generateAi(request) {
      note(request)
      return { success: false, error: '' }
    },
    async startAiStream(request) {
      note(request)
      const event = {
        type: 'done',
        content: Array.from({ length: 800 }, (_, at) => `他过了第${at + 1}条江。`).join(''),
        result: REPLIES[request.task] ?? {},
        meta: { usedKnowledge: [] },
      }
      bridge.emit('onAiStreamEvent', { streamId: request.task, ...(event as unknown as AiStreamEventBody) })
      return { success: true, result: { streamId: request.task } }
    },
  })
  store.selectChapter(`c${HERE}`)
  const contexts = await contextsOf(store)
  await writeOnBoard(store, projectKind)
  return { ...contexts, ...asked }
}

/** A board whose episodes are those of the book. */
async function writeOnBoard(store: AppStore, projectKind: ProjectKind): Promise<void> {
  const asked = { projectKind, targetEpisodeCount: 10, targetPlatform: '', dramaMode: 'domestic' } as const
  store.updateFusionWorkspace(createFusionWorkspaceState(asked))
  const messages = { success: vi.fn(), info: vi.fn(), warning: vi.fn(), error: vi.fn() }
  const outlines = createOutlineGeneration(messages)
  await outlines.generateSingleEpisode(HERE, '')
  await outlines.generateOutlineRange({ start: HERE, end: HERE, isRewrite: true })
  await createScriptGeneration(messages, outlines).generateSelectedEpisodeRange(HERE, HERE, { isRewrite: true })
}

function sceneDescription(store: AppStore) {
  const kind = ASSET_KINDS.scene
  const kit = { store, kind, ownerOf: () => ({ projectId: 'p1', entityType: kind.entityType, entityId: 's' }) }
  const [scene] = normalizeSceneLocations([{ id: 's', name: '渡口' }])
  const input = captureSceneGenerationInput(kit, scene!)
  return orderOf(kit, scene!, sceneArtGenerationContext(scene!, input), input).context
}

async function contextsOf(store: AppStore): Promise<Contexts> {
  const [project, [volume]] = [store.currentProject!, store.outlineVolumes]
  const isShortDrama = project.projectKind === 'short-drama'
  const chapter = store.chapters.find(({ id }) => id === `c${HERE}`)!
  const config = { ...toDraftConfig(createDraftForm(project, chapter), project, chapter), enableQualityCheck: true }
  await useChapterFirstDraft()
    .start({ projectId: 'p1', chapterId: chapter.id, isShortDrama }, config)
    .catch(() => undefined)
  await supplementOpening(store, project, volume, '').catch(() => undefined)
  const turn = { prompt: '沈砚怎么出场？', selection: null, history: [], enabledContextModules: ALL_CONTEXT_MODULES }
  const item = store.outlineItems[HERE - 1]!
  const look = { ...store.characters[0]!, assetKind: 'individual' as const }
  const screenplay = await screenplayMaterial(store, { projectId: project.id, sourceArtifactId: chapter.id })
  const text = '沈砚和闻度过了江。'
  return {
    'worldview-entry': await cardMaterial(store, [], [], BOOK_ROOM),
    'worldview-enhance': await cardMaterial(store, ['沈砚'], [], BOOK_ROOM),
    'character-enhance': { ...(await cardMaterial(store, ['沈砚'], [])), currentForm: { name: '沈砚' } },
    'character-appearance': appearanceContext(store, project.id, look),
    'relation-enhance': (await relationshipRequest(store, { fromCharacterId: 'shen', toCharacterId: 'wen' })).context,
    'inspiration-pack': await buildInspirationContext(store, project, ''),
    'story-deep-audit': { ...projectFacts(project), ...(await auditMaterial(store, project.id)) },
    'outline-item': (await buildItemRequest(store, volume!)).context,
    'outline-batch': (await buildBatchRequest(store, volume!)).context,
    'outline-enhance': (await buildItemEnhanceRequest(store, item, item.id)).context,
    'chapter-assistant': buildTurnRequest(store, (await readTurnMaterial(store))!, turn).context,
    'global-assistant': projectMaterial(store, project, '沈砚怎么出场？'),
    'screenplay-create': screenplay,
    'screenplay-review': screenplay,
    'screenplay-repair': screenplay,
    'scene-visual-description': sceneDescription(store),
    'short-drama-script-split': buildSplitContext(
      project,
      { chapter, text, formalHash: sourceMarkOf(text) },
      { options: normalizeStoryboardOptions({}), previousEpisode: await readPreviousEpisode(project.id, chapter.id) },
    ),
    'short-drama-director-script': directorContext(
      store,
      { projectId: project.id, chapterId: chapter.id, skill: { id: '' }, modelKey: '' },
      { ...chapter, text },
      MARKS.textBefore,
    ),
  }
}

async function promptsFor(projectKind: ProjectKind) {
  const { store: workspace, channels } = await openSeededWorkspace(bookOf(projectKind))
  const log = { logPrompt() {}, logSelection() {}, logResponse() {}, logError() {}, logAiStreamLifecycle() {} }
  const knowledge = createKnowledge({ workspace, channels, model: { log, aiGenerateTextWithUsage: vi.fn() } })
  const prompts = new Map<AiTaskKind, string>()
  for (const [task, asked] of Object.entries(await requestsFor(projectKind))) {
    if (!isAiTaskKind(task)) continue
    const context = { ...asked, projectId: 'p1' }
    const settings = normalizeSettings({}, 'http://127.0.0.1')
    await knowledge.enrichTaskContextForGeneration({ task, context, settings }, settings)
    const handler = await getTaskHandler(task)
    const found = knowledge.retrieveKnowledgeContext({ task, context, settings })
    const { system, user } = handler.buildPrompt(buildPromptInput({ task, context }, [], found, handler))
    prompts.set(task, system + user)
  }
  return prompts
}

test('a request is told of its book what the table says', async () => {
  const ofDrama = [...(await promptsFor('short-drama'))]
  const prompts = [...(await promptsFor('novel')), ...ofDrama]
  const untold: Partial<Record<AiTaskKind, string[]>> = {}
  for (const [task, prompt] of prompts) {
    const lacks = (section: BookSection) => untold[task]?.includes(section) || !prompt.includes(MARKS[section])
    untold[task] = BOOK_SECTIONS.filter(lacks)
  }
  const rows = Object.entries(UNTOLD).flatMap(([task, row]) =>
    typeof row === 'string' ? [] : [[task, BOOK_SECTIONS.filter((section) => section in row)] as const],
  )
  expect(untold).toEqual(Object.fromEntries(rows))
  expect(prompts.flatMap(([task, prompt]) => (prompt.includes(DELETED) ? task : []))).toEqual([])
  expect(ofDrama.flatMap(([task, prompt]) => (/你是[^，。]*小说|当前小说/.test(prompt) ? task : []))).toEqual([])
})
