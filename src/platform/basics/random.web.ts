/**
 * Browsers bring a global crypto of their own, so nothing is added.
 */
export {};
