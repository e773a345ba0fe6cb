const { readFileSync } = require('node:fs');
const Module = require('node:module');
const { dirname, join } = require('node:path');

const PLACE = 'removeEntryDepsFromAsyncChunks(entryChunk, chunks);';

/**
 * Expo's bundler puts what two later parts have in common among the scripts that the page loads first. What belongs to the part named
 * here is there before any of those that come after it, so it stays where it is.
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
      for (const whole of chunks)
        if (whole.isAsync && [...whole.entries].some(({ path }) => path === ${JSON.stringify(entry)}))
          removeEntryDepsFromAsyncChunks(whole, new Set([...chunks].filter((chunk) => chunk !== whole)));`,
    ),
    file,
  );
  require(file).graphToSerialAssetsAsync = changed.exports.graphToSerialAssetsAsync;
};
