interface Section {
  group: '日常' | '高级';
  label: string;
  /** Names the section in addresses. */
  view: string;
  /** Other names that still lead there. */
  aliases?: string[];
}

/** The sections of the settings page, in its order. What a section shows stands in `settings-page.tsx`. */
export const settingsSections = {
  accounts: { group: '日常', label: '账号与登录', view: 'accounts', aliases: ['settings', 'sending'] },
  translation: { group: '日常', label: '翻译与 AI', view: 'ai', aliases: ['translation-display'] },
  profile: { group: '日常', label: '业务资料', view: 'profile' },
  knowledge: { group: '日常', label: '知识库', view: 'knowledge' },
  appearance: { group: '日常', label: '外观', view: 'appearance' },
  connection: { group: '高级', label: '接入与端口', view: 'access', aliases: ['network', 'sources'] },
  diagnostics: { group: '高级', label: '诊断与备份', view: 'diagnostics' },
  about: { group: '高级', label: '关于与更新', view: 'about' },
} satisfies Record<string, Section>;

export type SettingsSection = keyof typeof settingsSections;

export const settingsNavigation = Object.entries(settingsSections) as [SettingsSection, Section][];

export function sectionOfView(view: string): SettingsSection | undefined {
  return settingsNavigation.find(
    ([, section]) => section.view === view || section.aliases?.includes(view),
  )?.[0];
}
