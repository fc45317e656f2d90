import { findSegmentHeadings } from '@shared/storyboard/segments'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import type { StoryboardTaskOptions } from '@shared/storyboard-tasks/options'
import { isActiveStoryboardTask, type StoryboardTask } from '@shared/storyboard-tasks/types'
import { errorMessage } from '@shared/values'
import { Refusal } from '../http'
import { writePatiently } from '../patient-write'
import type { Account } from '../state'
import type { WebBackend } from './backend'
import { createHostPage } from './host-page'
import { createServiceTasks, type TaskPlace } from './service-tasks'

/** For the host the backend is one more page. */
const PAGE_ID = 'storyboards'

export interface StoredStoryboard {
  task: StoryboardTask
  options: StoryboardTaskOptions
  /** The operation that has started the work at hand. What an earlier one still reports is too late. */
  runId: string
}

/** Storyboards that the account's host makes, one run for each task or retry. */
export function createStoryboardRuns(backend: WebBackend) {
  const { hosts } = backend
  const tasks = createServiceTasks<StoredStoryboard>(backend, 'storyboards', '后台重启，分镜生成已中断，可以重试。')
  const ask = createHostPage(hosts, PAGE_ID)

  async function findSkill(account: Account, projectId: string) {
    const { skills } = await ask(account, 'scanProjectSkills', projectId)
    return skills.find(({ id, enabled }) => id === AUTO_STORYBOARD_SKILL_ID && enabled)
  }

  /** Nothing once the task was canceled, or has gone with its work. */
  function findRunning({ account, projectId, taskId }: TaskPlace, runId: string): StoredStoryboard | undefined {
    const stored = tasks.find(account, projectId, taskId)
    return stored?.runId === runId && isActiveStoryboardTask(stored.task) ? stored : undefined
  }

  function update(place: TaskPlace, runId: string, changes: Partial<StoryboardTask>): void {
    const stored = findRunning(place, runId)
    if (stored) tasks.save(place.account, place.projectId, { ...stored, task: { ...stored.task, ...changes } })
  }

  async function run(place: TaskPlace, { task, options, runId }: StoredStoryboard): Promise<void> {
    const { account, projectId } = place
    const skill = await findSkill(account, projectId)
    if (!findRunning(place, runId)) return
    if (!skill) throw new Refusal(409, '自动分镜的技能暂时不能用，请稍后重试。')
    const unfollow = hosts.follow(account, {
      onEvent({ member, json }) {
        if (member !== 'onEpisodeStoryboardProgress') return
        const { taskId, completed } = JSON.parse(json)
        if (taskId === runId) update(place, runId, { completed: Math.min(completed, task.total) })
      },
      onEnd() {},
    })
    try {
      const { id, name, version, scope } = skill
      const request = { projectId, chapterId: task.chapterId, model: task.model, options }
      const { result } = await ask(account, 'makeEpisodeStoryboard', {
        ...request,
        taskId: runId,
        skill: { id, name, version, scope },
      })
      const { documentId, content, isOutdated } = result
      const ending = isOutdated ? { status: 'stale' as const, retryable: true } : { status: 'succeeded' as const }
      // The model may have made more or fewer than it was asked for.
      const count = findSegmentHeadings(content).length || task.total
      const made = { ...ending, documentId, content, completed: count, total: count }
      await writePatiently(() => update(place, runId, made))
    } finally {
      unfollow()
    }
  }

  return {
    ...tasks,
    ask,
    findSkill,
    /** The task says how it goes. */
    start(account: Account, projectId: string, stored: StoredStoryboard): StoredStoryboard {
      tasks.save(account, projectId, stored)
      const place = { account, projectId, taskId: stored.task.id }
      run(place, stored)
        .catch((error) => {
          const failure = { status: 'failed', retryable: true, error: errorMessage(error) } as const
          return writePatiently(() => update(place, stored.runId, failure))
        })
        // The books are closed: the next start finds the task interrupted.
        .catch((error) => console.warn(`[storyboards] 进度没有记下：${errorMessage(error)}`))
      return stored
    },
  }
}
