import { useAppStore } from '@renderer/store'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { useMessage } from 'naive-ui'
import { watch } from 'vue'
import { collectAcceptedCovers } from './generate-cover'

/** Looks for uncollected covers after the start, after a sign-in, and whenever the workbench is opened. */
export function useCoverCollection(): void {
  const store = useAppStore()
  const message = useMessage()
  const isAtWorkbench = () => store.currentView === 'cover-workbench'

  watch(
    [() => store.hasLoadedWorkspace && sharedCloudSession.value?.user.id, isAtWorkbench],
    ([userId, isThere], [previousUserId]) => {
      if (userId && (isThere || userId !== previousUserId)) void collectAcceptedCovers(message)
    },
    { immediate: true },
  )
}
