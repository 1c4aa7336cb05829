import { Menu } from '@base-ui/react/menu';
import { type KeyboardEvent, type ReactElement, type ReactNode, useRef, useState } from 'react';
import styles from './menu.module.css';
import { useLayer } from './modal-stack.ts';

export interface MenuItem {
  label: string;
  action: () => void;
  icon?: ReactNode;
  disabled?: boolean;
  /** Danger is what leads to a loss. */
  kind?: 'danger';
}

/** A button, given as the child, that opens a menu under it. */
export function MenuButton({ items, children }: { items: MenuItem[]; children: ReactElement }) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  return (
    <Menu.Root open={open} onOpenChange={setOpen} modal={false}>
      <Menu.Trigger ref={button} render={children} />
      {open && (
        <MenuList
          items={items}
          onClose={() => setOpen(false)}
          returnFocus={() => button.current?.focus({ preventScroll: true })}
        />
      )}
    </Menu.Root>
  );
}

interface MenuListProps {
  items: MenuItem[];
  onClose: () => void;
  /** To what had it before the menu opened. */
  returnFocus: () => void;
  anchor?: { getBoundingClientRect: () => DOMRect };
}

export function MenuList({ items, onClose, returnFocus, anchor }: MenuListProps) {
  useLayer(true, onClose);
  const isChosen = useRef(false);
  const first = items.find((item) => !item.disabled);

  /** The library ends a menu at the Tab key only where it has a button of its own. */
  function leave(event: KeyboardEvent) {
    if (event.key !== 'Tab' || !anchor) return;
    // The browser then goes on from there.
    returnFocus();
    onClose();
  }

  function choose(item: MenuItem) {
    // Before the action: a window that it opens gives the focus back to whatever has it now.
    returnFocus();
    isChosen.current = true;
    onClose();
    item.action();
  }

  return (
    <Menu.Portal>
      <Menu.Positioner
        className={styles.positioner}
        anchor={anchor}
        align="start"
        sideOffset={4}
        collisionPadding={8}
      >
        <Menu.Popup
          className={styles.menu}
          // What the action moved the focus to keeps it.
          finalFocus={() => !isChosen.current}
          onKeyDown={leave}
        >
          {items.map((item) => (
            <Menu.Item
              key={item.label}
              ref={item === first ? takeFocus : undefined}
              className={styles.item}
              data-kind={item.kind}
              disabled={item.disabled}
              onClick={(event) => {
                // The library would take the focus back to the item.
                event.preventBaseUIHandler();
                choose(item);
              }}
            >
              {item.icon}
              {item.label}
            </Menu.Item>
          ))}
        </Menu.Popup>
      </Menu.Positioner>
    </Menu.Portal>
  );
}

function takeFocus(item: HTMLElement | null): void {
  // Once the library knows its items: else the first arrow key would stay on this one.
  queueMicrotask(() => item?.focus({ preventScroll: true }));
}
