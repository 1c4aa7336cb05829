import type { z } from 'zod';

/** A form that the schema is about to check: it has every field that the schema asks for, whatever was typed there. */
export type TypedFor<Schema extends z.ZodType> = { [Field in keyof z.input<Schema>]: unknown };

/**
 * What a schema has no words of its own for, said to the user. Given to the check:
 * `schema.safeParse(input, { error: fieldWords })`.
 */
export const fieldWords: z.core.$ZodErrorMap = (issue) => {
  switch (issue.code) {
    case 'invalid_type':
      if (issue.expected === 'int') return '请填写整数';
      return issue.expected === 'number' ? '请填写数字，没有则填 0' : '格式无效';
    case 'too_small':
      return issue.origin === 'string' ? '请填写此项' : `不能小于 ${issue.minimum}`;
    case 'too_big':
      if (issue.origin === 'string') return `最多 ${issue.maximum} 个字`;
      return issue.origin === 'array' ? `最多 ${issue.maximum} 项` : `不能大于 ${issue.maximum}`;
    case 'invalid_union':
      return issue.errors.at(-1)?.[0]?.message ?? '格式无效';
    default:
      return '格式无效';
  }
};

/** The server refuses the same input, but without words for the user. */
export function checked<Schema extends z.ZodType>(schema: Schema, input: z.input<Schema>): z.output<Schema> {
  const { data, error } = schema.safeParse(input, { error: fieldWords });
  if (error) throw new Error(error.issues[0]?.message);
  return data as z.output<Schema>;
}
