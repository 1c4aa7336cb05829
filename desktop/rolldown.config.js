// Electron runs no TypeScript, and the bridge script of a window must be a single file.
export default [
  {
    input: 'desktop/start-electron.ts',
    platform: 'node',
    external: ['electron'],
    output: { file: 'dist/desktop/start-electron.js' },
  },
  {
    input: 'desktop/platform/electron-preload.ts',
    external: ['electron'],
    output: { file: 'dist/desktop/electron-preload.cjs', format: 'cjs' },
  },
  {
    input: 'desktop/platform/chromium-page.ts',
    output: { file: 'dist/desktop/chromium-page.js', format: 'iife' },
  },
];
