import { type FileHandle, open } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { isRecord } from '../rest/input';
import { badRequest, Refusal } from '../rest/refusal';

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
/** A longer text in a request is a file, and goes to disk while it arrives. */
const LONGEST_TEXT = 64 * 1024;
const LARGEST_REST = 1_000_000;
/** 500 MB, with the mark that an encrypted file ends with */
const LARGEST_FILE = 524_288_000 + 16;

/** Decodes base64 as it comes in and writes it down. */
class Base64File {
  private rest = '';
  private isOver = false;
  private size = 0;

  private constructor(
    readonly path: string,
    private readonly file: FileHandle,
  ) {}

  static create = async (path: string) => new Base64File(path, await open(path, 'w'));

  async write(characters: Buffer) {
    const text = this.rest + characters.toString('latin1');
    const whole = text.length - (text.length % 4);
    this.rest = text.slice(whole);
    const bytes = Buffer.from(text.slice(0, whole), 'base64');
    // The decoder skips what is no base64, and stops at a padding.
    const padding = text.endsWith('==', whole) ? 2 : text.endsWith('=', whole) ? 1 : 0;
    if (bytes.length !== (whole / 4) * 3 - padding || (this.isOver && whole)) throw badRequest('The file is no valid base64.');
    this.isOver ||= padding > 0;
    this.size += bytes.length;
    if (this.size > LARGEST_FILE) throw new Refusal(413, 'The file is too large.');
    await this.file.writeFile(bytes);
  }

  async close() {
    await this.file.close();
    if (this.rest) throw badRequest('The file is no valid base64.');
  }
}

/**
 * Reads a request of `{query, variables}`. A file in it may be larger than any text that the engine can hold, so each long text is
 * written to a file of its own while it arrives; in the variables stands its number among the `arrivals`, with the mark before it.
 */
export async function readGraphQLRequest(request: IncomingMessage, mark: string, newPath: () => string) {
  const arrivals: string[] = [];
  const kept: Buffer[] = [];
  let keptSize = 0;
  let file: Base64File | undefined;
  let isInText = false;
  let isEscaped = false;
  let textSize = 0;

  const keep = (piece: Buffer) => {
    keptSize += piece.length;
    if (keptSize > LARGEST_REST) throw new Refusal(413, 'The request is too large.');
    kept.push(piece);
  };

  /** The place at which the text ends, or the end of the piece. */
  const endOfText = (piece: Buffer, from: number) => {
    for (let at = from; at < piece.length; at++) {
      if (isEscaped) isEscaped = false;
      else if (piece[at] === BACKSLASH) isEscaped = true;
      else if (piece[at] === QUOTE) return at;
    }
    return piece.length;
  };

  /** What was kept of the text so far belongs to the file. */
  const beginFile = async () => {
    const all = Buffer.concat(kept);
    const start = all.length - textSize;
    file = await Base64File.create(newPath());
    kept.splice(0, kept.length, all.subarray(0, start), Buffer.from(mark + arrivals.length));
    keptSize = start;
    arrivals.push(file.path);
    await file.write(all.subarray(start));
  };

  try {
    for await (const piece of request as AsyncIterable<Buffer>) {
      let at = 0;
      while (at < piece.length) {
        if (!isInText) {
          const quote = piece.indexOf(QUOTE, at);
          const end = quote < 0 ? piece.length : quote + 1;
          keep(piece.subarray(at, end));
          isInText = quote >= 0;
          textSize = 0;
          at = end;
          continue;
        }
        // Nothing is escaped in base64, which makes its end easy to find.
        const quote = file ? piece.indexOf(QUOTE, at) : endOfText(piece, at);
        const end = quote < 0 ? piece.length : quote;
        const text = piece.subarray(at, end);
        if (file) await file.write(text);
        else {
          keep(text);
          textSize += text.length;
          if (textSize > LONGEST_TEXT) await beginFile();
        }
        if (end < piece.length) {
          await file?.close();
          file = undefined;
          isInText = false;
          keep(piece.subarray(end, end + 1));
        }
        at = end + 1;
      }
    }
    const body: unknown = JSON.parse(Buffer.concat(kept).toString());
    const { query, variables } = isRecord(body) ? body : {};
    if (typeof query !== 'string') throw badRequest('"query" is missing.');
    return { query, variables: isRecord(variables) ? variables : {}, arrivals };
  } catch (failure) {
    await file?.close().catch(() => {});
    throw failure instanceof SyntaxError ? badRequest('The request is no valid JSON.') : failure;
  }
}
