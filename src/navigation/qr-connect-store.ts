import { create } from 'zustand';

type QrConnectStore = {
  /** whom an add link named, until somebody is signed in who can write to them */
  pendingAlias: string | null;
  setPendingAlias(alias: string): void;
  /** Gives the alias to one caller only. */
  takePendingAlias(): string | null;
};

export const useQrConnectStore = create<QrConnectStore>((set, get) => ({
  pendingAlias: null,
  setPendingAlias: (pendingAlias) => set({ pendingAlias }),
  takePendingAlias() {
    const { pendingAlias } = get();
    if (pendingAlias) set({ pendingAlias: null });
    return pendingAlias;
  },
}));
