/** The models that the installed agent accepts. No other name reaches its command line. */
export const CLI_MODEL_IDS = [
  'fast-model',
  'balanced-model',
  'deep-model',
  'hy4-preview-f',
  'hy4-preview',
  'hy3',
  'hy3-x',
  'space-bunny',
  'deepseek-v4.1-flash',
  'deepseek-v4-pro',
  'glm-5.3',
  'glm-5.3-flash',
  'glm-5.2',
  'glm-5.1',
  'glm-5v-turbo',
  'minimax-m3',
  'kimi-k3-1',
  'kimi-k2.8-preview',
  'kimi-k2.7',
  'kimi-k2.6',
];
export const CLI_EFFORT_LEVELS = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max'];

/** Where a stable choice is needed: the agent's own default depends on the account that is signed in. */
export const CLI_MODEL_DEFAULT = 'deepseek-v4.1-flash';

export const AUTO_REPLY_SKILL = 'velmora-auto-reply';
export const RESOURCE_SCOUT_SKILL = 'velmora-resource-scout';

/** A model that may be asked for, or "": the agent's own default. */
export function sanitizeCliModel(value: unknown): string {
  const model = String(value ?? '').trim();
  return CLI_MODEL_IDS.includes(model) ? model : '';
}

/** How long the agent may think, or "": as it likes. */
export function sanitizeCliEffort(value: unknown): string {
  const effort = String(value ?? '')
    .trim()
    .toLowerCase();
  return CLI_EFFORT_LEVELS.includes(effort) ? effort : '';
}

/** The first line of a prompt that should use a skill. A missing skill must not spoil the reply. */
export function cliSkillDirective(skill = AUTO_REPLY_SKILL): string {
  return (
    `Begin by loading your skill "${skill}" with the "Skill" tool, and follow it for this reply-writing task. ` +
    'If the skill is not available, ignore this line, go on with the instructions below and do not mention it.'
  );
}
