import { useCallback, useEffect, useState } from 'react';
import { simpleUuid } from '@/platform/basics/ids';
import { AboveAll } from '@/platform/screen/above-all';
import { alerts } from '@/platform/system/alerts';
import type { AlertButton } from '@/platform/system/alerts.types';
import { ModalItem } from './ModalItem';
import type { OverlayAction } from './overlay-options';

type Alert = { id: string; title: string; message?: string; actions: OverlayAction[]; wayOut?: OverlayAction | null };

/** With several buttons of the style "default" none is highlighted, except the current choice. */
const toActions = (buttons: AlertButton[]): OverlayAction[] => {
  const isChoice = buttons.filter(({ style = 'default' }) => style === 'default').length > 1;
  const look = { default: isChoice ? 'default' : 'primary', cancel: 'default', destructive: 'destructive' } as const;
  return buttons.map(({ text, style = 'default', isChosen, onPress }) => ({
    label: text,
    style: isChosen || (buttons.length === 1 && style === 'cancel') ? 'primary' : look[style],
    isChosen,
    onPress: () => onPress?.(),
  }));
};

/**
 * Draws the platform's alerts where the platform has none: one after the other, above everything. Their callers wait for an
 * answer, so no screen can take one away, and without a "cancel" among several buttons only a button closes it, unless it is optional.
 */
export function AlertHost() {
  const [waiting, setWaiting] = useState<Alert[]>([]);
  const remove = useCallback((id: string) => setWaiting((alerts) => alerts.filter((alert) => alert.id !== id)), []);
  useEffect(
    () =>
      alerts.setPresenter(({ title, message, buttons, isOptional, signal }) => {
        if (signal?.aborted) return;
        const actions = toActions(buttons);
        const answer = buttons.length === 1 ? actions[0] : actions[buttons.findIndex(({ style }) => style === 'cancel')];
        const alert = { id: simpleUuid(), title, message, actions, wayOut: answer ?? (isOptional ? undefined : null) };
        setWaiting((alerts) => [...alerts, alert]);
        signal?.addEventListener('abort', () => remove(alert.id));
      }),
    [remove],
  );

  const [alert] = waiting;
  if (!alert) return null;
  return (
    <AboveAll>
      <ModalItem key={alert.id} modal={alert} isTopmost wayOut={alert.wayOut} onHide={() => remove(alert.id)} />
    </AboveAll>
  );
}
