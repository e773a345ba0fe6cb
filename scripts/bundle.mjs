// npm run bundle: the bundles for Android, iOS and the web, in dist/.
import { copyWorker, installPackages, run } from './prepare.mjs';

installPackages();
copyWorker();
process.exit(await run('expo', ['export', '--platform', 'all', ...process.argv.slice(2)]));
