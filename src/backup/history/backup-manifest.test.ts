/*
 * Checks which manifests are accepted and how archives without a usable one are refused. The first
 * table changes single fields of a fresh manifest and compares the whole answer of
 * validateManifest. The second packs an archive among the temporary files and reads it back
 * through getManifestFromZip.
 */
import { expect, test } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { fileSystem } from '@/platform/disk/file-system';
import { temporaryFiles } from '@/platform/disk/files';
import { archives } from '@/platform/sealed/archive';
import { BACKUP_SCHEMA_VERSION } from '../backup-constants';
import { type BackupManifest, createManifest, getManifestFromZip, type ManifestOptions, validateManifest } from './backup-manifest';

const DAY = 86_400_000;
const tableStats = { messages: 1, conversations: 1, contacts: 0, media: 0 };
const described = { userId: 'ada', databaseSize: 100, encryptedSize: 160, isEncrypted: true, hasPassphrase: true, tableStats };

// Each row holds a title, the changed fields, the options, and the errors and warnings expected.
// That 1.9.0 is a minor difference and 2.0.0 a major one holds while BACKUP_SCHEMA_VERSION begins
// with 1.
test.each<[string, Partial<BackupManifest>, ManifestOptions, string[], string[]]>([
  ['made just now', {}, {}, [], []],
  ["somebody else's", { userId: 'bo' }, {}, ['User mismatch: backup belongs to bo, current user is ada'], []],
  [
    "somebody else's, on purpose",
    { userId: 'bo' },
    { allowDifferentUser: true },
    [],
    ['Backup belongs to different user (bo). Proceeding with restore.'],
  ],
  [
    'of an earlier version',
    { schemaVersion: '1.9.0' },
    {},
    [],
    [`Minor schema version difference: backup is 1.9.0, current is ${BACKUP_SCHEMA_VERSION}`],
  ],
  [
    'of another age',
    { schemaVersion: '2.0.0' },
    {},
    [`Incompatible schema version: backup is 2.0.0, current is ${BACKUP_SCHEMA_VERSION}`],
    [],
  ],
  ['of another age, on purpose', { schemaVersion: '2.0.0' }, { allowSchemaMismatch: true }, [], [expect.stringMatching(/^Major/)]],
  ['without a version', { schemaVersion: '' }, {}, ['Missing schema version'], []],
  ['31 days old', { createdAt: clock.now() - 31 * DAY }, {}, [], ['Backup is 31 days old']],
])('a backup %s', async (_, change, options, errors, warnings) => {
  const manifest = { ...(await createManifest(described)), ...change };
  // Warnings alone don't make a backup invalid: such rows still expect the manifest back.
  const isValid = errors.length === 0;
  expect(validateManifest(manifest, 'ada', options)).toEqual({ isValid, errors, warnings, manifest: isValid ? manifest : null });
});

test.each([
  ['other.json', '{}', 'Backup archive does not contain a manifest file'],
  ['manifest.json', '{"version": "1.0.0"}', 'Manifest is missing required fields'],
  ['manifest.json', 'no json', expect.stringMatching(/^Failed to extract manifest: ./)],
])('an archive with %s saying %s is refused', async (name, text, message) => {
  // The archive functions take full paths, while temporaryFiles and getManifestFromZip take paths
  // within the temporary folder. So 'entry' and at('entry') are the same file.
  const at = (file: string) => `${fileSystem.folders.temporary}/${file}`;
  await temporaryFiles.writeText('entry', text);
  await archives.pack(at('archive.zip'), [{ name, path: at('entry') }]);
  await expect(getManifestFromZip('archive.zip')).rejects.toMatchObject({ code: 'MANIFEST_INVALID', message });
});
