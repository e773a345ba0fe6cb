import type { KeyboardEvent, MouseEvent } from 'react';
import { type GestureResponderEvent, TouchableOpacity, View } from 'react-native';
import type { TouchableProps } from './touchable';

// Whatever can be pressed shows that it knows of the mouse, by a veil between its ground and what it holds. A bare sign or word, which
// is known by its wide touch area, gets some room around it. The navigator's tabs are links, and have square corners written into them.
const PRESSED = ':is(button, [role=button], [role=tab], [role=menuitem], [role=option], [role=radio], [role=checkbox])';
const style = document.createElement('style');
style.textContent = `@media (hover: hover) {
  ${PRESSED}::before { content: ''; position: absolute; inset: 0; z-index: -1; border-radius: inherit; transition: background 0.12s; }
  ${PRESSED}:has(> [data-bare])::before { inset: -8px; border-radius: 99px; }
  :where(:has(> [data-bare])) { border-radius: 4px; outline-offset: 4px; }
  a[role=tab] { border-radius: 12px !important; }
  a[role=tab]::before { inset: -4px 8px 4px; border-radius: 12px; }
  ${PRESSED}:hover:not([aria-disabled=true], :disabled)::before { background: rgba(120, 120, 128, 0.12); }
}`;
document.head.append(style);

const leaveFocus = { onMouseDown: (event: MouseEvent) => event.preventDefault() };

/** The browser's React Native lets the space bar press buttons only, and leaves links to the browser, which knows none without an address. */
const PRESSED_BY: Record<string, string> = { switch: ' ', radio: ' ', checkbox: ' ', link: 'Enter' };
const pressBy = (key: string) => ({
  onKeyDownCapture(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== key || event.target !== event.currentTarget) return;
    event.preventDefault();
    if (!event.repeat) event.currentTarget.click();
  },
});

const swallow = (event: Event) => {
  event.stopPropagation();
  event.preventDefault();
};

/** A browser may end a long press with a click on whatever has come to lie there meanwhile. It presses nothing. */
function swallowRelease() {
  const stop = () => window.removeEventListener('click', swallow, true);
  window.addEventListener('click', swallow, { capture: true, once: true });
  window.addEventListener('pointerup', () => setTimeout(stop, 100), { capture: true, once: true });
  window.addEventListener('pointerdown', stop, { capture: true, once: true });
}

/** The browser knows no touch area beyond an element's bounds, so an invisible child reaches out. */
export function Touchable({ hitSlop, keepsFocus, onLongPress, children, ...props }: TouchableProps) {
  const reach = props.disabled
    ? undefined
    : typeof hitSlop === 'number'
      ? { top: hitSlop, right: hitSlop, bottom: hitSlop, left: hitSlop }
      : hitSlop;
  const hold =
    onLongPress &&
    ((event: GestureResponderEvent) => {
      swallowRelease();
      onLongPress(event);
    });
  const key = PRESSED_BY[props.role ?? ''];
  const { top = 0, right = 0, bottom = 0, left = 0 } = reach ?? {};
  return (
    <TouchableOpacity role="button" {...props} onLongPress={hold} {...(keepsFocus && leaveFocus)} {...(key && pressBy(key))}>
      {reach && (
        <View
          {...(Math.max(top, right, bottom, left) >= 10 && { dataSet: { bare: '' } })}
          style={{ position: 'absolute', top: -top, right: -right, bottom: -bottom, left: -left }}
        />
      )}
      {children}
    </TouchableOpacity>
  );
}
