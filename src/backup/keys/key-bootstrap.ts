import { getDeviceId } from '@/api/session/device-id';
import type { Database } from '@/data/database';
import { signalIdentity } from '@/data/schema/keys';
import { appState } from '@/platform/app/app-state';
import { clock, growingPause } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { network } from '@/platform/network/network';
import { exclusively } from '@/platform/tabs/exclusively';
import { joinTabs } from '@/platform/tabs/tab-channel';
import type { TabChannel } from '@/platform/tabs/tab-channel.types';
import { verifyPassphrase } from '../backup-encryption';
import { useBackupSettingsStore } from '../backup-settings';
import { oweLostHistory } from '../history/owed-history';
import { isOfferDue, putOffOffer } from './backup-offer';
import { forgetSessions, type KeysOutcome, SilentCloudDrive, settleKeys } from './device-keys';
import { KeyRecoveryService } from './key-recovery-service';
import { keepPassphrase, setUpPassphrase, startBackups } from './passphrase-setup';

export type E2EInitializationState = {
  /** a run or a recovery is under way */
  isInitializing: boolean;
  /** the keys are usable and published */
  isInitialized: boolean;
  /** the person has to say where the keys are to come from */
  needsKeyRecovery: boolean;
  hasCloudBackup: boolean;
  /** The cloud drive hasn't said for a while whether it has the keys. It is asked again, unless the person goes on without them. */
  isCloudSilent: boolean;
  error: Error | null;
  /** sessions or the identity were replaced since the sign-in */
  sessionsReset: boolean;
  showBackupOnboarding: boolean;
  isSettingUpBackup: boolean;
  needsPassphraseVerification: boolean;
  /** It is another one, set on another device, that the person has to confirm. */
  isPassphraseChanged: boolean;
};

const INITIAL: E2EInitializationState = {
  isInitializing: false,
  isInitialized: false,
  needsKeyRecovery: false,
  hasCloudBackup: false,
  isCloudSilent: false,
  error: null,
  sessionsReset: false,
  showBackupOnboarding: false,
  isSettingUpBackup: false,
  needsPassphraseVerification: false,
  isPassphraseChanged: false,
};

/** What one tab tells the others of the same person: each of them asks the same. */
type News = { userId: string | null; answered: 'offer' | 'recovery' | 'passphrase' };

const VERIFIED_FOR_MS = 2_592_000_000;
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 5 * 60_000;
/** So often the cloud drive is asked before the person is. */
const PATIENCE = 3;

/** Whenever one of these changes, the person may be due to confirm the passphrase. */
const BEFORE_VERIFICATION = ['isInitialized', 'showBackupOnboarding', 'needsKeyRecovery'] as const;

const asError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));
const settings = () => useBackupSettingsStore.getState();

function isVerificationDue({ isInitialized, showBackupOnboarding, needsKeyRecovery }: E2EInitializationState): boolean {
  if (!isInitialized || showBackupOnboarding || needsKeyRecovery) return false;
  const { passphraseConfigured, lastPassphraseVerifiedAt } = settings();
  return passphraseConfigured && (!lastPassphraseVerifiedAt || clock.now() - lastPassphraseVerifiedAt > VERIFIED_FOR_MS);
}

/** Two runs at once, also one left over from a former sign-in, would change the same keys. */
const alone = <Result>(task: () => Promise<Result>) => exclusively('device keys', task);

/**
 * Brings this device's keys into a usable, published state once somebody is signed in. Until that is done others can't encrypt for it,
 * so a failed run is repeated: when the connection is back, when the app comes to the front, and by itself after a while.
 */
export class KeyBootstrap {
  private state = INITIAL;
  private readonly listeners = new Set<() => void>();
  private db: Database | null = null;
  private userId: string | null = null;
  /** the latest run, also after its end: another one starts only once `startOver` or `retry` has cleared it */
  private run: object | undefined;
  private isDatabaseRestored = false;
  private failures = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private tabs: TabChannel<News> | undefined;

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Follows the app from here on. Gives back the function that ends it. */
  start = () => {
    const repeatFailed = () => {
      if (this.state.error && this.mayRun()) this.retry();
    };
    const stops = [
      events.on('databaseReinitialized', (restored) => {
        this.isDatabaseRestored ||= !restored?.keepsSessions;
        this.startOver();
      }),
      network.onChange((isReachable) => {
        if (!isReachable) return;
        this.failures = 0;
        repeatFailed();
      }),
      appState.onChange((app) => app === 'active' && repeatFailed()),
    ];
    const tabs = joinTabs<News>('device keys', (news) => void this.answeredElsewhere(news));
    this.tabs = tabs;
    this.trigger();
    return () => {
      for (const stop of stops) stop();
      tabs.close();
      this.tabs = undefined;
      clearTimeout(this.timer);
      this.run = undefined;
    };
  };

