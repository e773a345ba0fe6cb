const { readFileSync } = require('node:fs');
const Module = require('node:module');
const { dirname, join } = require('node:path');

const PLACE = 'const commonChunk = extractCommonChunk(chunks, graph, options);';

/**
 * Expo's bundler puts what two later parts have in common among the scripts that the page loads first. The part named here comes before
 * all others, which therefore lack what it has. What only they share stands in each of them: the page takes the first that comes.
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
      `const whole = [...chunks].find(({ entries }) => [...entries].some(({ path }) => path === ${JSON.stringify(entry)}));
      if (whole) removeEntryDepsFromAsyncChunks(whole, [...chunks].filter((chunk) => chunk !== whole));
      const commonChunk = whole ? undefined : extractCommonChunk(chunks, graph, options);`,
    ),
    file,
  );
  require(file).graphToSerialAssetsAsync = changed.exports.graphToSerialAssetsAsync;
};
