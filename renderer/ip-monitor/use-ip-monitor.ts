import { platformApi } from '@renderer/platform/api'
import { resultOf } from '@renderer/platform/result'
import { useKeptForm } from '@renderer/workbench/kept-form'
import { applyChange } from '@shared/changes/apply-change'
import { grouped } from '@shared/ip-monitor/numbers'
import type {
  IpExportFormat,
  IpMonitorProgress,
  IpMonitorState,
  IpReportQuery,
  IpReportRow,
} from '@shared/ip-monitor/report'
import { effectiveIpMonth, type IpMonitorSettings } from '@shared/ip-monitor/settings'
import { errorMessage } from '@shared/values'
import type { MessageApi } from 'naive-ui'
import { computed, getCurrentScope, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { createReportLoader } from './report-loader'
import { bookAddress, genresOf } from './texts'

/** The rules as they are edited: the genres are one text. */
export type RulesForm = Omit<IpMonitorSettings, 'excluded'> & { excluded: string }

const toForm = (rules: IpMonitorSettings): RulesForm => ({ ...rules, excluded: rules.excluded.join('、') })

export function useIpMonitor(message: Pick<MessageApi, 'success' | 'info' | 'warning' | 'error'>) {
  const { ipMonitor } = platformApi
  const state = shallowRef<IpMonitorState>()
  const form = ref<RulesForm>()
  const progress = shallowRef<IpMonitorProgress>({ running: false, message: '', fetched: 0, total: 0 })
  /** Which report is shown, and which of its rows. What is left out follows the newest report. */
  const query = ref<IpReportQuery>({})
  const marks = reactive({ starting: false, loggingIn: false, saving: false, exporting: false })
  const error = ref('')
  const isBusy = computed(() => progress.value.running || marks.starting || marks.saving || marks.exporting)
  const { load, dispose, ...reports } = createReportLoader(
    (next) => resultOf(ipMonitor.query(next)),
    () => query.value,
  )
  const page = getCurrentScope()
  let isGone = false

  async function loadState(): Promise<void> {
    const answer = await resultOf(ipMonitor.state())
    if (isGone) return
    state.value = answer
    const ruled = () => toForm(state.value?.settings ?? answer.settings)
    form.value ??= page?.run(() => useKeptForm('监控规则', ruled, '').form.value)
    progress.value = answer.progress
  }

  const refresh = () => Promise.all([loadState().catch(fail), load(true)])

  function fail(failure: unknown): void {
    if (!isGone) error.value = errorMessage(failure, '监控操作失败')
  }

  /** Runs an action under its mark, unless it runs already. A failure is shown on the page. */
  async function act(mark: keyof typeof marks, action: () => Promise<void>): Promise<void> {
    if (marks[mark]) return
    marks[mark] = true
    error.value = ''
    await action().catch(fail)
    marks[mark] = false
  }

  /** Changes of the filters show the first page of what they find. */
  function show(change: IpReportQuery): void {
    query.value = { ...query.value, page: undefined, ...change }
  }

  /** The newest day of the month, in the range that the rules stand for. */
  const showMonth = (month?: string) => show({ month, fromMonth: undefined, day: undefined })

  function ruledMonth(): string | undefined {
    const rules = state.value?.settings
    return rules && effectiveIpMonth(rules)
  }

  /** There may be no report yet of the month that the rules stand for. */
  const newestMonth = () => state.value?.runs.find(({ status }) => status === 'success')?.month ?? ruledMonth()

  async function open(): Promise<void> {
    await loadState().catch(fail)
    if (isGone) return
    showMonth(newestMonth())
    await load()
  }

  async function synchronize(): Promise<void> {
    if (isBusy.value) return
    await act('starting', async () => {
      const isNewer = await resultOf(ipMonitor.run())
      if (isGone) return
      await loadState()
      showMonth(newestMonth())
      if (isNewer) message.success('云端日报已更新')
      else message.info('已是云端最新版本，无需重复下载')
    })
    await refresh()
  }

  const saveRules = () =>
    act('saving', async () => {
      if (!form.value || !state.value) return
      const base = { ...form.value }
      const rules = await resultOf(ipMonitor.settings({ ...base, excluded: genresOf(base.excluded) }))
      if (isGone) return
      state.value = { ...state.value, settings: rules }
      // The author may have gone on typing.
      Object.assign(form.value, applyChange(form.value, { base, own: toForm(rules) }, { late: 'yields' }).value)
      showMonth(ruledMonth())
      await load(true)
      message.success('监控规则已保存')
    })

  const logIn = () =>
    act('loggingIn', async () => {
      if ((await resultOf(ipMonitor.login())) && !isGone) message.success('红果原站登录已验证成功')
    })

  const exportReport = (format: IpExportFormat) =>
    act('exporting', async () => {
      const { day, month, fromMonth } = reports.report.value ?? {}
      const request = { query: { ...query.value, day, month, fromMonth }, format }
      const { canceled, count } = await resultOf(ipMonitor.export(request))
      if (!canceled) message.success(`已导出全部 ${grouped(count)} 条筛选结果`)
    })

  async function openBook(row: IpReportRow): Promise<void> {
    const address = bookAddress(row)
    if (!address) return void message.warning('该作品暂无番茄链接，可展开详情复制书名搜索')
    const answer = await platformApi.openExternalUrl(address)
    if (!answer.success) message.error('打开番茄失败，请检查默认浏览器后重试')
  }

  /** Whoever looks at the newest report sees the next one, also when that begins a month. */
  async function followDailySync(): Promise<void> {
    const shown = newestMonth()
    const isFollowing = query.value.month === shown && !query.value.day
    await loadState().catch(fail)
    if (isFollowing && newestMonth() !== shown) showMonth(newestMonth())
    await load(true)
  }

  watch(query, () => void load())

  const stopListening = platformApi.onIpMonitorProgress((next) => {
    const hasEnded = progress.value.running && !next.running
    progress.value = next
    // The page's own actions look again by themselves.
    if (hasEnded && state.value && !marks.starting) void followDailySync()
  })
  onScopeDispose(() => {
    isGone = true
    dispose()
    stopListening()
  })

  return {
    state,
    form,
    progress,
    query,
    marks,
    error,
    isBusy,
    ...reports,
    open,
    show,
    synchronize,
    cancel: () => resultOf(ipMonitor.cancel()).catch(fail),
    saveRules,
    logIn,
    exportReport,
    openBook,
  }
}
