// Only the fast compiler needs this; the one that reads .vue files finds the real components first.
declare module '*.vue' {
  import type { DefineComponent } from 'vue'

  const component: DefineComponent
  export default component
}

declare module 'markdown-it-task-lists' {
  import type MarkdownIt from 'markdown-it'

  const plugin: MarkdownIt.PluginWithOptions<{ enabled?: boolean; label?: boolean }>
  export default plugin
}
