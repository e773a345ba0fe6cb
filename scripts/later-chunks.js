const { readFileSync } = require('node:fs');
const Module = require('node:module');
const { dirname, join } = require('node:path');

const PLACE = 'removeEntryDepsFromAsyncChunks(entryChunk, chunks);';

/**
 * Expo's bundler puts what two later parts have in common among the scripts that the page loads first. The part named here comes before
 * all others, so that is the place for what they share with it or among themselves.
 */
exports.keepWhole = (entry) => {
  const file = join(dirname(require.resolve('@expo/metro-config')), 'serializer/serializeChunks.js');
  const source = readFileSync(file, 'utf8');
  if (!source.includes(PLACE)) throw new Error('The bundler has changed: see how it divides scripts now (scripts/later-chunks.js).');
  const changed = new Module(file);
  changed.filename = file;
  changed.paths = Module._nodeModulePaths(dirname(file));
  changed._compile(
    source.replace(
      PLACE,
      `${PLACE}
      const whole = [...chunks].find(({ entries }) => [...entries].some(({ path }) => path === ${JSON.stringify(entry)}));
      if (whole) {
        const later = [...chunks].filter((chunk) => chunk !== whole && chunk.isAsync && !chunk.sealed);
        for (const chunk of later)
          for (const dep of chunk.deps) if (later.some((other) => other !== chunk && other.deps.has(dep))) whole.deps.add(dep);
        removeEntryDepsFromAsyncChunks(whole, later);
      }`,
    ),
    file,
  );
  require(file).graphToSerialAssetsAsync = changed.exports.graphToSerialAssetsAsync;
};
