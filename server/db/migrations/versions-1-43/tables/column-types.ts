import { tableOptions } from '../../../engine/mysql-schema.ts';

/** The words in which the two dialects differ, for table definitions that serve both. */
export function columnTypes(mysql: boolean) {
  return mysql
    ? { id: 'VARCHAR(36)', time: 'DATETIME(3)', longText: 'LONGTEXT', options: ` ${tableOptions}` }
    : { id: 'TEXT', time: 'TIMESTAMPTZ', longText: 'TEXT', options: '' };
}
