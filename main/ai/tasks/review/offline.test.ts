// Whole chains of review requests through the channels, with the real skills and the local cloud's own answers.
import { WRITING_LINES } from '@local-cloud/routes/models'
import { startModelClient } from '@main/ai/model/testing'
import { startTestAi } from '@main/ai/testing'
import { startReviewStore } from '@main/review/start'
import { cloudSkillOperations } from '@main/skills/cloud/operations'
import { createCloudSkillService } from '@main/skills/cloud/service'
import { createSkillRegistry } from '@main/skills/registry'
import { createSkills } from '@main/skills/skills'
import { resourcePath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import type { AiTaskContext } from '@shared/ai/types'
import { RANGE_SPECIALTIES } from '@shared/review/checks'
import { isChapterReviewSession } from '@shared/review/guards'
import { aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { screenplayHandlers } from '../screenplay/handlers'
import { EPISODE_REVIEW_DYNAMIC_INPUT_MARKER } from './episode/wording'
import { reviewHandlers } from './handlers'

const script = (n: number) =>
  `${n}-1 夜 外 渡口\n△ 林晚第${n}次踏上跳板。\n船夫（抬眼）：第${n}回了，还过江？\n林晚（攥紧信）：过。\n△ 对岸亮起第${n}盏灯。`
const EPISODES = [1, 5].map((n) => ({ chapterId: `e${n}`, title: `第${n}集`, summary: `集纲${n}`, content: script(n) }))
const BASIS = {
  projectOverview: { title: '夜渡', genre: '悬疑' },
  characters: [{ name: '被排除的人', included: false }],
  relationships: [{ fromCharacterName: '林晚', toCharacterName: '船夫', type: '债主', description: '', intensity: 80 }],
  createdAt: '2031-01-01T00:00:00.000Z',
}

async function start(line: string) {
  const { cloud, client, model } = await startModelClient()
  const workspace = await openSeededWorkspace(aPayload())
  const { ensureWorkspaceDb } = workspace.store
  const userDataDir = temporaryDirectory()
  const cloudSkills = createCloudSkillService({
    cloud: client,
    userDataDir,
    appVersion: '1.0.0',
    worker: cloudSkillOperations,
  })
  const registry = createSkillRegistry({
    ...cloudSkills,
    builtinDir: resourcePath('skills'),
    projectSkillsDir: userDataDir,
  })
  const skills = createSkills(registry, ensureWorkspaceDb, cloudSkills.syncCloudSkills)
  const artifacts = startReviewStore(workspace.channels, ensureWorkspaceDb)
  const ai = startTestAi([...reviewHandlers, ...screenplayHandlers], [], { model, skills, ...artifacts })
  const sent = () => cloud.requests.filter(({ taskType }) => taskType)

  /** Each request must be accepted at the first try. */
  async function run<Kind extends TypedTaskKind>(task: Kind, fields: AiTaskContext, cloudSkill?: string) {
    const before = sent().length
    const request = {
      task,
      settings: { model: line, modelSelectionMode: 'manual' as const },
      context: { projectId: 'p1', forcedSkillIds: [cloudSkill ?? 'short-drama-main'], ...fields },
      ...(cloudSkill && { skillExecutionPolicy: { mode: 'required' as const, requiredSkillIds: [cloudSkill] } }),
    }
    const isStreamed = line === WRITING_LINES.chat && !cloudSkill
    if (isStreamed) await ai.startStream(request)
    const answer = isStreamed
      ? await expect
          .poll(() => ai.runs.length)
          .toBe(before + 1)
          .then(ai.streamEnd)
      : await ai.channels.invoke('generateAi', request)
    expect(asRecord(answer).error, task).toBeUndefined()
    expect(sent().slice(before)).toMatchObject([{ taskType: task }])
    return { ...(asRecord(answer).result as AiResultOf<Kind>), prompt: sent().at(-1)?.prompt ?? '' }
  }
  return { run, registry, workspace }
}

test.each([WRITING_LINES.chat, WRITING_LINES.deepSeek])('a deep review on %s', async (line) => {
  const { run } = await start(line)
  const common = { projectKind: 'short-drama', reviewMode: 'deep', reviewContextSnapshot: BASIS }
  const range = { ...common, scopeChapters: EPISODES }

  const warmup = await run('short-drama-review-cache-warmup', range)
  expect(warmup.ready).toBe(true)
  const prefix = warmup.prompt.slice(0, warmup.prompt.indexOf('【缓存预热'))
  expect(prefix).toContain('评分约定')
  expect(prefix).toContain('林晚 → 船夫（债主，强度 80/100）')
  expect(prefix).not.toMatch(/被排除的人|2031/)
  const reviews = []
  for (const { task } of RANGE_SPECIALTIES) {
    const { prompt, globalReview } = await run(task, range)
    expect(prompt.slice(0, prompt.indexOf('【本次真实独立专项'))).toBe(prefix)
    reviews.push(globalReview)
  }
  const findings = reviews.flatMap((review) => review.findings)
  expect(findings).toMatchObject([
    { specialtyId: 'character-motivation', causalRepair: { repairTargets: [{ chapterTitle: '第1集' }] } },
    { specialtyId: 'continuity-ledger', requiresCreativeDecision: true },
  ])
  expect(reviews[3]?.emotionRhythmLedger).toHaveLength(2)
  expect(reviews[3]?.emotionBaseline).toBeDefined()

  const prefixes = []
  for (const [index, { chapterId, title, summary, content }] of EPISODES.entries()) {
    const episode = {
      ...common,
      chapterId,
      chapterIndex: 1 + 4 * index,
      chapterTitle: title,
      chapterSummary: summary,
      draftText: content,
      globalReview: { findings },
      previousEpisodeHandoff: index ? { endingText: '灯亮了。' } : null,
    }
    const story = await run('short-drama-review-story', episode)
    const language = await run('short-drama-review-language', { ...episode, storyReview: story })
    const last = await run('short-drama-review-filmability', { ...episode, storyReview: language })
    prefixes.push([story, language, last].map(({ prompt }) => prompt.split(EPISODE_REVIEW_DYNAMIC_INPUT_MARKER)[0]))

    const cards = last.review.findings
    expect(cards.map(({ origin }) => origin)).toEqual(['story-ai', 'language-ai', 'filmability-ai'])
    expect(cards[0]?.crossChapter?.eventChapterTitle).toBe(index ? undefined : '第5集')
    for (const { sourceText } of cards) expect(content.split(sourceText)).toHaveLength(2)
    expect(last).toMatchObject({ auditEvents: [], review: { truncated: false } })
    const stamps = { sourceContentHash: 'h', lastObservedContentHash: 'h', createdAt: 't', updatedAt: 't' }
    expect(isChapterReviewSession({ ...last.review, ...stamps, projectId: 'p1', chapterId })).toBe(true)
  }
  expect(prefixes[1]).toEqual(prefixes[0])

  const diagnostic = findings[1]
  const { proposal } = await run('short-drama-review-creative-proposal', { ...range, diagnostic })
  expect(proposal.plannedEdits.map(({ chapterId }) => chapterId)).toEqual(['e1', 'e5'])
  const draftText = script(1)
  const converted = await run('short-drama-review-diagnostic-conversion', { ...common, diagnostic, draftText })
  const [finding] = converted.review.findings
  expect(finding?.sourceText).toBe('林晚（攥紧信）：过。')
  const { suggestion } = await run('short-drama-review-card-inspiration', { sourceText: finding?.sourceText })
  expect(suggestion.replacementText).toBe('林晚（攥紧信）：过。（示例新写法）')
  await run('short-drama-review', { draftText })
  await run('short-drama-review', { draftText, singleFindingRerun: { finding } })
  expect((await run('short-drama-review-global', range)).globalReview.findings).toHaveLength(2)
})

test('the screenplay tasks run under their cloud skills, and leave artifacts', async () => {
  const { run, registry, workspace } = await start(WRITING_LINES.chat)
  const context = { projectKind: 'screenplay', sourceText: script(1) }

  for (const skill of ['screenplay-writer-v1', 'screenplay-project-bible-v1']) {
    const { draftText, prompt } = await run('screenplay-create', context, skill)
    expect(draftText).toContain('示例')
    expect(prompt).toContain('交付契约')
  }
  const dialogue = { ...context, specialty: 'dialogue-diagnostic' }
  expect(await run('screenplay-review', dialogue, 'screenplay-dialogue-diagnostic-v1')).toMatchObject({
    specialty: 'dialogue-diagnostic',
    findings: [{ sourceText: '林晚（攥紧信）：过。' }],
  })
  const { findings } = await run('screenplay-review', context, 'screenplay-doctor-v1')
  const chosen = { ...context, selectedFindings: findings.slice(1) }
  const { diffMarkdown } = await run('screenplay-repair', chosen, 'screenplay-doctor-v1')
  expect(diffMarkdown).toBe('```diff\n- △ 对岸亮起第1盏灯。\n+ △ 对岸亮起第1盏灯。（示例修订）\n```')

  const published = registry.getAllSkills('p1').filter(({ scope }) => scope === 'cloud')
  expect(new Set(published.map(({ manifest }) => manifest.invocationMode))).toEqual(new Set(['explicit-only']))
  expect(await workspace.channels.invoke('listScreenplayArtifacts', { projectId: 'p1', kind: 'repair' })).toMatchObject(
    {
      result: [{ skillId: 'screenplay-doctor-v1', payload: { diffMarkdown } }],
    },
  )
})
