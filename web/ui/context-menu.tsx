import { Menu } from '@base-ui/react/menu';
import { useState } from 'react';
import { type MenuItem, MenuList } from './menu.tsx';

interface ContextMenuProps {
  /** Where the pointer is, in the window. */
  x: number;
  y: number;
  items: MenuItem[];
  onClose: () => void;
}

/** The menu of a right-click. It moves as far as it must to stay inside the window. */
export function ContextMenu({ x, y, items, onClose }: ContextMenuProps) {
  const [opener] = useState(() => document.activeElement);
  return (
    <Menu.Root open onOpenChange={onClose} modal={false}>
      <MenuList
        items={items}
        onClose={onClose}
        returnFocus={() => opener instanceof HTMLElement && opener.focus({ preventScroll: true })}
        anchor={{ getBoundingClientRect: () => new DOMRect(x, y, 0, 0) }}
      />
    </Menu.Root>
  );
}
