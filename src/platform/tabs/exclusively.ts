import { workQueue } from '../basics/work-queue';

/** Runs the tasks of one name one after another, whoever asks: for what has no lock of its own, such as an entry of the key store. */
export const exclusively: <Result>(name: string, task: () => Promise<Result>) => Promise<Result> = workQueue();
