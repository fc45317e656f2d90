import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { withWholeTexts } from '@renderer/store/chapters/whole-texts'
import {
  buildExportEnvelope,
  type ImportMeta,
  isJsonModule,
  type JsonModule,
  LEGACY_IMPORT_META,
  type MaterialModule,
} from '@shared/archives/json-envelope'
import { withoutMissingFiles } from '@shared/archives/missing-files'
import type { ProjectRecord } from '@shared/projects/types'
import { unitWordsOf } from '@shared/text/unit-words'
import { toFileStem } from '@shared/transfer/file-names'
import type { ImportMode } from '@shared/transfer/types'
import { errorMessage, type UnknownRecord } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowRef } from 'vue'
import { jsonModuleTexts } from './json-texts'

export interface PendingModuleImport {
  module: MaterialModule
  payload: UnknownRecord
  meta: ImportMeta
  projectId: string
}

const IMPORT_FAILED = '导入失败，请检查项目文件格式'

/** Under the plain names, the store imports the chapters and the outline of text files. */
const importerOf = (module: MaterialModule) =>
  module === 'chapters' ? 'chapterRecords' : module === 'outline' ? 'outlineRecords' : module

export function useJsonTransfer() {
  const store = useAppStore()
  const message = useMessage()
  const texts = computed(() => jsonModuleTexts(unitWordsOf(store.currentProject?.projectKind).unit))
  const exporting = ref<JsonModule>()
  const pending = shallowRef<PendingModuleImport>()
  const mode = ref<ImportMode>('copy')
  const isImporting = ref(false)

  async function envelopeOf(module: JsonModule, project: ProjectRecord) {
    store.flushEditorContent()
    const workspace = store.currentWorkspace
    if (module !== 'project' && module !== 'chapters') return buildExportEnvelope(module, project, workspace)
    await store.flushChapterMutations()
    const ids = workspace.chapters.map(({ id }) => id)
    const chapters = await store.ensureChapterBodiesLoaded(ids, project.id)
    return buildExportEnvelope(module, project, await withWholeTexts(project.id, { ...workspace, chapters }))
  }

  async function exportModule(module: JsonModule): Promise<void> {
    const project = store.currentProject
    if (!project || exporting.value) return
    const { label, dialogTitle, exported, failed } = texts.value[module]
    exporting.value = module
    try {
      const defaultPath = `${toFileStem(project.title, 'vessa-writing')}-${label}.json`
      const data = await envelopeOf(module, project)
      const answer = await platformApi.exportJson({ data, title: dialogTitle, defaultPath })
      if (answer.success) message.success(exported)
      else if (!answer.canceled) throw new Error(answer.error)
    } catch (error) {
      const reason = errorMessage(error)
      message.error(reason ? `${failed}：${reason}` : failed)
    } finally {
      exporting.value = undefined
    }
  }

  /** The JSON only names pictures and voices, and they lie in the folder of the original. */
  async function takeFiles(projectId: string): Promise<void> {
    await store
      .ensureProjectAssetPathsOwnedByProject(projectId)
      .catch((error) => message.warning(`${errorMessage(error)}。图片仍存放在原作品中，可在项目设置里保存独立副本`))
  }

  async function handleImportJson(): Promise<void> {
    const projectId = store.selectedProjectId
    try {
      const answer = await platformApi.importJson()
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      const meta = answer.meta ?? LEGACY_IMPORT_META
      if (!isJsonModule(meta.moduleType)) throw new Error(IMPORT_FAILED)
      const payload = withoutMissingFiles(answer.payload, new Set(store.projects.map(({ id }) => id)))
      if (meta.moduleType === 'project') {
        await takeFiles(store.importProjectData(payload))
        message.success(meta.isLegacy ? '旧版项目数据已按兼容模式导入' : '项目数据已导入')
      } else {
        mode.value = 'copy'
        pending.value = { module: meta.moduleType, payload, meta, projectId }
      }
    } catch (error) {
      message.error(errorMessage(error, IMPORT_FAILED))
    }
  }

  async function confirmModuleImport(): Promise<void> {
    if (!pending.value || isImporting.value) return
    const { module, payload, projectId } = pending.value
    isImporting.value = true
    try {
      await store.importModuleData(importerOf(module), payload, mode.value, projectId)
      pending.value = undefined
      await takeFiles(projectId)
      message.success(`${texts.value[module].label}已导入到当前项目`)
    } catch (error) {
      message.error(errorMessage(error, IMPORT_FAILED))
    } finally {
      isImporting.value = false
    }
  }

  return { texts, exporting, pending, mode, isImporting, exportModule, handleImportJson, confirmModuleImport }
}
