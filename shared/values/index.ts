// Small readers that turn any stored or received value into a known shape. None of them throws.
export * from './equal'
export * from './errors'
export * from './freeze'
export * from './ids'
export * from './read'
export * from './stable-json'
export * from './stored'
export * from './time'
