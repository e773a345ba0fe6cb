import type { ShareIntake } from './share-intake.types';

/** Pages get shares by their address. */
export const shareIntake: ShareIntake = { folder: '', onShare: () => () => {}, checkPendingNow: async () => {} };
