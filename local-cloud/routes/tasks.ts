// What the studio asks of images and videos alike.
import { recordList } from '@shared/values'
import { describeImageTask } from '../images/task'
import type { ImageTaskStore } from '../images/task-store'
import { type Route, route } from '../route'
import type { TaskEvents } from '../task-events'
import type { VideoTasks } from '../video-tasks/jobs'

export function taskRoutes(images: ImageTaskStore, videos: VideoTasks, events: TaskEvents): Route[] {
  function describe(accountId: string, kind: unknown, id: unknown) {
    if (kind === 'video') return videos.describe(videos.ofAccount(accountId).find((task) => task.id === id))
    const image = images.ofAccount(accountId).find((task) => task.id === id)
    return image && describeImageTask(image)
  }

  return [
    route('GET', '/api/desktop/task-events', ({ answer }, account) => events.serve(account.id, answer)),
    route('POST', '/api/desktop/task-status', ({ request, answer }, account) => {
      const tasks = recordList(request.body.tasks).map(({ id, kind }) => {
        // Without a row the studio would go on waiting for a task that will never end.
        const missing = { id, kind, status: 'failed', errorMessage: '任务不存在或已过期' }
        return describe(account.id, kind, id) ?? missing
      })
      return answer.json({ tasks })
    }),
  ]
}
