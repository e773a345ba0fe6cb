import { readSession } from '@/api/session/session';
import { ensureValidTokenForNavigation, renewRefusedToken } from '@/api/session/token-refresh';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { withinTime } from '@/platform/basics/clock';
import { features } from '@/platform/basics/features';
import { log, reasonOf } from '@/platform/basics/log';
import { cloud } from '@/platform/outside/cloud-drive';
import type { CloudDrive } from '@/platform/outside/cloud-drive.types';
import { BackupError } from './backup-error';

export type CloudFileInfo = { size: number; createdAt: Date | null; modifiedAt: Date | null };

const ANSWER_MS = 60_000;

let drive: CloudDrive | undefined;
let isSignedIn = false;
/** the token that the drive was given, where it opens with the person's session */
let sessionToken: string | undefined;

/** The app's own space in the person's cloud drive, opened at first use. */
export function cloudStorage(): CloudDrive {
  if (!drive) {
    drive = renewing(cloud.openDrive());
    drive.setOptions({ scope: 'application-data' });
  }
  return drive;
}

const isExpired = (failure: unknown) => /\b401\b|unauthori[sz]ed|authenticat|invalid.credentials/i.test(reasonOf(failure));

/** A question that gets no answer ends all the same: others wait for whoever has asked. Files take as long as they go on moving. */
const answered =
  <Arguments extends unknown[], Result>(ask: (...given: Arguments) => Promise<Result>) =>
  (...given: Arguments): Promise<Result> =>
    withinTime(ask(...given), ANSWER_MS, `${getCloudProviderName()} doesn’t answer.`);

/** Retries once after a new sign-in, since access tokens expire after an hour or so. A second refusal is thrown. */
function renewing(opened: CloudDrive): CloudDrive {
  const again =
    <Arguments extends unknown[], Result>(ask: (...given: Arguments) => Promise<Result>) =>
    async (...given: Arguments): Promise<Result> => {
      try {
        return await ask(...given);
      } catch (failure) {
        if (!isSignedIn || !isExpired(failure)) throw failure;
        resetCloudAuth();
        if (sessionToken) await renewRefusedToken(sessionToken);
        // An automatic backup may be at work: who has to choose an account does so when they next ask for something.
        await ensureCloudAuth({ isQuiet: true });
      }
      try {
        return await ask(...given);
      } catch (failure) {
        if (!isExpired(failure)) throw failure;
        resetCloudAuth();
        throw refused(`${getCloudProviderName()} no longer accepts the sign-in. Please try again.`, failure);
      }
    };
  return {
    isAvailable: again(answered(opened.isAvailable)),
    exists: again(answered(opened.exists)),
    stat: again(answered(opened.stat)),
    list: again(answered(opened.list)),
    createFolder: again(answered(opened.createFolder)),
    upload: again(opened.upload),
    download: again(opened.download),
    remove: again(answered(opened.remove)),
    setOptions: (options) => opened.setOptions(options),
  };
}

/** @public */
export const getCloudProvider = () => cloud.provider;
const NAMES = { icloud: 'iCloud', 'google-drive': 'Google Drive', server: 'Mivra’s server' };
export const getCloudProviderDisplayName = () => NAMES[cloud.provider];
export const getCloudProviderName = getCloudProviderDisplayName;

export const isMissing = (failure: unknown) => /not found|NOT_FOUND/.test(reasonOf(failure));

const orFalse = (complaint: string, answer: Promise<boolean>) =>
  answer.catch((failure) => {
    log.error(complaint, failure);
    return false;
  });

/** @public */
export const isCloudAvailable = () => orFalse('[cloudStorage] isCloudAvailable check failed:', cloudStorage().isAvailable());
export const isCloudStorageAvailable = () => orFalse('[cloud] Failed to check cloud availability:', cloudStorage().isAvailable());
/** @public */
export const cloudExists = (path: string) => orFalse(`[cloudStorage] Failed to check existence of ${path}:`, cloudStorage().exists(path));

