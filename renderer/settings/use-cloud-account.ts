import { useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { getProductBrand } from '@renderer/platform/brand'
import { useAppStore } from '@renderer/store'
import { loadWorkspaceCloudProjectPreviews, readCloudSyncOverview } from '@renderer/store/cloud-projects'
import {
  cloudSessionScopeKey,
  loadSharedCloudSession,
  setSharedCloudSession,
  sharedCloudSession,
} from '@renderer/store/cloud-session'
import { mayLeaveWork, switchActiveTeam } from '@renderer/store/cloud-team'
import { supportedLines } from '@shared/cloud/supported-lines'
import type { CloudModelCatalog } from '@shared/cloud/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { reactive, shallowRef, watch } from 'vue'

export type CloudAccount = ReturnType<typeof useCloudAccount>

/** What the dialog does with the account. None of it waits for the author to save. */
export function useCloudAccount() {
  const store = useAppStore()
  const message = useMessage()
  const ask = useConfirm()
  const busy = reactive({ session: false, signOut: false, team: false, lines: false, works: false })
  const catalog = shallowRef<CloudModelCatalog | null>(null)

  // Lines belong to one account and team.
  const scopeKey = () => cloudSessionScopeKey(sharedCloudSession.value)
  watch(scopeKey, () => (catalog.value = null), { flush: 'sync' })

  /** A second call while one runs does nothing. A failure is shown unless there is no text for it. */
  async function run(flag: keyof typeof busy, failureText: string | null, work: () => Promise<void>): Promise<void> {
    if (busy[flag]) return
    busy[flag] = true
    try {
      await work()
    } catch (error) {
      if (failureText) message.error(errorMessage(error, failureText))
    } finally {
      busy[flag] = false
    }
  }

  const fetchLines = ({ silent = false } = {}) =>
    run('lines', silent ? null : '获取云端模型失败', async () => {
      const askedFor = scopeKey()
      const answer = await platformApi.fetchDuskmereModels()
      if (askedFor !== scopeKey()) return
      catalog.value = answer.success ? answer.result : null
      if (!answer.success) throw new Error(answer.error)
      if (silent) return
      const count = supportedLines(answer.result.models).length
      if (count > 0) message.success(`获取到 ${count} 条写作线路`)
      else message.warning('当前账号没有返回可用线路')
    })

  const loadWorkspaceCloudOverview = ({ silent = false } = {}) =>
    run('works', silent ? null : '读取云端作品状态失败', async () => {
      if (sharedCloudSession.value) await loadWorkspaceCloudProjectPreviews({ force: true, silent: true })
      await readCloudSyncOverview()
      if (!silent) message.success('云端作品状态已刷新')
    })

  const loadSession = () =>
    run('session', '读取云账号失败', async () => {
      if (!(await loadSharedCloudSession())) return
      void loadWorkspaceCloudOverview({ silent: true })
      if (!catalog.value) await fetchLines({ silent: true })
    })

  const signOut = () =>
    run('signOut', '退出云账号失败', async () => {
      if (!(await mayLeaveWork(store, ask, { title: '退出登录？', leave: '退出' }))) return
      await store.saveBeforeAccountChange()
      const answer = await platformApi.logoutDuskmere()
      if (!answer.success) throw new Error(answer.error)
      setSharedCloudSession(null)
      message.success(`${getProductBrand()}账号已退出`)
    })

  const switchTeam = (choice: string) =>
    run('team', '切换组织失败', async () => {
      if (!(await switchActiveTeam(store, choice, ask))) return
      message.success('组织团队已切换')
      void fetchLines({ silent: true })
    })

  return { busy, catalog, loadSession, loadWorkspaceCloudOverview, fetchLines, signOut, switchTeam }
}
