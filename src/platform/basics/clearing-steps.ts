/** What a signed-in person leaves on the device, by who holds it. */
export type ClearingStep = () => unknown;

export const clearingSteps = new Map<string, ClearingStep>();

/**
 * Whoever keeps something of the signed-in person names here how it is emptied. Modules that store it do so when the app starts, since a
 * clearing that was interrupted goes on then.
 */
export const onClearPersonalData = (name: string, step: ClearingStep) => void clearingSteps.set(name, step);