/** A file that is gone already counts as deleted. @public */
export async function deleteCloudFile(path: string) {
  try {
    await cloudStorage().remove(path);
  } catch (failure) {
    if (!isMissing(failure)) throw new BackupError(`Failed to delete ${path}: ${reasonOf(failure)}`, 'UNKNOWN', failure);
  }
}

/** The names of what lies in a folder; null when it isn't there. Some drives name a file twice. */
export async function listCloudFolder(folder: string): Promise<string[] | null> {
  try {
    return [...new Set(await cloudStorage().list(folder))];
  } catch (failure) {
    if (isMissing(failure)) return null;
    throw failure;
  }
}

export async function getCloudFileInfo(path: string): Promise<CloudFileInfo> {
  try {
    const { size = 0, createdMs, modifiedMs } = await cloudStorage().stat(path);
    const date = (ms: number | undefined) => (ms ? new Date(ms) : null);
    return { size, createdAt: date(createdMs), modifiedAt: date(modifiedMs) };
  } catch (failure) {
    if (isMissing(failure)) throw new BackupError(`File not found: ${path}`, 'FILE_NOT_FOUND', failure);
    throw new BackupError(`Failed to get file info for ${path}: ${reasonOf(failure)}`, 'UNKNOWN', failure);
  }
}

/** The person has no drive here, or doesn't open it to the app. Every other failure says nothing about what is in it. */
export class NoCloudDrive extends BackupError {}

type Opening = { /** Opens nothing on the screen: the person hasn't asked for anything. */ isQuiet?: boolean };

/** Call it before every use of the drive. What it throws is shown to people as it stands. */
export async function ensureCloudAuth({ isQuiet = false }: Opening = {}) {
  if (isSignedIn) return;
  if (!features.cloudBackup) throw new BackupError('Cloud backup is not available in this build.', 'CLOUD_UNAVAILABLE');
  if (cloud.signIn === 'google') await signInToGoogleDrive(isQuiet);
  if (cloud.signIn === 'session') await useSession();
  if (cloud.signIn === 'system' && !(await isCloudStorageAvailable()))
    throw new NoCloudDrive('iCloud is not configured. Please sign in to iCloud in Settings.', 'ICLOUD_NOT_CONFIGURED');
  isSignedIn = true;
}

export function resetCloudAuth() {
  isSignedIn = false;
}
onClearPersonalData('cloud sign-in', resetCloudAuth);

const refused = (message: string, cause?: unknown) => new BackupError(message, 'CLOUD_AUTH_FAILED', cause);

async function useSession() {
  if (!(await ensureValidTokenForNavigation())) throw refused('Your session could not be renewed. Please check your connection.');
  sessionToken = (await readSession())?.token;
  cloudStorage().setOptions({ scope: 'application-data', accessToken: sessionToken });
}

async function signInToGoogleDrive(isQuiet: boolean) {
  const { google } = cloud;
  const chooseAccount = async () => {
    if (isQuiet || (await google.signIn()) !== 'success')
      throw new NoCloudDrive('Google sign-in was cancelled or failed', 'CLOUD_AUTH_FAILED');
  };
  if (!isQuiet)
    await google.hasPlayServices().catch((failure) => {
      throw new NoCloudDrive('Google Play Services are not available', 'CLOUD_AUTH_FAILED', failure);
    });
  try {
    if ((await google.signInSilently()) === 'no-saved-credential') await chooseAccount();
  } catch (failure) {
    if (failure instanceof BackupError) throw failure;
    if (google.isSignInRequired(failure)) await chooseAccount();
    else {
      log.error('[cloud] Google sign-in error:', failure);
      throw refused('Failed to authenticate with Google', failure);
    }
  }
  const accessToken = await google.accessToken().catch((failure) => {
    throw refused('Failed to get Google access token', failure);
  });
  if (!accessToken) throw refused('Google access token missing (check webClientId & scopes)');
  cloudStorage().setOptions({ scope: 'application-data', accessToken });
}
