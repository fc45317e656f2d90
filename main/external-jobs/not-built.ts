/** Stands for a function that is still to come. */
export function notBuilt(): never {
  throw new Error('External jobs are not available yet')
}
