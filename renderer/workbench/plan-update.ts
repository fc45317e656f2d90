// A book tells its plan in several texts. What the author changes in one, the others go on telling as it was.
import { ANSWER_CUT, isAiCanceled } from '@renderer/ai/client'
import { roomOnLine } from '@renderer/ai/context/rooms'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { choose, useConfirm } from '@renderer/design/confirm'
import { type AppStore, useAppStore } from '@renderer/store'
import { nearestWithin } from '@shared/ai/context-budget'
import { bookOf } from '@shared/chapters/book'
import { keptTags } from '@shared/characters/read-tags'
import { characterTagLabels } from '@shared/characters/tags'
import { describeTie } from '@shared/opening/known-material'
import { isStandIn } from '@shared/stand-ins/texts'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { errorMessage, nowIso, pickFields } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, shallowReactive, watch } from 'vue'
import type { AiEnhanceField, AiEnhanceValue } from './ai-enhance'

const KEY = 'plan-update'
const ROOM = 60_000

type Write = (text: string) => void
const planText = (id: string, title: string, text: string, write: Write) => ({ id, title, text, write })

function planTexts(store: AppStore) {
  const { tellersOf } = bookOf(store)
  return [
    ...store.outlineVolumes.flatMap(({ id, title, summary, workflowDocuments }) => [
      planText(`${id}/summary`, `《${title}》的摘要`, summary, (text) =>
        store.updateOutlineVolume(id, { summary: text }),
      ),
      ...workflowDocuments
        .filter((document) => !isPlaceholderWorkflowDocument(document))
        .map(({ key, title, content }) =>
          planText(`${id}/${key}`, `《${title}》`, content, (text) => store.updateWorkflowDocument(id, key, text)),
        ),
    ]),
    ...store.worldviewEntries.map(({ id, title, content }) =>
      planText(id, `设定“${title}”`, content, (text) => store.updateWorldviewEntry(id, { content: text })),
    ),
    ...store.plotThreads.map(({ id, title, description }) =>
      planText(id, `线索“${title}”`, description, (text) => store.updatePlotThread(id, { description: text })),
    ),
    ...store.outlineItems
      .filter((item) => !tellersOf(item.id).some(({ id }) => store.getChapterWordCount(id) > 0))
      .flatMap(({ id, title, conflict, summary }) => [
        planText(id, `大纲“${title}”`, summary, (text) => store.updateOutlineItem(id, { summary: text })),
        planText(`${id}/conflict`, `大纲“${title}”的冲突`, conflict, (text) =>
          store.updateOutlineItem(id, { conflict: text }),
        ),
      ]),
    ...store.characters.map(({ id, name, description }) =>
      planText(id, `角色“${name}”`, description, (text) => store.updateCharacter(id, { description: text })),
    ),
    ...store.characterRelationships.map((tie) =>
      planText(tie.id, describeTie(tie, store.characters), tie.description, (text) =>
        store.updateCharacterRelationship(tie.id, { description: text }),
      ),
    ),
    ...store.characters.map(({ id, name, role, tags }) => {
      const kept = keptTags(characterTagLabels(tags), [])
      const told = [role, ...characterTagLabels(tags).filter((label) => !kept.includes(label))].join('｜')
      return planText(`${id}/role`, `${name}的定位和标签`, isStandIn(role) ? '' : `${name}：${told}`, (text) => {
        const [role, ...given] = text.slice(text.indexOf('：') + 1).split('｜')
        // Without any, it would keep its tags.
        store.updateCharacter(id, { role, tags: [...given, ...kept, ''].map((label) => ({ label })) })
      })
    }),
  ].filter(({ text }) => !isStandIn(text))
}

type PlanText = ReturnType<typeof planText>

/** Without an opening, the plan stands where its author has put it himself. */
export const hasPlan = ({ outlineVolumes }: AppStore): boolean =>
  outlineVolumes.some(({ workflowDocuments }) =>
    workflowDocuments.some((document) => document.key === 'task_plan' && !isPlaceholderWorkflowDocument(document)),
  )

