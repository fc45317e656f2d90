// Only the fast compiler needs this; the one that reads .vue files finds the real components first.
declare module '*.vue' {
  import type { DefineComponent } from 'vue'

  const component: DefineComponent
  export default component
}
