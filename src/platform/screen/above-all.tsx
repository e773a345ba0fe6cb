import type { ReactNode } from 'react';
import { Modal } from 'react-native';

/** What lies above everything else, whichever screen, sheet or menu that is. */
export const AboveAll = ({ children }: { children: ReactNode }) => (
  <Modal transparent animationType="fade">
    {children}
  </Modal>
);
