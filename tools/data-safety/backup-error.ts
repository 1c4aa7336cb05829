import { hasErrorCode } from '../error-code.ts';

/** A failure whose message is written for the user. */
export class BackupRefusal extends Error {
  /** For the log. */
  readonly code: string;

  constructor(message: string, code = 'DATA_ERROR') {
    super(message);
    this.code = code;
  }
}

const systemErrors = {
  ENOSPC: '磁盘空间不足',
  /** That of the database. */
  '53100': '磁盘空间不足',
  EACCES: '权限不足，请选择有写入权限的目录',
  EPERM: '权限不足或源文件被占用',
  EBUSY: '源文件被占用，请关闭占用程序后重试',
  ENOENT: '目标目录不可写：路径不存在或设备未连接',
  ENOTDIR: '目标目录不可写：路径不是文件夹',
  EROFS: '目标目录不可写：磁盘为只读',
};

/** What the user reads of a failure. */
export function backupError(error: unknown): string {
  if (error instanceof BackupRefusal) return error.message;
  const known = Object.entries(systemErrors).find(([code]) => hasErrorCode(error, code));
  return known?.[1] ?? '操作失败，备份包损坏、源文件不可读或目标目录不可写';
}
