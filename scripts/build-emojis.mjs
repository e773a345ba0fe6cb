// node scripts/build-emojis.mjs: writes the table of emojis, each category a line.
import { writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import groups from 'unicode-emoji-json/data-by-group.json' with { type: 'json' };

const NEWEST = 15; // later ones are boxes on phones that got no update since 2023
const lines = groups.map(
  ({ slug, emojis }) => `  ${slug}:\n    '${emojis.flatMap((e) => (e.emoji_version <= NEWEST ? e.emoji : [])).join(' ')}',`,
);
writeFileSync(
  fileURLToPath(new URL('../src/features/composer/panel/emojis.ts', import.meta.url)),
  `// Written by scripts/build-emojis.mjs.

/** All emojis by category, in the order in which people know them, with a blank between them. */
export const emojis = {\n${lines.join('\n')}\n};\n`,
);
