import { expect, it } from 'vitest';
import { fileNameOf } from './file-name';

it.each([
  ['report.pdf', 'report.pdf'],
  ['../../etc/passwd', 'passwd'],
  ['C:\\Users\\mara\\notes.txt', 'notes.txt'],
  ['a/..', 'file'],
  ['', 'file'],
  ['/', 'file'],
  ['.env', '.env'],
  ['who?|<why>*.txt', 'who___why__.txt'],
  ['invoice\u202efdp.exe', 'invoicefdp.exe'],
  ['line\nbreak\0.txt', 'linebreak.txt'],
  [`${'🙂'.repeat(100)}.jpeg`, `${'🙂'.repeat(48)}.jpeg`],
  ['x'.repeat(300), 'x'.repeat(200)],
])('%j is called %j', (given, name) => expect(fileNameOf(given)).toBe(name));
