// The page side of the layer. It is bundled into one script, which the host injects under the name `desktopPage`.
export { showBox } from './box'
export { chooseFiles } from './choose-files'
export { copyImage } from './copy-image'
export { holdTitle } from './hold-title'
export { preload } from './preload'