/** Offers to bring the others up to date, sentence by sentence. */
export function usePlanUpdate() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  /** What a text told before the changes that the others haven't been asked to follow yet. */
  const followed = new Map<string, string>()
  const preview = shallowReactive({ show: false, fields: [] as (AiEnhanceField & { id: string })[] })

  async function propose(own: PlanText, before: string, others: PlanText[]): Promise<void> {
    const { title, text: now } = own
    Object.assign(preview, { show: true, fields: [] })
    try {
      const { result } = await requestTrackedAi(
        { key: KEY, kind: 'outline', panel: 'outline', label: 'AI 更新其他资料', description: `正在照${title}核对` },
        {
          task: 'plan-update',
          context: {
            projectId: store.selectedProjectId,
            rewritten: { title, before, now },
            planTexts: pickFields(others, 'title', 'text'),
            characters: pickFields(store.characters, 'name', 'formerNames'),
          },
        },
      )
      followed.delete(own.id)
      if (result.truncated) message.warning(ANSWER_CUT)
      preview.fields = [own, ...others].flatMap(({ id, title: label, text }) =>
        result.changes
          .filter(({ old }) => text.includes(old))
          .map(({ old: original, now: suggested }) => {
            return { id, key: id + original, label, type: 'textarea', original, suggested, changed: true }
          }),
      )
      if (preview.fields.length > 0) return
      message.info('其他资料里没有找到要改的句子')
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, '其他资料没有更新'))
    }
    preview.show = false
  }

  /** From now on, requests go by it. */
  function rank(id: string): void {
    const rewrittenAt = nowIso()
    const [volumeId = '', part] = id.split('/')
    if (part) store.updateOutlineVolume(volumeId, { rewrittenAt: { [part]: rewrittenAt } })
    else if (store.characters.some((card) => card.id === id)) store.updateCharacter(id, { rewrittenAt })
    else store.updateWorldviewEntry(id, { rewrittenAt })
  }

  /** Only the author knows whether a text that he has changed tells another plot, or the same in better words. */
  async function ask({ id, isPlot, ...saved }: AppStore['savedPlanText']): Promise<void> {
    const { selectedProjectId: projectId } = store
    const texts = planTexts(store)
    const own = texts.find((text) => text.id === id)
    const { before = own?.text ?? '' } = saved
    const others = texts.filter((text) => text !== own)
    const former = followed.get(id) ?? before
    const [isChanged, isRewritten] = [before, former].map((text) => own?.text.trim() !== text.trim())
    // Whoever has put it off is asked again when he saves the text as it is. Of a card, the name alone may be new.
    if (!own || !(isPlot ?? isRewritten) || isStandIn(former) || others.length === 0 || !hasPlan(store)) return
    const question = {
      title: '剧情也改了吗？',
      content: `你改了${own.title}，其他资料可能还是原来的说法。AI 可以找出要改的句子，你看过、采纳了才写入（1 次 AI 调用）。改了剧情但想以后再更新，就先关掉这个问题，下次保存它时会再问。`,
      positiveText: '改了，更新其他资料',
      negativeText: '没有，只改了文字',
      holds: () => store.selectedProjectId === projectId,
    }
    const answer = isPlot || (await choose(confirm, question))
    if (answer === 'negative') return void (isChanged || followed.delete(id))
    if (isRewritten && (answer || isChanged)) rank(id)
    followed.set(id, former)
    if (answer) await propose(own, former, nearestWithin(others, 0, roomOnLine(ROOM)))
  }
  watch(() => store.savedPlanText, ask)

  function apply(values: Record<string, AiEnhanceValue>): void {
    for (const { id, key, original, suggested } of preview.fields) {
      const target = key in values && planTexts(store).find((text) => text.id === id)
      if (target) target.write(target.text.replaceAll(String(original), () => String(suggested)))
    }
    message.success('其他资料已更新')
    preview.show = false
  }

  function close(): void {
    store.cancelAiTask(KEY)
    preview.show = false
  }

  return { preview, loading: computed(() => store.isAiTaskRunning(KEY)), apply, close }
}
