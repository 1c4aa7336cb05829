import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type ImportField,
  importFieldNames,
  importFields,
  mappingSchema,
  type ProductIntake,
  type StagedProducts,
  suggestMapping,
} from '../../../shared/products/product-import.ts';
import { apiClient } from '../../api/api-client.ts';
import { fieldWords } from '../../format/field-words.ts';
import { Button } from '../../ui/button.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { AlertLine, Remark, StatusLine } from '../../ui/notes.tsx';
import { Select } from '../../ui/select.tsx';
import { intakeMutationKey } from './intake-requests.ts';

interface ColumnMappingProps {
  intake: ProductIntake;
  onStaged: (result: StagedProducts) => Promise<void>;
}

/** What the columns of a price list mean. */
export function ColumnMapping({ intake, onStaged }: ColumnMappingProps) {
  const { id, sourceName, headers, rows, warning } = intake;
  const suggested = suggestMapping(headers);
  const unnamed = headers.filter((header) => header.startsWith('未命名列'));
  const [fields, setFields] = useState(new Map(suggested.map(({ column, field }) => [column, field])));
  const mapping = headers.flatMap((_, column) => {
    const field = fields.get(column);
    return field ? { column, field } : [];
  });
  const map = useMutation({
    mutationKey: intakeMutationKey,
    async mutationFn() {
      // The server refuses the same, without words for the user.
      const { error } = mappingSchema.safeParse({ mapping }, { error: fieldWords });
      if (error) throw new Error(error.issues[0]?.message);
      return apiClient.mapProductIntake(id, mapping);
    },
    onSuccess: onStaged,
  });
  return (
    <>
      <div>
        <h3 className="heading">确认列对应关系</h3>
        <p className="note">
          {sourceName} · {rows.length} 行。未选择的列不会导入；EXW 基价只有明确标注 EXW 时才映射。
        </p>
      </div>
      {suggested.length === 0 && unnamed.length > headers.length / 2 && (
        <Remark>首行不像表头。请在表格软件中删除表头上方的标题行，保存后重新上传。</Remark>
      )}
      <Table long>
        <thead>
          <tr>
            <th scope="col">原始列</th>
            <th scope="col">映射到产品字段</th>
            <th scope="col">样例 1</th>
            <th scope="col">样例 2</th>
          </tr>
        </thead>
        <tbody>
          {headers.map((header, column) => (
            <tr key={column}>
              <td>
                {column + 1} · {header}
              </td>
              <td>
                <Select
                  aria-label={`${header}映射到`}
                  disabled={map.isPending}
                  value={fields.get(column) ?? ''}
                  onChange={({ target }) =>
                    setFields(new Map([...fields, [column, target.value as ImportField]]))
                  }
                >
                  <option value="">忽略此列</option>
                  {importFieldNames.map((field) => (
                    <option key={field} value={field}>
                      {importFields[field]}
                    </option>
                  ))}
                </Select>
              </td>
              <td>{rows[0]?.[column]}</td>
              <td>{rows[1]?.[column]}</td>
            </tr>
          ))}
        </tbody>
      </Table>
      {warning && <Remark>{warning}</Remark>}
      {map.error && <AlertLine>{map.error.message}</AlertLine>}
      <div className="row">
        <Button
          kind="primary"
          busy={map.isPending}
          disabled={mapping.length === 0}
          onClick={() => map.mutate()}
        >
          确认映射，生成待确认草稿
        </Button>
        {map.isPending && <StatusLine>正在生成待确认草稿…</StatusLine>}
      </div>
    </>
  );
}
