/*
 * Formats a log entry as one string of prefix, time, level and message, with the data appended as
 * JSON, and hands it to the shared log. The operation methods only word the message and add the
 * operation's name and duration to the data, then pass on to info or error.
 */
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';

export const LogLevel = { DEBUG: 'debug', INFO: 'info', WARN: 'warn', ERROR: 'error' } as const;
export type LogLevel = (typeof LogLevel)[keyof typeof LogLevel];
type Data = Record<string, unknown>;

/** One line for each entry. Only warnings and errors print, so of an operation's life only its failure shows. */
export class BackupLogger {
  constructor(private readonly prefix: string) {}

  debug(_message: string, _data?: Data) {}

  info(_message: string, _data?: Data) {}

  warn(message: string, data?: Data) {
    log.warn(this.line(LogLevel.WARN, message, data));
  }

  error(message: string, failure: unknown, data?: Data) {
    // The message and stack of an Error aren't enumerable, so JSON.stringify would leave them out;
    // they are copied into a plain object here. Spread last, they win over an `error` or `stack`
    // key in the data.
    const described = failure instanceof Error ? { error: failure.message, stack: failure.stack } : { error: String(failure) };
    log.error(this.line(LogLevel.ERROR, message, { ...data, ...described }));
  }

  startOperation(operation: string, data?: Data) {
    this.info(`Starting ${operation}`, { operation, ...data });
  }

  successOperation(operation: string, duration: number, data?: Data) {
    this.info(`Completed ${operation}`, { operation, duration, ...data });
  }

  failOperation(operation: string, failure: unknown, duration: number, data?: Data) {
    this.error(`Failed ${operation}`, failure, { operation, duration, ...data });
  }

  private line(level: LogLevel, message: string, data?: Data) {
    const text = `${this.prefix} [${clock.iso()}] [${level.toUpperCase()}] ${message}`;
    return data ? `${text} ${JSON.stringify(data)}` : text;
  }
}

export const backupLogger = new BackupLogger('[CloudBackup]');
