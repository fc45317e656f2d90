// What the host asks of the canvas page, as functions that run there. Their arguments and answers travel as JSON.

export const SAVE_IN_PAGE = `(options) => {
  const hook = window.__VQ_CANVAS_SAVE__
  if (!hook) throw new Error('画布保存尚未就绪，请稍后再试。')
  return hook.flush(options)
}`

export const IS_READY_FOR_STORYBOARD = `() => window.__VQ_STORYBOARD_VIDEO_IMPORT__?.ready() ?? false`

export const INJECT_STORYBOARD = `(payload) => window.__VQ_STORYBOARD_VIDEO_IMPORT__.inject(payload)`

export const SHOW_ACCENT = `(variables) => {
  for (const [name, value] of Object.entries(variables)) document.documentElement.style.setProperty(name, value)
}`
