// `npm run web`: the studio in the author's own browser. It serves the same data as the studio on the desktop, beside it
// or by itself.
process.argv.push('--open')
await import('./cloud.mjs')
