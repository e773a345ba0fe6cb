import { useEffect, useState } from 'react';
import { Modal } from 'react-native';
import { alerts } from '@/platform/alerts';
import type { AlertButton } from '@/platform/alerts.types';
import { randomId } from '@/platform/ids';
import { ModalItem } from './ModalItem';
import type { OverlayAction } from './overlay-options';

type Alert = { id: string; title: string; message?: string; actions: OverlayAction[]; wayOut: OverlayAction | null };

const styleOf = { default: 'primary', cancel: 'default', destructive: 'destructive' } as const;

const toAction = ({ text, style = 'default', onPress }: AlertButton): OverlayAction => ({
  label: text,
  style: styleOf[style],
  onPress: () => onPress?.(),
});

/**
 * Draws the platform's alerts where the platform has none: one after the other, above everything. Their callers wait for an
 * answer, so no screen can take one away, and without a "cancel" among several buttons only a button closes it.
 */
export function AlertHost() {
  const [waiting, setWaiting] = useState<Alert[]>([]);
  useEffect(
    () =>
      alerts.setPresenter(({ title, message, buttons }) => {
        const wayOut = buttons.length === 1 ? buttons[0] : buttons.find(({ style }) => style === 'cancel');
        const alert = { id: randomId(), title, message, actions: buttons.map(toAction), wayOut: wayOut ? toAction(wayOut) : null };
        setWaiting((alerts) => [...alerts, alert]);
      }),
    [],
  );

  const [alert] = waiting;
  if (!alert) return null;
  return (
    <Modal transparent>
      <ModalItem key={alert.id} modal={alert} isTopmost wayOut={alert.wayOut} onHide={() => setWaiting((alerts) => alerts.slice(1))} />
    </Modal>
  );
}
