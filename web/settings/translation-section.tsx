import { DraftAdoptionStats } from '../panels/ai-drafts/draft-adoption-stats.tsx';
import { ReceptionSettingsCard } from '../panels/reception/reception-settings-card.tsx';
import { TranslationSourceSetting } from '../panels/translation/translation-source-setting.tsx';
import { Fold } from '../ui/fold.tsx';
import { ModelManagementPanel } from './ai-models/model-management-panel.tsx';
import { TranslationPreferencesCard } from './translation-preferences-card.tsx';

export function TranslationSection() {
  return (
    <>
      <ReceptionSettingsCard />
      <ModelManagementPanel />
      <TranslationPreferencesCard />
      <Fold id="translation-display" form="card" title="翻译显示">
        <TranslationSourceSetting />
      </Fold>
      <DraftAdoptionStats />
    </>
  );
}
