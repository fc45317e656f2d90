/** Boards are named by the feed, and their names become part of an address: none may lead out of the repository. */
export function leavesTrendsRepository(path: string): boolean {
  const plain = path.replace(/%2e/gi, '.').replace(/%5c/gi, '\\')
  return plain.includes('\\') || plain.split(/[/?#]/).includes('..')
}
