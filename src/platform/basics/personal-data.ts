/** What a signed-in person leaves on the device, by who holds it. */
export type ClearingStep = () => unknown;

export const clearingSteps = new Map<string, ClearingStep>();

/** Whoever keeps something of the signed-in person names here how it is emptied. */
export const onClearPersonalData = (name: string, step: ClearingStep) => void clearingSteps.set(name, step);
