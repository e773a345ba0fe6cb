import { beforeEach } from 'vitest';
import { readsFirst } from './reads-first';

readsFirst();

// the page as Expo's index.html has it, with the test's <div> as #root
document.head.appendChild(document.createElement('style')).textContent =
  'html,body{height:100%;margin:0;overflow:hidden}body>div{display:flex;height:100%}';

// test files that run one after another share the browser's stores
localStorage.clear();
for (const { name } of await indexedDB.databases())
  await new Promise((done, failed) => Object.assign(indexedDB.deleteDatabase(name ?? ''), { onsuccess: done, onerror: failed }));

// the navigator reads and writes the address bar: start every test at the first screen
beforeEach(() => history.replaceState(null, '', '/'));
