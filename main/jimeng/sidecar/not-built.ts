import { JimengError } from './error'

/** Stands for a function of the sidecar that is still to come. */
export function notBuilt(): never {
  throw new JimengError('JIMENG_LOCAL_NOT_AVAILABLE', '即梦本地生成尚不可用')
}
