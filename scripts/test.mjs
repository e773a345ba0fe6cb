// npm test: everything that proves the project works, with one count at the end.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { bundles, copyWorker, findBrowser, findFirefox, hasJdk, installPackages, run } from './prepare.mjs';

installPackages();
copyWorker();
const env = { CHROME_PATH: findBrowser(), FIREFOX_PATH: findFirefox() };
const reports = mkdtempSync(join(tmpdir(), 'mivra-test-'));
let passed = 0;
let failed = 0;

async function check(name, ...command) {
  const ok = (await run(...command)) === 0;
  console.log(`${ok ? '✓' : '✗'} ${name}`);
  if (ok) passed++;
  else failed++;
  return ok;
}

/** Counts each test; a run that breaks off before its report counts as a failure. */
async function tests(project) {
  const report = join(reports, `${project}.json`);
  const code = await run(
    'vitest',
    ['run', '--project', project, '--reporter=default', '--reporter=json', `--outputFile.json=${report}`],
    env,
  );
  try {
    const result = JSON.parse(readFileSync(report, 'utf8'));
    passed += result.numPassedTests;
    const broken = result.testResults.filter((file) => file.status === 'failed' && !file.assertionResults.length).length;
    failed += result.numFailedTests + broken;
    if (code !== 0 && result.numFailedTests + broken === 0) failed++;
  } catch {
    failed++;
  }
}

await check('types', 'tsc', ['--noEmit']);
await check('lint, format, import cycles', 'biome', ['check', '--error-on-warnings', '.']);
await check('no room knows an outer one', 'tsx', ['scripts/rooms.mjs']);
await check('every export has a caller or is offered', 'knip', ['--production', '--include', 'files,exports']);
await check('every method has a caller or is offered', 'tsx', ['scripts/uncalled.mjs']);
await check('every package is needed', 'knip', ['--include', 'dependencies']);
await check('packages fit together', 'expo', ['install', '--check']);
const canCompile = hasJdk();
if (canCompile) await check('the phones’ Kotlin compiles, and its tests pass', 'tsx', ['scripts/kotlin.mjs']);
// One after the other: side by side they would only take the processors from each other.
await tests('logic');
await tests('ui');
if (await check('bundles for Android, iOS and the web', 'expo', bundles.args, bundles.env)) await tests('flows');

if (!env.FIREFOX_PATH) console.log('Firefox is not installed: the flow in it was left out.');
if (!canCompile) console.log('A JDK 17 is not installed: the phones’ Kotlin was neither compiled nor tested.');
rmSync(reports, { recursive: true, force: true });
console.log(`\n${passed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);
