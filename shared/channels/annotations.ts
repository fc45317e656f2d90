import type { AnnotationMark } from '../images/annotations'
import { request } from './define'

/** Both answer a PNG and store nothing. */
export const annotationsRequests = {
  /** `source` takes any image value. The marks get the sizes that they had on a preview of `shownWidth` pixels. */
  renderAnnotatedAssetImage: request<
    { source: string; annotations: AnnotationMark[]; shownWidth?: number },
    { dataUrl: string }
  >('plotvane:render-annotated-asset-image', '合成标注图片失败'),
  renderBlockingMapImage: request<
    { text: string; sceneName: string },
    { dataUrl: string; fileName: string; metadata: { kind: 'generic' } }
  >('plotvane:render-blocking-map-image', '生成站位图失败'),
}
