/*
 * Reads the canvas of one episode from the backend, puts before it the storyboards found in
 * localStorage, and offers the result as reactive state with a flat list of shots. Project and
 * chapter are taken once from the page's query. A read starts at setup and again when a broadcast
 * names the same episode. Call it within an effect scope, whose end closes the channel.
 */
import { platformApi } from '@renderer/platform/api'
import { type CloudCanvas, storyboardShots } from '@shared/canvas/cloud-canvas'
import { CANVAS_CHANNEL_NAME, readCanvasHandoffs } from '@shared/canvas/storyboard-handoff'
import { asRecord, errorMessage } from '@shared/values'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'

/** What the canvas of the episode in the page's address was handed. */
export function useCloudCanvas() {
  const query = new URLSearchParams(location.search)
  const scope = { projectId: query.get('projectId') ?? '', chapterId: query.get('chapterId') ?? '' }
  const canvas = shallowRef<CloudCanvas>()
  const error = ref('')
  const isSignedOut = ref(false)
  let lastRead = 0

  async function read(): Promise<void> {
    // Reads can overlap, and only the latest may write. If the first answers after the second has
    // begun, 1 differs from 2 and its answer is dropped.
    const asked = ++lastRead
    const answer = await platformApi
      .readCloudCanvas?.(scope)
      .catch((failure) => ({ success: false as const, error: errorMessage(failure), isSignedOut: false }))
    if (asked !== lastRead) return
    error.value = answer?.success ? '' : answer?.error || '画布读取失败'
    isSignedOut.value = !answer?.success && !!answer?.isSignedOut
    // A failed read leaves the canvas that is already shown and changes the error state alone.
    if (!answer?.success) return
    const { storyboards, ...rest } = answer.result
    const stored = storyboards.map(({ documentId }) => documentId)
    const left = readCanvasHandoffs(localStorage, scope, stored).map(({ documentId, text }) => ({
      documentId,
      shots: storyboardShots(text).shots,
    }))
    canvas.value = { ...rest, storyboards: [...left, ...storyboards] }
  }

  // sendToWebCanvas posts here after it has stored the storyboard, so a read on the message can
  // find it.
  const channel = new BroadcastChannel(CANVAS_CHANNEL_NAME)
  channel.addEventListener('message', ({ data }) => {
    const { projectId, chapterId } = asRecord(data)
    if (projectId === scope.projectId && chapterId === scope.chapterId) void read()
  })
  onScopeDispose(() => channel.close())
  void read()

  const shots = computed(() => [
    ...(canvas.value?.storyboards.flatMap((storyboard) => storyboard.shots) ?? []),
    ...(canvas.value?.nodes ?? []),
  ])
  return { scope, canvas, shots, error, isSignedOut, read }
}
