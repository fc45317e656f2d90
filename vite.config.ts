import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { alias } from './aliases.config.ts'

export default defineConfig({
  root: 'renderer',
  cacheDir: '../.cache/vite',
  plugins: [vue()],
  resolve: { alias },
  build: { outDir: '../dist/ui', emptyOutDir: true, target: 'es2022', reportCompressedSize: false },
  worker: { format: 'es' },
})
