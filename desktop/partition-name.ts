/** The folder of a partition. Names of old say "persist:" in front. */
export function partitionFolderName(name: string): string {
  const folder = name.replace(/^persist:/, '')
  if (!/^[\w-]{1,100}$/.test(folder)) throw new Error(`No partition can be named ${name}`)
  return folder
}
