/*
 * Holds one work queue that all its importers share.
 */
import { workQueue } from '../basics/work-queue';

export const exclusively = workQueue();
