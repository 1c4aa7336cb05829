import { CircleQuestionMark } from 'lucide-react';
import { Suspense, useState } from 'react';
import { Button } from '../ui/button.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { RailButton } from './rail-button.tsx';

const UsageHelpDialog = onDemand(async () => (await import('./usage-help-dialog.tsx')).UsageHelpDialog);

/** A short guide behind its button; `compact` is the button's form in the navigation. */
export function UsageHelp({ compact = false }: { compact?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  const open = () => setIsOpen(true);
  return (
    <>
      {compact ? (
        <RailButton
          icon={CircleQuestionMark}
          label="帮助"
          title="使用帮助"
          aria-label="使用帮助"
          onClick={open}
        />
      ) : (
        <Button onClick={open}>使用帮助</Button>
      )}
      {isOpen && (
        <Suspense>
          <UsageHelpDialog onClose={() => setIsOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
