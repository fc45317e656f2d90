import { saveFirst } from '@renderer/archives/save-first'
import { useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { getProductBrand } from '@renderer/platform/brand'
import { useAppStore } from '@renderer/store'
import {
  findSyncOverview,
  loadWorkspaceCloudProjectPreviews,
  refreshCloudSyncOverview,
  sharedCloudSyncOverview,
  sharedSyncingProjectId,
} from '@renderer/store/cloud-projects'
import { loadSharedCloudSession, sharedCloudSession } from '@renderer/store/cloud-session'
import type { Envelope } from '@shared/channels'
import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import { JOIN_UNCONFIRMED, TITLE_UNCONFIRMED } from '@shared/cloud-sync/binding'
import { unitWordsOf } from '@shared/text/unit-words'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { shallowRef, watch } from 'vue'
import { resultOf } from './answers'
import { activeTeamName, hasActiveTeam, hasCloudTeamMembership, isCloudOverviewWritable } from './scope'

const SAVE_FAILED = '同步前保存当前项目失败'
const CHANGES_SENT = '正文以外的修改已同步到团队云'
const ARRIVAL_LIMIT_MS = 15_000
const TEAM_COPY = ' - 团队版'

/** By the code of a refusal that the author may overrule. */
const QUESTIONS = new Map<unknown, { title: string; positiveText: string }>([
  [JOIN_UNCONFIRMED, { title: '与团队作品合并', positiveText: '合并并加入团队' }],
  [TITLE_UNCONFIRMED, { title: '团队云里可能已有这部作品', positiveText: '作为另一部上传' }],
])

/** The work that is being opened from the cloud. It outlives the page, as the request does. */
const pullingCloudProjectId = shallowRef('')

const reloadPreviews = () => loadWorkspaceCloudProjectPreviews({ force: true, silent: true })

/** Moves works between this machine and the team cloud. `openSettings` is asked for when an account or a team is missing. */
export function useCloudProjects(openSettings: () => void) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()

  const titleOf = (projectId: string, fallback: string) =>
    store.projects.find(({ id }) => id === projectId)?.title || findSyncOverview(projectId)?.title || fallback

  function assertTeamChosen(): void {
    const complaint = !sharedCloudSession.value
      ? `请先登录${getProductBrand()}账号，再使用团队云。`
      : !hasCloudTeamMembership()
        ? '当前账号暂无可用团队，请先创建或加入团队后刷新账号状态。'
        : !hasActiveTeam() && '请先在设置里选择团队，再发布到团队云。'
    if (!complaint) return
    openSettings()
    throw new Error(complaint)
  }

  /** A second copy is a second work for the whole team, and an earlier one may only have stopped on its way. */
  function confirmCreateTeamCopy(title: string) {
    const copy = store.projects.find((project) => project.title.startsWith(title + TEAM_COPY))
    if (copy)
      return confirm({
        title: '已有团队版',
        content: `“${title}”的团队版是本机的“${copy.title}”，没有传完或有了新内容，请在那部作品上继续同步。再复制一份，会多出一部作品。`,
        positiveText: '再复制一份',
      })
    return confirm({
      title: '生成团队云版本',
      content: `“${title}”已经绑定过旧个人云。为了不破坏旧云端关系，会先复制出一个新的本地作品，再把新作品发布到当前团队云。原作品会保留不变；画布和画布上已生成的图片、视频、声音不会复制，仍在原作品里。`,
      positiveText: '复制并发布',
    })
  }

  const confirmJoinTeamCloud = (title: string) =>
    confirm({
      title: '加入团队云',
      content: `“${title}”将加入“${activeTeamName()}”。团队成员可以按权限查看和制作；本机副本会继续保留；角色、场景、道具和图片之后自动同步，大纲、世界观、分镜、历史版本、全局助手的对话和所选参考作品的原文等资料只在这次上传，团队正式正文由项目经理明确更新。`,
      positiveText: '加入并开始同步',
    })

  /** Asks about a work that the team may have already. Nothing when the author declines. */
  async function askingToJoin<Answer extends Envelope>(
    send: (joinConfirmed: boolean) => Promise<Answer>,
  ): Promise<Answer | undefined> {
    const answer = await send(false)
    if (answer.success) return answer
    const question = QUESTIONS.get(answer.code)
    if (!question) return answer
    return (await confirm({ ...question, content: answer.error ?? '' })) ? send(true) : undefined
  }

  /**
   * The first upload of a bound work's copy, of an unbound work, or what is new in a bound one. Answers what to say, which
   * is nothing when the author has declined.
   */
  async function sendToTeam(
    projectId: string,
    entry: WorkspaceCloudSyncProject | undefined,
    isCopy: boolean,
    teamId: string,
  ) {
    if (await store.ensureProjectAssetPathsOwnedByProject(projectId)) await saveFirst(store, SAVE_FAILED)
    if (entry?.cloudProjectId) {
      resultOf(await platformApi.pushWorkspaceCloudPatches({ projectId }), '同步云端失败')
      return CHANGES_SENT
    }
    const request = { projectId, ownerType: 'team', userConfirmed: true, teamId } as const
    const answer = await askingToJoin((joinConfirmed) =>
      platformApi.importLocalCloudProject({ ...request, joinConfirmed }),
    )
    if (!answer) return undefined
    const result = resultOf(answer, '同步云端失败')
    if (!result.chapterVerification) return isCopy ? '已复制为团队版并上传到团队云' : CHANGES_SENT
    const { remoteChapterCount, remoteWordCount } = result.chapterVerification
    const { counter } = unitWordsOf(store.projects.find(({ id }) => id === projectId)?.projectKind)
    return `已上传到团队云并核验：${remoteChapterCount} ${counter}，${remoteWordCount.toLocaleString('zh-CN')} 字`
  }

  async function syncProjectToCloud(projectId: string): Promise<void> {
    if (sharedSyncingProjectId.value) return
    sharedSyncingProjectId.value = projectId
    try {
      await saveFirst(store, SAVE_FAILED)
      await loadSharedCloudSession({ silent: true })
      assertTeamChosen()
      const teamId = sharedCloudSession.value?.activeTeamId ?? ''
      if (!sharedCloudSyncOverview.value) await refreshCloudSyncOverview()
      const entry = findSyncOverview(projectId)
      const title = titleOf(projectId, '当前作品')

      let outcome: string | undefined
      if (entry?.cloudProjectId && entry.ownerType !== 'team') {
        if (!(await confirmCreateTeamCopy(title))) return
        const copyId = await store.duplicateProjectAsLocal(projectId, { titleSuffix: TEAM_COPY, open: false })
        sharedSyncingProjectId.value = copyId
        await saveFirst(store, SAVE_FAILED)
        outcome = await sendToTeam(copyId, undefined, true, teamId)
      } else {
        if (entry?.cloudProjectId && !isCloudOverviewWritable(entry)) {
          throw new Error('请先在设置里切换到该作品所属团队，再推送团队云端变更。')
        }
        if (!entry?.cloudProjectId && !(await confirmJoinTeamCloud(title))) return
        outcome = await sendToTeam(projectId, entry, false, teamId)
      }
      if (!outcome) return
      await reloadPreviews()
      message.success(outcome)
    } catch (error) {
      message.error(errorMessage(error, '同步云端失败'))
      // The host may have noted why, or bound the work before it failed.
      await refreshCloudSyncOverview()
    } finally {
      sharedSyncingProjectId.value = ''
    }
  }

  /** A new work reaches the store by an event of its own, which may come after the answer. */
  function whenHeld(projectId: string): Promise<boolean> {
    const isHeld = () => store.projects.some(({ id }) => id === projectId)
    return new Promise((resolve) => {
      if (isHeld()) return resolve(true)
      const end = (held: boolean) => {
        stop()
        clearTimeout(limit)
        resolve(held)
      }
      const stop = watch(isHeld, (held) => held && end(true))
      const limit = setTimeout(end, ARRIVAL_LIMIT_MS, false)
    })
  }

  async function pullCloudProjectToLocal(cloudProjectId: string): Promise<void> {
    if (pullingCloudProjectId.value) return
    pullingCloudProjectId.value = cloudProjectId
    try {
      await saveFirst(store, SAVE_FAILED)
      const answer = await askingToJoin((joinConfirmed) =>
        platformApi.pullWorkspaceCloudProject({ cloudProjectId, ownerType: 'team', joinConfirmed }),
      )
      if (!answer) return
      const { skippedEntities, overview } = resultOf(answer, '同步云端作品失败')
      await reloadPreviews()
      const skipped = skippedEntities.length
      if (skipped > 0) message.warning(`云端作品已打开，但跳过了 ${skipped} 条无效关联；其他内容已加载`)
      else message.success('云端作品已同步到本机，图片会在打开时自动加载')
      const opened = overview.projects.find((project) => project.cloudProjectId === cloudProjectId)?.localProjectId
      // An author who has gone elsewhere meanwhile stays there.
      if (opened && (await whenHeld(opened)) && store.currentView === 'projects') void store.openProject(opened)
    } catch (error) {
      message.error(errorMessage(error, '同步云端作品失败'))
    } finally {
      pullingCloudProjectId.value = ''
    }
  }

  async function retryProjectBackgroundSync(projectId: string): Promise<void> {
    sharedSyncingProjectId.value = projectId
    try {
      const answer = await platformApi.runWorkspaceCloudAutoSync({ reason: 'user-retry', projectId })
      const { errors, warnings } = resultOf(answer, '后台同步重试失败')
      const isOwn = (note: { projectId: string }) => note.projectId === projectId
      const complaint = errors.find(isOwn)?.error ?? warnings.find(isOwn)?.warning
      if (complaint) message.warning(complaint)
      else message.success('云端同步重试完成')
    } catch (error) {
      message.error(errorMessage(error, '后台同步重试失败'))
    } finally {
      sharedSyncingProjectId.value = ''
    }
  }

  async function toggleProjectLocalOnly(projectId: string, localOnly: boolean): Promise<void> {
    try {
      const answer = localOnly
        ? await platformApi.pauseWorkspaceCloudSync({ projectId })
        : await platformApi.resumeWorkspaceCloudSync({ projectId })
      if (!answer.success) throw new Error(answer.error || (localOnly ? '切换本机工作模式失败' : '恢复团队同步失败'))
      await refreshCloudSyncOverview()
      message.success(localOnly ? '已切换为仅本机工作，团队同步已暂停' : '已恢复团队同步')
    } catch (error) {
      message.error(errorMessage(error, '切换同步模式失败'))
    }
  }

  return {
    pullingCloudProjectId,
    syncProjectToCloud,
    pullCloudProjectToLocal,
    retryProjectBackgroundSync,
    toggleProjectLocalOnly,
  }
}
