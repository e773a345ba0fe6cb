import { workQueue } from './work-queue';

export const exclusively = workQueue();
