import { createContext, type RefObject, useContext, useLayoutEffect, useRef, useState } from 'react';
import { controlNear, isFocusLost, lastFocusPlace, openers, wayBackTo } from './focus-place.ts';

/** A window or menu that lies over the page. */
interface Layer {
  /** The layer it was opened from, if any. */
  parent: Layer | null;
  /** The window that holds the focus; menus have none. */
  panel: RefObject<HTMLDivElement | null>;
  close: () => void;
}

/**
 * Everything that lies over the page, topmost last. The component library lets each window answer
 * keys for itself, so that two that are not nested both close on one Escape: here only the topmost does.
 */
class ModalStack {
  readonly #layers: Layer[] = [];
  readonly #held = new Map<() => void, number>();

  constructor() {
    document.addEventListener('keydown', (event) => this.#onKeyDown(event), true);
  }

  get topmost(): Layer | undefined {
    return this.#layers.at(-1);
  }

  has(layer: Layer): boolean {
    return this.#layers.includes(layer);
  }

  /**
   * Runs it at once, or as soon as nothing lies over the page, or no more than the `allowed` windows: what opened a
   * window would take it along.
   */
  whenClear(change: () => void, allowed = 0): void {
    if (this.#layers.length > allowed) this.#held.set(change, allowed);
    else change();
  }

  enter(layer: Layer): void {
    // When both open at once, the inner one reports first and still belongs above.
    const inner = this.#layers.findIndex((other) => isInside(other, layer));
    this.#layers.splice(inner === -1 ? this.#layers.length : inner, 0, layer);
  }

  leave(layer: Layer): void {
    this.#layers.splice(this.#layers.indexOf(layer), 1);
    // Another window may take the place of this one.
    queueMicrotask(() => {
      for (const [change, allowed] of [...this.#held]) {
        if (this.#layers.length > allowed) continue;
        this.#held.delete(change);
        change();
      }
    });
  }

  #onKeyDown(event: KeyboardEvent): void {
    // What chooses a Chinese character is for no handler. Safari has ended the choice by then, and tells by the number only.
    if (event.isComposing || event.keyCode === 229) {
      event.stopPropagation();
      return;
    }
    const { topmost } = this;
    if (!topmost) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopImmediatePropagation();
      topmost.close();
    }
    const panel = topmost.panel.current;
    if (event.key !== 'Tab' || !panel || panel.contains(document.activeElement)) return;
    // A press beside the window, or what a button did, left the focus on the page; from there Tab would walk through it.
    const place = lastFocusPlace();
    const control = place?.window === panel ? controlNear(place) : undefined;
    (control ?? panel).focus();
    // What stands where the last control was is the next one.
    if (control && control !== place?.control) event.preventDefault();
  }
}

export const modalStack = new ModalStack();

export const LayerContext = createContext<Layer | null>(null);

/** Puts a window or menu on the stack for as long as it is open. */
export function useLayer(open: boolean, close: () => void): Layer {
  const parent = useContext(LayerContext);
  const panel = useRef<HTMLDivElement>(null);
  const [layer] = useState<Layer>(() => ({ parent, panel, close }));

  useLayoutEffect(() => {
    layer.close = close;
  });

  useLayoutEffect(() => {
    if (!open) return;
    modalStack.enter(layer);
    return () => modalStack.leave(layer);
  }, [open, layer]);

  return layer;
}

/** Gives the focus back to where it was before the window opened. */
export function useReturnFocus(open: boolean, layer: Layer): void {
  useLayoutEffect(() => {
    if (!open) return;
    const place = lastFocusPlace();
    const window = layer.panel.current;
    // One that shows again was opened from where it was the first time: the window that hid it meanwhile leads back to it.
    const opener = window && place?.window && openers.has(window) ? openers.get(window) : place;
    return () => {
      const panel = layer.panel.current;
      if (panel) openers.set(panel, opener);
      // Only after the whole change is on the page is it known what is hidden and what lies on top.
      queueMicrotask(() => {
        if (modalStack.has(layer) || !(isFocusLost() || panel?.contains(document.activeElement))) return;
        const control = wayBackTo(opener);
        const { topmost } = modalStack;
        if (!topmost || topmost.panel.current?.contains(control ?? null))
          control?.focus({ preventScroll: true });
      });
    };
  }, [open, layer]);
}

function isInside(layer: Layer, outer: Layer): boolean {
  for (let above = layer.parent; above; above = above.parent) if (above === outer) return true;
  return false;
}
