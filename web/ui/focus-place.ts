// Where the keyboard is. What is pressed often goes, or is switched off, by what it does: the focus then belongs to what
// stands in its place, or the next press of Tab would begin at the top.

interface FocusPlace {
  control: HTMLElement;
  /** What stands around it, innermost first, and in which child of that it is. */
  around: { parent: Element; index: number }[];
  window: Element | null;
}

let last: FocusPlace | undefined;
/** Had the focus when it was switched off. */
let switchedOff: HTMLElement | undefined;

const switches = new MutationObserver(() => {
  if (!last) return;
  const { control } = last;
  // Some browsers take the focus away only after this frame, and tell nobody.
  if (control.matches(':disabled')) {
    if (control === document.activeElement) switchedOff = control;
  } else if (control === switchedOff) {
    switchedOff = undefined;
    if (isFocusLost()) control.focus({ preventScroll: true });
  }
});

document.addEventListener(
  'focusout',
  ({ target }) => {
    // Others do so at once.
    if (target instanceof HTMLElement && target.matches(':disabled')) switchedOff = target;
  },
  true,
);

document.addEventListener(
  'focusin',
  ({ target }) => {
    if (!(target instanceof HTMLElement) || target.matches('[data-base-ui-focus-guard]')) return;
    last = placeOf(target);
    switchedOff = undefined;
    switches.disconnect();
    const switched = { attributeFilter: ['disabled'] };
    switches.observe(target, switched);
    for (const { parent } of last.around) {
      if (parent instanceof HTMLFieldSetElement) switches.observe(parent, switched);
    }
  },
  true,
);

function placeOf(control: HTMLElement): FocusPlace {
  const around: FocusPlace['around'] = [];
  const window = control.closest('[role="dialog"]');
  let child: Element = control;
  for (let parent = child.parentElement; parent && parent !== document.body; parent = child.parentElement) {
    if (child === window) break;
    around.push({ parent, index: Array.prototype.indexOf.call(parent.children, child) });
    child = parent;
  }
  return { control, around, window };
}

/** Of what has the focus, or had it last. */
export const lastFocusPlace = () => last;

export function isFocusLost(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.matches(':disabled, [hidden] *');
}

/** The control itself, or what comes next where it was. Nothing in a window that is closed, or on a hidden page. */
export function controlNear({ control, around }: FocusPlace): HTMLElement | undefined {
  if (control.isConnected && !control.matches(':disabled') && isShown(control)) return control;
  for (const { parent, index } of around) {
    if (!parent.isConnected) continue;
    if (parent.closest(hidden)) return undefined;
    const children = [...parent.children];
    const next =
      children.slice(index).flatMap(controlsOf)[0] ?? children.slice(0, index).flatMap(controlsOf).at(-1);
    if (next) return next;
  }
  return undefined;
}

/** From where the windows that are closed by now were opened. */
export const openers = new WeakMap<Element, FocusPlace | undefined>();

/** What a window was opened from may be closed as well: then to where that was opened. */
export function wayBackTo(place: FocusPlace | undefined): HTMLElement | undefined {
  if (!place) return undefined;
  return controlNear(place) ?? wayBackTo(place.window ? openers.get(place.window) : undefined);
}

/** What a window begins with: its first choice or field. While that is on its way, the window itself has the focus. */
export function beginningOf(window: HTMLElement): HTMLElement {
  const find = () => [...window.querySelectorAll(':scope > :not(header)')].flatMap(controlsOf)[0];
  const first = find();
  if (first) return first;
  const arrival = new MutationObserver(() => {
    const arrived = find();
    const { activeElement } = document;
    const isWaiting = activeElement === window || !window.contains(activeElement);
    if (isWaiting && !arrived) return;
    arrival.disconnect();
    if (isWaiting) arrived?.focus({ preventScroll: true });
  });
  arrival.observe(window, { childList: true, subtree: true, attributeFilter: ['disabled'] });
  return window;
}

const hidden = '[hidden], [inert]';
const controls =
  ':is(a[href], button, input, select, textarea, summary, [tabindex="0"]):not(:disabled, [tabindex="-1"])';

function controlsOf(place: Element): HTMLElement[] {
  const found = [...place.querySelectorAll<HTMLElement>(controls)];
  if (place instanceof HTMLElement && place.matches(controls)) found.unshift(place);
  return found.filter(isShown);
}

function isShown(element: Element): boolean {
  return !element.closest(hidden) && element.checkVisibility();
}
