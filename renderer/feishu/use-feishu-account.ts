import { platformApi } from '@renderer/platform/api'
import type { FeishuAuthSession } from '@shared/feishu/types'
import { useMessage } from 'naive-ui'
import { type Ref, ref, shallowRef, watch } from 'vue'
import { accepted, useAction, useRepeating } from './actions'

const POLL_INTERVAL_MS = 1500
const NOT_CONNECTED = { status: 'not_connected', connected: false, permissionStatus: 'not_connected', message: '' }

interface AccountOptions {
  projectId: string
  baseUrl: Ref<string>
  isShown: Ref<boolean>
  onConnected(): unknown
}

export function useFeishuAccount({ projectId, baseUrl, isShown, onConnected }: AccountOptions) {
  const message = useMessage()
  const session = shallowRef<FeishuAuthSession>(NOT_CONNECTED)
  const text = ref('')
  const polling = useRepeating(POLL_INTERVAL_MS)
  let awaitedId = ''

  function stopPolling(): void {
    awaitedId = ''
    polling.stop()
  }

  async function readQuietly(): Promise<void> {
    const answer = await platformApi.getFeishuAuthSession()
    if (!answer.success) return
    session.value = answer.result
    text.value = answer.result.message
  }

  async function poll(): Promise<void> {
    const authRequestId = awaitedId
    const answer = await platformApi.getFeishuAuthResult({ authRequestId })
    if (!answer.success || authRequestId !== awaitedId) return
    const { status, authSession } = answer.result
    if (authSession) session.value = authSession
    if (status === 'success') {
      text.value = '飞书账号已连接，可以粘贴任意有权限的 Base 链接'
      onConnected()
    } else if (['failed', 'cancelled', 'expired'].includes(status))
      text.value = answer.result.message || '飞书授权未完成'
    else return
    stopPolling()
  }

  const connect = useAction(async () => {
    text.value = ''
    const forceReauthorize = session.value.permissionStatus === 'missing_permission'
    const answer = await platformApi.startFeishuAuth({
      projectId,
      sourceUrl: baseUrl.value.trim() || undefined,
      forceReauthorize,
    })
    const { authRequestId } = accepted(answer, '发起飞书授权失败').result
    stopPolling()
    message.info('已打开飞书授权页，请在浏览器中完成授权')
    if (!isShown.value) return
    awaitedId = authRequestId
    polling.startUnlessRunning(poll)
  })

  const logout = useAction(async () => {
    accepted(await platformApi.logoutFeishuAuth(), '解除飞书授权失败')
    stopPolling()
    session.value = NOT_CONNECTED
    message.success((text.value = '飞书账号已解除连接'))
  })

  watch(isShown, (shown) => (shown ? readQuietly() : stopPolling()), { immediate: true })
  return { session, text, connect, logout }
}
