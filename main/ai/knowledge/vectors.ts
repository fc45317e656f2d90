const COMPONENT_BYTES = Float32Array.BYTES_PER_ELEMENT

/** Over the components that both have; 0 when either has no direction. */
export function cosineSimilarity(a: Float32Array, b: Float32Array): number {
  let product = 0
  let squaresOfA = 0
  let squaresOfB = 0
  for (let index = Math.min(a.length, b.length) - 1; index >= 0; index--) {
    const x = a[index] ?? 0
    const y = b[index] ?? 0
    product += x * y
    squaresOfA += x * x
    squaresOfB += y * y
  }
  const norms = Math.sqrt(squaresOfA * squaresOfB)
  return norms > 0 ? product / norms : 0
}

/** Little-endian, as on every machine that the studio runs on. */
export const vectorToBlob = (vector: Float32Array) => Buffer.from(vector.buffer, vector.byteOffset, vector.byteLength)

export function blobToVector(blob: Uint8Array): Float32Array {
  const aligned = blob.byteOffset % COMPONENT_BYTES === 0 ? blob : new Uint8Array(blob)
  return new Float32Array(aligned.buffer, aligned.byteOffset, Math.floor(aligned.byteLength / COMPONENT_BYTES))
}
