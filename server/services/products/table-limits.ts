import { DomainError } from '../../../shared/domain-error.ts';

/** With the row of headings. */
export const MAX_ROWS = 201;
export const MAX_COLUMNS = 100;

export function tableRefused(message: string): DomainError {
  return new DomainError('IMPORT_TABLE_INVALID', 422, message);
}

export function tableTooLarge(): DomainError {
  return tableRefused('每次最多导入 200 行产品、100 列，请拆分文件');
}
