// npm run bundle: the bundles for Android, iOS and the web, in dist/.
import { installPackages, run } from './prepare.mjs';

installPackages();
const code =
  (await run('powersync-web', ['copy-assets', '--output', 'public'])) ||
  (await run('expo', ['export', '--platform', 'all', ...process.argv.slice(2)]));
process.exit(code);
