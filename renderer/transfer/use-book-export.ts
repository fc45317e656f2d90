import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { findOutdated, tellOutdated } from '@renderer/store/outdated'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { unitWordsOf } from '@shared/text/unit-words'
import { hasHumanizedContent } from '@shared/transfer/book-text'
import { toFileStem } from '@shared/transfer/file-names'
import type { BookExportVersion } from '@shared/transfer/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, onDeactivated, proxyRefs, ref } from 'vue'

/** Without blanks, since they go into file names. */
const VERSION_LABELS: Record<BookExportVersion, string> = { original: '原版', humanized: '去AI版' }

export function useBookExport() {
  const store = useAppStore()
  const message = useMessage()
  const modalVisible = ref(false)
  const isExporting = ref(false)
  /** Names the chapters that were changed after their de-AI version, and those of which that lacks a part. */
  const outdated = ref(['', ''])
  const withOlderHumanized = ref(false)

  async function open(): Promise<void> {
    if (!store.currentProject) return void message.warning('请先打开一个项目再导出全本正文')
    modalVisible.value = true
    outdated.value = ['', '']
    withOlderHumanized.value = false
    const { humanized, outgrown } = await findOutdated(store)
    const ids = chapters.value.map(({ id }) => id).filter((id) => humanized.includes(id))
    const lacking = ids.filter((id) => outgrown.includes(id))
    outdated.value = [tellOutdated(store, 'humanized', ids), tellOutdated(store, 'outgrown', lacking)]
  }

  async function exportVersion(version: BookExportVersion): Promise<void> {
    const project = store.currentProject
    if (!project || isExporting.value) return
    isExporting.value = true
    const label = VERSION_LABELS[version]
    try {
      // The host writes what is stored.
      store.flushEditorContent()
      await store.flushChapterMutations()
      const saveError = store.persistenceError
      const answer = await platformApi.exportText({
        projectId: project.id,
        version,
        withOlderHumanized: withOlderHumanized.value,
        title: `全本导出 · ${label}`,
        defaultPath: `${toFileStem(project.title, 'vessa-writing')}-全本-${label}.txt`,
      })
      if (answer.canceled) return
      if (!answer.success) return void message.error(answer.error || `全本${label}导出失败`)
      modalVisible.value = false
      if (saveError) message.warning(`全本${label}已导出，但不含尚未保存的修改：${saveError}`)
      else message.success(`全本${label}已导出`)
    } catch (error) {
      message.error(errorMessage(error, '全本正文导出失败'))
    } finally {
      isExporting.value = false
    }
  }

  const chapters = computed(() => chaptersOfBook(store.chapters))

  onDeactivated(() => (modalVisible.value = false))

  return proxyRefs({
    modalVisible,
    isExporting,
    outdated,
    withOlderHumanized,
    unitLabel: computed(() => unitWordsOf(store.currentProject?.projectKind).unit),
    humanizedCount: computed(() => chapters.value.filter(hasHumanizedContent).length),
    totalCount: computed(() => chapters.value.length),
    blankCount: computed(() => {
      const wordCounts = store.getChapterWordCounts()
      return chapters.value.filter(({ id }) => !wordCounts.get(id)).length
    }),
    copyCount: computed(() => store.chapters.length - chapters.value.length),
    open,
    exportVersion,
  })
}
