import { existsSync, readdirSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import { AUTO_REPLY_SKILL, RESOURCE_SCOUT_SKILL } from './allowed-values.ts';

const PROGRAM = 'codebuddy';
/** The copy inside the desktop app can't sign in by itself: it is the last resort. */
const ZERUDEROR_COPY = `/Applications/ZeruDeror.app/Contents/Resources/cli/bin/${PROGRAM}`;

/** The command that starts the coding agent: a path, or its bare name for the system to find. */
export function resolveCliBinary(configured = ''): string {
  // The agent starts in a folder of its own, from where a relative path would lead nowhere.
  if (configured.trim()) return /[\\/]/.test(configured) ? resolve(configured) : configured;
  const found = findOnPath(PROGRAM);
  if (found && found !== ZERUDEROR_COPY) return found;
  return process.platform === 'darwin' && existsSync(ZERUDEROR_COPY) ? ZERUDEROR_COPY : PROGRAM;
}

function findOnPath(name: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => resolve(folder, name)).find((path) => existsSync(path));
}

/** The skills that the agent may load: the folder named in the settings, else one where the server runs, else none: "". */
export function resolveSkillsDirs(configured = ''): string {
  if (configured.trim()) return configured;
  const own = resolve('skills');
  // One is enough: whoever deletes the other still has this one.
  const hasSkill = [AUTO_REPLY_SKILL, RESOURCE_SCOUT_SKILL].some((skill) =>
    existsSync(skillFile(own, skill)),
  );
  if (hasSkill) return own;
  const ofHost = resolve('.zeruderor/skills');
  return existsSync(ofHost) ? ofHost : '';
}

export function listInstalledSkills(folder: string): string[] {
  if (!folder) return [];
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && existsSync(skillFile(folder, entry.name)))
      .map(({ name }) => name)
      .sort();
  } catch {
    return [];
  }
}

function skillFile(folder: string, skill: string): string {
  return join(folder, skill, 'SKILL.md');
}
