import { webBasePath } from '../../shared/web-paths.ts';
import { UsageHelp } from '../shell/usage-help.tsx';
import { Card, ListRow, RowText } from '../ui/card.tsx';
import { UpdateSettingsCard } from './update-settings-card.tsx';

export function AboutSection() {
  return (
    <>
      <UpdateSettingsCard />
      <Card>
        <ListRow>
          <img src={`${webBasePath}/logo.png`} alt="Quorvel logo" width={40} height={40} />
          <RowText>
            <h2 className="heading">Quorvel</h2>
          </RowText>
          <UsageHelp />
        </ListRow>
      </Card>
    </>
  );
}
