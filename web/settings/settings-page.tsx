import {
  BookOpen,
  BriefcaseBusiness,
  Info,
  Languages,
  type LucideIcon,
  Palette,
  Plug,
  Stethoscope,
  UserRound,
} from 'lucide-react';
import { type ComponentType, Fragment, type ReactNode, Suspense, useRef, useState } from 'react';
import { useShell } from '../shell/shell-context.ts';
import { bringIntoSight } from '../ui/bring-into-sight.ts';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { PreservedView } from '../ui/preserved-view.tsx';
import { SettingsFeedbackContext } from './settings-feedback.ts';
import styles from './settings-page.module.css';
import { type SettingsSection, settingsNavigation, settingsSections } from './settings-sections.ts';
import { useSettingsAnchor } from './use-settings-anchor.ts';

const contents: Record<SettingsSection, { icon: LucideIcon; Content: ComponentType }> = {
  accounts: {
    icon: UserRound,
    Content: onDemand(async () => (await import('./accounts-section.tsx')).AccountsSection),
  },
  translation: {
    icon: Languages,
    Content: onDemand(async () => (await import('./translation-section.tsx')).TranslationSection),
  },
  profile: {
    icon: BriefcaseBusiness,
    Content: onDemand(
      async () => (await import('./business/business-settings.tsx')).BusinessSettingsSections,
    ),
  },
  knowledge: {
    icon: BookOpen,
    Content: onDemand(async () => (await import('./knowledge/knowledge-page.tsx')).KnowledgePage),
  },
  appearance: {
    icon: Palette,
    Content: onDemand(async () => (await import('./appearance-card.tsx')).AppearanceCard),
  },
  connection: {
    icon: Plug,
    Content: onDemand(async () => (await import('./connection-section.tsx')).ConnectionSection),
  },
  diagnostics: {
    icon: Stethoscope,
    Content: onDemand(async () => (await import('./diagnostics-section.tsx')).DiagnosticsSection),
  },
  about: {
    icon: Info,
    Content: onDemand(async () => (await import('./about-section.tsx')).AboutSection),
  },
};

export function WorkbenchSettingsPage() {
  const { route, openSettings } = useShell();
  const section = route.settingsSection;
  const [feedback, setFeedback] = useState('');

  return (
    <div className={styles.settings}>
      <nav className={styles.navigation} aria-label="设置分区">
        {settingsNavigation.map(([id, { group, label }], index) => {
          const { icon: Icon } = contents[id];
          return (
            <Fragment key={id}>
              {group !== settingsNavigation[index - 1]?.[1].group && <p className={styles.group}>{group}</p>}
              <button
                type="button"
                className={styles.link}
                aria-current={id === section || undefined}
                onClick={() => {
                  setFeedback('');
                  openSettings(id);
                }}
              >
                <span className="note">{numberOf(id)}</span>
                <Icon />
                {label}
              </button>
            </Fragment>
          );
        })}
      </nav>
      <SettingsFeedbackContext value={setFeedback}>
        {settingsNavigation.map(([id]) => (
          // A form that is half filled in is still there after a look at another section.
          <PreservedView key={id} name={id} active={id === section}>
            <Section id={id} anchor={id === section ? route.anchor : ''}>
              {feedback && id === section && (
                <div ref={bringIntoSight}>
                  <StatusLine tone="good">{feedback}</StatusLine>
                </div>
              )}
            </Section>
          </PreservedView>
        ))}
      </SettingsFeedbackContext>
    </div>
  );
}

interface SectionProps {
  id: SettingsSection;
  anchor: string;
  /** Stands at the foot. */
  children: ReactNode;
}

function Section({ id, anchor, children }: SectionProps) {
  const page = useRef<HTMLDivElement>(null);
  useSettingsAnchor(page, anchor);
  const { Content } = contents[id];
  return (
    <div ref={page} className={styles.scroll}>
      <div className={styles.content}>
        <header>
          <p className="note">{numberOf(id)}</p>
          <h1 className="page-title">{settingsSections[id].label}</h1>
        </header>
        <ErrorBoundary title="设置暂时无法显示" description="重新加载后继续，已保存的内容不受影响。">
          <Suspense fallback={<StatusLine busy>正在读取…</StatusLine>}>
            <Content />
          </Suspense>
        </ErrorBoundary>
        {children}
      </div>
    </div>
  );
}

function numberOf(section: SettingsSection): string {
  const place = settingsNavigation.findIndex(([id]) => id === section);
  return String(place + 1).padStart(2, '0');
}
