// Writes the script of an episode into its chapter. The text that was there becomes a version first.
import type { AppStore } from '@renderer/store'
import { replaceBody } from '@renderer/store/write-body'
import { bookOf } from '@shared/chapters/book'
import { carryHeading, isHeading } from '@shared/chapters/heading'
import { changeEpisode, findEpisode, staleScript } from '@shared/fusion/board'
import { buildFusionContinuitySnapshot, withLedger } from '@shared/fusion/continuity'
import { isInputFingerprintCurrent } from '@shared/fusion/source-material'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { unitNumberOf } from '@shared/outline/next-number'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { errorMessage } from '@shared/values'
import { getEpisodeEvidence } from '../episode-evidence'
import { asInProject, withFormalText } from '../formal-texts'
import type { StudioMessages } from '../messages'
import type { useFusionBoard } from '../use-fusion-board'
import type { Choice } from './ask-to-replace'
import { applyEpisodeToFormal, isInProject } from './outlines'

const MAX_SNAPSHOTS = 40
/** One step for all that are written in one after the other. To take it back changes no text. */
export const WRITING = {}

const WORDS = {
  overtaken: '正式正文刚刚有改动，剧本没有写入',
  gone: '正式章节已不存在，未覆盖正文。',
  unsaved: '正式正文没有保存，剧本候选仍已保留：',
  lost: '正式正文写回校验失败，剧本候选仍已保留。',
}

/** On every step, the confirmed script is the last one written in. Older ones lose their time, and may be written in again. */
function afterWriting({ scriptDraft: held }: FusionEpisodeSlot, by: FusionEpisodeSlot, replaced: typeof held) {
  if (held && held.screenplay === by.scriptDraft?.screenplay) return { ...held, status: 'confirmed' as const }
  if (!replaced || (held && held.status !== 'confirmed')) return held && { ...held, generatedAt: '' }
  const continuityLedger = held?.screenplay === replaced.screenplay ? held.continuityLedger : ''
  return { ...replaced, continuityLedger, status: 'candidate' as const }
}

function withConfirmedScript(board: FusionWorkspaceState, episodeNumber: number): FusionWorkspaceState {
  const script = findEpisode(board, episodeNumber)?.scriptDraft
  if (!script) return board
  const told = withLedger(board, script.continuityLedger, { through: episodeNumber, written: 'script' })
  const snapshot = buildFusionContinuitySnapshot(told, episodeNumber)
  const earlier = board.continuitySnapshots.filter(({ throughEpisode }) => throughEpisode < episodeNumber)
  return {
    ...told,
    continuitySnapshots: [...earlier, snapshot].slice(-MAX_SNAPSHOTS),
    activeContinuitySnapshot: snapshot,
  }
}

/** The project may have given the episode another number than the board. */
function underTitle(screenplay: string, episodeNumber: number, title = ''): string {
  const [line = ''] = screenplay.split('\n', 1)
  const heading = isHeading(line) ? line : `第${episodeNumber}集`
  const isNumberedAnew = title && unitNumberOf(heading) !== unitNumberOf(title)
  return isNumberedAnew ? carryHeading(screenplay, heading, title) : screenplay
}

/** Stops where it is when the author opens another project: the rest would land in that one. */
export async function applyScriptToFormal(
  store: AppStore,
  studio: ReturnType<typeof useFusionBoard>,
  episodeNumber: number,
  messages: StudioMessages,
  askToReplace: () => Promise<Choice | undefined>,
): Promise<void> {
  const projectId = store.selectedProjectId
  const episodeOf = (board: FusionWorkspaceState | null) => board && findEpisode(board, episodeNumber)
  const isElsewhere = () => store.selectedProjectId !== projectId
  const change = (update: Parameters<typeof studio.updateState>[0]) =>
    studio.updateState(update, { history: false, projectId })

  if (episodeOf(studio.board)?.scriptDraft?.status === 'stale') {
    messages.warning('本集正文候选对应的原书证据或上游素材已变化，请先重新生成。')
    return
  }
  if (!studio.board || !episodeOf(studio.board)?.scriptDraft) return
  const evidence = await getEpisodeEvidence(studio.board, episodeNumber, change)
  const board = studio.board
  const fingerprint = episodeOf(board)?.scriptDraft?.inputFingerprint
  if (isElsewhere()) return
  if (fingerprint && !isInputFingerprintCurrent(fingerprint, board, episodeNumber, evidence)) {
    const asStale = (slot: FusionEpisodeSlot) => ({ ...slot, scriptDraft: staleScript(slot.scriptDraft) })
    // A step back or forth may bring what it was written from.
    change((held) => (held === board ? changeEpisode(held, episodeNumber, asStale) : held))
    messages.warning('本集正文候选与当前剧情卡/分配计划不一致，请重新生成。')
    return
  }

  const held = episodeOf(board)
  if (!held?.appliedAt || !isInProject(store, held)) {
    const choice = await askToReplace()
    if (!choice || !studio.board || isElsewhere()) return
    const applying = { warn: messages.warning, keeps: choice === 'keep' }
    const applied = applyEpisodeToFormal(store, studio.board, episodeNumber, applying)
    if (!applied) return void messages.error('无法为本集创建正式大纲节点，剧本候选仍已保留。')
    change(applied)
  }
  const item = bookOf(store).itemOf(episodeOf(studio.board) ?? undefined)
  const linkedChapter = () => item && bookOf(store).chapterOf(item.id)
  if (item && !linkedChapter()) store.createChapterFromOutlineItem(item)
  const { id: chapterId, title: titleAsked = '' } = linkedChapter() ?? {}
  if (!chapterId) return void messages.error('无法创建正式章节，剧本候选仍已保留。')

  const slot = episodeOf(studio.board)
  const screenplay = slot && asInProject(store, slot).scriptDraft?.screenplay
  if (!screenplay) return
  const html = serializePlainTextToHtml(underTitle(screenplay, episodeNumber, titleAsked))
  await store.ensureChapterBodyLoaded(chapterId, projectId)
  if (store.getChapterBodyLoadState(chapterId, projectId) === 'error')
    return void messages.error('正式正文读取失败，未覆盖现有正文：正文读取失败')
  const { scriptDraft: replaced } = await withFormalText(store, { ...slot, chapterId, scriptDraft: null }, projectId)
  const replacement = { html, titleAsked, words: WORDS }
  const failure = await replaceBody(store, { projectId, chapterId }, replacement).then(() => undefined, errorMessage)
  if (failure !== undefined) return void messages.error(failure)
  const note = (held: FusionEpisodeSlot) => ({ ...held, chapterId, scriptDraft: afterWriting(held, slot, replaced) })
  change((present) => changeEpisode(present, episodeNumber, note))
  studio.updateState((present) => withConfirmedScript(present, episodeNumber), { projectId, order: WRITING })
  const number = unitNumberOf(titleAsked) ?? episodeNumber
  messages.success(
    replaced ? `第${number}集正式正文已更新，旧正文已保存到历史版本。` : `第${number}集剧本已确认并写入正式正文。`,
  )
}
