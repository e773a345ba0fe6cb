/**
 * Loads the root page in place of the present history entry, so that going back doesn't lead to
 * that one.
 */
export const startAnew = () => location.replace('/');
