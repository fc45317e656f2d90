import { type Question, useConfirm } from '@renderer/design/confirm'
import { useImageLine } from '@renderer/images/image-line'
import { useAppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import { type AssetKind, type AssetRecord, looksOf } from '@shared/assets/kinds'
import type { ImageOwner } from '@shared/images/types'
import { openingChapterOf } from '@shared/visual-style/dated-worldview'
import { useMessage } from 'naive-ui'
import { watch } from 'vue'
import { ASSET_WORDING, IMAGE_LINE_OFF } from './wording'

export type AssetKit = ReturnType<typeof useAssetKit>

interface ProjectQuestion extends Omit<Question, 'accept'> {
  /** A warning that keeps the question open, or nothing. */
  refusal?: () => string | undefined
  switched?: string
  /** Answering false keeps the question open. */
  accept?: () => unknown
}

/** The names of the looks that any of the images shows. */
export const looksIn = (record: AssetRecord, ...images: readonly string[]): string[] =>
  looksOf(record)
    .filter((look) => look.images.some((image) => images.includes(image)))
    .map(({ name }) => name)

/** What every part of an asset panel is built on. Work that outlives the panel may go on using it. */
export function useAssetKit(kind: AssetKind) {
  const store = useAppStore()
  const message = useMessage()
  const imageLine = useImageLine()
  const ask = useConfirm()

  // Its first lines may be all that tells when the story plays.
  watch(
    () => openingChapterOf(store)?.id,
    (id) => id && void store.ensureChapterBodyLoaded(id),
    { immediate: true },
  )

  const recordsIn = (projectId: string): readonly AssetRecord[] => store.getProjectWorkspace(projectId)[kind.collection]

  /** A destructive question that counts only in the project in which it was asked. */
  function confirm({ refusal, accept, switched = '当前项目已切换，请在原项目重新操作', ...question }: ProjectQuestion) {
    const projectId = store.selectedProjectId
    async function acceptInProject(): Promise<boolean> {
      const warning = store.selectedProjectId === projectId ? refusal?.() : switched
      if (warning) message.warning(warning)
      return !warning && (await accept?.()) !== false
    }
    return ask({ danger: true, ...question, accept: acceptInProject })
  }

  /** The host lists an image only in a row that exists, and a later save drops what the row does not know. */
  async function ensureSaved(): Promise<void> {
    if (store.hasUnsavedWork || store.persistenceError) await persistResults('保存失败，请重试')
  }

  /** Warns while the image line is off, so that nothing is created or queued for a request that must fail. */
  function requireImageLine(): boolean {
    if (!imageLine.isReady.value) message.warning(IMAGE_LINE_OFF)
    return imageLine.isReady.value
  }

  return {
    kind,
    label: kind.label,
    wording: ASSET_WORDING[kind.kind],
    panel: kind.folder,
    store,
    message,
    confirm,
    ensureSaved,
    requireImageLine,
    /** Of the open project, where none is named. */
    records: (projectId = store.selectedProjectId) => recordsIn(projectId),
    recordOf: ({ projectId, entityId }: ImageOwner) => recordsIn(projectId).find(({ id }) => id === entityId),
    /** Work notes this at its start, and writes there whatever is open by then. */
    ownerOf: (entityId: string, projectId = store.selectedProjectId): ImageOwner => ({
      projectId,
      entityType: kind.entityType,
      entityId,
    }),
  }
}

export function isSameOwner(one: ImageOwner | undefined, other: ImageOwner | undefined): boolean {
  return !!one && !!other && one.entityId === other.entityId && one.projectId === other.projectId
}
