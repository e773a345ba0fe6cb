// node scripts/rooms.mjs: no room of src/ knows one that comes after it here. An inner room tells an outer one by an app event
// (src/platform/basics/events.ts), or is handed what it needs. And only a few rooms ask the database in its own language; all others call
// what src/data offers. Tests may look everywhere. Nor do files need each other in a circle, by whichever platform's twin (x.web.ts for x.ts):
// biome's own check sees only the twin for phones.
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { fileURLToPath } from 'node:url';

const ROOMS = [
  ...'platform data chat api line crypto backup sync device realtime messaging calls navigation ui/design ui/components'.split(' '),
  // These features serve others and know each other in this order. All others stand side by side and know none but these.
  ...'block clear mute contacts media composer media-preview message'.split(' ').map((feature) => `features/${feature}`),
  ...'features app'.split(' '),
];

const ASK_THE_DATABASE = ['src/data/', 'src/crypto/', 'src/backup/keys/', 'src/platform/storage/'];
/** A text that begins like a statement, and a call that takes one. The typed layer's package is kept out by biome.json. */
const QUESTIONS = [
  /['"`]\s*(?:(?:WITH|SELECT|INSERT|REPLACE|UPDATE|DELETE|CREATE|DROP|ALTER|PRAGMA|ATTACH|VACUUM)\s|select\s[^'"`]*\sfrom\s)/g,
  /\b(?:powerSync|db|tx)\??\s*\.\s*(?:get(?:All|Optional)?|execute\w*|\w+(?:Transaction|Lock)|watch\w*|transaction|select\w*|insert|update|delete|query|run|all|\$count)\b/g,
];

const root = fileURLToPath(new URL('..', import.meta.url));
const featureOf = (file) => /^src\/features\/([^/]+)/.exec(file)?.[1];
const roomOf = (file) => ROOMS.findIndex((room) => `${file}/`.startsWith(`src/${room}/`));
const files = execFileSync('git', ['ls-files', '--cached', '--others', '--exclude-standard', 'src'], { cwd: root, encoding: 'utf8' })
  .split('\n')
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file));

const withoutTwin = (file) => file.replace(/(\.(web|node|ios|android))?\.tsx?$/, '');
/** What each file needs as soon as it loads: its imports but for types. */
const needs = new Map();
const whole = new Set();
function findCircle(file, way = []) {
  if (way.includes(file)) return [...way.slice(way.indexOf(file)), file];
  if (whole.has(file)) return;
  for (const other of needs.get(file) ?? []) {
    const circle = findCircle(other, [...way, file]);
    if (circle) return circle;
  }
  whole.add(file);
}

const faults = readdirSync(join(root, 'src'))
  .filter((folder) => !ROOMS.some((room) => room.split('/')[0] === folder))
  .map((folder) => `src/${folder} has no place among the rooms yet`);
for (const file of files) {
  let text;
  try {
    text = readFileSync(join(root, file), 'utf8');
  } catch {
    continue; // deleted, but not yet for git
  }
  if (!ASK_THE_DATABASE.some((room) => file.startsWith(room)))
    for (const { index, 0: question } of QUESTIONS.flatMap((question) => [...text.matchAll(question)]))
      faults.push(`${file}:${text.slice(0, index).split('\n').length} asks the database itself: ${question}`);
  const pathOf = (name) => (name.startsWith('@/') ? `src/${name.slice(2)}` : posix.join(posix.dirname(file), name));
  const loaded = [...text.matchAll(/^(?:import|export) (?!type )([^;']*?)(?: ?from )?'((?:@|\.{1,2})\/[^']+)'/gm)]
    .filter(([, names]) => !/^\{(\s*type \w+( as \w+)?,?)+\s*\}$/.test(names))
    .map(([, , name]) => withoutTwin(pathOf(name)));
  const own = withoutTwin(file);
  needs.set(own, [...(needs.get(own) ?? []), ...loaded.filter((other) => other !== own)]);
  for (const [, name] of text.matchAll(/(?:\bfrom|\bimport|\bimport\(|\brequire\()\s*'((?:@|\.{1,2})\/[^']+)'/g)) {
    const other = pathOf(name);
    if (other.startsWith('assets/')) continue;
    if (!other.startsWith('src/')) faults.push(`${file} leaves src/: ${name}`);
    else if (roomOf(other) > roomOf(file)) faults.push(`${file} knows an outer room: ${name}`);
    else if (roomOf(other) === roomOf(file) && featureOf(other) !== featureOf(file))
      faults.push(`${file} knows a feature beside it: ${name}`);
  }
}
for (const file of needs.keys()) {
  const circle = findCircle(file);
  if (circle) {
    faults.push(`These files need each other in a circle: ${circle.join(' → ')}`);
    break;
  }
}
for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
