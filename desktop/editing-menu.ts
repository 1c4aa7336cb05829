import type { DesktopWindow } from './platform/platform.ts';

/** The menu bar is hidden; its shortcuts work all the same, and its items open over every editable field. */
export function installEditingMenu(window: DesktopWindow): void {
  window.setEditMenu({
    label: '编辑',
    items: [
      { label: '撤销', command: 'undo' },
      { label: '重做', command: 'redo' },
      'separator',
      { label: '剪切', command: 'cut' },
      { label: '复制', command: 'copy' },
      { label: '粘贴', command: 'paste' },
      { label: '全选', command: 'selectAll' },
    ],
  });
}
