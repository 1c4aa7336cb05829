import { Popover } from '@base-ui/react/popover';
import { Check, ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import { Button } from './button.tsx';
import { LatinText } from './latin-text.tsx';
import styles from './menu.module.css';
import { useLayer } from './modal-stack.ts';

interface Option<Value = string> {
  value: Value;
  label: string;
  /** Short for the label, behind it. */
  code: string;
}

interface ListPickerProps<Value> {
  /** Names the button and the list. */
  label: string;
  /** May be one that the list lacks. */
  current: Option;
  options: readonly Option<Value>[];
  onChange: (value: Value) => void;
  disabled?: boolean | undefined;
}

/** A small button that opens a list to choose from, for values that have a code beside their name. */
export function ListPicker<Value extends string>({
  label,
  current,
  options,
  onChange,
  disabled,
}: ListPickerProps<Value>) {
  const id = useId();
  /** The option that the keys are at; none while the list is closed. */
  const [active, setActive] = useState<number>();
  const isOpen = active !== undefined;
  const close = () => setActive(undefined);
  const open = () => setActive(Math.max(0, place(options, current.value)));
  useLayer(isOpen, close);

  function openOnArrow(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    open();
  }

  function choose(option: Option<Value> | undefined) {
    close();
    if (option) onChange(option.value);
  }

  function onKey(event: KeyboardEvent, at: number) {
    const { length } = options;
    const places: Record<string, number> = {
      ArrowDown: (at + 1) % length,
      ArrowUp: (at + length - 1) % length,
      Home: 0,
      End: length - 1,
    };
    const next = places[event.key];
    if (next !== undefined) setActive(next);
    else if (event.key === 'Enter' || event.key === ' ') choose(options[at]);
    else return;
    event.preventDefault();
  }

  return (
    <Popover.Root open={isOpen} onOpenChange={(opens) => (opens ? open() : close())}>
      <Popover.Trigger
        disabled={disabled}
        aria-label={`${label}：${current.label} ${current.code}`}
        aria-haspopup="listbox"
        onKeyDown={openOnArrow}
        render={<Button size="small" />}
      >
        {current.label} <LatinText text={current.code} />
        <ChevronDown />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Positioner
          className={styles.positioner}
          align="start"
          sideOffset={4}
          collisionPadding={8}
          // Under the button or above it, and shorter if it must be: beside it the list would cover the form.
          collisionAvoidance={{ fallbackAxisSide: 'none' }}
        >
          <Popover.Popup
            role="listbox"
            className={styles.list}
            aria-label={label}
            aria-activedescendant={isOpen ? `${id}${active}` : undefined}
            onKeyDown={(event) => isOpen && onKey(event, active)}
          >
            {options.map((option, index) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the keys go to the list.
              <div
                key={option.value}
                id={`${id}${index}`}
                ref={index === active ? showOption : undefined}
                role="option"
                tabIndex={-1}
                className={styles.item}
                aria-selected={option.value === current.value}
                data-active={index === active || undefined}
                onPointerMove={() => setActive(index)}
                onPointerDown={(event) => event.preventDefault()}
                onClick={() => choose(option)}
              >
                {option.label} <LatinText text={option.code} />
                {option.value === current.value && <Check className="push" />}
              </div>
            ))}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}

function place(options: readonly Option[], value: string): number {
  return options.findIndex((option) => option.value === value);
}

function showOption(option: HTMLElement | null): void {
  option?.scrollIntoView({ block: 'nearest' });
}
