import { errorMessage, trimmedText } from '@shared/values'

const UPSTREAM_PARAMETER_DATA_TYPE_ERROR = /参数.{0,12}数据类型|parameter.{0,24}data.?type/i
const SCENE_REFERENCE_ONLY_ROUTE_FAILURE_ERROR = '纯参考图风格的作图线路没有接受这次请求，请稍后重试或更换参考图。'
const SCENE_REFERENCE_ONLY_STYLE_ACTION_ERROR =
  '作图线路没有接受这次请求，请在场景族组中启用纯参考图风格并选好参考图后重试。'

/** The image service's complaint about a parameter's type tells an author nothing, so it is put into advice. */
export function formatSceneImageGenerationError(
  error: unknown,
  fallback = '场景图片生成失败',
  { referenceOnlyStyle = false } = {},
): string {
  const message = error instanceof Error ? errorMessage(error, fallback) : trimmedText(error) || fallback
  if (!UPSTREAM_PARAMETER_DATA_TYPE_ERROR.test(message)) return message
  return referenceOnlyStyle ? SCENE_REFERENCE_ONLY_ROUTE_FAILURE_ERROR : SCENE_REFERENCE_ONLY_STYLE_ACTION_ERROR
}
