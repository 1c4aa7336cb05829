import { Popover as BasePopover } from '@base-ui/react/popover';
import { type ComponentProps, type ReactElement, type ReactNode, useState } from 'react';
import menuStyles from './menu.module.css';
import { useLayer } from './modal-stack.ts';

interface PopoverProps {
  label: string;
  /** The button that opens it. */
  button: ReactElement;
  side?: 'bottom' | 'right';
  /** Pixels between the button and the window. */
  distance?: number;
  children: (close: () => void) => ReactNode;
}

/** A small window beside the button that opens it; a press elsewhere closes it. */
export function Popover({ label, button, side = 'bottom', distance = 4, children }: PopoverProps) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  useLayer(open, close);
  return (
    <BasePopover.Root open={open} onOpenChange={setOpen}>
      <BasePopover.Trigger render={button} />
      <BasePopover.Portal>
        <BasePopover.Positioner
          className={menuStyles.positioner}
          side={side}
          align="start"
          sideOffset={distance}
          collisionPadding={8}
        >
          <BasePopover.Popup className={menuStyles.popover} aria-label={label}>
            {children(close)}
          </BasePopover.Popup>
        </BasePopover.Positioner>
      </BasePopover.Portal>
    </BasePopover.Root>
  );
}

export function PopoverHead({ children }: { children: ReactNode }) {
  return <p className={menuStyles.head}>{children}</p>;
}

export function PopoverItem(props: Omit<ComponentProps<'button'>, 'className'>) {
  return <button type="button" {...props} className={menuStyles.item} />;
}
