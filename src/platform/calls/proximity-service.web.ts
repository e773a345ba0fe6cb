/** Nobody holds a browser to their ear. */
export const proximityService = { setIsEnabled(_isEnabled: boolean) {} };
