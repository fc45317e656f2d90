// A drama that has used every subject, with a novel beside it.

import { join } from 'node:path'
import { aFullBook, BOOK_FILES, PORTRAIT } from '@main/archives/testing'
import { anOpenDiagnostic, aReport } from '@main/review/testing'
import { writeFiles } from '@main/skills/testing'
import { aMutation } from '@main/workspace/testing'
import { createAdaptationRun } from '@shared/adaptation/run'
import type { RequestMember, RequestOf } from '@shared/channels'
import { storedMark } from '@shared/chapters/source-mark'
import { aBoard } from '@shared/fusion/testing'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { STORYBOARD_EMOTION_CATALOG_VERSION } from '@shared/storyboard/emotions/catalog'
import { aChapter, aProject, aVolume, aWorkspace } from '@shared/testing/builders'
import { openStudio, type Studio } from '.'
import { storedFile, writePicture } from './assets'
import { openCanvas } from './canvas'
import { command, jobInput } from './decomposition'
import { jobAtRest, startAssetJob } from './long-text'
import { anEpisode } from './review'

/** Stands in the text of the drama, and in whatever was made of it. */
export const SECRET = '不可告人的暗号'

const OF_EPISODE = { projectId: 'p1', chapterId: 'c1' }
const TIMES = { createdAt: '2031-01-01T00:00:00.000Z', updatedAt: '2031-01-01T00:00:00.000Z' }

function library() {
  const full = aFullBook(2)
  const chapters = [anEpisode(1, `△${SECRET}。`), { ...anEpisode(2), humanizedContent: SECRET }]
  const aiRuns = [normalizeAiRun({ id: 'run', task: 'chapter-memo', projectId: 'p1', responsePreview: SECRET })]
  const novel = { outlineVolumes: [aVolume({ id: 'v2' })], chapters: [aChapter({ id: 'c3', volumeId: 'v2' })] }
  return {
    ...full,
    // The next load files the texts of a reference work under some project.
    knowledgeDocuments: full.knowledgeDocuments?.filter(({ id }) => id !== 'chunk'),
    projects: [{ ...full.projects[0]!, projectKind: 'short-drama' as const }, aProject({ id: 'p2', title: '长夜' })],
    workspaces: {
      p1: { ...full.workspaces.p1!, chapters, aiRuns, fusionWorkspace: aBoard() },
      p2: aWorkspace(novel),
    },
  }
}

async function save<M extends RequestMember>(studio: Studio, member: M, request: RequestOf<M>): Promise<void> {
  const answer = await studio.call(member, request)
  if (!answer.success) throw new Error(`${member}: ${answer.error}`)
}

/** What the AI has made of it, as the pages store it. */
async function saveFindings(studio: Studio): Promise<void> {
  const batchId = 'review'
  const review = { qualityStatus: 'pass' as const, dimensionScores: [], findings: [], truncated: false }
  const hashes = { sourceContentHash: storedMark('h'), lastObservedContentHash: storedMark('h') }
  const reports = [
    aReport('undecided', { ...TIMES, mode: 'deep', chapterIds: ['c1', 'c2'], diagnostics: [anOpenDiagnostic('开场')] }),
    aReport(batchId, { ...TIMES, mode: 'deep', state: 'stopped' }),
  ]
  for (const report of reports) await save(studio, 'saveLocalChapterReviewBatch', { projectId: 'p1', report })
  const session = { ...TIMES, ...OF_EPISODE, ...review, ...hashes, reviewBatchId: batchId }
  await save(studio, 'saveLocalChapterReview', { ...OF_EPISODE, session })
  const checkpoint = { ...OF_EPISODE, batchId, stage: 'episode:story' as const, checkpointPayload: SECRET }
  await save(studio, 'saveLocalChapterReviewCheckpoint', checkpoint)

  const origin = { sourceHash: 'h', skillId: 'screenplay', skillVersion: '1' }
  const artifact = { projectId: 'p1', kind: 'brief' as const, title: '梗概', payload: {}, markdown: SECRET, ...origin }
  await save(studio, 'saveScreenplayArtifact', artifact)
  await save(studio, 'saveSession', { id: 'talk', projectId: 'p1', title: SECRET, messages: [] })
  const run = createAdaptationRun({ id: 'run', referenceWorkId: 'w1', sourceTitle: '参考书', sourceContentHash: 'h' })
  await save(studio, 'saveAdaptationRun', { run })
  await save(studio, 'saveAdaptationCheckpoint', { runId: 'run', checkpointPayload: {} })
  const storyboard = { ...OF_EPISODE, documentId: 'storyboard' }
  const emotion = { primaryEmotionId: 'brisa-extended-100', primaryEmotionLabel: '释然' }
  await save(studio, 'saveStoryboardEmotionProfiles', {
    ...storyboard,
    analyses: [
      {
        ...storyboard,
        ...emotion,
        schemaVersion: 1,
        unitId: 'SL01',
        sourceHash: 's',
        unitHash: 'h',
        catalogVersion: STORYBOARD_EMOTION_CATALOG_VERSION,
        status: 'ready',
        intensity: 'L2',
        dominantTrack: 'breath',
        durationSec: null,
        transitions: [],
        evidence: [SECRET],
        confidence: 1,
        whiteLanguageDirective: '长出一口气。',
        forbiddenItems: [],
        modelKey: 'm',
        analyzedAt: TIMES.createdAt,
      },
    ],
  })
}

/** Both engines have finished, and the author has not yet looked at what they found. */
async function runJobs(studio: Studio): Promise<void> {
  const { access } = await startAssetJob(studio, [SECRET])
  const [model] = await command(studio, { operation: 'models' })
  await command(studio, { operation: 'create', input: jobInput([SECRET], model!) })
  await jobAtRest(studio, access)
}

async function drawOnCanvas(studio: Studio): Promise<void> {
  const canvas = await openCanvas(studio)
  await canvas.getByRole('button', { name: '添加图片' }).click()
  await canvas.getByRole('textbox', { name: '提示词' }).fill(SECRET)
  await canvas.getByRole('button', { name: '生成', exact: true }).click()
  await canvas.getByRole('button', { name: '在文件夹中显示' }).waitFor()
}

/** The drama is `p1`. Its team's cloud has it, too. */
export async function openWholeProject(): Promise<Studio> {
  const studio = await openStudio({
    workspace: library(),
    async prepare(root) {
      writeFiles(join(root, 'data'), BOOK_FILES)
      await writePicture(storedFile(root, PORTRAIT), 'teal')
      writeFiles(root, { 'project-skills/p1/tone/SKILL.md': `---\nname: tone\ndescription: 语气\n---\n${SECRET}` })
    },
  })
  const { content } = anEpisode(2, '△天亮了。')
  await save(studio, 'mutateWorkspaceBatch', { mutations: [aMutation('c2', { content })] })
  await saveFindings(studio)
  await runJobs(studio)
  await drawOnCanvas(studio)
  await save(studio, 'importLocalCloudProject', { projectId: 'p1', userConfirmed: true })
  return studio
}
