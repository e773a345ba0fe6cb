// node scripts/uncalled.mjs: a method that nobody but tests calls either has lost its caller by mistake, or goes, or is offered and says so
// by `@public` in its comment. Knip does the same for what files export.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const texts = execFileSync('git', ['ls-files', '--cached', '--others', '--exclude-standard', 'src'], { cwd: root, encoding: 'utf8' })
  .split('\n')
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file) && existsSync(join(root, file)))
  .map((file) => [file, readFileSync(join(root, file), 'utf8')]);
const withoutComments = (text) => text.replace(/\/\*[\s\S]*?\*\/|\/\/ .*/g, '');
// by its name after a dot, in quotes, or taken out of its object
const called = new Set(
  texts.flatMap(([, text]) =>
    [...withoutComments(text).matchAll(/\.(\w+)\b|'(\w+)'|\b(\w+)(?=[^{}()]*\} = )/g)].flatMap((names) => names.slice(1)),
  ),
);

const METHOD =
  /(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\s*)?^ {2}(?:(?:static|override|async|get) )*(?!constructor|component|getDerived)(\w+)(?:<[^(\n]*>)?(?: = (?:async )?)?\(/gm;
const faults = texts.flatMap(([file, text]) =>
  [...text.matchAll(/^(?:export )?(?:abstract )?class (\w+)[\s\S]*?^\}/gm)].flatMap(([body, name]) =>
    [...body.matchAll(METHOD)]
      .filter(([, comment, method]) => !called.has(method) && !comment?.includes('@public'))
      .map(([, , method]) => `${file}: nobody calls ${name}.${method}`),
  ),
);
for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