  /** The open database and who is signed in, null while there is none. */
  setAccount = (db: Database | null, userId: string | null) => {
    if (db === this.db && userId === this.userId) return;
    this.db = db;
    this.userId = userId;
    this.startOver();
  };

  retry = () => {
    this.run = undefined;
    this.change({ error: null });
    this.trigger();
  };

  recoverWithPassphrase = async (passphrase: string): Promise<boolean> => {
    const result = await this.recover({ passphrase }, '[E2E] Recovery with passphrase failed:');
    if (!result) return false;
    if (result.status === 'restored') {
      await startBackups(result.passphraseKey ?? passphrase).catch((failure) =>
        log.warn('[E2E] The passphrase could not be kept:', failure),
      );
    }
    this.change({ needsKeyRecovery: false, sessionsReset: result.sessionsReset });
    await this.settle();
    this.tell('recovery');
    return true;
  };

  /** When it fails, `needsKeyRecovery` stays set, and the sheet open. */
  skipRecoveryAndRegenerate = async () => {
    if (!(await this.recover({ forceRegenerate: true }, '[E2E] Regeneration failed:'))) return;
    this.change({ needsKeyRecovery: false, isCloudSilent: false, sessionsReset: true });
    await this.settle();
    this.tell('recovery');
    if (!settings().passphraseConfigured) this.change({ showBackupOnboarding: features.cloudBackup });
  };

  backupKeys = (passphrase: string) => this.recovery().backupKeysToCloud(passphrase);

  completeBackupOnboarding = async (passphrase: string) => {
    const recovery = this.recovery();
    this.change({ isSettingUpBackup: true, error: null });
    try {
      await setUpPassphrase(recovery, passphrase);
      settings().setEnabled(true);
      this.change({ showBackupOnboarding: false, isSettingUpBackup: false });
      this.tell('offer');
    } catch (failure) {
      log.error('[E2E] Backup onboarding failed:', failure);
      this.change({ isSettingUpBackup: false, error: asError(failure) });
      throw failure;
    }
  };

  /** The offer is shown again after a week. */
  skipBackupOnboarding = () => {
    if (!this.state.showBackupOnboarding) return;
    this.change({ showBackupOnboarding: false });
    this.tell('offer');
    if (this.userId) putOffOffer(this.userId).catch((failure) => log.warn('[E2E] The backup is offered again at the next start:', failure));
  };

  private tell = (answered: News['answered']) => this.tabs?.tell({ userId: this.userId, answered });

  private async answeredElsewhere({ userId, answered }: News) {
    if (!userId || userId !== this.userId) return;
    await settings().initializeForUser(userId);
    if (answered === 'offer') this.change({ showBackupOnboarding: false });
    if (answered === 'passphrase') this.change({ needsPassphraseVerification: false, isPassphraseChanged: false });
    if (answered === 'recovery' && this.state.needsKeyRecovery) this.startOver();
  }

  /** A passphrase that another device has set since takes the place of the one from here. */
  handleVerifyPassphrase = async (passphrase: string): Promise<boolean> => {
    const isKnown = !this.state.isPassphraseChanged && (await verifyPassphrase(passphrase));
    if (!isKnown) {
      const key = await this.recovery().findPassphraseKey(passphrase);
      if (!key) return false;
      await keepPassphrase(key);
    }
    settings().setLastPassphraseVerifiedAt(clock.now());
    this.change({ needsPassphraseVerification: false, isPassphraseChanged: false });
    this.tell('passphrase');
    return true;
  };

  dismissPassphraseVerification = () => this.change({ needsPassphraseVerification: false, isPassphraseChanged: false });

  private recovery() {
    if (!this.db) throw new Error('Database not available');
    return new KeyRecoveryService(this.db);
  }

  /** A browser may lose its key store and keep the settings. Backups would go on under a key that is nowhere else, and never open again. */
  private async forgetLostPassphrase() {
    if (!settings().passphraseConfigured || (await this.recovery().isPassphraseConfigured())) return;
    settings().setPassphraseConfigured(false);
    settings().setEnabled(false);
  }

