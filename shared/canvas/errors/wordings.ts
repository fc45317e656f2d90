import { machineCode } from './codes'

/**
 * What to tell the author when an error carries a code but no Chinese text. The first pattern that fits counts.
 * The words also choose the remedy, see `remedies.ts`.
 */
const WORDINGS: readonly (readonly [code: RegExp, text: string])[] = [
  [/LOGIN_REQUIRED$|^UNAUTHORIZED$|^AUTH_SESSION_EXPIRED$/, '云端登录失效，这次请求没有完成。'],
  [/^AUTH_SESSION_REFRESH_FAILED$/, '网络连接异常，云端登录暂时无法续期。'],
  [/^CANVAS_UPLOAD_RETRY_REQUIRED$/, '上传途中登录失效，文件没有传完，需要重新上传。'],
  [/^INSUFFICIENT_BALANCE$/, '账号余额不足，这次生成没有开始。'],
  [/^RATE_LIMIT/, '请求过于频繁，线路暂时限流。'],
  [/^SENSITIVE_CONTENT$/, '提示词或参考素材未通过内容审核。'],
  [/^GENERATION_TIMEOUT$/, '等待生成超时，云端的结果尚未确认。'],
  [/^NETWORK_ERROR$|^CANVAS_CLOUD_UNAVAILABLE$/, '网络连接异常，暂时无法访问云端。'],
  [/^MISSING_CONFIG$/, '所选线路尚未配置。'],
  [/^FORBIDDEN$/, '当前账号没有操作权限。'],

  [/^CANVAS_GATEWAY_(?:FORBIDDEN|LOOPBACK_REQUIRED)$/, '画布与本机云端网关的连接未获授权。'],
  [/^CANVAS_GATEWAY_ROUTE_DENIED$/, '画布请求了本机云端网关没有开放的功能。'],
  [/^JIMENG_LOCAL_NOT_AVAILABLE$/, '即梦本地服务未初始化。'],
  [/^JIMENG_LOCAL_NO_SESSION$/, '本机没有即梦 SessionID，请在设置的“本地服务”里保存并检测。'],
  [
    /^JIMENG_LOCAL_BROWSER_(?:HTTP_\d+|INVALID_RESPONSE)$/,
    '即梦没有正常回应这次提交。为避免重复扣点，没有自动重新提交，请先到即梦网页查看。',
  ],
  [/^(?:SIDECAR|JIMENG_LOCAL_BROWSER)_SHUTDOWN$/, '即梦本地服务在提交途中停止；为避免重复扣点，没有自动重新提交。'],
  [/^CANVAS_BODY_NOT_(?:REPLAYABLE|JSON)$/, '请求内容过大或无法识别。'],
  [/MODEL_(?:\w+_)?UNAVAILABLE$/, '所选模型不可用。'],

  [/_SKILL_|_SKILLS_/, '所选技能暂时无法使用。'],
  [/PROJECT_REQUIRED$/, '画布没有打开任何项目，请从砚舟写作的分集重新打开。'],
  [/^TIDEWREN_STORYBOARD_/, '分镜参数不完整，或超出了限制。'],
  [/_RESPONSE_INVALID$/, '云端没有返回可用的内容。'],
  [/_UPSTREAM_FAILED$/, '模型线路服务异常，这次回答没有完成。'],
  [/^EXTERNAL_ERROR$|_UPSTREAM_REJECTED$/, '云端没有接受这次请求。'],

  [/^CANVAS_MANAGED_(?:IMAGE|AUDIO)_(?:BASE64|DATA_URL|MIME|EMPTY|TOO_LARGE)/, '云端返回的结果异常，请勿重复生成。'],
  [/IMAGE_RECOVERY_PENDING$/, '图片仍在云端生成，等待后台完成。'],
  [/IMAGE_(?:OUTPUT|RECOVERY)_NOT_FOUND$/, '这次生成的图片不存在，或已经过期。'],
  [/IMAGE_DOWNLOAD_/, '图片已生成，但传到画布时中断，请勿重复生成。'],
  [/IMAGE_(?:DELIVERY|RECOVERY|OUTPUTS)_/, '图片的接收中断，保存结果尚未确认。'],
  [/^VIDEO_RECOVERY_|^MANAGED_VIDEO_QUERY_/, '视频任务的查询中断，结果尚未确认。'],
  [/PLAYBACK_NOT_READY$/, '视频正在继续接收，完成后即可播放。'],
  [/SEEDANCE_(?:PLAYBACK|OUTPUT)_/, '视频已生成，但接收中断，请勿重复生成。'],

  [/^(?:MANAGED_VIDEO|TIDEWREN)_PROMPT_REQUIRED$/, '参数不完整：请先填写提示词。'],
  [/^MANAGED_VIDEO_DURATION_INVALID$/, '所选模型不支持这个时长。'],
  [/^MANAGED_VIDEO_RATIO_INVALID$/, '画幅参数无效：所选模型没有这个比例。'],
  [/^MANAGED_VIDEO_RESOLUTION_INVALID$/, '所选模型不支持这个分辨率。'],
  [/^MANAGED_VIDEO_FRAMES_UNSUPPORTED$/, '参数无效：所选模型不支持首帧和尾帧，请改用全素材参考。'],
  [/^MANAGED_VIDEO_OPERATION_INVALID$/, '参数无效：所选模型不支持这种视频处理。'],
  [/^MANAGED_VIDEO_SOURCE_REQUIRED$/, '参数不完整：请先添加要处理的视频。'],
  [/^MANAGED_VIDEO_SOUND_BESIDE_VIDEO$/, '参数无效：所选模型不能同时参考视频和音频，请移除其中一种。'],
  [/TOO_MANY_(?:IMAGES|REFERENCES)$/, '参考图片、视频或音频的数量超过所选模型的上限。'],

  [/(?:TOTAL|IMAGES)_TOO_LARGE$/, '参考素材的总大小超过上限。'],
  [/TOO_LARGE$/, '素材超过大小上限。'],
  [/(?:IMAGE_SIGNATURE|IMAGE_MIME|DATA_URL)_\w+$/, '图片格式不受支持，或文件已经损坏。'],
  [/(?:MIME_REJECTED|MIME_UNSUPPORTED)$/, '素材格式不受支持。'],
  [
    /(?:URL_INVALID|HTTPS_REQUIRED|(?:HOST|PORT|CREDENTIALS)_REJECTED|NON_PUBLIC_ADDRESS)$/,
    '参考素材的地址未通过安全校验，无法读取。',
  ],
  [/REFERENCE_TIMEOUT$/, '读取远程素材超时。'],
  [/(?:REFERENCE|IMAGE)_EMPTY$/, '素材文件为空。'],
  [/REFERENCE_|LOCAL_SOURCE_/, '参考素材无法读取。'],
]

/** A failure of the Jimeng account. Some begin with their code, and say in words what to do. */
export function wordedJimengFailure(message: string): string {
  const [, code = message, advice] = /^(JIMENG_[A-Z_]+): (.*)$/s.exec(message) ?? []
  return wordingOf(machineCode(code)) ?? advice ?? message
}

export function wordingOf(code: string): string | undefined {
  return code ? WORDINGS.find(([pattern]) => pattern.test(code))?.[1] : undefined
}
