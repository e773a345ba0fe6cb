/** Shows a place in the app for maps that the person has. False when there is none. */
export type OpenMaps = (latitude: number, longitude: number, label?: string) => Promise<boolean>;