  private async recover(options: Parameters<KeyRecoveryService['checkAndRecoverKeys']>[0], complaint: string) {
    if (!this.db) return undefined;
    const recovery = this.recovery();
    this.change({ isInitializing: true, error: null });
    try {
      const result = await alone(async () => (this.tabs ? recovery.checkAndRecoverKeys(options) : undefined));
      // The person has signed out meanwhile: what follows would happen to the next one.
      if (!result || !this.tabs) return undefined;
      if (result.status !== 'failed') return result;
      const isCloudSilent = Boolean(result.isCloudSilent) && network.isReachable();
      this.change({ isInitializing: false, isCloudSilent, error: new Error(result.message) });
    } catch (failure) {
      log.error(complaint, failure);
      this.change({ isInitializing: false, error: asError(failure) });
    }
    return undefined;
  }

  private startOver() {
    this.run = undefined;
    this.change({ isInitializing: false, needsKeyRecovery: false, hasCloudBackup: false, isCloudSilent: false, error: null });
    this.trigger();
  }

  private mayRun = () => !this.state.needsKeyRecovery || this.state.isCloudSilent;

  private trigger() {
    if (!this.run && this.mayRun()) void this.settle();
  }

  private async settle() {
    const { db, userId } = this;
    if (!db || !userId) return;
    const run = {};
    this.run = run;
    clearTimeout(this.timer);
    this.change({ isInitializing: true, error: null });
    // Stops a superseded run: the person may have signed out, or the database been replaced, while it waited.
    const proceed = () => {
      if (this.run !== run) throw new Error('superseded');
    };
    await alone(async () => {
      try {
        proceed();
        await settings().initializeForUser(userId);
        await this.forgetLostPassphrase();
        const deviceId = await getDeviceId();
        if (this.isDatabaseRestored) {
          await forgetSessions(db);
          proceed();
          this.isDatabaseRestored = false;
          this.change({ sessionsReset: true });
        }
        // Nothing of the person's is in this database.
        if (!(await db.$count(signalIdentity))) await oweLostHistory(userId);
        proceed();
        const outcome = await settleKeys(db, deviceId, proceed);
        const isUnprotected = features.cloudBackup && !settings().passphraseConfigured;
        const isNew = outcome.outcome === 'published' && outcome.areNew;
        const isOffered = isUnprotected && (isNew || (await isOfferDue(userId)));
        proceed();
        this.conclude(outcome, isOffered);
        if (outcome.outcome === 'published') void this.lookAfterCopy(outcome.haveChanged, proceed);
      } catch (failure) {
        if (this.run !== run) return;
        log.error('[E2E] Initialization failed:', failure);
        this.change({ isInitializing: false, error: asError(failure) });
        this.timer = setTimeout(this.retry, growingPause(this.failures++, FIRST_PAUSE_MS, LONGEST_PAUSE_MS));
        // Without a connection there is nothing to decide.
        if (failure instanceof SilentCloudDrive && this.failures >= PATIENCE && network.isReachable())
          this.change({ needsKeyRecovery: true, isCloudSilent: true });
      }
    });
  }

  private conclude(result: KeysOutcome, isOffered: boolean) {
    this.failures = 0;
    if (result.outcome === 'undecided') {
      this.change({ isInitializing: false, needsKeyRecovery: true, hasCloudBackup: result.hasCloudBackup, isCloudSilent: false });
      return;
    }
    const { sessionsReset, showBackupOnboarding } = this.state;
    this.change({
      isInitializing: false,
      isInitialized: true,
      needsKeyRecovery: false,
      isCloudSilent: false,
      sessionsReset: sessionsReset || result.sessionsReset,
      showBackupOnboarding: showBackupOnboarding || isOffered,
    });
  }

  /** Doesn't hold up the next person, who may sign in while a slow drive is still at it. */
  private async lookAfterCopy(haveChanged: boolean, proceed: () => void) {
    const state = await this.recovery().updateCopy(haveChanged, (task) =>
      alone(() => {
        proceed();
        return task();
      }),
    );
    try {
      proceed();
    } catch {
      return;
    }
    if (state === 'changed') this.change({ needsPassphraseVerification: true, isPassphraseChanged: true });
  }

  private change(change: Partial<E2EInitializationState>) {
    const before = this.state;
    this.state = { ...before, ...change };
    if (BEFORE_VERIFICATION.some((field) => this.state[field] !== before[field]) && isVerificationDue(this.state))
      this.state = { ...this.state, needsPassphraseVerification: true };
    for (const listener of [...this.listeners]) listener();
  }
}
