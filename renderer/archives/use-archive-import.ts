import { hasDesktopBridge, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { ALL_ARCHIVE_MODULES, type ProjectArchiveModule } from '@shared/archives/modules'
import { suggestOverwriteTarget } from '@shared/archives/overwrite-target'
import type { ArchiveImportMode, ProjectArchivePreview } from '@shared/archives/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { reactive, ref, shallowRef } from 'vue'
import { saveFirst } from './save-first'

export interface ArchiveChoices {
  mode: ArchiveImportMode
  targetProjectId: string
  modules: ProjectArchiveModule[]
}

export function useArchiveImport() {
  const store = useAppStore()
  const message = useMessage()
  /** The dialog shows while there is one. */
  const preview = shallowRef<ProjectArchivePreview>()
  const choices = ref<ArchiveChoices>()
  const isInspectingArchive = ref(false)
  const isImportingArchive = ref(false)

  /** In a browser an archive comes another way. */
  const webImportVisible = ref(false)

  async function pickArchive(): Promise<void> {
    if (!hasDesktopBridge()) {
      webImportVisible.value = true
      return
    }
    if (isInspectingArchive.value) return
    isInspectingArchive.value = true
    try {
      const answer = await platformApi.inspectProjectArchive({})
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      const target = suggestOverwriteTarget(answer.preview, store.projects, store.selectedProjectId)
      choices.value = { mode: 'new-project', targetProjectId: target?.id ?? '', modules: [...ALL_ARCHIVE_MODULES] }
      preview.value = answer.preview
    } catch (error) {
      message.error(errorMessage(error, '无法读取项目归档包'))
    } finally {
      isInspectingArchive.value = false
    }
  }

  async function confirm(): Promise<void> {
    if (!preview.value || !choices.value || isImportingArchive.value) return
    const { filePath } = preview.value
    const { mode, targetProjectId, modules } = choices.value
    const overwrites = mode === 'overwrite-project'
    if (modules.length === 0) return void message.warning('请至少选择一个要导入的模块')
    if (overwrites && !targetProjectId) return void message.warning('请选择要覆盖的目标项目')
    isImportingArchive.value = true
    try {
      await saveFirst(store, '导入前保存当前项目失败')
      const request = { filePath, mode, modules: [...modules], ...(overwrites && { targetProjectId }) }
      const answer = await platformApi.importProjectArchive(request)
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      await store.initialize()
      void store.openProject(answer.selectedProjectId)
      close()
      message.success('项目归档包已导入')
    } catch (error) {
      message.error(errorMessage(error, '导入项目归档失败'))
    } finally {
      isImportingArchive.value = false
    }
  }

  function close(): void {
    preview.value = undefined
  }

  /** The browser's dialog has made a project. */
  async function openImported(projectId: string): Promise<void> {
    try {
      await saveFirst(store, '保存当前项目失败')
      await store.initialize()
      void store.openProject(projectId)
    } catch {
      message.error('项目已导入，项目列表刷新失败')
    }
  }

  return reactive({
    preview,
    choices,
    isInspectingArchive,
    isImportingArchive,
    webImportVisible,
    pickArchive,
    confirm,
    close,
    openImported,
  })
}
