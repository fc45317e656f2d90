const INTERRUPTED_REMEDY =
  '请保持应用联网并保留原节点，等待自动核对；持续无法确认时，导出画布诊断联系管理员。核对完成前不要重新生成或复制节点重试。'
const DEFAULT_REMEDY =
  '请保留原节点，导出画布诊断，将诊断文件、错误截图和出错时间发给管理员；原任务未确认前不要重复生成。'

/** The first pattern that occurs in code, message and text gives the remedy. */
const REMEDIES: readonly (readonly [pattern: RegExp, remedy: string])[] = [
  [/token quota|key quota|密钥.{0,12}额度/i, '请联系管理员补充该线路的密钥额度，处理完成后再生成。'],
  [
    /insufficient (?:balance|credits?|quota)|额度不足|余额不足/i,
    '先检查账号可用额度；账号有额度时，请联系管理员检查线路余额，处理完成后再生成。',
  ],
  [
    /credential missing|missing (?:configured |required )?(?:api )?key|未配置密钥|线路尚未配置/i,
    '请联系管理员配置该线路；普通用户无需填写供应商密钥，配置完成后再生成。',
  ],
  [
    /unauthorized|invalid (?:api key|(?:access )?token)|login required|session token required|auth session expired|未登录|登录失效|鉴权已失效/i,
    '先确认应用账号是否已登录，登录失效时重新登录；仍失败请联系管理员检查线路授权。',
  ],
  [
    /forbidden|permission denied|access denied|无权限|权限被拒绝|没有操作权限/i,
    '请联系管理员检查账号和线路授权，授权恢复后再生成。',
  ],
  [
    /rate limit|too many requests|并发已满|请求过于频繁|限流|\b429\b/i,
    '减少同时生成的数量，等待已有任务完成后再试；原任务仍在核对时不要重复提交。',
  ],
  [
    /审核未通过|未通过内容审核|内容违规|敏感内容|content.{0,25}(?:reject|filter|moderation|policy)/i,
    '这是线路的内容审核拒绝，不是本机连接故障。请修改提示词或参考素材后重新发起；同一内容仍被拒绝时，联系管理员按请求编号查询审核详情。',
  ],
  [
    /模型不可用|尚未开通|model.{0,25}(?:not found|unavailable|not available)/i,
    '确认原任务已失败后，选择其他可用模型；需要使用此模型时请联系管理员开通。',
  ],
  [/超过.{0,12}上下文|上下文容量|maximum context|too many tokens/i, '缩短输入或新建对话后再发送，原对话可以保留。'],
  [
    /图片.{0,20}(?:大小|尺寸|数量|过大|超过)|too many images/i,
    '按所选模型的限制压缩图片、降低尺寸或减少参考图，重新添加后再生成。',
  ],
  [
    /素材.{0,20}(?:超过|过大)|上传上限/i,
    '将素材压缩到提示的大小上限以内，视频或音频可缩短时长，再重新添加并连接后生成。',
  ],
  [
    /图片.{0,20}(?:编码|格式)|image.{0,30}(?:invalid|decode|format)/i,
    '将报错图片转换为所选模型支持的格式，重新添加并连接后再生成。',
  ],
  [
    /timeout|timed out|超时|network|fetch failed|网络连接异常/i,
    '检查电脑网络；恢复后先核对原任务，确认失败或未提交后再重试。结果未确认时不要重复生成。',
  ],
  [
    /参数|素材格式|请求内容|不支持.{0,12}(?:时长|分辨率|数量)|invalid (?:input|parameter|request)/i,
    '按所选模型支持的时长、分辨率、素材格式和参考数量调整后再生成；仍失败请导出画布诊断，联系管理员。',
  ],
  [
    /读取本机素材失败|素材文件为空|素材内容为空/,
    '确认原文件仍存在、可正常打开且不为空，再重新添加并连接素材；文件无法读取时检查文件访问权限。',
  ],
  [
    /JSON 对象|回执缺少素材标识|未返回有效的(?: HTTPS )?素材地址|返回空响应|cloud receipt invalid/i,
    '云端素材服务返回异常，请保留节点并导出画布诊断，联系管理员检查素材上传和地址接口。',
  ],
  [
    /canvas reference|参考(?:素材|图片|图|视频|音频).{0,20}(?:读取失败|解析失败|失效|无法读取|无法打开)|未连接|缺少有效的参考素材/i,
    '先打开报错对应的素材；无法打开时重新添加素材，再检查它与生成节点的连接后重试。仍失败请导出画布诊断，联系管理员。',
  ],
  [
    /not found|enoent|未找到|不存在/i,
    '检查原素材是否仍可打开并重新连接；找不到原任务时，请保留节点并导出画布诊断，联系管理员核对后再生成。',
  ],
  [
    /线路服务异常|service unavailable|bad gateway|internal (?:server )?error/i,
    '确认原任务已失败后，可稍后重试或选择其他可用线路；持续失败请导出画布诊断，联系管理员。',
  ],
]

/** Advice that belongs to other places than the canvas. The remedy takes its place. */
const FOREIGN_ADVICE = /，请到(?:云端后台配置后再试|服务商后台检查密钥额度)。?|，请检查登录状态和线路密钥。?/g

const IN_PROGRESS =
  /已接单|查询暂时中断|请勿重复生成|操作已取消|任务已取消|正在(?:生成|执行|提交|核对|继续|找回)|等待(?:后台|执行)|结果.{0,8}未确认/
const LOCAL_DIALOG = /保存位置|选择文件夹|保存对话框/

interface ErrorIdentity {
  code: string
  message: string
  requestId: string
}

/** Ends the text for the user with what to do, and with the request id that support asks for. */
export function identify(text: string, { code, message, requestId }: ErrorIdentity): string {
  const isInterrupted = /超时|网络|中断|异常/.test(text) && /未确认|核对|请勿重复/.test(text)
  const isInProgress = !isInterrupted && IN_PROGRESS.test(text)
  let result = text
  if (!text.includes('处理办法：') && !isInProgress && !LOCAL_DIALOG.test(text)) {
    const diagnostics = `${code} ${message} ${text}`.replace(/[_-]+/g, ' ')
    const remedy = isInterrupted
      ? INTERRUPTED_REMEDY
      : (REMEDIES.find(([pattern]) => pattern.test(diagnostics))?.[1] ?? DEFAULT_REMEDY)
    result = `${text.replace(FOREIGN_ADVICE, '。')}\n处理办法：${remedy}`
  }
  // Some failures pass here twice on their way out.
  const isNamed = !/^[A-Za-z\d][\w:-]{3,179}$/.test(requestId) || result.includes(requestId)
  return isNamed ? result : `${result}（请求ID：${requestId}）`
}
