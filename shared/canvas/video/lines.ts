/** The cloud's routes to video models, with the names that authors read. Any other line is shown by its id. */
const LINE_NAMES: Record<string, string> = {
  'doubao-pool': '豆包号池',
  autodl: 'AutoDL ComfyUI',
  meaicc: 'MEAICC',
  miaowuai: '喵呜API',
  video968: '968 视频线路',
  globalai: 'GlobalAI',
  mirelle: 'Q线路',
  volcengine: '火山官方',
  'volcengine-mediakit': '火山 AI MediaKit',
  aigen: '蓝桥坊',
  tarnel: 'Tarn 自用',
}

/** This line runs workflows. Its older records name it otherwise. */
export const WORKFLOW_LINE = 'autodl'
export const LEGACY_WORKFLOW_LINE = 'autodl-comfyui'

export const managedSeedanceLineName = (line: string): string => LINE_NAMES[line] ?? line

export const isVideoLineId = (line: string): boolean => /^[a-z][a-z\d-]{0,63}$/.test(line)

/** The provider whose models a line runs, by the line. */
export const VIDEO_PROVIDERS: ReadonlyMap<string, string> = new Map([
  ...Object.keys(LINE_NAMES)
    .filter((line) => line !== WORKFLOW_LINE)
    .map((line) => [line, `desktop-${line}-seedance-api`] as const),
  [LEGACY_WORKFLOW_LINE, 'desktop-autodl-comfyui-api'],
])
