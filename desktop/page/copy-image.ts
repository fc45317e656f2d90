/**
 * Turns each character of the decoded base64 into one byte and puts the bytes on the clipboard as
 * a PNG.
 */
export async function copyImage(pngBase64: string): Promise<void> {
  const bytes = Uint8Array.from(atob(pngBase64), (character) => character.charCodeAt(0))
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }) })])
}
