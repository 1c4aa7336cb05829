import { readFileSync } from 'node:fs';
import { parseEnv } from 'node:util';
import { hasErrorCode } from '../error-code.ts';
import { writeFileAtomically } from './atomic-file.ts';

/** The variables in the order of the file; a missing file has none. */
export function readEnvFile(path: string): Record<string, string> {
  const text = readText(path).replace(/^\uFEFF/, '');
  const values = parseEnv(text);
  // parseEnv sorts by name.
  const names = [...text.matchAll(/^\s*(?:export\s+)?([^\s=#]+)\s*=/gm)].map((match) => match[1] ?? '');
  const ordered = new Set([...names, ...Object.keys(values)]);
  return Object.fromEntries(
    [...ordered].flatMap((name) => (name in values ? [[name, values[name] ?? '']] : [])),
  );
}

/** Writes one variable a line, each in a form that `readEnvFile` and other readers give back unchanged. */
export async function writeEnvFile(path: string, values: Record<string, string>): Promise<void> {
  const lines = Object.entries(values).map(([name, value]) => `${name}=${writtenForm(name, value)}`);
  await writeFileAtomically(path, lines.join('\n'));
}

/** Readers don't undo the backslashes of a JSON string: "C:\\new" would come back with a line break in it. */
function writtenForm(name: string, value: string): string {
  const forms = [JSON.stringify(value), `'${value}'`, `\`${value}\``, value];
  // The quotes of a following line must not close one that the value opened.
  const form = forms.find((candidate) => parseEnv(`VALUE=${candidate}\nNEXT=all "'\``).VALUE === value);
  if (form === undefined) throw new Error(`The value of ${name} cannot be written to a .env file`);
  return form;
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return '';
    throw error;
  }
}
